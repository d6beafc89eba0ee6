"""A device whose disk was full before it started."""

import contextlib
import subprocess
import tempfile
import unittest
from pathlib import Path

from device import Device
from isolation import enter_own_network


class FullDisk(unittest.TestCase):
    def test_the_device_can_be_locked(self):
        volume = self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-"))
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=4m", "tmpfs", volume], check=True)
        self.addCleanup(subprocess.run, ["umount", "--lazy", volume], check=True)
        self.addCleanup(setattr, tempfile, "tempdir", None)
        tempfile.tempdir = volume
        phone = self.enterContext(Device("Phone", ["com.velmar.device"]))
        phone.stop()
        for room in phone.folder.rglob("urgent-facts.plist"):
            room.unlink()
        with contextlib.suppress(OSError), Path(volume, "filling").open("wb", buffering=0) as filling:
            while filling.write(bytes(4096)):
                pass
        phone.start()
        self.assertEqual(phone.tool("get", "ui-locked"), "no")
        phone.tool("lock")
        self.assertEqual(phone.tool("get", "ui-locked"), "yes")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
