"""A real tablet pairs `air simulate stylus`; probes play the card and the pill."""

import signal
import unittest

from device import Device, wait_for

CONVEYD, CARD, PILL, OTHER = ("com.velmar.conveyd", "com.velmar.Cardstage", "com.velmar.Vuvidir.Pillglass",
                              "com.velmar.Cardstage.not")
DATA = bytes(range(32)).hex()


class Stylus(unittest.TestCase):
    def test_pairs_once_conveyd_is_back_and_tells_nobody_its_data(self):
        tablet = self.enterContext(Device(
            "Tablet", [CONVEYD, "com.velmar.plinthos", "com.velmar.wardend", "com.velmar.device"],
            [{"Identifier": name, "Program": "probe"} for name in (CARD, PILL, OTHER)], device_class="tablet",
            facts={"name": "Tablet", "hold-cards": True}, environment={"QUOLM_LOG_PRIVATE": "1"}))

        def play(identifier):
            return tablet.spawn("device", "run", identifier, "stylus-ui")

        def cards():
            return tablet.tool("ui", "alerts").count("Cardstage.R509SetupViewControllerProxy")

        play(PILL)
        other = play(OTHER)
        tablet.wait_for_log(f"shouldAcceptNewConnection: false. ({OTHER})")
        wait_for(lambda: "Tablet" in tablet.run("air", "list").stdout)
        tap = tablet.spawn("air", "tap", "--payloads")
        stylus = tablet.spawn("air", "simulate", "stylus", "--near", "Tablet", "--data", DATA, "--battery", "64")
        wait_for(cards, "the card")

        tablet.signal(CONVEYD, signal.SIGKILL)
        tablet.wait_for_log("Got same accessoryUID for this attach. Ignoring.")
        wait_for(lambda: not cards(), "the card's end")
        stylus.type("detach\nattach\n")
        wait_for(cards, "a new card")
        card = play(CARD)
        card.wait_for_output("showPairingSuccess")
        stylus.wait_for_output(f"paired with the key 72{DATA[:32]}63{DATA[32:]}.")
        tablet.wait_for_log("Finished!!!")

        self.assertEqual(card.output().split(), ["showPairingStarted", "showPairingSuccess"])
        self.assertEqual(other.output(), "")
        self.assertIn(tablet.tool("prefs", "get", "hasEverShownEduUI", "--domain", CONVEYD), ("yes", "true"))
        wait_for(lambda: "64%" in tablet.tool("power"), "its battery")
        tap.wait_for_output("attachment")
        self.assertNotIn(DATA[8:32], (tablet.log() + tap.output()).lower().replace(" ", ""))
        stylus.kill()
        wait_for(lambda: "Stylus" not in tablet.tool("power"), "its battery to go")


if __name__ == "__main__":
    unittest.main()
