"""What a power cut leaves at a receiver, on a disk of its own. Whoever may not mount one skips this."""

import os
import subprocess
import unittest

from beamers import Beamers, start_receiving
from device import wait_for
from isolation import enter_own_network

MAY_MOUNT = os.access("/dev/loop-control", os.W_OK)


@unittest.skipUnless(MAY_MOUNT, "this user may not mount a disk")
class PowerCut(Beamers):
    def test_what_the_sender_was_told_is_there_stays(self):
        self.desk = self.start_device("Desk")
        disk, image, cut_off = (self.desk.scratch / name for name in ("disk", "image", "cut-off"))
        disk.mkdir()
        subprocess.run(["truncate", "--size=64M", image], check=True)
        subprocess.run(["/sbin/mkfs.ext4", "-q", image], check=True)
        subprocess.run(["mount", "-o", "loop", image, disk], check=True)
        self.addCleanup(subprocess.run, ["umount", "--lazy", disk])

        sofa = self.start_device("Sofa", {"downloads": str(disk)})
        start_receiving(sofa, "--yes")
        file = self.write("trip.mp4", os.urandom(5_000_000))
        self.send(file)
        subprocess.run(["cp", image, cut_off], check=True)

        sofa.stop()
        subprocess.run(["umount", disk], check=True)
        subprocess.run(["mount", "-o", "loop", cut_off, disk], check=True)
        sofa.start()
        start_receiving(sofa)
        wait_for((disk / "trip.mp4").exists, "the file", 20)
        self.assertEqual((disk / "trip.mp4").read_bytes(), file.read_bytes())


if __name__ == "__main__":
    if MAY_MOUNT:
        enter_own_network(mounts_disks=True)
    unittest.main()
