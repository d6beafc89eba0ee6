"""The cards of profiles, home accessories and the speaker's update, with real programs."""

import re
import unittest
from pathlib import Path

from cards import CardTest

ACCESSORY = "com.velmar.home://a/s?n=Lamp"


class SmallSetupCards(CardTest):
    def test_a_profile_arrives_byte_for_byte(self):
        profile = self.phone.folder / "work.profile"
        profile.write_bytes(bytes(range(256)) * 1000)
        box = self.simulate("tv-box", "--ready", "--name", "Box")
        asked = self.phone.spawn("device", "setup", "profile", profile, "--tv-boxes")
        self.tap("Box")
        self.tap("OK")
        self.assertEqual(asked.finish(), 0)
        box.wait_for_output("keeps a profile of 256000 bytes in ")
        kept = Path(re.search(r" bytes in (.+)\.\n", box.output())[1])
        self.assertEqual(kept.read_bytes(), profile.read_bytes())

        self.wait_until_no_card()
        cancelled = self.phone.spawn("device", "setup", "profile", profile)
        self.tap("Cancel")
        self.assertEqual(cancelled.finish(), 1)
        self.assertIn("No device was chosen", cancelled.output())

    def test_the_home_app_is_restored_and_opened_once(self):
        self.phone.tool("app", "remove", "com.velmar.Home")
        self.phone.tool("setup", "accessory", ACCESSORY)
        self.tap("Set Up")
        self.phone.wait_for_log("Restored Home app")
        self.wait_until_no_card()
        self.assertEqual(self.phone.tool("app", "opened").count(ACCESSORY), 1)

    def test_the_update_settings_open_after_the_card(self):
        self.ui("show", "RoomelUpdateMainController", "colorCode=1")
        self.tap("Check for Update")
        self.wait_until_no_card()
        self.phone.wait_for_log("Open settings: 'settings:page=General&path=SOFTWARE_UPDATE_LINK'")
        self.assertIn("SOFTWARE_UPDATE_LINK", self.phone.tool("app", "opened"))


if __name__ == "__main__":
    unittest.main()
