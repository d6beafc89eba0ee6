"""Every service of every program meets a client without entitlements, and one that sends arguments of wrong kinds."""

import contextlib
import functools
import os
import plistlib
import re
import sys
import unittest
from pathlib import Path

import kondu
from device import BIN_DIR, Device

ROOT = Path(__file__).resolve().parents[2]
ODD = [None, True, 7, -1, 0.5, "text", b"\0\xff", [[]], {"a": None}, kondu.Archived("Nonsense", {}), kondu.Date(1e300)]
DIED = re.compile(r".* has ended with status (?!0$).*", re.MULTILINE)


def built_manifests():
    return [plistlib.loads(file.read_bytes()) for file in BIN_DIR.glob("manifests/*.plist")]


@functools.cache
def methods():
    """The names on the wire of all calls in the sources."""
    names = set()
    for file in ROOT.rglob("*.cpp"):
        if "build" not in file.parts:
            names |= set(re.findall(r"^ +\{\"([\w:]+)\", \"\w*\", \w", text := file.read_text(), re.MULTILINE))
            for block in re.findall(r"^KONDU_INTERFACE\((.*?)\)\)$", text, re.MULTILINE | re.DOTALL):
                names |= {named or name for name, named in re.findall(r"\((\w+)(?:,\s*\.named\(\"([^\"]+)\"\))?", block)}
    return sorted(names)


class Services(unittest.TestCase):
    def lives_on(self, device, service, client, calls=()):
        """Whether the connection outlives these calls."""
        with kondu.connect(device.folder, service, client) as connection, contextlib.suppress(EOFError, BrokenPipeError, ConnectionResetError):
            for name, arguments in calls:
                connection.tell(name, *arguments)
            with self.assertRaises(kondu.Failure):
                connection.call("noSuchMethod")
            return True
        return False

    def test_all(self):
        python = os.path.realpath(sys.executable)
        rights = {key: value for manifest in built_manifests() for key, value in manifest.get("Entitlements", {}).items()}
        clients = [{"Identifier": "plain", "Program": python}, {"Identifier": "entitled", "Program": python, "Entitlements": rights}]
        services = [name for manifest in built_manifests() for name in manifest.get("Services", [])]
        self.assertGreater(len(services), 30)
        self.assertGreater(len(methods()), 300)
        facts = {"account": "ann@example.com"}  # without one courierd ends whenever it is idle
        with Device("Tablet", manifests=clients, facts=facts, device_class="tablet") as tablet:
            for service in services:
                self.lives_on(tablet, service, "plain", [(name, []) for name in methods()])
                if not self.lives_on(tablet, service, "entitled"):
                    continue  # it takes only certain programs
                for count in range(7):  # a call takes at most six
                    calls = [(name, (ODD * 2)[3 * count % 11:][:count]) for name in methods()]
                    if not self.lives_on(tablet, service, "entitled", calls):
                        for call in calls:
                            self.lives_on(tablet, service, "entitled", [call])
            self.assertEqual(DIED.findall(tablet.log()), [])


if __name__ == "__main__":
    unittest.main()
