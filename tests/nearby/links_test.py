"""Frames, services and sessions between real devices, and a stranger who knows only docs/inside/nearby.md."""

import hashlib
import random
import signal
import struct
import tempfile
import unittest
import uuid
from pathlib import Path

import kondu
from device import Device, hold, read_text, wait_for
from ether import LINK, Line
from messages import PROGRAMS, wait_until_listed

CONVEYD, PORT = "com.velmar.conveyd", "com.velmar.sharing.frames"
CONNECT, OPENED, PACKET, TAKEN, ENDED = 3, 4, 5, 6, 10
TO_SERVICE, FROM_SERVICE = 8, 9
OPEN, ACCEPT, END, PLAIN = 1, 2, 3, 4


def identifier(device):
    return device.tool("get", "bluetooth-id")


class Stranger(Line):
    """A thing with one link at a time."""

    def __init__(self, ether, peer):
        super().__init__(ether, {"id": str(uuid.uuid4()), "bluetooth-id": str(uuid.uuid4()).upper()})
        self.peer, self.channel, self.link = uuid.UUID(peer), 0, None

    def call(self):
        self.channel += 1
        self.send(LINK, CONNECT, {"peer": self.peer, "port": PORT}, self.channel)
        self.link = self.expect(LINK, OPENED)["link"]

    def put(self, *packets):
        for packet in packets:
            self.send(LINK, PACKET, {"link": self.link, "data": packet}, self.channel)

    def get(self):
        packet = self.expect(LINK, PACKET)["data"]
        self.send(LINK, TAKEN, {"link": self.link, "count": 1}, self.channel)
        return packet

    def step(self, step, body):
        self.put(struct.pack(">BBBBBI", TO_SERVICE, 0, 0, 0, step, 1) + kondu.encode(body))
        answer = self.get()
        assert answer[0] == FROM_SERVICE, answer
        return answer[4], kondu.decode_all(answer[9:])[0]

    def hang_up(self):
        self.send(LINK, ENDED, {"link": self.link}, self.channel)


