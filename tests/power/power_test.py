"""`device power`, and a source that a real program publishes."""

import unittest

from device import Device, wait_for

WARDEND = "com.velmar.wardend"


def sources(device):
    return [" ".join(line.split()) for line in device.tool("power").splitlines()]


class Power(unittest.TestCase):
    def test_the_battery_is_set_and_a_published_source_goes_with_its_program(self):
        with Device(programs=[WARDEND]) as phone:
            self.assertEqual(sources(phone), ["Battery 100% plugged in InternalBattery"])
            phone.tool("power", "--level", 40, "--unplugged")
            battery = "Battery 40% on battery InternalBattery"
            for wrong in (["--level", 101], ["--plugged", "--unplugged"], ["--level", "half", "--plugged"]):
                self.assertEqual(phone.run("device", "power", *wrong, check=False).returncode, 2)
            self.assertEqual(sources(phone), [battery])
            self.assertIsNone(phone.process(WARDEND))

            probe = phone.spawn("probe", "power-source", "Pen", 75)
            probe.wait_for_output("published")
            self.assertEqual(sources(phone), [battery, "Pen 75% on battery Accessory Source"])
            self.assertIn('"Pen"', phone.tool("store", "com.velmar.powersources"))

            probe.kill()
            wait_for(lambda: sources(phone) == [battery], "the source to go")
            wait_for(lambda: not phone.process(WARDEND), "wardend to end")


if __name__ == "__main__":
    unittest.main()
