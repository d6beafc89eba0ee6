"""`beam browse` and `beam eject` against the system's Avahi daemon, real mounts, a disc's owner and a teaching kit."""

import contextlib
import http.server
import os
import plistlib
import queue
import re
import shutil
import signal
import socket
import struct
import tempfile
import threading
import unittest
from pathlib import Path

from avahi import avahi_daemon, running
from device import BIN_DIR, LIMIT, Device, read_text, wait_for
from isolation import enter_own_network
from volumes import can_mount, is_mounted, mounted

PROGRAMS = ["com.velmar.conveyd", "com.velmar.beam", "com.velmar.probe.entitled"]


def news(process):
    """The lines of `beam browse` or `beam list`, without the time of day."""
    return re.findall(r"^\d\d:\d\d:\d\d  (.*)$", process.output(), re.MULTILINE)


class BrowsingTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        cls.enterClassContext(avahi_daemon(cls.folder))

    def setUp(self):
        self.phone = self.enterContext(Device(programs=PROGRAMS, facts={"name": "Desk"}))

    def publish(self, *arguments):
        """It stays until the answer is terminated, or the test ends."""
        folder = Path(tempfile.mkdtemp(dir=self.folder))
        publisher = self.enterContext(running(["avahi-publish-service", *map(str, arguments)], folder))
        publisher.wait_for_output("Established")
        return publisher

    def browse(self, *options):
        return self.phone.spawn("beam", "browse", *options)

    def assert_lists(self, options, *lines):
        """On a loaded machine the three seconds of --once may not be enough."""
        printed = []

        def matches():
            printed[:] = self.phone.run("beam", "browse", "--once", *options).stdout.splitlines()
            return printed == list(lines)

        with contextlib.suppress(AssertionError):
            wait_for(matches, limit=20)
        self.assertEqual(printed, list(lines))


def announce_domain(domain):
    def name(text):
        return b"".join(bytes([len(label)]) + label.encode() for label in text.split(".")) + b"\0"

    pointer = name("b._dns-sd._udp.local") + struct.pack(">HHIH", 12, 1, 120, len(name(domain))) + name(domain)
    with socket.socket(type=socket.SOCK_DGRAM) as out:
        out.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        out.bind(("127.0.0.1", 5353))
        out.sendto(struct.pack(">6H", 0, 0x8400, 0, 1, 0, 0) + pointer, ("224.0.0.251", 5353))


class Servers(BrowsingTest):
    def test_servers_come_and_go(self):
        name = r"Files, \One"
        browse = self.browse()
        files = self.publish(name, "_smb._tcp", 445)
        browse.wait_for_output(f"{name} is here: smb://tester.local\n")
        screen = self.publish(name, "_rfb._tcp", 5900)
        self.publish("Desk", "_smb._tcp", 445)
        self.publish("Red\x1b[31m", "_kfpovertcp._tcp", 549)
        browse.wait_for_output("Red")
        files.terminate()
        browse.wait_for_output("is now at")
        screen.terminate()
        browse.wait_for_output("has gone")
        self.assertEqual(news(browse), [f"{name} is here: smb://tester.local", "Red [31m is here: kfp://tester.local:549",
                                        f"{name} is now at vnc://tester.local", f"{name} has gone"])

        killed = self.browse()
        killed.wait_for_output("Red")
        browse.send_signal(signal.SIGINT)
        self.assertEqual(browse.finish(), 0)
        self.assertIn("Hallonet Browsers:", self.phone.run("probe+", "state").stdout)
        killed.kill()
        wait_for(lambda: "Browsers:" not in self.phone.run("probe+", "state").stdout, "the end of all browsers")

    def test_domains_form_a_tree(self):
        self.phone.set_fact("browse-domains", ["x.y", "w.x.y", "u.v.w.x.y"])
        self.publish("-d", "w.x.y", "Deep", "_smb._tcp", 445)
        root, top, middle, low = self.browse(), *(self.browse("--in", name) for name in ("x.y", "W.x.y.", "v.w.x.y"))
        middle.wait_for_output("Deep")
        wait_for(lambda: announce_domain("office.example") or "office.example" in root.output(), "the announced domain")
        self.assertEqual(sorted(news(root)), ["Domain office.example is here", "Domain x.y is here"])
        self.assertEqual(sorted(news(middle)), ["Deep is here: smb://tester.local", "Domain v.w.x.y is here"])
        top.wait_for_output("Domain w.x.y is here")
        low.wait_for_output("Domain u.v.w.x.y is here")
        self.phone.set_fact("browse-domains", [])
        root.wait_for_output("Domain x.y has gone")

    def test_a_workgroup_gives_its_servers(self):
        self.publish("MY OFFICE", "_workgroups._udp", 137)
        self.publish("-d", "MY OFFICE", "SRV1", "_netbios._udp", 137)
        browse = self.browse()
        browse.wait_for_output("srv1 is here: smb://srv1\n")
        files = self.publish("SRV1", "_smb._tcp", 445)
        inside = self.browse("--in", "MY OFFICE")
        self.assert_lists([], "SRV1 is here: smb://tester.local")
        inside.wait_for_output("srv1 is here")
        files.terminate()
        wait_for(lambda: re.fullmatch("srv1 is .* smb://srv1", news(browse)[-1]), "srv1 to be back")


