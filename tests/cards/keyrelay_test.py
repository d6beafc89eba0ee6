"""A phone types on a TV box and gives it a password, each from the box's notification, with real programs."""

import json
import re
import unittest

from cards import PROGRAMS, CardTest
from device import wait_for

KIM = {"account": "kim@example.com"}
PASSCODE = "246810"


class Notifications(CardTest):
    programs = [*PROGRAMS, "com.velmar.Keyrelay"]

    def setUp(self):
        self.phone = self.add("Phone", facts=KIM)
        self.listener = self.phone.spawn("air", "tap", "--payloads")

    def open_notification(self):
        listed = wait_for(lambda: json.loads(self.ui("notifications", "--json")), "a notification")
        self.ui("open", str(listed[0]["number"]))

    def wait_until_closed(self):
        wait_for(lambda: "NotificationHead" not in self.ui("look"), "the notification's end")

    def test_a_password(self):
        self.phone.run("device", "keychain", "add", "--group", "com.velmar.saved-passwords", "--service", "films.example",
                       "--account", "ada", input="correct horse")
        self.phone.run("device", "passcode", input=PASSCODE)
        self.simulate("tv-remote")
        box = self.simulate("tv-box", "--ask-password", "https://films.example")
        self.open_notification()
        self.wait_until_shown("page AuthEntry")
        pin = re.search(r"shows the PIN (\d+)", box.output())[1]
        wrong = "0001" if pin == "0000" else "0000"
        self.ui("type", wrong)
        self.wait_until_shown("That code is wrong")
        wait_for(lambda: f'"{wrong}"' not in self.ui("look", "--json"), "an empty field")
        self.ui("type", pin)
        self.wait_until_closed()
        self.wait_until_shown("page Passcode")
        self.ui("type", PASSCODE)
        self.ui("key", "return")
        self.tap("ada (films.example)")
        self.tap("Send Password")
        box.wait_for_output('got the user "ada" and the password "correct horse"')
        self.wait_until_no_card()

        # The two know each other now, so the picker comes at once.
        box.kill()
        box = self.simulate("tv-box", "--ask-password", "https://films.example")
        self.open_notification()
        self.wait_until_shown("Choose a password")
        self.wait_until_closed()
        self.tap("Cancel")
        box.wait_for_output("(-6723)")
        self.wait_until_no_card()
        self.assertNotIn("PIN", box.output())
        for secret in pin, "correct horse":
            self.assert_nowhere(secret, self.listener.output())

    def test_typing(self):
        box = self.add("Box", "tv-box", KIM, {"QUOLM_ETHER": self.phone.environment["QUOLM_ETHER"]})
        field = box.spawn("device", "field", "--secure", "--prompt", "Password")
        self.open_notification()
        self.wait_until_shown("page Keyboard")
        secret = "hé-planted"
        for letter in secret:
            self.ui("type", letter)
        self.wait_until_shown("•" * len(secret))
        self.ui("key", "return")
        self.assertEqual(field.finish(), 0)
        self.assertEqual(re.findall('text "(.*)"', field.output()), [secret[:length + 1] for length in range(len(secret))])
        self.wait_until_closed()
        self.assert_nowhere(secret, self.listener.output())


if __name__ == "__main__":
    unittest.main()
