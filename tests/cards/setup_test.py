"""The setup and repair cards with real programs."""

import json
import re
import unittest

from cards import PROGRAMS, CardTest, key_of
from device import built_manifests, wait_for
from own_devices import KIM, wait_until_acquainted
from window import Window

PASSWORD = "pine and larch"
FIRST_BUTTON = 200, 763


class SetupCards(Window, CardTest):
    programs = [*PROGRAMS, "com.velmar.hotspot"]

    def add_phone(self, name="Phone", **options):
        phone = self.add(name, facts={**KIM, "wifi-network": "Cabin"}, **options)
        phone.run("hotspot", "remember", "Cabin", input=PASSWORD)
        phone.run("device", "passcode", input="2580")
        phone.set_fact("homes", [{"name": "My Home"}, {"name": "Lake House", "rooms": [{"name": "Porch"}]}])
        return phone

    def bring_box(self):
        self.saved = self.phone.scratch / "box.json"
        self.box = self.simulate("tv-box", "--save", self.saved)
        self.wait_until_shown("Set up this TV box")

    def shown_code(self):
        self.box.wait_for_output("shows the code")
        self.wait_until_shown("page Auth")
        return re.findall(r"shows the code (\d+)", self.box.output())[-1]

    def check_saved(self, home, room):
        self.box.wait_for_output("is set up")
        saved = json.loads(self.saved.read_text())
        self.assertEqual([saved[key] for key in ("account", "network", "key", "home", "room")],
                         [KIM["account"], "Cabin", key_of("Cabin", PASSWORD), home, room])

    def test_a_tv_box(self):
        self.phone = self.add_phone()
        tap = self.phone.spawn("air", "tap", "--payloads")
        self.bring_box()
        self.tap("Set Up")
        code = self.shown_code()
        self.ui("type", "0001" if code == "0000" else "0000")
        self.wait_until_shown("That code is wrong")
        self.ui("type", code)
        for page, row in ("HomePickerUI", "Lake House"), ("RoomPickerUI", "Porch"):
            self.wait_until_shown("page " + page)
            self.tap(row)
            self.tap("Continue")
        self.wait_until_shown("The TV box is ready")
        self.check_saved("Lake House", "Porch")
        self.tap("Done")
        self.wait_until_no_card()
        for secret in code, key_of("Cabin", PASSWORD):
            self.assert_nowhere(secret, tap.output(), self.box.output() if len(secret) > 4 else "")

    @unittest.skipUnless("com.velmar.facelith" in built_manifests(), "nothing draws")
    def test_a_tv_box_in_a_window(self):
        self.phone = self.add_phone(environment={"DISPLAY": self.start_display()})
        self.phone.set_fact("less-motion", True)
        self.bring_box()
        self.focus_window()
        self.repeat_until_logged("Start button", "mousemove", "--window", self.window, *FIRST_BUTTON, "click", 1)
        self.press(*self.shown_code())
        self.wait_until_shown("page HomePickerUI")
        self.press("shift+Tab", "Down")
        self.press("Tab", "Return")
        self.wait_until_shown("page RoomPickerUI")
        self.press_button()
        self.wait_until_shown("The TV box is ready")
        self.check_saved("Lake House", "Porch")
        self.catch_up()
        self.xdotool("mousemove", "--window", self.window, *FIRST_BUTTON, "click", 1)
        self.wait_until_no_card()

    def test_two_phones_and_one_tv_box(self):
        self.phone = self.add_phone()
        other = self.add_phone("Other", environment={"QUOLM_ETHER": self.phone.environment["QUOLM_ETHER"]})
        self.bring_box()
        self.phone.run("air", "distance", "Other", "TV Box", "0.3")
        wait_for(lambda: "Set up this TV box" in other.tool("ui", "look"), "the other phone's card")
        self.tap("Set Up")
        self.ui("type", self.shown_code())
        other.wait_for_log("Auto-dismissing on setup started")
        wait_for(lambda: other.tool("ui", "alerts", "--json").strip() == "[]", "the end of the other phone's card")
        self.wait_until_shown("page HomePickerUI")

    def test_a_speaker_is_repaired_with_and_without_the_card(self):
        self.phone = self.add_phone(device_class="phone")
        speaker = self.add("Speaker", device_class="audio-accessory", facts=KIM,
                           environment={"QUOLM_ETHER": self.phone.environment["QUOLM_ETHER"]})
        wait_until_acquainted(self.phone, speaker)
        self.phone.run("air", "distance", "Phone", "Speaker", "0.3")
        watcher = speaker.spawn("noteutil", "watch", "--notify", "com.velmar.sharing.problems")
        watcher.wait_for_output("watching")

        def become(state):
            wait_for(lambda: watcher.output().split()[-1] == f"state={state}", f"the problems {state:#x}")

        speaker.set_fact("follow-up-items", ["x-wifi"])
        self.phone.wait_for_log("Repair completed")
        become(0)
        self.assertEqual(self.ui("alerts", "--json").strip(), "[]")

        self.phone.set_preference("saRepairSilent", 0)
        speaker.set_fact("follow-up-items", ["x-wifi", "x-nimbrel"])
        become(0x13)
        self.phone.tool("setup", "repair", "Speaker")
        self.tap("Repair")
        self.wait_until_shown("The speaker works again")
        become(0)


if __name__ == "__main__":
    unittest.main()
