"""The three cards that give passwords away, with real programs."""

import hashlib
import json
import re
import unittest

from accounts import PASSWORD, AccountServer
from cards import PROGRAMS, CardTest, key_of
from device import wait_for
from own_devices import SOURCE

SAM = "sam@example.com"
PASSCODE = "246810"


class WiFiPassword(CardTest):
    programs = [*PROGRAMS, "com.velmar.hotspot"]

    def setUp(self):
        self.server = self.enterContext(AccountServer())
        self.server.add("kim@example.com")
        self.server.add(SAM)
        self.phone = self.add("Phone", facts=SOURCE)
        self.phone.stop()  # so that the contact is there when it first hashes them
        self.phone.tool("contacts", "set", "sam", "--name", "Sam", "--email", SAM)
        self.phone.start()
        self.server.sign_in(self.phone, "kim@example.com")
        self.saved = self.server.scratch / "network.json"

    def guest(self, name, network="Cabin", password=PASSWORD):
        account = ["--server", self.server.url, "--anchor", self.server.anchor] if password else []
        guest = self.phone.spawn("air", "simulate", "guest", "--near", "Phone", "--name", name, "--wants", network,
                                 "--as", SAM, "--save", self.saved, *account)
        if password:
            guest.type(password + "\n")
        return guest

    def allow_and_see(self, result):
        """The card takes no Allow in its first second."""
        self.wait_until_shown("Sam ")
        wait_for(lambda: self.phone.run("device", "ui", "tap", "Allow", check=False).returncode != 0, "Allow to count")
        self.wait_until_shown(result)
        self.tap("doneButton")
        self.wait_until_no_card()

    def outcomes(self):
        events = map(json.loads, (self.phone.folder / "Metrics/events.jsonl").read_text().splitlines())
        return [each["fields"]["errorCode"] for each in events if each["event"] == "com.velmar.sharing.PasswordConveyDone"]

    def test_only_the_contact_gets_a_key(self):
        tap = self.phone.spawn("air", "tap", "--payloads")
        self.phone.run("hotspot", "remember", "Cabin", input="pine and larch")
        self.guest("Forgetful", password="open barley").wait_for_output("does not accept this name and password")

        self.guest("Claimer", password=None)
        self.allow_and_see("Sharing failed")
        self.phone.set_preference("pwsPassPhrase", "another")
        self.guest("Unlucky")
        self.allow_and_see("Sharing failed")
        self.assertFalse(self.saved.exists())

        self.phone.tool("prefs", "remove", "pwsPassPhrase")
        guest = self.guest("Guest")
        self.allow_and_see("Password shared")
        guest.wait_for_output('Guest: got the password of "Cabin" from Phone.\nGuest: needs nothing.')
        key = key_of("Cabin", "pine and larch")
        self.assertEqual(json.loads(self.saved.read_text()), {"network": "Cabin", "key": key})
        self.assertEqual(self.saved.stat().st_mode & 0o777, 0o600)

        self.phone.run("hotspot", "password", input="birch and alder")
        self.phone.run("hotspot", "on")
        friend = self.add("Friend", environment={"QUOLM_ETHER": self.phone.environment["QUOLM_ETHER"]})
        friend.run("hotspot", "remember", "Phone", input="birch and alder")
        wait_for(lambda: friend.run("hotspot", "join", "--network", "Phone", check=False).returncode == 0, "the join")
        traveller = self.guest("Traveller", network="Phone")
        self.allow_and_see("can now join your personal hotspot")
        hotspot_key = key_of("Phone", "birch and alder")
        self.assertEqual(json.loads(self.saved.read_text()), {"network": "Phone", "key": hotspot_key})

        self.assertEqual(self.outcomes(), [-6754, -6700, 0, 0])
        for secret in key, hotspot_key:
            self.assert_nowhere(secret, tap.output(), guest.output(), traveller.output())


class PasswordForABox(CardTest):
    def setUp(self):
        self.phone.run("device", "keychain", "add", "--group", "com.velmar.saved-passwords", "--service", "films.example",
                       "--account", "ada", input="correct horse")
        self.phone.run("device", "passcode", input=PASSCODE)

    def begin(self, name, *options):
        """Answers the box, and the code that it shows."""
        box = self.simulate("tv-box", "--name", name, "--ask-password", "https://films.example", *options)
        address = hashlib.sha256(name.encode()).hexdigest()[:12]
        found = self.phone.log().count("Found the device")
        self.ui("show", "ProximityAutoFillMainController", f"deviceAddress:text={address}")
        self.phone.wait_for_log("Found the device", found + 1)
        self.tap("Continue")
        box.wait_for_output("shows the PIN")
        self.wait_until_shown("page Scanner" if options else "page PINAuth")
        return box, re.search(r"shows the PIN (\d+)", box.output())[1]

    def end_with(self, text):
        self.wait_until_shown(text)
        self.tap("Done")
        self.wait_until_no_card()

    def test_with_a_typed_and_with_a_scanned_code(self):
        tap = self.phone.spawn("air", "tap", "--payloads")
        box, pin = self.begin("Refused")
        self.ui("type", pin)
        self.wait_until_shown("page Passcode")
        self.tap("Cancel")
        self.end_with("No password was sent")
        box.wait_for_output("(-6723)")

        for name, how, options in ("Typed", "type", []), ("Scanned", "scan", ["--scan"]):
            box, pin = self.begin(name, *options)
            self.ui(how, pin)
            wait_for(lambda: re.search("page Passcode|Choose a password", self.ui("look")), "the passcode or the picker")
            if "page Passcode" in self.ui("look"):  # else the grace period still holds
                self.ui("type", PASSCODE)
                self.ui("key", "return")
            self.tap("ada (films.example)")
            self.tap("Send Password")
            box.wait_for_output('got the user "ada" and the password "correct horse"')
            self.end_with("Password sent")
            self.assert_nowhere(pin, tap.output())
        self.assert_nowhere("correct horse", tap.output())


if __name__ == "__main__":
    unittest.main()
