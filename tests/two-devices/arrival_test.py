"""Two devices with all their real programs find each other, and what one sends arrives unharmed at the other."""

import json
import signal
import socket
import unittest

from accounts import AccountServer
from avahi import avahi_daemon_of
from device import Device, wait_for
from isolation import enter_own_network
from machines import MIB, BeamingTest, random_file, start_receiving


NAMES = ["2026-12-29 10:30.jpg", "Müller & Söhne.pdf", ".env", "a=b.txt", "~", "@", "-"]


def mixed_folder(device):
    folder = device.scratch / "Urlaub 東京"
    random_file(device, folder / "days/noise.bin", 3 * MIB)
    (folder / "empty").mkdir()
    (folder / "nothing").touch()
    (folder / "diary.txt").write_text("Rain again.\n" * 100_000)
    (folder / "latest").symlink_to("diary.txt")
    (folder / "tools").symlink_to("/usr/bin")
    (folder / "build").write_text("#!/bin/sh\n")
    (folder / "build").chmod(0o755)
    return folder


class PeerToPeer(BeamingTest):
    def test_an_advertisement_wakes_the_receiver_on_the_peer_to_peer_link(self):
        here, there = self.connect_machines("zplk0", addresses=(None, None))
        radio = {"EnableDemoMode": False, "DisableZPLK": False}
        desk = self.start_device("Desk", here, preferences=radio)
        sofa = self.start_device("Sofa", there, preferences=radio,
                                 environment={"QUOLM_ETHER": desk.environment["QUOLM_ETHER"]})
        receiver = start_receiving(sofa)
        sofa.wait_for_log("Scanning mode Everyone")
        self.assertEqual(there.run("ss --listening --tcp --no-header"), "")

        listing = desk.spawn("beam", "list")
        listing.wait_for_output("Sofa is here")
        folder = mixed_folder(desk)
        sender = desk.spawn("beam", "send", folder)
        receiver.wait_for_output(f"Desk wants to send you {folder.name} (folder, 4.3 MB). Accept? [y/n]")
        sofa.wait_for_log("Flicket received upload request")  # pipelined: it has not waited for the answer
        self.assertFalse((sofa.folder / "Downloads" / folder.name).exists())
        receiver.type("y\n")
        self.assert_ends(sender, 0, f"^Done. Sofa has {folder.name} ")
        self.assert_arrives(folder, sofa.folder / "Downloads")

        receiver.send_signal(signal.SIGINT)
        listing.wait_for_output("Sofa has gone")


def lose_packets_to(machine, interface, address):
    """But not those to all."""
    machine.run(f"ip neighbour replace {address} lladdr 02:00:00:00:00:01 dev {interface} nud permanent")


class SeveralAddresses(BeamingTest):
    def beam(self, here, there):
        desk, sofa = self.start_device("Desk", here), self.start_device("Sofa", there)
        start_receiving(sofa, "--yes")
        self.assert_ends(desk.spawn("beam", "send", random_file(desk, "a.bin", MIB)), 0, "^Done. ", 20)

    def test_nine_of_ten_never_answer(self):
        here, there = self.connect_machines(addresses=("10.0.0.1", "10.0.0.9"))
        for number in range(10, 19):
            there.run(f"ip address add 10.0.0.{number}/24 dev eth0")
            lose_packets_to(here, "eth0", f"10.0.0.{number}")
        self.beam(here, there)

    def test_the_receiver_has_others_that_the_sender_cannot_reach(self):
        for others in ("10.9.9.2/24", "10.8.8.2/24"), ("fd00:9::2/64", "fd00:8::2/64"):
            with self.subTest(others):
                here, there = self.connect_machines(addresses=("10.0.0.1", "10.0.0.2") if "." in others[0] else (None, None))
                for address in others:
                    there.run(f"ip address add {address} dev eth0")
                self.beam(here, there)


