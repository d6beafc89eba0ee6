"""A phone sets up a new one, with real programs."""

import re
import subprocess
import unittest

from accounts import PASSWORD
from cards import PROGRAMS, CardTest
from device import wait_for

SETUP_RESULT = "QMTSharingProximityQuolmSetupResult"


class NewPhone(CardTest):
    programs = [*PROGRAMS, "com.velmar.hotspot"]

    def setUp(self):
        self.phone = self.add("Phone", facts={"account": "kim@example.com", "wifi-network": "Cabin"})
        self.phone.run("hotspot", "remember", "Cabin", input=PASSWORD)
        self.tap_on_air = self.phone.spawn("air", "tap", "--payloads")

    def code_of(self, new):
        new.wait_for_output("shows the code")
        return re.findall(r"shows the code (\d+)", new.output())[-1]

    def scan(self, code, tries):
        self.ui("scan", code)
        self.phone.wait_for_log("Visual Auth scanned code", tries)

    def records(self):
        """Each as protoc prints it."""
        decoded = subprocess.run(["protoc", "--decode_raw"], input=(self.phone.folder / "Metrics/records.pb").read_bytes(),
                                 capture_output=True, check=True).stdout.decode()
        return [entry for entry in decoded.split("\n}") if SETUP_RESULT in entry]

    def test_by_a_scanned_code(self):
        self.phone.set_preference("d2dmFTDemo", 1)
        saved = self.phone.folder / "new.json"
        new = self.simulate("new-phone", "--migrate", "--save", saved)
        self.tap("Continue")
        self.wait_until_shown("Scan the code on the new phone")
        code = self.code_of(new)
        wrong = "000001" if code == "000000" else "000000"
        for count in 1, 2, 3:
            self.scan(wrong, count)
            self.phone.wait_for_log("Prompt for PIN", count + 1)
        self.scan(code, 4)
        self.phone.wait_for_log("Visual Auth wait for next allowed time")

        def is_tried():
            for _ in range(2):
                self.phone.run("device", "ui", "scan", code, check=False)
            return self.phone.log().count("Try PIN") > 3
        wait_for(is_tried, "the throttle's end")
        self.wait_until_shown("now has your Wi-Fi")
        for page_before in "Show BackupSync UI", "FileTransfer progress":  # may have gone before anybody could look
            self.phone.wait_for_log(page_before)
        self.assertEqual(self.phone.log().count("Try PIN"), 4)
        for name in "Test1.txt", "Test2.txt", "Test3.txt":
            new.wait_for_output(f"got the file {name}, 5 bytes")
        (record,) = self.records()
        self.assertIn(" 4: 0\n", record)
        self.tap("Done")
        self.wait_until_no_card()

        key = re.search(r'"key":\s*"(\w+)"', saved.read_text())[1]
        self.assert_nowhere(key, self.tap_on_air.output(), new.output())
        self.assert_nowhere(code, self.tap_on_air.output())


if __name__ == "__main__":
    unittest.main()
