"""notewaved under the launcher, judged from outside by a client that knows only docs/inside/kondu.md.

With --full the heavy tests run at their full size. Memory is judged in builds without sanitizers only.
"""

import os
import random
import select
import signal
import struct
import subprocess
import sys
import time
import unittest
from pathlib import Path

import kondu
from device import LIMIT, Device, hold

FULL = "--full" in sys.argv
DAEMON, SERVICE = "com.velmar.notewaved", "com.velmar.notewaved.system"
ANY_NAME, ANY_OBJECT = "com.velmar.notewaved.any-name", "com.velmar.notewaved.any-object"
IMMEDIATE, DROP, COALESCE, HOLD = 1, 2, 4, 8
MIB = 1 << 20
PYTHON = os.path.realpath(sys.executable)
MANIFESTS = [
    {"Identifier": "sandboxed", "Program": PYTHON, "Sandboxed": True},
    {"Identifier": "muted", "Program": PYTHON, "Sandboxed": True, "DeniedOperations": ["notification-post"]},
]


class Client:
    def __init__(self, connection):
        self.connection = connection

    def say(self, method, **fields):
        self.connection.send({"method": method, "version": 1, **fields})

    def post(self, name, userinfo, **fields):
        self.say("post", name=name, object="o", userinfo=userinfo, **fields)

    def sync(self):
        """Afterwards the daemon has handled all that this client has said."""
        assert self.connection.request({"com.velmar.kondu.msg_needs_ack": True}) == {}

    def messages(self):
        """All that the daemon has sent so far."""
        self.sync()
        frames = [self.connection.receive() for _ in range(len(self.connection.unasked))]
        assert all(frame.kind == kondu.MESSAGE and frame.number == 0 for frame in frames), frames
        return [frame.values[0] for frame in frames]

    def deliveries(self):
        return [(message["token"], message.get("userinfo")) for message in self.messages()]