class CableAndWiFi(BeamingTest):
    def setUp(self):
        self.here, self.there = self.connect_machines("eth0", ("10.0.0.1", "10.0.0.2"))
        self.join((self.here, self.there), "wlan0", ("10.0.1.1", "10.0.1.2"))
        self.desk, self.sofa = self.start_device("Desk", self.here), self.start_device("Sofa", self.there)
        start_receiving(self.sofa, "--yes")

    def sent_by_cable(self):
        return json.loads(self.here.run("ip -json -s link show eth0"))[0]["stats64"]["tx"]["bytes"]

    def beam(self):
        before = self.sent_by_cable()
        self.assert_ends(self.desk.spawn("beam", "send", random_file(self.desk, "a.bin", MIB)), 0, "^Done. ")
        self.assertGreater(self.sent_by_cable() - before, MIB)

    def test_whatever_befalls_the_wifi_the_cable_is_there(self):
        self.here.run("tc qdisc add dev wlan0 root tbf rate 8mbit burst 32k latency 100ms")
        self.beam()
        lose_packets_to(self.here, "wlan0", "10.0.1.2")
        self.beam()
        self.there.run("ip address flush dev wlan0")
        self.beam()
        listing = self.desk.spawn("beam", "list")
        listing.wait_for_output("Sofa is here")
        self.here.run("ip link set wlan0 down")
        self.beam()
        self.assertNotIn("gone", listing.output())


class OneHostName(BeamingTest):
    def setUp(self):
        self.machines = self.connect_machines(host_name="debian")
        self.devices = [self.start_device(name, machine) for name, machine in zip(("Desk", "Sofa"), self.machines)]
        for device, machine in zip(self.devices, self.machines):
            daemon = self.enterContext(avahi_daemon_of(machine, device.scratch))
            daemon.wait_for_output("Server startup complete")

    def beam_both_ways(self):
        for sender in self.devices:
            file = random_file(sender, "trip.mp4", MIB)
            self.assert_ends(sender.spawn("beam", "send", file), 0, "^Done. ")

    def test_beside_the_systems_avahi_and_after_each_has_been_away(self):
        for device in self.devices:
            start_receiving(device, "--yes")
        self.beam_both_ways()
        for number, machine in enumerate(self.machines, 1):
            machine.set_link("down")
            machine.run("ip address flush dev eth0")
            machine.run(f"ip address add 10.0.0.{number}7/24 dev eth0")
            machine.set_link("up")
            self.beam_both_ways()


