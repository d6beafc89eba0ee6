"""Devices whose disk was full before they started."""

import contextlib
import os
import subprocess
import tempfile
import unittest
from pathlib import Path

from device import Device
from isolation import enter_own_network


class FullDisk(unittest.TestCase):
    def setUp(self):
        self.volume = self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-"))
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=4m", "tmpfs", self.volume], check=True)
        self.addCleanup(subprocess.run, ["umount", "--lazy", self.volume], check=True)
        self.addCleanup(setattr, tempfile, "tempdir", None)
        tempfile.tempdir = self.volume

    def fill(self):
        filling = Path(self.volume, "filling")
        with contextlib.suppress(OSError), filling.open("wb", buffering=0) as file:
            while file.write(bytes(4096)):
                pass
        return filling

    def test_the_device_can_be_locked(self):
        phone = self.enterContext(Device("Phone", ["com.velmar.device"]))
        phone.stop()
        for room in phone.folder.rglob("urgent-facts.plist"):
            room.unlink()
        self.fill()
        phone.start()
        self.assertEqual(phone.tool("get", "ui-locked"), "no")
        phone.tool("lock")
        self.assertEqual(phone.tool("get", "ui-locked"), "yes")

    def test_the_device_can_be_locked_where_no_file_can_be_made(self):
        with Device("Phone", ["com.velmar.device"]) as phone:
            phone.run("device", "passcode", input="1234\n")
            volume = os.statvfs(self.volume)
            files = f"nr_inodes={volume.f_files - volume.f_ffree}"
            subprocess.run(["mount", "-o", f"remount,{files}", "tmpfs", self.volume], check=True)
            phone.tool("lock")
            self.assertEqual(phone.tool("get", "ui-locked"), "yes")
            self.assertEqual(phone.tool("lock-state"), "locked")

    def test_a_device_that_could_not_be_made_is_made_in_full_the_next_time(self):
        watch = Device("Watch", ["com.velmar.device"], device_class="watch")
        self.addCleanup(watch.close)
        for pages in range(3):
            filling = self.fill()
            os.truncate(filling, filling.stat().st_size - 4096 * pages)
            watch.run("device", "start", "--class", "watch", check=False)
            filling.unlink()
        watch.run("device", "stop", check=False)
        with watch:
            self.assertEqual(watch.tool("get", "wrist"), "on")
            self.assertEqual(watch.tool("get", "name"), "Watch")
            self.assertEqual(watch.tool("prefs", "get", "EnableDemoMode"), "yes")

    def test_a_file_beyond_the_limit_on_sizes_is_an_error_and_ends_no_program(self):
        with Device("Phone", ["com.velmar.device"], prefix=["prlimit", "--fsize=1000000"]) as phone:
            item = "device", "keychain", "add", "--service", "films"
            self.assertEqual(phone.run(*item, input="x" * 2_000_000, check=False).returncode, 1)
            phone.run(*item, input="x")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
