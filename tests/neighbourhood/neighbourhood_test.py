"""Device messages, push and etherd's lines, with real devices."""

import contextlib
import os
import random
import re
import signal
import struct
import tempfile
import time
import unittest
import uuid
from pathlib import Path

import ether
from device import Device, is_alive, wait_for
from ether import AIR, DIRECTORY, MESSAGES, TAP
from messages import LISTENER, PROGRAMS, TOPIC, check_waiting, listed, wait_until_listed, wait_until_stored

ANN = "ann@example.com"
PUSH_LISTENER = {"Identifier": "com.velmar.probe.woken-by-push", "Program": "probe", "Arguments": ["pushes", "albums"],
                 "NotifyNames": ["com.velmar.probe.push"]}


def thing(name, **more):
    return {"id": name, "name": name, "bluetooth-id": str(uuid.uuid4()), "thing": True, **more}


class Neighbourhood(unittest.TestCase):
    def setUp(self):
        self.stack = self.enterContext(contextlib.ExitStack())
        self.folder = Path(self.stack.enter_context(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True)))

    def add(self, name, account=ANN, manifests=(LISTENER,)):
        return self.stack.enter_context(Device(name, PROGRAMS, manifests, facts={"name": name, "account": account},
                                               environment={"QUOLM_ETHER": str(self.folder),
                                                            "ASAN_OPTIONS": "quarantine_size_mb=1"}))

    def line(self, device=None):
        wait_for((self.folder / "socket").exists, "etherd")
        return self.stack.enter_context(ether.Line(self.folder, device))

    def resident_mib(self, process):
        return int(re.search(r"VmRSS:\s*(\d+)", Path(f"/proc/{process}/status").read_text())[1]) / 1024

    def test_messages_wait_sealed_over_crashes_and_wake_their_program(self):
        phone, desk, eve = self.add("Phone"), self.add("Desk"), self.add("Eve's", "eve@example.com")

        def stored_files():
            return [file for folder in (self.folder, phone.folder, desk.folder) for file in folder.rglob("*") if file.is_file()]

        def crash_everything():
            planted = phone.spawn("probe", "send", TOPIC, "Desk", "planted-secret", "--type", 2)
            planted.wait_for_output("accepted 1")
            wait_until_stored(phone, 101)
            self.assertEqual([file for file in stored_files() if b"planted-secret" in file.read_bytes()], [])
            os.kill(ether.process(self.folder), signal.SIGKILL)
            phone.signal("com.velmar.courierd", signal.SIGKILL)

        check_waiting(self, phone, desk, crash_everything)
        wait_for(lambda: "planted-secret" in desk.output())

        self.assertNotIn("Eve", listed(phone))
        refused = phone.run("probe", "send", TOPIC, "device:" + eve.tool("get", "device-id"), "psst", check=False)
        self.assertEqual((refused.returncode, refused.stdout.splitlines()[0]), (1, "refused: unknown destination"))
        impostor = self.line(thing("Impostor", account=ANN))
        impostor.send(MESSAGES, 3, {"key": "1", "to": eve.tool("get", "device-id"), "topic": TOPIC, "timeout": 60})
        self.assertEqual(impostor.expect(MESSAGES, 4)["outcome"], 4)
        self.assertEqual(eve.output(), "")

        reader = eve.spawn("probe", "listen", TOPIC + ".open")
        self.assertIn(" delivered", phone.run("probe", "send", TOPIC + ".open", "EVE@example.com", '{"a": 1}', "--json", "--receipt").stdout)
        reader.wait_for_output(f'from {ANN}: {{"a":1}}')

    def test_a_started_device_is_listed_at_once_and_waits_for_no_neighbourhood_in_vain(self):
        for name, facts in [("Signed in", {"account": ANN}), ("Nobody's", {}), ("Aloft", {"account": ANN, "airplane-mode": True})]:
            device = self.stack.enter_context(Device(name, ["com.velmar.courierd"], facts={"name": name, **facts},
                                                     environment={"QUOLM_ETHER": str(self.folder)}))
            self.assertIn(name, device.run("air", "list").stdout)

        def starts_soon():
            alone.stop()
            begun = time.monotonic()
            alone.start()
            return time.monotonic() - begun < 5

        for programs, settings in [([], {}), (["com.velmar.courierd"], {"QUOLM_ETHER_SOCKET": "/tmp/no-such-socket"})]:
            with Device(programs=programs, facts={"account": ANN}, environment=settings) as alone:
                wait_for(starts_soon, "a start that ends before the limit of its wait")

    def test_each_route_option_at_each_distance(self):
        phone, desk = self.add("Phone"), self.add("Desk")
        wait_until_listed(phone, desk)
        near, local, anyhow = ["--bluetooth"], ["--local"], []
        for metres, off, allowed in [(1, None, [near, local, anyhow]), (50, None, [local, anyhow]), (200, None, [anyhow]),
                                     (1, "bluetooth", [local, anyhow]), (1, "wifi", [near, local, anyhow]), (50, "wifi", [])]:
            with self.subTest(metres=metres, off=off):
                phone.run("air", "distance", "Phone", "Desk", metres)
                for radio in "bluetooth", "wifi":
                    desk.set_fact(radio, radio != off)
                self.wait_for_radios("Desk", off)
                waiting = []
                for route in near, local, anyhow:
                    hasty = phone.run("probe", "send", TOPIC, "Desk", "now", "--fire-and-forget", *route, check=False)
                    self.assertIn(" sent" if route in allowed else "failed: no route", hasty.stdout, route)
                    if route not in allowed:
                        waiting.append(phone.spawn("probe", "send", TOPIC, "Desk", "later", *route))
                        waiting[-1].wait_for_output("accepted")
                self.assertEqual([sender.poll() for sender in waiting], [None] * len(waiting))
                desk.set_fact("bluetooth", True)
                phone.run("air", "distance", "Phone", "Desk", 1)
                self.assertEqual([sender.finish() for sender in waiting], [0] * len(waiting))

    def wait_for_radios(self, name, off):
        def known():
            with ether.Line(self.folder) as onlooker:
                onlooker.send(DIRECTORY, 3)
                info = next(resident["info"] for resident in onlooker.expect(DIRECTORY, 8)["layout"]["residents"]
                            if resident["info"]["name"] == name)
            return all(info[radio] == (radio != off) for radio in ("bluetooth", "wifi"))

        wait_for(known, "the radios' state in the directory")

    def test_another_client_is_served_and_a_bad_one_harms_nobody(self):
        desk = self.add("Desk")
        to_desk = {"to": desk.tool("get", "device-id"), "topic": TOPIC, "type": 7, "timeout": 60}
        python, scanner = self.line(thing("Python", account=ANN)), self.line(thing("Scanner"))
        python.send(AIR, 1, {"kind": 9, "data": b"here", "interval": 1})
        scanner.send(AIR, 2, {"kind": 9})
        heard = scanner.expect(AIR, 3)
        self.assertEqual((heard["data"], heard["signal"]), (b"here", -55))
        wait_for(lambda: "Python" in listed(desk), "Python in the list")

        def is_served(text):
            python.send(MESSAGES, 3, {**to_desk, "key": text, "from": "somebody else", "payload": text.encode()})
            self.assertEqual(python.expect(MESSAGES, 4), {"key": text, "outcome": 0})
            python.send(MESSAGES, 5, {"keys": [text]})
            wait_for(lambda: f"from Python: type 7 {text} " in desk.output(), text)

        is_served("hello")
        etherd = ether.process(self.folder)
        self.send_nonsense(10_000)
        is_served("after the nonsense")

        deaf = self.line()
        deaf.send(TAP, 1, {"payloads": True})
        sink = self.line(thing("Sink", account=ANN))
        sink.send(MESSAGES, 6)
        sizes = []
        for number in range(64):
            name = {"from": "Python", "key": str(number)}
            python.send(MESSAGES, 3, {**to_desk, **name, "to": "Sink", "payload": bytes(1 << 20)})
            sink.expect(MESSAGES, 7)
            sink.send(MESSAGES, 8, name)
            sink.expect(MESSAGES, 10)
            sink.send(MESSAGES, 12, {"releases": [name]})
            self.assertEqual(python.expect(MESSAGES, 4)["outcome"], 0)
            sizes.append(self.resident_mib(etherd))
        self.assertLess(sizes[-1] - sizes[15], 16, "48 MiB more went past a client that never reads")

        with self.assertRaises(OSError):  # one that asks and asks, and never reads, is closed
            for _ in range(1_000_000):
                deaf.send(DIRECTORY, 3)
        is_served("after the deaf one")
        self.assertTrue(is_alive(etherd))

    def send_nonsense(self, count):
        """Frames with any numbers and the services' own field names, damaged ones, and ones that break off."""
        dice = random.Random(1)
        names = ("key from to topic type payload timeout keys addresses to-address from-address kind route queue-one "
                 "fire-and-forget data interval senders mask port peer link count pairings remembered request-id content "
                 "xid claims code stage position changes payloads releases").split()
        values = [None, True, 0, 1, 2, -1, 2 ** 63, 1e300, float("nan"), "", "Fuzz", "Fuzz 2", TOPIC + ".open", b"", b"\xff" * 40,
                  uuid.UUID(int=1), [], ["a", 1], [{}], {}]
        with ether.Line(self.folder, thing("Fuzz 2")):
            for _ in range(count // 50):
                frames = [ether.frame(dice.randrange(1, 12), dice.randrange(18),
                                      {dice.choice(names): dice.choice(values) for _ in range(dice.randrange(8))}, dice.randrange(3))
                          for _ in range(50)]
                last = frames.pop()
                frames.append(dice.choice([last[:dice.randrange(len(last))], last[:10] + dice.randbytes(len(last) - 10),
                                           dice.randbytes(30), struct.pack("<I", 3 << 20)]))
                with ether.Line(self.folder, thing("Fuzz")) as line, contextlib.suppress(ConnectionError):
                    line.socket.sendall(b"".join(frames))
                    line.socket.shutdown(1)
                    line.expect(255, 255)

    def test_a_push_starts_the_program_that_has_enabled_its_topic(self):
        phone = self.add("Phone", account="", manifests=[PUSH_LISTENER])
        dropped = phone.run("device", "push", "albums", "{}", check=False)
        self.assertEqual(dropped.returncode, 1)
        self.assertIn("no program has enabled the topic", dropped.stderr)

        enabling = phone.spawn("probe", "pushes", "albums")
        enabling.wait_for_output("listening")
        enabling.kill()
        enabling.finish()
        phone.tool("push", "albums", '{"r": "kim"}')
        wait_for(lambda: 'push on albums: {"r":"kim"}' in phone.output(), "the push")
        wait_for(lambda: not phone.process("com.velmar.courierd"), "courierd's end")


if __name__ == "__main__":
    unittest.main()