class OneMachine(BeamingTest):
    def test_with_the_usual_port_taken(self):
        self.enterContext(socket.create_server(("", 8770)))
        desk, sofa, shed = map(self.start_device, ["Desk", "Sofa", "Shed"])
        receiver, bystander = start_receiving(sofa, "--yes"), start_receiving(shed, "--yes")
        items = [mixed_folder(desk), random_file(desk, "trip.mp4", MIB), random_file(desk, "empty.txt", 0),
                 *(random_file(desk, name, 100) for name in NAMES)]
        sender = desk.spawn("beam", "send", *items, "https://example.com/page", "--to", "Sofa")
        self.assert_ends(sender, 0, "^Done. Sofa has ")
        for item in items:
            self.assert_arrives(item, sofa.folder / "Downloads")
        self.assertEqual((sofa.folder / "Downloads" / items[0].name / "build").stat().st_mode & 0o777, 0o755)
        receiver.wait_for_output("https://example.com/page")
        self.assertNotIn("Desk", bystander.output())

    def test_ones_own_device_does_not_ask(self):
        server = self.enterContext(AccountServer())
        server.add("ann@example.com")
        desk, sofa = self.start_device("Desk"), self.start_device("Sofa")
        for device in desk, sofa:
            server.sign_in(device, "ann@example.com")
        file = random_file(desk, "trip.mp4", MIB)
        self.assert_ends(desk.spawn("beam", "send", file), 0, "^Done. ")
        self.assert_arrives(file, sofa.folder / "Downloads")

    def test_who_lists_already_hears_of_a_new_name_and_a_new_contact(self):
        server = self.enterContext(AccountServer())
        desk, sofa = self.start_device("Desk"), self.start_device("Sofa")
        for device, name in (desk, "ann"), (sofa, "bob"):
            server.add(f"{name}@example.com")
            server.sign_in(device, f"{name}@example.com")
        sofa.tool("contacts", "set", "ann", "--name", "Ann", "--email", "ann@example.com")
        start_receiving(sofa, "--yes")
        listing = desk.spawn("beam", "list")
        listing.wait_for_output("Sofa is here")
        sofa.set_fact("name", "Kitchen")
        listing.wait_for_output("Kitchen is here")
        self.assertIn("Sofa has gone", listing.output())

        file = random_file(desk, "trip.mp4", MIB)
        self.assert_ends(desk.spawn("beam", "send", file, "--to", "Kitchen"), 0, "^Done. Kitchen has trip.mp4 ")
        sender = desk.spawn("beam", "send", file, "--to", "Bob")
        sender.wait_for_output("Looking for devices nearby")
        desk.tool("contacts", "set", "bob", "--name", "Bob", "--email", "bob@work.example", "--email", "bob@example.com")
        self.assert_ends(sender, 0, "^Done. Bob has trip.mp4 ")
        listing.wait_for_output("Bob is here")

    def test_contacts_only(self):
        server = self.enterContext(AccountServer())
        desk, sofa, shed = map(self.start_device, ["Desk", "Sofa", "Shed"])
        for device, name, number in (desk, "ann", 1), (sofa, "bob", 2), (shed, "carol", 3):
            server.add(f"{name}@example.com", phones=[f"+1555010000{number}"])
            server.sign_in(device, f"{name}@example.com")
        sofa.tool("contacts", "set", "ann", "--name", "Ann", "--email", "Ann@Example.com")
        for device in desk, shed:
            device.tool("contacts", "set", "bob", "--name", "Bob", "--phone", "(555) 010-0002")
        receiver = sofa.spawn("beam", "receive", "--from-contacts")
        receiver.wait_for_output("Press Ctrl-C to end.")
        stranger = shed.spawn("beam", "list")

        file = random_file(desk, "trip.mp4", MIB)
        sender = desk.spawn("beam", "send", file, "--to", "Bob")
        receiver.wait_for_output("Ann wants to send you a video (1.0 MB). Accept? [y/n]")
        receiver.type("y\n")
        self.assert_ends(sender, 0, "^Done. Bob has trip.mp4 ")
        self.assert_arrives(file, sofa.folder / "Downloads")
        shed.wait_for_log("Identity discovery denied")
        self.assertNotIn("is here", stranger.output())

        receiver.terminate()
        start_receiving(sofa)
        stranger.wait_for_output("Sofa is here")


class NewUsers(BeamingTest):
    def beam_between_new_users(self, addresses):
        """Nobody starts or names a device, and both machines have the same host name and their usual Avahi daemon."""
        users = []
        for machine in self.connect_machines(addresses=addresses, host_name="debian"):
            users.append(Device(prefix=machine.prefix))
            self.addCleanup(users[-1].close)
            self.enterContext(avahi_daemon_of(machine, users[-1].scratch))
            del users[-1].environment["QUOLM_DEVICE"]
        ann, bob = users

        receiver = start_receiving(bob)
        file = random_file(ann, "trip.mp4", 5 * MIB)
        sender = ann.spawn("beam", "send", file)
        receiver.wait_for_output("wants to send you a video (5.2 MB). Accept? [y/n]")
        receiver.type("y\n")
        self.assert_ends(sender, 0, r"^Done\. .* has trip\.mp4 \(5\.2 MB in \d+ seconds?\)\.$")
        receiver.wait_for_output("Done. Added to Framehall, and saved as ~/Downloads/trip.mp4")
        self.assert_arrives(file, bob.scratch / "Downloads")

    def test_two_machines_with_ipv4_only(self):
        self.beam_between_new_users(("10.0.0.1", "10.0.0.2"))

    def test_two_machines_with_link_local_ipv6_only(self):
        self.beam_between_new_users((None, None))


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