class Links(unittest.TestCase):
    def setUp(self):
        self.ether = self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True))

    def add(self, name, account=None, programs=(CONVEYD, "com.velmar.probe.entitled")):
        environment = {"QUOLM_ETHER": self.ether, "QUOLM_LOG_PRIVATE": "1",
                       "ASAN_OPTIONS": "quarantine_size_mb=1:malloc_context_size=0"}
        return self.enterContext(Device(name, [*PROGRAMS, *programs], environment=environment,
                                        facts={"name": name, **({"account": account} if account else {})}))

    @staticmethod
    def serve(device, *options):
        service = device.spawn("probe+", "service", "echo", *options)
        service.wait_for_output("serving")
        return service

    def test_frames_arrive_whole_or_not_at_all(self):
        phone, desk = self.add("Phone", programs=()), self.add("Desk", programs=())
        files = [phone.scratch / f"{size}.bin" for size in (0, 1, 500, 200_000, 100_000)]
        for file in files:
            file.write_bytes(random.randbytes(int(file.stem)))
        (inbox := desk.scratch / "inbox").mkdir()
        receiver = desk.spawn("probe", "unlock-frames", "save", inbox)

        unconnected = phone.spawn("probe", "unlock-frames", "send", identifier(desk), "--no-start")
        unconnected.type(f"{files[1]}\n")
        unconnected.wait_for_output("1.bin: -6745")

        sender = phone.spawn("probe", "unlock-frames", "send", identifier(desk))
        sender.type("".join(f"{file}\n" for file in files))
        for outcome in ("200000.bin: -6764", "\n0.bin: 0", "1.bin: 0", "500.bin: 0", "100000.bin: 0"):
            sender.wait_for_output(outcome)
        digests = [[hashlib.sha256(file.read_bytes()).digest() for file in each]
                   for each in (sorted(inbox.iterdir()), files[:3] + files[4:])]
        self.assertEqual(*digests)

        # A receiver that stands still takes no fragments, so the cut comes in mid-message.
        tap = phone.spawn("air", "tap")
        tap.wait_for_output("istening")
        hold(receiver.pid)
        sender.type(f"{files[4]}\n")
        tap.wait_for_output(PORT, 32)
        phone.run("air", "cut", "Phone", "Desk")
        receiver.send_signal(signal.SIGCONT)
        for end in (sender, receiver):
            end.wait_for_output("link down")
        self.assertEqual(sender.output().count("-6745"), 1)
        self.assertEqual(len(list(inbox.iterdir())), 4)

    def test_pin_throttle_and_stored_key(self):
        phone, box = self.add("Phone"), self.add("Box")
        service = self.serve(box, "--pin", "--stay-paired")
        tap = phone.spawn("air", "tap", "--payloads")
        tap.wait_for_output("istening")

        def session(*options):
            return phone.spawn("probe+", "session", identifier(box), "echo", *options)

        def say(opened, ready, text):
            opened.wait_for_output(f"ready: {ready}\n")
            opened.type(f"{text}\n")
            opened.wait_for_output(f"response: {text}")

        say(session(), "plain", "in-the-open")
        guesser = session("--pin")
        guesser.type("1\n")
        guesser.wait_for_output("prompt 0x10000, 0 s")
        paired = session("--pin", "--stay-paired")
        paired.type("2\n")
        paired.wait_for_output("prompt 0x10000, 0 s")
        service.wait_for_output("shows")
        pin = service.output().partition("shows ")[2].split()[0]
        paired.type(f"{pin}\n")
        say(paired, "PIN, paired", "planted-secret")
        service.wait_for_output("secured: PIN, paired")
        guesser.type("3\n4\n5\n")
        guesser.wait_for_output("prompt 0x30000, 10 s")

        def is_in(text, word):
            return word in text or word.encode().hex() in text.lower()

        tap.wait_for_output(PORT)
        wait_for(lambda: is_in(tap.output(), "in-the-open"), "the plain request in the tap")
        for device in (phone, box):
            device.stop()
        for secret in (pin, "planted-secret"):
            for text in (tap.output(), phone.log(), box.log()):
                self.assertFalse(is_in(text, secret), secret)

        for device in (phone, box):
            device.start()
        service = self.serve(box, "--pin")
        say(session("--pin"), "stored key, paired", "again")
        self.assertNotIn("shows", service.output())

    def test_a_stranger_gets_nothing_and_an_own_device_is_served(self):
        phone, desk = self.add("Phone", "kim@example.com"), self.add("Desk", "kim@example.com")
        wait_until_listed(desk, phone)
        service, peer = self.serve(desk), identifier(desk)
        daemon = desk.process(CONVEYD)

        def resident_kib():
            return int(read_text(Path(f"/proc/{daemon}/status")).partition("VmRSS:")[2].split()[0])

        def connections():
            return int(desk.run("probe+", "state").stdout.partition("Connections: ")[2].split()[0])

        def own_device_is_served():
            printed = phone.run("probe+", "session", peer, "echo", input="hello\n").stdout
            self.assertRegex(printed, "(?s)ready: link, paired.*response: hello")

        with Stranger(self.ether, peer) as stranger:
            stranger.call()
            self.assertEqual(stranger.get(), bytes(4))
            self.assertEqual(stranger.step(OPEN, {"service": "none"}), (END, {"status": -6727}))
            self.assertEqual(stranger.step(OPEN, {"service": "echo"}), (ACCEPT, {"way": 0}))
            step, response = stranger.step(PLAIN, {"kind": 2, "request": 5, "body": b"python"})
            self.assertEqual((step, response["kind"], response["request"], response["body"]), (PLAIN, 3, 5, b"python"))
            self.assertEqual(stranger.step(PLAIN, ["no message"]), (END, {"status": -6742}))
            stranger.hang_up()
            service.wait_for_output("ended: -6742")
            own_device_is_served()
            before = resident_kib()

            dice = random.Random(1)
            opening = struct.pack(">BBBBBI", TO_SERVICE, 0, 0, 0, OPEN, 1) + kondu.encode({"service": "echo"})
            for _ in range(300):
                stranger.call()
                stranger.get()
                steps = [struct.pack(">BBBBBI", dice.choice([7, 8, 9]), 0, 0, 0, dice.randrange(10), 1)
                         + dice.randbytes(dice.randrange(500)) for _ in range(8)]
                stranger.put(opening[:dice.choice([99, dice.randrange(40)])], *steps,
                             dice.randbytes(dice.choice([0, 3, 200, 512, 513])))
                stranger.hang_up()

        # Each begins a message that never ends.
        crowd = [self.enterContext(Stranger(self.ether, peer)) for _ in range(100)]
        for stranger in crowd:
            stranger.call()
            stranger.put(*(bytes([7, 0, index, 255]) + bytes(508) for index in range(30)))
        self.assertLessEqual(connections(), 16)
        own_device_is_served()
        wait_for(lambda: connections() == 0, "the end of the unfinished messages")
        self.assertIn("the peer's message does not end", desk.log())
        self.assertEqual(desk.process(CONVEYD), daemon)
        self.assertLess(resident_kib() - before, 32 << 10)


if __name__ == "__main__":
    unittest.main()
