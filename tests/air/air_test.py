"""The tool `air`, pairing, Affinor and a line that falls behind, with real devices."""

import signal
import tempfile
import unittest
import uuid

from device import Device, wait_for
from ether import AFFINOR, AIR, LINK, Line
from messages import PROGRAMS, TOPIC, listed

KIM = {"account": "kim@example.com"}


class Neighbours(unittest.TestCase):
    def setUp(self):
        self.ether = self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True))
        self.first = None

    def add(self, name, device_class, facts=None):
        device = self.enterContext(Device(name, PROGRAMS, facts=facts, device_class=device_class,
                                          environment={"QUOLM_ETHER": self.ether}))
        self.first = self.first or device
        return device

    def air(self, *arguments):
        return self.first.run("air", *arguments).stdout

    def wait_for_list(self, piece):
        wait_for(lambda: piece in " ".join(self.air("list").split()), f"{piece!r} in the list")

    def refusal(self, *command):
        done = self.first.run(*command, check=False)
        self.assertNotEqual(done.returncode, 0, command)
        return done.stderr


class Notifications:
    """What a program of the device hears of its pairing registry."""

    def __init__(self, device, *options):
        self.probe = device.spawn("probe", "pairing", *options)
        self.probe.wait_for_output("watching")
        self.seen = 1

    def expect(self, *lines):
        wait_for(lambda: self.probe.output().count("\n") >= self.seen + len(lines), f"the notifications {lines}")
        assert self.probe.output().splitlines()[self.seen:self.seen + len(lines)] == list(lines), self.probe.output()
        self.seen += len(lines)

    def expect_begin(self, peer):
        self.expect(f"DeviceDidBeginPairing {peer} 0", f"StatusDidChange {peer} 0",
                    f"DeviceDidEnterCompatibilityState {peer} 3")

    def expect_pairing(self, peer):
        self.expect_begin(peer)
        names = ["DeviceDidPair", "StatusDidChange", "DeviceDidEnterCompatibilityState", "DeviceDidBecomeActive"]
        self.expect(*(f"{name} {peer} 4" for name in names))


class Pairing(Neighbours):
    def test_pair_restart_abort_switch_and_unpair_while_apart(self):
        phone, watch, second = self.add("Phone", "phone"), self.add("Watch", "watch"), self.add("Second", "watch")
        self.assertIn("is no", self.refusal("device", "pair", watch.folder, phone.folder))
        self.assertEqual(phone.tool("pair", phone.folder, watch.folder, "--configure", 0),
                         "Phone and Watch are paired.")
        for device in (phone, watch):
            device.stop()
        for device, peer, line in ((phone, watch, "Watch +active +Watch30,1"), (watch, phone, "Phone +active +Pellix30,1")):
            device.start()
            self.assertRegex(device.tool("pair", "list"), f"^{line} +5.0.0 +{peer.tool('get', 'device-id')}$")
        self.wait_for_list("paired with Watch (1 m)")
        on_phone, on_watch = Notifications(phone), Notifications(watch)

        # A program aborts; then the tool is killed.
        aborter = Notifications(second, "--abort", "no-keys")
        self.assertEqual(self.refusal("device", "pair", phone.folder, second.folder, "--configure", 600),
                         "device: Phone and Second failed to pair: no-keys\n")
        aborter.expect_begin("Phone")
        aborter.expect("DeviceDidFailToPair Phone 0", "StatusDidChange Phone 0")
        aborter.probe.kill()
        undone = ["DeviceDidFailToPair Second 0", "StatusDidChange Second 0", "DeviceDidBecomeActive Watch 4"]
        on_phone.expect_begin("Second")
        on_phone.expect(*undone)
        on_second = Notifications(second)
        tool = phone.spawn("device", "pair", phone.folder, second.folder, "--configure", 600)
        on_phone.expect_begin("Second")
        tool.kill()
        on_phone.expect(*undone)
        on_second.expect_begin("Phone")
        on_second.expect("DeviceDidFailToPair Phone 0", "StatusDidChange Phone 0")

        phone.tool("pair", phone.folder, second.folder, "--configure", 0.1)
        on_phone.expect_pairing("Second")
        on_second.expect_pairing("Phone")
        phone.tool("pair", "activate", "Watch")
        on_phone.expect("DeviceDidBecomeActive Watch 4")
        on_second.expect("StatusDidChange Phone 0")
        for _ in range(3):
            on_watch.expect("StatusDidChange Phone 0", "DeviceDidBecomeActive Phone 4")
        phone.tool("pair", "archive", second.folder)
        on_phone.expect("StatusDidChange Second 4")

        self.air("distance", "Phone", "Watch", 40)
        self.assertEqual(self.air("list").splitlines()[1:],
                         ["Second   watch   running   paired with Phone (1 m)",
                          "Watch    watch   running   paired with Phone (40 m, out of reach)"])
        phone.tool("pair", "remove", "Watch")
        on_phone.expect("DeviceDidUnpair Watch 0", "StatusDidChange Watch 0")
        self.assertRegex(phone.tool("pair", "list"), r"^Second +archived [^\n]*$")
        on_watch.expect("DeviceDidUnpair Phone 0", "StatusDidChange Phone 0")
        self.assertEqual(watch.tool("pair", "list"), "Nothing is paired.")
        wait_for(lambda: not watch.process("com.velmar.courierd"), "the end of the watch's courierd")
        self.air("distance", "Phone", "Watch", 2)

        # A device that stops takes the tool's line with it.
        tool = phone.spawn("device", "pair", phone.folder, watch.folder, "--configure", 600)
        on_watch.expect_begin("Phone")
        phone.tool("stop", "--now")
        self.assertEqual(tool.finish(), 1)
        self.assertIn("Phone and Watch failed to pair: ", tool.output())
        on_watch.expect("DeviceDidFailToPair Phone 0", "StatusDidChange Phone 0")


