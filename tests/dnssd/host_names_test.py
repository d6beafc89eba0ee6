"""Under which host name and addresses conveyd's services are found, beside the system's Avahi daemon."""

import contextlib
import socket
import struct
import subprocess
import tempfile
import unittest
from pathlib import Path

from avahi import avahi_daemon, running
from device import Device, wait_for
from isolation import enter_own_network

MACHINE = socket.gethostname().split(".")[0]


def output_of(command):
    return subprocess.run(command.split(), text=True, capture_output=True).stdout


def change_addresses(*changes):
    for change in changes:
        subprocess.run(f"ip address {change} dev lan0".split(), check=True)


def receivers(options):
    return [row.split(";") for row in output_of(f"timeout 10 avahi-browse {options} _flicket._tcp").splitlines()]


def ipv6_answer():
    """What is answered on lan0 to one question for the machine's IPv6 addresses; empty if nothing."""
    name = bytes([len(MACHINE)]) + MACHINE.encode() + b"\5local\0"
    with socket.socket(type=socket.SOCK_DGRAM) as asker, contextlib.suppress(TimeoutError):
        asker.bind(("192.0.2.1", 0))
        asker.settimeout(1)
        asker.sendto(struct.pack(">6H", 1, 0, 1, 0, 0, 0) + name + struct.pack(">2H", 28, 1), ("224.0.0.251", 5353))
        return asker.recv(9000)
    return b""


class HostNames(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        cls.enterClassContext(avahi_daemon(cls.folder))
        change_addresses("add fd00::1/64 nodad", "add fd00::2/64 nodad preferred_lft 0")

    def receive(self):
        self.earlier = {fields[3] for fields in receivers("-pc")}  # killed, so they are still in the daemon's cache
        self.enterContext(Device()).spawn("beam", "receive")

    def found_at(self, address):
        """Waits until the receiver is resolved to the address, and answers its host name."""
        return wait_for(lambda: [fields[6] for fields in receivers("-rpt") if fields[0] == "=" and fields[7] == address
                                 and fields[3] not in self.earlier], f"a receiver at {address}")[0]

    def daemons_name(self):
        return output_of("avahi-resolve -a 192.0.2.1").split()[1:]

    def test_the_daemon_has_another_name_and_addresses_change(self):
        self.receive()
        self.assertEqual(self.found_at("192.0.2.1"), f"{MACHINE}.local")
        usual, deprecated = (socket.inet_pton(socket.AF_INET6, address) for address in ("fd00::1", "fd00::2"))
        wait_for(lambda: usual in ipv6_answer(), "the IPv6 address")
        self.assertNotIn(deprecated, ipv6_answer())
        change_addresses("add 198.51.100.1/24", "delete 192.0.2.1/24")
        self.assertEqual(self.found_at("198.51.100.1"), f"{MACHINE}.local")
        change_addresses("add 192.0.2.1/24", "delete 198.51.100.1/24")
        self.assertEqual(self.found_at("192.0.2.1"), f"{MACHINE}.local")
        self.assertEqual(wait_for(self.daemons_name), ["tester.local"])

    def test_the_daemon_has_the_same_name(self):
        subprocess.run(["avahi-set-host-name", MACHINE], check=True)
        self.addCleanup(wait_for, lambda: self.daemons_name() == ["tester.local"])
        self.addCleanup(subprocess.run, ["avahi-set-host-name", "tester"])
        wait_for(lambda: self.daemons_name() == [f"{MACHINE}.local"])
        self.receive()
        self.assertEqual(self.found_at("192.0.2.1"), f"{MACHINE}.local")
        self.assertEqual(self.daemons_name(), [f"{MACHINE}.local"])

    def test_another_machine_has_the_name(self):
        other = running(["avahi-publish-address", "--no-reverse", f"{MACHINE}.local", "203.0.113.7"], self.folder)
        self.enterContext(other).wait_for_output("Established")
        self.receive()
        self.assertNotEqual(self.found_at("192.0.2.1"), f"{MACHINE}.local")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
