"""Streams between two real devices of one account, as other programs see them."""

import filecmp
import os
import subprocess
import tempfile
import unittest
from pathlib import Path

from accounts import AccountServer, account_of
from avahi import avahi_daemon
from device import Device, wait_for
from isolation import enter_own_network


ANN = "ann@example.com"
SIZE = 64 << 20


def published_ports():
    browse = ["timeout", "10", "avahi-browse", "-rpt", "_kinvale._tcp"]
    rows = subprocess.run(browse, text=True, capture_output=True).stdout.splitlines()
    return {(fields[3], int(fields[8])) for fields in (row.split(";") for row in rows) if fields[0] == "="}


class Streams(unittest.TestCase):
    def offer(self, phone, *options):
        offering = phone.spawn("probe", "offer-stream", "notes", *options)
        offering.wait_for_output("}")
        return offering, offering.output().strip()

    def test_between_two_devices_of_one_account(self):
        folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.enterContext(avahi_daemon(folder))
        server = self.enterContext(AccountServer())
        server.add(ANN)
        phone, desk = (self.enterContext(Device(name)) for name in ("phone", "desk"))
        for device in (phone, desk):
            server.sign_in(device, ANN)
            (device.scratch / "out").write_bytes(os.urandom(SIZE))
        self.assertEqual(published_ports(), set())

        offering, ticket = self.offer(phone, "--send", phone.scratch / "out", "--save", phone.scratch / "in")
        [(_, port)] = wait_for(published_ports, "the service to be published")
        self.assertEqual(port, 8771)
        stranger = subprocess.run(["openssl", "s_client", "-quiet", "-connect", f"127.0.0.1:{port}"],
                                  input=b"\x01\0\0\0\0", capture_output=True, timeout=60)
        self.assertIn(b"com.velmar.krds.velmarid", stranger.stderr)
        self.assertEqual(stranger.stdout, b"")

        opening = desk.spawn("probe", "open-stream", ticket, "--send", desk.scratch / "out", "--save", desk.scratch / "in",
                             "--close-after", SIZE)
        self.assertEqual((opening.finish(), offering.finish()), (0, 0), opening.output() + offering.output())
        self.assertTrue(filecmp.cmp(phone.scratch / "out", desk.scratch / "in", shallow=False))
        self.assertTrue(filecmp.cmp(desk.scratch / "out", phone.scratch / "in", shallow=False))

        offering, ticket = self.offer(phone)
        opening = desk.spawn("probe", "open-stream", ticket)
        opening.wait_for_output("open")
        offering.kill()
        self.assertEqual(opening.finish(), 1)
        wait_for(lambda: not published_ports(), "the service to be withdrawn")

        dates = lambda: [account_of(phone)[f"Last Sign {way} Date"][:2] == "20" for way in ("In", "Out")]
        self.assertEqual(dates(), [True, False])
        phone.tool("account", "sign-out")
        wait_for(lambda: dates()[1], "the date of the sign-out")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