class Notewaved(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.phone = cls.enterClassContext(Device(programs=[DAEMON], manifests=MANIFESTS))

    def client(self, identifier=None):
        client = Client(self.enterContext(kondu.connect(self.phone.folder, SERVICE, identifier)))
        client.sync()
        return client

    def suspended_observer(self, registrations):
        observer = self.client()
        for token, name, options in registrations:
            observer.say("register", token=token, name=name, options=options)
        observer.say("suspend")
        observer.sync()
        return observer

    def watcher(self, *arguments):
        watcher = self.phone.spawn("noteutil", "watch", *arguments)
        watcher.wait_for_output("watching")
        return watcher

    def peak_memory(self):
        """Of the daemon since the last call, in bytes; 0 under a sanitizer, which keeps what is freed."""
        folder = Path(f"/proc/{self.phone.wait_for_process(DAEMON)}")
        if b"__sanitizer_" in (folder / "exe").read_bytes():
            return 0
        peak = int((folder / "status").read_text().split("VmHWM:")[1].split()[0]) * 1024
        (folder / "clear_refs").write_text("5")
        return peak

    def test_only_sound_posts_arrive_and_unchanged(self):
        observer, poster = self.client(), self.client()
        observer.say("register", token=2**64 - 1, name="n", options=COALESCE)
        observer.sync()
        userinfo = {"k": [1, True, "é", b"\x00\xff"]}
        poster.post("n", userinfo)
        poster.say("post", name="n", object="o")
        poster.say("post", name="n", object="o", version=2)
        poster.say("post", name="n")
        poster.say("post", name="n", object=5)
        poster.say("post", name="N", object="o")
        poster.say("ping", name="n", object="o")
        poster.say(7, name="n", object="o")

        self.assertEqual(poster.messages(), [])
        delivery = {"method": "post_token", "version": 1, "token": 2**64 - 1, "name": "n", "object": "o"}
        self.assertEqual(observer.messages(), [{**delivery, "userinfo": userinfo}, delivery])

    def test_options_decide_during_a_suspension(self):
        options = {"a": 8, "b": 4, "c": 2, "d": 0, "e": 1, "f": 10, "g": 12}
        observer = self.suspended_observer((token, *each) for token, each in enumerate(options.items(), 1))
        poster = self.client()

        def after(names, **last):
            for userinfo, name in enumerate(names):
                poster.post(name, userinfo)
            if last:
                poster.post(userinfo="now", **last)
            poster.sync()
            return observer.deliveries()

        self.assertEqual(after("abcdfgabg"), [])
        self.assertEqual(after("", name="e"), [(1, 0), (1, 6), (2, 7), (7, 8), (5, "now")])
        self.assertEqual(after("abcdfgab", name="c", options=1), [(1, 0), (7, 5), (1, 6), (2, 7), (3, "now")])

    def test_matches_follow_the_order_of_registration(self):
        hold, immediate = (1, "x", HOLD), (2, "x", IMMEDIATE)
        for registrations, at_once, later in [([hold, immediate], [(1, 1), (2, 1), (1, 2), (2, 2)], []),
                                              ([immediate, hold], [(2, 1), (1, 1), (2, 2)], [(1, 2)])]:
            observer = self.suspended_observer(registrations)
            observer.post("x", 1)
            observer.post("x", 2)
            self.assertEqual(observer.deliveries(), at_once)
            observer.say("unsuspend")
            self.assertEqual(observer.deliveries(), later)

    def test_the_500th_held_message_sends_the_backlog(self):
        observer, poster = self.suspended_observer([(1, "many", HOLD)]), self.client()
        for number in range(501):
            poster.post("many", number)
        poster.sync()
        self.assertEqual(observer.deliveries(), [(1, number) for number in range(500)])
        observer.say("unsuspend")
        self.assertEqual(observer.deliveries(), [(1, 500)])

    def test_a_stopped_observer_harms_nobody_and_comes_back(self):
        lots, lot_size, payload = (200, 1000, bytes(1000)) if FULL else (12, 50, bytes(64_000))
        stopped, counter, poster = self.watcher("flood", "awake"), self.client(), self.client()
        counter.say("register", token=1, name="flood", options=COALESCE)
        counter.sync()
        hold(stopped.pid)
        for _ in range(lots):
            for number in range(lot_size):
                poster.post("flood", {"number": number, "payload": payload})
            for number in range(lot_size):
                self.assertEqual(counter.connection.receive().values[0]["userinfo"]["number"], number)
        self.assertLess(self.peak_memory(), 64 * MIB)
        self.phone.wait_for_log(f"Dropping the connection to process {stopped.pid}")

        stopped.send_signal(signal.SIGCONT)
        if FULL:
            time.sleep(1)
        else:
            self.phone.wait_for_log("register name: awake", count=2)
        poster.post("awake", {})
        stopped.wait_for_output("awake")

    def test_a_post_right_after_observing_is_never_missed(self):
        rounds, poster = 1000 if FULL else 100, self.client()
        observer = self.phone.spawn("note-rounds", rounds, stdout=subprocess.PIPE)
        with observer.stdout as names:
            for _ in range(rounds):
                deadline = time.monotonic() + LIMIT
                while not select.select([names], [], [], 0)[0]:
                    self.assertLess(time.monotonic(), deadline, "a notification was missed")
                    poster.sync()
                    for number in range(10):
                        poster.post("noise", number)
                poster.post(names.readline().strip(), {})
        self.assertEqual(observer.finish(), 0)

    def test_sandboxes(self):
        observer, muted = self.client("sandboxed"), self.client("muted")
        observer.say("register", token=1, options=COALESCE)
        observer.say("register", token=2, options=COALESCE, object="o")
        observer.say("register", token=3, options=COALESCE, name=ANY_NAME, object=ANY_OBJECT)
        observer.post("s", "allowed")
        observer.sync()
        muted.post("s", "denied")
        muted.say("post", name="s", object="o")
        muted.sync()
        self.assertEqual(observer.deliveries(), [(2, "allowed"), (2, None)])

    def test_a_client_may_post_and_leave_with_unread_deliveries(self):
        observer, poster = self.client(), self.client()
        for client in observer, poster:
            client.say("register", token=1, name="bye", options=COALESCE)
            client.sync()
        for number in range(300):
            poster.post("bye", number)
        poster.connection.close()
        self.assertEqual([observer.connection.receive().values[0]["userinfo"] for _ in range(300)], list(range(300)))

    def test_hostile_frames_cost_only_their_senders_connection(self):
        noise = random.Random(1).randbytes(MIB)
        nested = b"\x0b\x01\0\0\0\x01\0\0\0k" + b"\x0a\x01\0\0\0" * 10_000 + b"\0"
        hostile = {"10,000 levels": kondu.frame(kondu.MESSAGE, nested),
                   "random bytes": noise,
                   "random bytes in a frame": kondu.frame(kondu.MESSAGE, noise),
                   "4 GiB announced": struct.pack("<IB", 2**32 - 1, kondu.MESSAGE) + noise,
                   "4 billion elements announced": kondu.frame(kondu.MESSAGE, b"\x0a\xff\xff\xff\xff")}
        bystander = self.client()
        bystander.say("register", token=1, name="alive", options=COALESCE)
        self.peak_memory()
        memory = self.peak_memory()
        for name, data in hostile.items():
            for _ in range(200 if FULL else 1):
                with self.subTest(name), kondu.connect(self.phone.folder, SERVICE) as attacker:
                    try:
                        attacker.socket.sendall(data)
                    except ConnectionError:
                        pass
                    self.assertRaises(EOFError, attacker.receive)
                    bystander.post("alive", name)
                    self.assertEqual(bystander.deliveries(), [(1, name)])
        # Each thread's allocator may keep the room of one frame.
        self.assertLess(self.peak_memory() - memory, 24 * MIB)

    def test_a_frame_of_too_many_values_is_refused_before_it_swells(self):
        nulls = kondu.encode({"k": []})[:-4] + struct.pack("<I", 16_000_000) + bytes(16_000_000)
        attacker = self.client().connection
        self.peak_memory()
        memory = self.peak_memory()
        attacker.socket.sendall(kondu.frame(kondu.MESSAGE, nulls))
        self.assertRaises(EOFError, attacker.receive)
        self.assertLess(self.peak_memory() - memory, 48 * MIB)

    def test_a_client_cannot_make_the_daemon_keep_much(self):
        greedy = self.client()
        for token in range(20):
            greedy.say("register", token=token, name="greed", object="o" * MIB, options=HOLD)
        greedy.say("post", name="greed", object="o" * MIB)
        self.assertEqual(len(greedy.messages()), 15)

        # Small on the wire, 4 MiB in memory.
        observer = self.suspended_observer([(1, "flags", HOLD)])
        observer.post("flags", [True] * 110_000)
        self.assertEqual(len(observer.messages()), 1)

    if FULL:  # a million and a half requests

        def test_unread_replies_take_little_more_room_than_they_count_for(self):
            deaf = self.client()
            requests = kondu.frame(kondu.MESSAGE, kondu.encode({"com.velmar.kondu.msg_needs_ack": True}), number=1) * 1000
            self.peak_memory()
            memory = self.peak_memory()
            with self.assertRaises(ConnectionError):
                for _ in range(1500):
                    deaf.connection.socket.sendall(requests)
            self.assertLess(self.peak_memory() - memory, 48 * MIB)

    def test_the_library_outlives_the_daemon(self):
        watcher = self.watcher("again")
        self.phone.signal(DAEMON, signal.SIGKILL)
        self.phone.wait_for_log("register name: again", count=2)
        self.phone.run("noteutil", "post", "again")
        watcher.wait_for_output("again")
        self.phone.signal(DAEMON, signal.SIGUSR1)
        self.phone.wait_for_log(f"Registrations: <noteutil ({watcher.pid})>")

    def test_noteutil_posts_and_watches_both_kinds(self):
        for watch, post, pieces in [
            (["door", "--object", "front"], ["door", "--object", "front", "who=me"], ["door object=front", "who", "me"]),
            (["--notify", "bell"], ["--notify", "bell", "--state", "7"], ["bell state=7"]),
        ]:
            watcher = self.watcher(*watch, "--count", 1)
            self.phone.run("noteutil", "post", *post)
            self.assertEqual(watcher.finish(), 0)
            for piece in pieces:
                self.assertIn(piece, watcher.output())
        self.assertEqual(self.phone.run("noteutil", "post", "--notify", "bell", "a=b", check=False).returncode, 2)


class WithoutTheDaemon(unittest.TestCase):
    def test_noteutil_says_so(self):
        with Device(programs=[]) as phone:
            done = phone.run("noteutil", "post", "n", check=False)
            self.assertEqual(done.returncode, 1)
            self.assertIn("notewaved does not answer", done.stderr)


if __name__ == "__main__":
    unittest.main(argv=[word for word in sys.argv if word != "--full"])