class Tool(Neighbours):
    def test_cuts_and_distances_decide_what_the_tap_sees_carried(self):
        desk, phone = self.add("Desk", "computer", KIM), self.add("Phone", "phone", KIM)
        tap, plain_tap = desk.spawn("air", "tap", "--payloads"), desk.spawn("air", "tap")
        server = desk.spawn("probe", "link", "serve", "echo")
        for process, piece in ((tap, "Listening"), (plain_tap, "Listening"), (server, "serving")):
            process.wait_for_output(piece)

        def ask(request_id="echo"):
            return phone.run("probe", "link", "ask", "Desk", request_id, '{"word": "ping"}', check=False).stdout

        self.assertRegex(ask(), f"^response from {desk.tool('get', 'device-id')} over link type 6: .*ping")
        server.wait_for_output(f"request from {phone.tool('get', 'device-id')}")
        self.assertEqual(ask("other"), "error -6714\n")
        for process, payload in ((tap, rf"  \w*{b'ping'.hex()}\w*"), (plain_tap, "")):
            process.wait_for_output("response")
            self.assertRegex(process.output(), rf"\n[\d:.]{{12}}  Phone  Desk  affinor  echo  request  \d+{payload}\n"
                                               rf"[\d:.]{{12}}  Desk  Phone  affinor  echo  response  \d+{payload}\n")

        steps = [(["cut", "Phone", "Desk", "--only", "link"], True), (["cut", "Desk", "Phone"], False),
                 (["join", "Phone", "Desk"], True), (["cut", "Desk"], False), (["join"], True),
                 (["distance", "Desk", "Phone", 101], False), (["distance", "Desk", "Phone", 99.5], True)]
        for command, reached in steps:
            self.air(*command)
            self.assertEqual(ask()[:11], "response fr" if reached else "error -6753", command)
        tap.send_signal(signal.SIGINT)
        self.assertEqual(tap.finish(), 0)

    def test_names_refusals_and_forgetting(self):
        one, other = self.add("Twin", "phone", KIM), self.add("Twin", "tablet", KIM)
        identifier = other.tool("get", "device-id")
        self.wait_for_list(f"Twin tablet running identifier {identifier}; signed in as kim@example.com")
        for command, words in [(["cut", "Twin"], "several devices"), (["cut", "Nobody"], "no device"),
                               (["forget", identifier], "running"), (["cut", identifier, "--only", "x"], "affinor"),
                               (["distance", identifier, one.tool("get", "device-id"), "-1"], "0 m or more")]:
            self.assertIn(words, self.refusal("air", *command))
        other.stop()
        self.wait_for_list("tablet stopped")
        self.assertIn(f"if one is gone, `air forget {identifier}` removes it", self.refusal("air", "cut", "Twin"))
        self.air("forget", identifier)
        self.assertEqual(self.air("list"), "Twin   phone   running   signed in as kim@example.com\n")

    def test_send_speaks_in_any_name(self):
        desk = self.add("Desk", "computer", KIM)
        self.add("Phone", "phone", KIM)
        listener = desk.spawn("probe", "listen", TOPIC)
        wait_for(lambda: "Phone" in listed(desk), "the phone in the list")
        self.air("send", "Phone", "Desk", TOPIC, 103, "00ff")
        self.air("send", "Mallory", "Desk", TOPIC, 7)
        listener.wait_for_output("from Phone: type 103 0x00ff")
        listener.wait_for_output("Mallory: type 7")
        for command, words in [(["no.topic", 1], "no such topic"), ([TOPIC, 65536], "type"), ([TOPIC, 1, "0"], "hex")]:
            self.assertIn(words, self.refusal("air", "send", "Phone", "Desk", *command))


class SlowReader(Neighbours):
    def test_it_misses_sightings_and_requests_and_its_links_wait_until_it_has_caught_up(self):
        self.add("Desk", "computer", {"account": "lee@example.com"})
        self.wait_for_list("Desk computer running")
        slow_id = uuid.uuid4()
        slow, other = (self.enterContext(Line(self.ether, {"id": name, "bluetooth-id": str(radio), "bluetooth": True, **KIM}))
                       for name, radio in (("slow", slow_id), ("other", uuid.uuid4())))
        slow.send(AIR, 2, {"kind": 7})
        slow.send(LINK, 1, {"port": "p"})
        slow.send(AFFINOR, 3, {"request-id": "r"})
        slow.send(AFFINOR, 1)
        slow.expect(AFFINOR, 2)

        def request(ticket):
            other.send(AFFINOR, 4, {"ticket": ticket, "to": "slow", "request-id": "r", "content": bytes(1 << 20)})

        for ticket in range(8):
            request(ticket)
        other.send(AIR, 1, {"kind": 7, "data": b"missed"})
        other.send(AIR, 1, {"kind": 7, "data": b"latest"})
        other.send(LINK, 3, {"peer": slow_id, "port": "p"})
        request(8)
        while (response := other.expect(AFFINOR, 7))["ticket"] < 8:  # a link that opened now would be passed over
            pass
        self.assertEqual(response["status"], -6764)

        self.assertEqual(slow.expect(AIR, 3)["data"], b"latest")
        self.assertEqual(other.expect(LINK, 4)["peer"], slow_id)


if __name__ == "__main__":
    unittest.main()
