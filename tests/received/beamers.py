"""Desk, which sends, and Sofa, which receives. Needs `enter_own_network()` first."""

import subprocess
import unittest

from device import Device, wait_for

CONVEYD = "com.velmar.conveyd"


class Beamers(unittest.TestCase):
    def start_device(self, name, facts=None, **options):
        return self.enterContext(Device(name, facts={"name": name, **(facts or {})}, **options))

    def write(self, name, content):
        path = self.desk.scratch / name
        path.parent.mkdir(exist_ok=True)
        path.write_bytes(content.encode() if isinstance(content, str) else content)
        return path

    def send(self, *words, to="Sofa", **options):
        return self.desk.run("beam", "send", *words, "--to", to, **options).stdout

    def assert_saved(self, device, originals):
        """Downloads holds each of them once, byte for byte, and nothing else."""
        downloads = device.folder / "Downloads"
        wanted = sorted(path.name for path in originals)
        try:
            wait_for(lambda: names_in(downloads) == wanted)
        finally:
            self.assertEqual(names_in(downloads), wanted)
        for path in originals:
            subprocess.run(["diff", "-r", path, downloads / path.name], check=True)


def names_in(folder, pattern="*"):
    """Without the folder of transfers, which goes a moment after the last one."""
    return sorted(path.name for path in folder.glob(pattern) if path.name != "com.velmar.Flicket")


def start_receiving(device, *options):
    receiver = device.spawn("beam", "receive", *options)
    receiver.wait_for_output("Press Ctrl-C to end.")
    return receiver


def write_script(path, text):
    path.parent.mkdir(exist_ok=True)
    path.write_text("#!/bin/sh\n" + text + "\n")
    path.chmod(0o755)
    return path
