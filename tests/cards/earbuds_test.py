"""The cards of earbuds and headphones with real programs."""

import re
import shutil
import subprocess
import unittest

from cards import CardTest
from device import built_manifests, wait_for
from window import Window

PAIRING_RESULT, STATUS_RESULT = "QMTSharingProximityPairingResult", "QMTSharingProximityStatusResult"


class EarbudCards(Window, CardTest):
    def records(self, record_class):
        """Each as protoc prints it."""
        decoded = subprocess.run(["protoc", "--decode_raw"], input=(self.phone.folder / "Metrics/records.pb").read_bytes(),
                                 capture_output=True, check=True).stdout.decode()
        return [entry for entry in decoded.split("\n}") if record_class in entry]

    def close_lid(self, buds):
        seen = self.phone.log().count("Re-enable trigger on lid close")
        buds.type("close\n")
        self.phone.wait_for_log("Re-enable trigger on lid close", seen + 1)
        self.wait_until_no_card()

    def test_new_earbuds_pair_and_stay_paired(self):
        buds = self.simulate("earbuds")
        self.wait_until_shown("page Pair")
        self.close_lid(buds)
        buds.type("open\n")
        self.tap("Connect")
        buds.wait_for_output("Paired with Phone")
        self.wait_until_shown("80")
        self.wait_until_shown("50")
        self.tap("Done")
        self.wait_until_no_card()
        closed, paired = self.records(PAIRING_RESULT)
        self.assertRegex(closed, r"(?s)3: 0\n.* 5: 1\n")
        self.assertRegex(paired, r"(?s)3: 1\n.* 5: 0\n")

        self.close_lid(buds)
        buds.type("open\n")
        self.wait_until_shown("page StatusMovie")
        buds.kill()
        self.phone.stop()
        self.phone.start()
        self.simulate("earbuds").wait_for_output("lid open, paired")
        self.wait_until_shown("page StatusMovie")

    def test_headphones_refuse(self):
        band = self.simulate("headphones", "--refuse")
        self.tap("Connect")
        self.tap("Try Again")
        band.wait_for_output("refused to pair with Phone", 2)
        self.wait_until_shown("Connection failed")

    def test_the_status_pages(self):
        buds = self.simulate("earbuds", "--paired", "--battery", "50,45,80")
        self.wait_until_shown("page StatusMovie")
        for levels, page in ("50,20,80", "StatusSplitCase"), ("50,50,80", "StatusCombinedCase"):
            buds.type(f"battery {levels}\n")
            self.wait_until_shown("page " + page)
        self.close_lid(buds)
        (record,) = self.records(STATUS_RESULT)
        self.assertIn(" 5: 6\n", record)

        self.simulate("earbuds", "--mismatch", "--name", "Odd")
        self.wait_until_shown("page BudletMismatch")

    def test_without_assets(self):
        self.phone.set_fact("assets", "silent")
        buds = self.simulate("earbuds")
        self.wait_until_shown("page Pair")
        self.assertIn("Budling-Case-Open", self.ui("look", "--json"))
        self.assertIn("Get Stowcast timeout", self.phone.log())
        self.tap("Connect")
        buds.wait_for_output("Paired with Phone")

    @unittest.skipUnless("com.velmar.facelith" in built_manifests(), "nothing draws")
    def test_the_film_moves_in_a_window(self):
        display = self.start_display()
        self.phone = self.add("Phone", environment={"DISPLAY": display})
        self.ui("test", "pstat")
        self.focus_window()

        grabber = self.phone.spawn(shutil.which("ffmpeg"), "-loglevel", "error", "-f", "x11grab", "-draw_mouse", 0, "-framerate", 10,
                                   "-i", display, "-f", "framemd5", "-flush_packets", 1, "-")
        # Far more than the rising card and the clock account for.
        wait_for(lambda: len(set(re.findall(r"[0-9a-f]{32}\n", grabber.output()))) >= 12, "twelve different frames")


if __name__ == "__main__":
    unittest.main()
