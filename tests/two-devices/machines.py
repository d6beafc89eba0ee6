"""Two machines with a cable between them, and people who beam. Needs `enter_own_network()` first."""

import os
import socket
import subprocess
import unittest

from device import Device, wait_for

DAEMON = "com.velmar.conveyd"
MIB = 1 << 20


class Machine:
    """A network namespace with that host name, else one of its own. It lasts as long as the process that holds it, which
    ends with its input."""

    def __init__(self, interface, host_name="machine$$"):
        self.interface = interface
        self._holder = subprocess.Popen(["unshare", "--net", "--uts", "sh", "-c", f"hostname {host_name}; echo; exec cat"],
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self._holder.stdout.readline()
        self.number = self._holder.pid
        self.prefix = ["nsenter", f"--net=/proc/{self.number}/ns/net", f"--uts=/proc/{self.number}/ns/uts"]
        self.run("ip link set lo up")

    def close(self):
        self._holder.communicate()

    def run(self, line):
        environment = {**os.environ, "PATH": os.environ["PATH"] + ":/usr/sbin:/sbin"}
        return subprocess.run([*self.prefix, *line.split()], check=True, stdout=subprocess.PIPE, text=True,
                              env=environment).stdout

    def plug_in(self, interface, address):
        """With that IPv4 address and no other; for None, with its link-local IPv6 address alone."""
        if address:
            if socket.has_dualstack_ipv6():
                self.run(f"ip link set {interface} addrgenmode none")
            self.run(f"ip address add {address}/24 dev {interface}")
        self.run(f"ip link set {interface} up")

    def set_link(self, state):
        self.run(f"ip link set {self.interface} {state}")

    def slow_down(self):
        """It sends 1 MB a second."""
        self.run(f"tc qdisc add dev {self.interface} root tbf rate 8mbit burst 32k latency 100ms")

    def fall_silent(self):
        """It still acknowledges what it gets, but no packet that is big enough to say something leaves it."""
        self.run(f"tc qdisc add dev {self.interface} root tbf rate 100mbit burst 130 limit 64k")

    def send_freely(self):
        self.run(f"tc qdisc del dev {self.interface} root")


class BeamingTest(unittest.TestCase):
    def connect_machines(self, interface="eth0", addresses=("10.0.0.1", "10.0.0.2"), **options):
        if None in addresses and not socket.has_dualstack_ipv6():
            self.skipTest("this machine has no IPv6")
        machines = Machine(interface, **options), Machine(interface, **options)
        for machine in machines:
            self.addCleanup(machine.close)
        self.join(machines, interface, addresses)
        return machines

    def join(self, machines, interface, addresses):
        machines[0].run(f"ip link add {interface} type veth peer name {interface} netns {machines[1].number}")
        for machine, address in zip(machines, addresses):
            machine.plug_in(interface, address)

    def start_device(self, name, machine=None, facts=None, **options):
        return self.enterContext(Device(name, facts={"name": name, **(facts or {})},
                                        prefix=machine.prefix if machine else (), **options))

    def assert_arrives(self, original, downloads):
        copy = downloads / original.name
        wait_for(copy.exists, str(copy))
        self.assertEqual(subprocess.run(["diff", "-r", "--no-dereference", original, copy]).returncode, 0)

    def assert_ends(self, process, status, words, limit=60):
        self.assertEqual(process.wait(limit), status, process.output())
        self.assertRegex(process.output().splitlines()[-1], words, process.output())

    def assert_holds_only(self, downloads, *names):
        """No part of a transfer has stayed behind, however deep."""
        def others():
            return [os.path.join(folder, name) for folder, folders, files in os.walk(downloads)
                    for name in folders + files if name not in names]

        try:
            wait_for(lambda: not others())
        finally:
            self.assertEqual(others(), [])


def start_receiving(device, *options):
    receiver = device.spawn("beam", "receive", *options)
    receiver.wait_for_output("Press Ctrl-C to end.")  # on one machine without a network nobody else can see it
    return receiver


def random_file(device, name, size):
    path = device.scratch / name
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(os.urandom(size))
    return path
