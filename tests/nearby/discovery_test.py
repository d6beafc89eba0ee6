"""Advertisements and sightings, with real devices. The stranger knows only docs/inside/nearby.md and docs/inside/ether.md."""

import random
import re
import signal
import unittest
import uuid
from pathlib import Path

import ether
from device import Device, wait_for

CONVEYD = "com.velmar.conveyd"
PROGRAMS = [CONVEYD, "com.velmar.courierd", "com.velmar.device", "com.velmar.probe", "com.velmar.probe.entitled"]
KIM = {"account": "kim@example.com"}
DOCUMENT = (Path(__file__).resolve().parents[2] / "docs/inside/nearby.md").read_text()
FIELDS = re.findall(r"^\| (\d+) \| `(\w+)` \| (\w+) \| (?:\d+-)?(\d+) \|", DOCUMENT, re.MULTILINE)
ADVERTISE = 1


def example(kind, size):
    """A value of that kind: its bytes, and how it is shown."""
    counting = bytes(range(1, size + 1))
    return {"flag": (b"\x01", "1"),
            "number": (counting, str(int.from_bytes(counting, "big"))),
            "text": ("Küche".encode(), "Küche"),
            "bytes": (counting, counting.hex()),
            "identifier": (counting, str(uuid.UUID(bytes=counting.ljust(16)[:16])).upper()),
            "battery": (bytes([128 + 80]), "80+")}[kind]


def resident_kib(process):
    return int(re.search(r"VmRSS:\s*(\d+)", Path(f"/proc/{process}/status").read_text())[1])


class Discovery(unittest.TestCase):
    def setUp(self):
        # The sanitizer's quarantine would look like growth.
        self.phone = self.enterContext(Device("Phone", PROGRAMS, facts={**KIM, "name": "Phone"}, environment={
            "QUOLM_LOG_LEVEL": "30", "ASAN_OPTIONS": "quarantine_size_mb=1"}))
        self.ether = self.phone.environment["QUOLM_ETHER"]
        self.desk = self.enterContext(Device("Desk", PROGRAMS, environment={"QUOLM_ETHER": self.ether},
                                             facts={**KIM, "name": "Desk", "model-code": "Vantor30,1"}))

    def wait_for_rows(self, *rows, options=("--all",)):
        listed = []

        def shown():
            listed[:] = [" ".join(line.split()) for line in self.phone.tool("nearby", *options).splitlines()]
            return listed == list(rows)
        try:
            wait_for(shown)
        finally:
            self.assertEqual(listed, list(rows))

    def test_things_and_own_devices_for_people(self):
        desk = "Desk own device -55 dBm Vantor30,1 activity=7"
        self.wait_for_rows(desk, options=())
        buds = self.phone.spawn("air", "advertise", "Buds", 7, "pid=24594", "lc=0")
        self.phone.run("air", "distance", "Phone", "Buds", 0.3)
        self.wait_for_rows(desk, "Buds type 7 -45 dBm lc=0 pid=24594")

        follower = self.phone.spawn("device", "nearby", "--all", "--follow")
        probe = self.phone.spawn("probe+", "discover", 2, "--changes", 1)
        follower.wait_for_output("pid=24594")
        probe.wait_for_output("'Buds' -45 dBm")
        buds.type("lc=300\nname=Kim's buds lc=1 pid= battery=80+\n")
        buds.wait_for_output("Not changed: The value does not fit the field 'lc'")
        follower.wait_for_output("Kim's buds   type 7       -45 dBm   battery=80+ lc=1\n")
        probe.wait_for_output("changed 1")
        self.assertIn("Scanning type 7 for ", state := self.phone.run("probe+", "state").stdout)
        self.assertIn("Advertising nearby info every 1.0 s: activity=7", state)

        self.phone.signal(CONVEYD, signal.SIGKILL)
        probe.wait_for_output("found", 2)
        self.assertEqual([line.split()[0] for line in probe.output().splitlines()],
                         ["discovering", "found", "changed", "lost", "interrupted", "found"])
        for process in buds, follower:
            process.send_signal(signal.SIGINT)
            self.assertEqual(process.finish(), 0)

        self.assertEqual(self.phone.run("probe+", "alert", 1).stdout, "this device alerts\n")
        self.desk.set_fact("activity-level", 9)
        wait_for(lambda: self.phone.run("probe+", "alert", 1).stdout == "another device alerts\n")
        for command in ["alert"], ["discover", 1]:
            self.assertEqual(self.phone.run("probe", *command, check=False).stdout, "error -6768\n")
        self.assertIn("there is no field 'lid'", self.phone.run("air", "advertise", "X", 7, "lid=1", check=False).stderr)

    def test_a_strangers_bytes(self):
        desk = "Desk own device -55 dBm Vantor30,1 activity=7"
        self.wait_for_rows(desk)
        identifier = str(uuid.uuid4()).upper()
        line = self.enterContext(ether.Line(self.ether, {"id": identifier, "name": "Python", "bluetooth-id": identifier}))

        def advertise(kind, data):
            line.send(ether.AIR, ADVERTISE, {"kind": kind, "data": data, "interval": 0.1}, channel=kind)

        # Every field of the document, spread over the four types.
        self.assertGreater(len(FIELDS), 30)
        rows = []
        for place, kind in enumerate([16, 17, 18, 7]):
            data, shown = b"", {}
            for number, key, value_kind, size in FIELDS[place::4]:
                value, shown[key] = example(value_kind, int(size))
                data += bytes([int(number), len(value)]) + value
            advertise(kind, data)
            name = shown.pop("name", identifier)
            rows.append(f"{name} type {kind} -55 dBm " + " ".join(f"{key}={shown[key]}" for key in sorted(shown)))
        self.wait_for_rows(desk, *rows)

        probe = self.phone.spawn("probe+", "discover", 0x1FFD3, "--changes", 9)
        probe.wait_for_output("'Desk'")
        conveyd = self.phone.process(CONVEYD)
        chance = random.Random(14)

        def nonsense(rounds, mark):
            for _ in range(rounds):
                data = b""
                for _ in range(chance.randrange(12)):
                    size = chance.choice([0, 1, 1, 2, 6, 9, 16, 70])
                    data += bytes([int(chance.choice(FIELDS)[0]), size]) + chance.randbytes(size)
                advertise(chance.choice([7, 16, 17, 18]), chance.choice([data, data[:-1], chance.randbytes(len(data))]))
            advertise(7, bytes([16, len(mark)]) + mark.encode())
            probe.wait_for_output(mark)
            return resident_kib(conveyd)

        before = nonsense(500, "warm")
        self.desk.set_fact("name", "Table")
        growth = nonsense(3000, "over") - before
        probe.wait_for_output("'Table'")
        self.assertLess(growth, 16 << 10)
        self.assertEqual(self.phone.process(CONVEYD), conveyd)
        self.assertNotRegex(probe.output(), r"[\x00-\x09\x0b-\x1f\x7f-\x9f]")


if __name__ == "__main__":
    unittest.main()