@unittest.skipUnless(can_mount(), "this user may not open /dev/fuse")
class Mounts(BrowsingTest):
    def mount(self, name, *arguments):
        return self.enterContext(mounted(self.folder / name, *arguments))

    def eject(self, name, phone=None):
        done = (phone or self.phone).run("beam", "eject", name, check=False)
        self.assertEqual(done.stdout if done.returncode else done.stderr, "")
        return done.returncode, done.stdout + done.stderr

    def test_a_silent_server_is_listed_and_ejected(self):
        browse, sidebar = self.browse(), self.browse("--sidebar")
        self.assert_lists([], "No servers found.")
        local = self.mount("local", "other.example:/srv", "tmpfs")
        volumes = [self.mount("one", "ana@nas.example:/srv"), self.mount("two", "nas.example:")]
        sidebar.wait_for_output("All…")
        self.assertEqual(news(sidebar), ["nas.example is mounted", "All…"])

        self.assertEqual(self.phone.run("browse-probe", "eject", local).stdout, "event 10\n")
        self.assertEqual(self.eject("other.example"), (1, "other.example is not mounted.\n"))
        self.assertEqual(self.eject("NAS.example"), (0, "Ejected nas.example (2 volumes).\n"))
        self.assertEqual([is_mounted(folder) for folder in (local, *volumes)], [True, False, False])
        browse.wait_for_output("no longer")
        self.assertEqual(news(browse), ["nas.example is mounted", "nas.example is no longer mounted"])

    def test_a_volume_goes_by_its_servers_name_and_stays_while_in_use(self):
        volume = self.mount("music", "tester.local:/music")
        self.publish("Attic", "_smb._tcp", 445)
        self.assert_lists([], "Attic is here: smb://tester.local", "Attic is mounted")
        user = os.open(volume, os.O_PATH)
        self.assertEqual(self.eject("Attic"), (1, "Could not eject Attic: it is in use.\n"))
        os.close(user)
        with Device(programs=PROGRAMS, prefix=["setpriv", "--bounding-set=-sys_admin"]) as weak:
            self.assertRegex(str(self.eject("tester.local", weak)), r"\(1, 'Could not eject .*: you may not unmount it\.")
        self.assertEqual(self.eject("attic"), (0, "Ejected Attic (1 volume).\n"))

    def test_a_host_with_two_names_is_ejected_by_either(self):
        names = {"Loft": "_smb._tcp", "Loft disks": "_netdisk._tcp"}
        for name, kind in names.items():
            self.publish(name, kind, 445)
        browse = self.browse()
        browse.wait_for_output("is here", 2)
        for name in sorted([*names] * 2):  # the host goes by the one that was resolved last
            volume = self.mount("loft", "tester.local:/music")
            self.assertEqual(self.eject(name)[0], 0, name)
            self.assertFalse(is_mounted(volume))

    def test_volumes_that_hide_each_other_all_go(self):
        below = self.mount("stack", "https://dav.example/a", "tmpfs")
        self.mount("stack/inner", "https://dav.example/b", "tmpfs")
        self.mount("stack", "https://dav.example/c", "tmpfs")
        with Device(programs=PROGRAMS, prefix=["setpriv", "--bounding-set=-sys_admin"]) as weak:
            self.assertEqual(self.eject("dav.example", weak), (1, "Could not eject dav.example: you may not unmount it.\n"))
        self.assertEqual(self.eject("dav.example"), (0, "Ejected dav.example (3 volumes).\n"))
        self.assertFalse(is_mounted(below))

    def test_a_live_volume_is_ejected(self):
        volume, server = self.folder / "live", self.folder / "server"
        volume.mkdir()
        server.write_text("#!/bin/sh\nexec /usr/lib/openssh/sftp-server\n")
        server.chmod(0o700)
        with running(["sshfs", "-f", "-o", f"ssh_command={server}", f"ana@[fd00::1]:{self.folder}", volume],
                     self.folder) as sshfs:
            wait_for((volume / "server").exists, "the volume")
            self.assertEqual(self.eject("[fd00::1]"), (0, "Ejected [fd00::1] (1 volume).\n"))
            self.assertEqual(sshfs.finish(), 0)


