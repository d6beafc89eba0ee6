"""The card that sets up a speaker, with real programs."""

import json
import re
import unittest

from accounts import AccountServer
from cards import PROGRAMS, CardTest
from device import wait_for

PASSWORD = "pine and larch"


class SpeakerCard(CardTest):
    programs = [*PROGRAMS, "com.velmar.hotspot"]

    def setUp(self):
        self.phone = self.add("Phone", facts={"account": "ada@example.com", "location-services": False})
        self.phone.run("hotspot", "remember", "Cabin", input=PASSWORD)
        self.phone.tool("set", "wifi-network", "Cabin")

    def walk(self, *pages_and_buttons):
        for page, button in pages_and_buttons:
            self.wait_until_shown(f"page {page}")
            self.tap(button)

    def type_code_of(self, speaker):
        self.wait_until_shown("page VexaPasscode")
        code = wait_for(lambda: re.search(r"says the code (\d{4})", speaker.output()), "the spoken code")[1]
        # The field opens once the speaker has finished speaking.
        wait_for(lambda: self.phone.run("device", "ui", "type", code, check=False).returncode == 0, "the field for the code")
        return code

    def test_a_person_sets_up_two_speakers_as_a_pair(self):
        tap = self.phone.spawn("air", "tap", "--payloads")
        files = [self.phone.folder.parent / f"{name}.json" for name in ("First", "Second")]
        first = self.simulate("speaker", "--name", "First", "--save", files[0])
        self.tap("Set Up")
        self.wait_until_shown("page VexaPasscode")
        self.tap("Close")
        self.tap("Cancel")
        codes = [self.type_code_of(first)]
        self.walk(("Location", "Turn On"), ("HomePickerUI", "Continue"), ("RoomPickerUI", "Choose Another Home"),
                  ("HomePickerUI", "Continue"), ("RoomPickerUI", "Continue"), ("PersonalRequests", "Turn On"),
                  ("Terms", "Agree"), ("ShareSettingsCombined", "Agree"))
        self.phone.wait_for_log("Show Vexa ask me UI")  # it goes by itself
        self.walk(("DoneUI", "Done"))
        self.wait_until_no_card()
        saved = json.loads(files[0].read_text())
        self.assertEqual((saved["account"], saved["network"], saved["room"]), ("ada@example.com", "Cabin", "Living Room"))

        self.phone.tool("set", "screen", "no")
        self.phone.tool("set", "screen", "yes")
        second = self.simulate("speaker", "--name", "Second", "--save", files[1])
        self.tap("Set Up")
        codes.append(self.type_code_of(second))
        self.walk(("HomePickerUI", "Continue"), ("RoomPickerUI", "Continue"),
                  ("StereoPairEnable", "Use as a Stereo Pair"), ("StereoPairPicker", "Left"),
                  ("PersonalRequests", "Not Now"), ("Terms", "Agree"), ("ShareSettingsCombined", "Agree"))
        wait_for(files[1].exists, "what the second speaker keeps")
        self.assertEqual(json.loads(files[1].read_text())["stereo"], "left")
        for secret in [*codes, saved["key"]]:
            self.assert_nowhere(secret, tap.output())

    def test_a_missing_network_leads_to_its_settings(self):
        self.ui("test", "r417ui-nowifi")
        self.tap("Set Up")
        self.walk(("WiFiError", "Open Wi-Fi Settings"))
        self.wait_until_shown("Set up the speaker later")
        self.assertNotIn("settings:page=WIFI", self.phone.tool("app", "opened"))
        self.tap("OK")
        self.wait_until_no_card()
        wait_for(lambda: "settings:page=WIFI" in self.phone.tool("app", "opened"), "the Wi-Fi settings")

    def test_the_terms_come_from_the_account_server(self):
        server = self.enterContext(AccountServer())
        server.add("ada@example.com")
        self.phone.tool("account", "sign-out")
        server.sign_in(self.phone, "ada@example.com", wait=False)
        self.phone.tool("set", "account-must-accept-terms", "yes")
        self.phone.set_preference("testParams", "0x40000")
        self.ui("test", "r417ui")
        self.tap("Set Up")
        self.walk(("Terms", "Read the terms"))
        self.wait_until_shown("A simulated speaker that breaks")
        self.tap("Agree")
        self.wait_until_shown("page ShareSettings")
        self.assertEqual([each["request"] for each in server.requests() if "erms" in each["request"]],
                         ["terms", "agreeToTerms"])
        self.assertEqual(self.phone.tool("get", "account-must-accept-terms").strip(), "no")


if __name__ == "__main__":
    unittest.main()
