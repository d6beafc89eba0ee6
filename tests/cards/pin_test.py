"""The PIN card with real programs: by `device ui`, in a window with keys alone, and through a screen reader."""

import re
import unittest

from cards import CardTest
from window import ScreenReader


class PINCard(ScreenReader, CardTest):
    def bring_box(self):
        self.box = self.simulate("tv-box", "--pair")
        self.wait_until_shown("Pair with this TV box")

    def shown_pin(self):
        self.box.wait_for_output("shows the PIN")
        self.wait_until_shown("page Auth")
        return re.findall(r"shows the PIN (\d+)", self.box.output())[-1]

    def test_the_test_modes(self):
        for flags, result in ("1", "Paired"), ("2", "-6722"):
            self.ui("test", "ppui", flags)
            self.tap("Pair")
            self.assertNotEqual(self.phone.run("device", "ui", "tap", "Pair", check=False).returncode, 0)
            self.wait_until_shown("page Auth")
            self.ui("type", "1234")
            self.wait_until_shown("That code is wrong")
            self.ui("type", "7315")
            self.wait_until_shown(result)
            self.tap("doneButton")
            self.wait_until_no_card()

    def test_a_wrong_pin_and_the_right_one(self):
        tap = self.phone.spawn("air", "tap")
        self.bring_box()
        self.tap("Pair")
        self.ui("type", "0001" if self.shown_pin() == "0000" else "0000")
        self.wait_until_shown("That code is wrong")
        pin = self.shown_pin()
        self.ui("type", pin)
        self.wait_until_shown("Paired")
        self.box.wait_for_output("is paired with Phone")
        self.assertEqual(self.phone.log().count("Prompt for PIN: 0x10000"), 1)
        self.assert_nowhere(pin, tap.output())

    def test_with_keys_alone(self):
        self.phone = self.add("Phone", facts={"less-motion": True}, environment={"DISPLAY": self.start_display()})
        self.bring_box()
        self.focus_window()
        self.repeat_until_logged("Pair button", "key", "shift+Tab", "Tab", "Return")
        self.press(*self.shown_pin())
        self.box.wait_for_output("is paired with Phone")
        self.wait_until_shown("Paired")
        self.press_button()
        self.wait_until_no_card()

    def test_the_test_mode_with_keys_alone(self):
        self.phone = self.add("Phone", facts={"less-motion": True}, environment={"DISPLAY": self.start_display()})
        self.ui("test", "ppui", "1")
        self.focus_window()
        self.repeat_until_logged("Pair button", "key", "shift+Tab", "Tab", "Return")
        self.wait_until_shown("page Auth")
        for code, answer in ("1234", "That code is wrong"), ("7315", "Paired"):
            self.press(*code)
            self.wait_until_shown(answer)
        self.press_button()
        self.wait_until_no_card()

    def test_through_a_screen_reader(self):
        self.phone = self.add("Phone", environment=self.start_screen_reader())
        self.bring_box()
        self.find("dialog", "Pair with this TV box")
        self.find("heading", "Pair with this TV box")
        self.press_item("button", "Pair")
        self.find("text", "0 of 4")


if __name__ == "__main__":
    unittest.main()