class DiscOwner(http.server.BaseHTTPRequestHandler):
    """Puts each request into its server's `requests`, and answers with what is next in `replies`."""

    def do_POST(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        self.server.requests.put((f"{self.command} {self.path}", self.headers["User-Agent"], body))
        status, reply = self.server.replies.pop(0) if self.server.replies else (200, b"")
        self.send_response(status)
        self.end_headers()
        self.wfile.write(plistlib.dumps(reply) if isinstance(reply, dict) else reply)

    do_GET = do_POST

    def log_message(self, *_):
        pass


class DiscServer(http.server.ThreadingHTTPServer):
    # IPv4 and IPv6, where there is both: on a busy machine only one of the addresses may be known in time.
    address_family = socket.AF_INET6 if socket.has_dualstack_ipv6() else socket.AF_INET


class Discs(BrowsingTest):
    OPENED = (200, {"askID": "17"})
    STATUS = "GET /disc-ask-status?askID=17"

    def setUp(self):
        super().setUp()
        self.owner = self.enterContext(DiscServer(("", 0), DiscOwner))
        threading.Thread(target=self.owner.serve_forever).start()
        self.addCleanup(self.owner.shutdown)

    def share(self, count, domain="local"):
        return self.publish("-d", domain, "Den", "_optdisc._tcp", self.owner.server_port,
                            f"sys=dkVF=0x200,dkCC={count}", "disk2=dkVN=Films", "disk1=dkVN=Music")

    def ask(self, *replies, domain="local"):
        self.owner.requests, self.owner.replies = queue.Queue(), list(replies)
        asker = self.phone.spawn("browse-probe", "ask", "Den", domain)
        line, agent, body = self.owner.requests.get(timeout=LIMIT)
        self.assertEqual((line, agent, plistlib.loads(body)),
                         ("POST /disc-ask", "DiscClient/1.0", {"askDevice": "disk2", "computer": "Desk"}))
        return asker

    def test_a_local_disc_is_asked_again_when_its_count_moves(self):
        disc = self.share(1)
        asker = self.ask(self.OPENED, (200, {"askStatus": "accepted", "askToken": "key"}))
        self.assert_lists(["--discs"], "Den shares a disc, and asks its owner first")
        self.assertTrue(self.owner.requests.empty())
        disc.terminate()
        disc.finish()
        self.share(2)
        asker.wait_for_output("state 4")
        self.assertEqual(self.owner.requests.get_nowait()[0], self.STATUS)

    def test_refusals_decline_and_a_stop_takes_the_ask_back(self):
        self.share(1, "office.example")
        for replies in [(409, b"")], [(500, b"")], [(200, b"no list")], [self.OPENED, (200, {"askStatus": "accepted"})]:
            with self.subTest(replies):
                asker = self.ask(*replies, domain="office.example")
                asker.wait_for_output("state 7")
                asker.terminate()  # the more there are who know the disc, the longer does the next one wait for an answer
                asker.finish()

        asker = self.ask(self.OPENED, domain="office.example")
        self.assertEqual(self.owner.requests.get(timeout=LIMIT)[0], self.STATUS)
        asker.send_signal(signal.SIGUSR1)
        wait_for(lambda: self.owner.requests.get(timeout=LIMIT)[0] == "POST /disc-ask-cancel", "the cancel")


class Classes(unittest.TestCase):
    def start_device(self, name="Desk", kit_mode=None, **options):
        device = self.enterContext(Device(name, facts={"name": name, "lessonet": True}, **options))
        self.kit = device.folder / "Library/Frameworks/Gathery"
        if kit_mode:
            self.kit.mkdir(0o755, parents=True)
            shutil.copyfile(BIN_DIR / "test-gathery.so", self.kit / "Gathery")
            (self.kit / "Gathery").chmod(kit_mode)
            (self.kit / "Targets").write_text("teacher t1 Ms Lee\ngroup g1 Table 3\n")
        self.file = device.scratch / "essay.txt"
        self.file.write_text("essay")
        return device

    def test_the_kit_finds_and_sends(self):
        desk = self.start_device(kit_mode=0o644)
        listing = desk.spawn("beam", "list")
        for name in "Ms Lee", "Table 3":
            listing.wait_for_output(f"{name} is here")

        for end, status, words in ("0", 0, "Done. Ms Lee has essay.txt"), ("18", 1, "cancelled"), ("7", 1, "failed"):
            (self.kit / "End").write_text(end)
            done = desk.run("beam", "send", self.file, "--to", "Ms Lee", check=False)
            self.assertEqual(done.returncode, status, done.stderr)
            self.assertIn(words, done.stderr if status else done.stdout)
        self.assertEqual(re.findall(r"kind = Sender}, event = (\w+)", desk.log())[:6],
                         ["Connecting", "WaitForAnswer", "Preprocess", "Started", "Progress", "Finished"])

        (self.kit / "End").write_text("never")
        sender = desk.spawn("beam", "send", self.file, "--to", "Table 3")
        sender.wait_for_output("accepted")
        sender.send_signal(signal.SIGINT)
        wait_for(lambda: read_text(self.kit / "Sent") == f"{self.file.as_uri()}\ncancelled\n", "the kit to be told")

    def test_without_a_trusted_kit_beaming_works_and_a_mere_sender_is_not_offered(self):
        sofa = self.start_device("Sofa")
        desk = self.start_device(kit_mode=0o666, environment={"QUOLM_ETHER": sofa.environment["QUOLM_ETHER"]})
        at_sofa, at_desk = sofa.spawn("beam", "list"), desk.spawn("beam", "list")
        receiver = sofa.spawn("beam", "receive")
        sender = desk.spawn("beam", "send", self.file, "--to", "Sofa")
        receiver.wait_for_output("Accept?")
        receiver.type("y\n")
        self.assertEqual(sender.finish(), 0)
        self.assertEqual((news(at_sofa), news(at_desk)), ([], ["Sofa is here"]))


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
