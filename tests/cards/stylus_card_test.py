"""A stylus at a real tablet: it pairs in a card, and then shows its charge in a pill."""

import unittest

from cards import PROGRAMS, CardTest
from device import wait_for
from window import Window

PILL = "com.velmar.Vuvidir.Pillglass"
DATA = bytes(range(0x50, 0x60)).hex()
MIDDLE_OF_PILL = 200, 64


class StylusCard(Window, CardTest):
    programs = [*PROGRAMS, PILL]

    def test_pairs_and_shows_its_charge(self):
        self.phone = tablet = self.add("Tablet", device_class="tablet")
        tap = tablet.spawn("air", "tap", "--payloads")
        stylus = self.simulate("stylus", "--data", DATA, "--battery", "64", near="Tablet")
        self.wait_until_shown("Pair this stylus")
        self.tap("Pair")
        stylus.wait_for_output("paired with the passkey")
        self.wait_until_no_card()

        def attach_again(count):
            stylus.type("detach\nattach\n")
            self.wait_until_shown("64%")
            wait_for(lambda: "Velmar Quillo" not in self.ui("look"), "the pill's end")
            self.assertEqual(tablet.log().count("Pillglass - main"), count)

        attach_again(1)
        stylus.type("detach\n")
        stylus.wait_for_output("detached.", count=2)
        tablet.set_fact("screen", False)
        wait_for(lambda: PILL not in tablet.tool("programs"), "the end of the pill's program")
        tablet.set_fact("screen", True)
        attach_again(2)
        self.assert_nowhere(DATA, tap.output())

    def test_another_one_on_a_locked_tablet_asks_after_the_unlock(self):
        self.phone = tablet = self.add("Tablet", device_class="tablet")
        self.simulate("stylus", near="Tablet").wait_for_output("paired.")
        self.wait_until_no_card()
        tablet.set_fact("ui-locked", True)
        stylus = self.simulate("stylus", "--name", "Next", "--data", DATA, near="Tablet")
        self.wait_until_shown("Unlock to pair")
        tablet.set_fact("ui-locked", False)
        self.wait_until_shown("Tap to pair")
        self.assertNotIn("Unlock to pair", self.ui("look"))
        self.tap("Velmar Quillo")
        stylus.wait_for_output("paired with the passkey")

    def test_the_pill_takes_the_mouse(self):
        self.phone = self.add("Tablet", device_class="tablet", facts={"screen-size": "400x820", "less-motion": True},
                              environment={"DISPLAY": self.start_display()})
        self.simulate("stylus", near="Tablet").wait_for_output("paired.")
        self.wait_until_no_card()
        stylus = self.simulate("stylus", "--name", "Next", "--data", DATA, near="Tablet")
        self.wait_until_shown("Tap to pair")
        self.focus_window()
        self.catch_up()
        self.xdotool("mousemove", "--window", self.window, *MIDDLE_OF_PILL, "mousedown", 1, "sleep", 0.1, "mousemove_relative",
                     "--", 0, -20, "sleep", 0.1, "mousemove_relative", "--", 0, -20, "sleep", 0.1, "mouseup", 1)
        wait_for(lambda: "Tap to pair" not in self.ui("look"), "the pill's end")
        self.assertNotIn("didTapToPairQuillo", self.phone.log())

        stylus.type("detach\nattach\n")
        self.wait_until_shown("Tap to pair")
        self.repeat_until_logged("didTapToPairQuillo", "mousemove", "--window", self.window, *MIDDLE_OF_PILL, "click", 1)
        stylus.wait_for_output("paired with the passkey")

    def test_ends_at_once_on_a_phone(self):
        self.assertEqual(self.phone.run("device", "run", PILL).returncode, 0)
        self.phone.wait_for_log("Bail.")


if __name__ == "__main__":
    unittest.main()
