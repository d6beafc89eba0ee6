"""The launcher with real processes. Subject.h says what `launch-subject` does."""

import contextlib
import fcntl
import os
import plistlib
import resource
import select
import shutil
import signal
import socket
import stat
import subprocess
import sys
import termios
import time
import unittest
from pathlib import Path

import line
from device import BIN_DIR, Device, hold, is_alive, wait_for

SUBJECT = "launch-subject"
ANOTHER_USER = 65534
ENTITLED = {"Entitlements": {"test.entitled": True}}


def program(identifier, **keys):
    return {"Identifier": identifier, "Program": SUBJECT, **keys}


def service(*arguments, **keys):
    return program("service", Services=["echo"], Arguments=["serve", "echo", *arguments], **keys)


def device(*manifests, **options):
    """Typed directly, the subject is "a-client": the first of the manifests that name its file."""
    return Device(programs=[], manifests=[program("a-client"), *manifests], **options)


def unread(pipe):
    return int.from_bytes(fcntl.ioctl(pipe, termios.FIONREAD, bytes(4)), sys.byteorder)


def call(phone):
    """The service's process, and what it knows of the caller."""
    process, _, caller = phone.run(SUBJECT, "call", "echo", 1).stdout.strip().partition(" ")
    return int(process), caller


class Life(unittest.TestCase):
    def test_a_service_starts_on_demand_also_in_a_very_deep_folder(self):
        with device(service(), name="/".join(["deep" * 20] * 5)) as phone:
            self.assertIsNone(phone.process("service"))
            self.assertEqual(call(phone), (phone.process("service"), "a-client 0"))
            self.assertEqual(phone.run(SUBJECT, "call", "unknown", 1).stdout, "lost\n")
            self.assertEqual(stat.S_IMODE((phone.folder / "launcher.sock").stat().st_mode), 0o600)

    def test_a_program_begins_with_the_users_signals_blocked(self):
        status = {"Identifier": "status", "Program": shutil.which("cat"), "Arguments": ["/proc/self/status"]}
        with device({**status, "RunAtLoad": True}) as phone:
            blocked = wait_for(lambda: phone.output().partition("SigBlk:")[2].split()[:1], "the program's status")
            wanted = sum(1 << number - 1 for number in (signal.SIGUSR1, signal.SIGUSR2, signal.SIGRTMIN + 1))
            self.assertEqual(int(blocked[0], 16), wanted)

    def test_clients_wait_through_a_crash(self):
        with device(service(KeepAlive=True)) as phone:
            first = phone.wait_for_process("service")
            self.assertEqual(call(phone)[0], first)

            # More than a stopped program's line takes.
            hold(first)
            with line.open_line(phone.folder) as own:
                waiting = [line.connect(own, "echo") for _ in range(400)]
                self.assertEqual(line.answer(line.connect(own, "unknown")), "lost")
            os.kill(first, signal.SIGKILL)
            answers = {line.answer(connection) for connection in waiting}
            self.assertEqual(answers, {f"{phone.wait_for_process('service', other_than=first)} nobody 0"})

    def test_a_service_that_ends_whenever_it_is_idle_loses_no_client(self):
        with device(service("end-when-idle")) as phone:
            answers = []
            while len({answer.split()[0] for answer in answers}) < 10:
                clients = [phone.spawn(SUBJECT, "call", "echo", 25) for _ in range(3)]
                for client in clients:
                    self.assertEqual(client.finish(), 0)
                    answers += client.output().splitlines()
                self.assertNotIn("lost", answers)
                self.assertLess(len(answers), 10_000, "the service does not end")

    def test_no_program_starts_while_the_facts_are_damaged_and_no_event_is_lost(self):
        with device(service(), program("waker", NotifyNames=["n"], Arguments=["watch", "n"])) as phone:
            facts = phone.folder / "facts.plist"
            whole = facts.read_bytes()
            facts.write_bytes(whole[:-9])
            self.assertEqual(phone.run(SUBJECT, "call", "echo", 1).stdout, "lost\n")
            phone.wait_for_log(f"service cannot be started: {facts} is damaged")
            self.assertIn(f"{facts} is damaged", phone.run("device", "run", "service", check=False).stderr)
            phone.run(SUBJECT, "post", "n", 1)
            phone.wait_for_log("waker cannot be started")
            facts.write_bytes(whole)
            wait_for(lambda: "state 1" in phone.output(), "the program that the event was to start")
            self.assertEqual(call(phone)[0], phone.process("service"))

    def test_an_idle_program_is_told_and_ends_well(self):
        with device(service(IdleTimeout=0.2)) as phone:
            process, _ = call(phone)
            phone.wait_for_log(f"service (process {process}) has ended with status 0")
            self.assertEqual(phone.output(), "termination imminent\n")

    def test_stop_announces_waits_and_ends_started_and_adopted_programs(self):
        with device(service()) as phone:
            process, _ = call(phone)
            watcher = phone.spawn(SUBJECT, "watch", "n")
            watcher.wait_for_output("state 0")
            began = time.monotonic()
            phone.tool("stop")
            self.assertGreaterEqual(time.monotonic() - began, 3)
            self.assertEqual(phone.output(), "termination imminent\n")
            self.assertFalse(is_alive(process))
            self.assertEqual(watcher.finish(), 128 + signal.SIGTERM)
            self.assertIn("is not running", phone.run(SUBJECT, "watch", "n", check=False).stderr)

    def test_programs_end_with_a_killed_launcher_and_the_device_starts_afresh(self):
        with device(service()) as phone:
            process, _ = call(phone)
            watcher = phone.spawn(SUBJECT, "watch", "n")
            watcher.wait_for_output("state 0")
            (phone.folder / "run/left").touch()
            os.kill(phone.launcher_process(), signal.SIGKILL)
            self.assertEqual(watcher.finish(), 1)
            self.assertIn(": this device has ended\n", watcher.output())
            wait_for(lambda: not is_alive(process), "the service's end")

            phone.start()
            self.assertNotEqual(call(phone)[0], process)
            self.assertFalse((phone.folder / "run/left").exists())

    def test_a_program_ends_though_its_reader_has_stopped_reading(self):
        with device() as phone:
            def stuck():
                flood = phone.spawn(SUBJECT, "flood", stdout=subprocess.PIPE)
                wait_for(lambda: unread(flood.stdout) > 65_000, "a full pipe")
                return flood

            for number in signal.SIGTERM, signal.SIGINT, signal.SIGHUP:
                with self.subTest(number.name), stuck() as flood:
                    flood.send_signal(number)
                    self.assertEqual(flood.finish(), 128 + number)
            with stuck() as flood:
                phone.tool("stop")
                self.assertGreater(flood.finish(), 0)

    def test_a_device_ends_with_its_folder_but_may_move(self):
        with device(service()) as phone:
            process, _ = call(phone)
            launcher, moved = phone.launcher_process(), phone.folder.with_name("moved")
            phone.folder.rename(moved)
            self.assertTrue(is_alive(launcher))
            shutil.rmtree(moved)
            wait_for(lambda: not is_alive(launcher) and not is_alive(process), "the end of launcher and service")

    def test_a_post_counts_though_its_poster_ends_at_once(self):
        with device(program("waker", NotifyNames=["n"], Arguments=["watch", "n"])) as phone:
            for state in (1, 2, 3):
                phone.run(SUBJECT, "post", "n", state)
                wait_for(lambda: f"state {state}" in phone.output(), f"state {state}")

    def test_a_flood_of_posts_turns_no_client_away(self):
        with device(service(NotifyNames=["n"])) as phone, line.open_line(phone.folder) as own:
            process, _ = call(phone)
            hold(process)
            for _ in range(2000):
                own.send(line.encode(op="post", name="n"))
            waiting = line.connect(own, "echo")
            self.assertEqual(line.answer(line.connect(own, "unknown")), "lost")
            os.kill(process, signal.SIGCONT)
            self.assertEqual(line.answer(waiting), f"{process} nobody 0")

    def test_a_service_that_a_person_runs_takes_the_place_of_the_running_one(self):
        with device(service(KeepAlive=True)) as phone:
            first, _ = call(phone)
            own = phone.spawn("device", "run", "service")
            wait_for(lambda: phone.output(), "the announcement")
            with contextlib.suppress(ProcessLookupError):
                os.kill(first, signal.SIGTERM)  # sooner than the launcher would
            self.assertEqual(call(phone)[0], own.pid)
            own.send_signal(signal.SIGINT)
            self.assertEqual(own.finish(), 128 + signal.SIGINT)
            self.assertNotIn(call(phone)[0], (first, own.pid))


class Rights(unittest.TestCase):
    def test_only_the_launcher_gives_an_entitlement(self):
        entitled = program("entitled", **ENTITLED)
        with device(service(), entitled) as phone:
            def caller(*command, **options):
                return phone.run(*command, "call", "echo", 1, **options).stdout.strip().partition(" ")[2]

            self.assertEqual(caller("device", "run", "entitled"), "entitled 1")
            self.assertEqual(caller(SUBJECT), "a-client 0")
            self.assertEqual(caller("entitled", executable=BIN_DIR / SUBJECT), "a-client 0")

            # The one setting that the entry reads: it only says where to look for a line.
            posing = phone.run(SUBJECT, "call", "echo", 1, environment={"QUOLM_LINE": "1"}, check=False)
            self.assertEqual(posing.stdout.split()[1:], ["a-client", "0"])

            # A copy of the program with a manifest of its own, and a changed manifest, while the device runs.
            copy = shutil.copy(BIN_DIR / SUBJECT, phone.scratch)
            phone.add_manifest({**entitled, "Identifier": "a-copy", "Program": copy})
            phone.add_manifest({**entitled, "Identifier": "a-client"})
            self.assertEqual(caller(copy), "nobody 0")
            self.assertEqual(caller(SUBJECT), "a-client 0")
            self.assertIn("no program a-copy", phone.run("device", "run", "a-copy", check=False).stderr)

            # A foreign program that claims a name, or says that it will become the entitled one and does not.
            with line.open_line(phone.folder) as own:
                self.assertIn("nobody 0", line.answer(line.connect(own, "echo", peer="entitled", bundle="entitled")))
            for word in (line.encode(op="run", identifier="entitled"), line.encode(op="adopt")):
                with line.open_line(phone.folder) as own:
                    own.send(word)
                    _, descriptors, _, _ = socket.recv_fds(own, 4096, 1)
            with socket.socket(fileno=descriptors[0]) as adopted:
                self.assertIn("nobody 0", line.answer(line.connect(adopted, "echo")))

    def test_a_forked_child_is_not_heard_on_its_parents_line(self):
        forker = {"Identifier": "forker", "Program": sys.executable, "Arguments": ["-B", line.__file__, "echo"],
                  "RunAtLoad": True, **ENTITLED}
        with device(service(), forker) as phone:
            wait_for(lambda: "parent:" in phone.output(), "the parent's call")
            self.assertEqual(phone.output(), f"child: lost\nparent: {phone.process('service')} forker 1\n")

    def test_a_manifest_that_others_can_write_keeps_the_device_from_starting(self):
        with device() as phone:
            phone.stop()
            (phone.manifest_folder / "a-client.plist").chmod(0o666)
            done = phone.run("device", "start", "--manifests", phone.manifest_folder, check=False)
            self.assertEqual(done.returncode, 1)
            self.assertIn("a-client.plist: another user can write to it", done.stderr)

    def test_a_device_says_that_it_may_open_too_few_files_to_start(self):
        with device() as phone:
            phone.stop()
            done = phone.run("device", "start", "--manifests", phone.manifest_folder, check=False,
                             preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_NOFILE, (48, 48)))
            self.assertEqual(done.returncode, 1)
            self.assertIn("device: only 48 files may be open at once (ulimit -n), and a device needs 64", done.stderr)

    def test_nonsense_costs_the_line_and_leaves_nothing_behind(self):
        with device(service()) as phone:
            call(phone)
            descriptors = Path(f"/proc/{phone.launcher_process()}/fd")
            before = len(list(descriptors.iterdir()))
            for nonsense in (b"\xff" * 100, b"\x0b\xff\xff\xff\xff", b"\x0a\x01\0\0\0" * 10_000, b"\x0b" * 100_000):
                with line.open_line(phone.folder) as own:
                    socket.send_fds(own, [nonsense], [0, 1, 2])
                    self.assertEqual(own.recv(100), b"")
            self.assertEqual(call(phone)[1], "a-client 0")
            wait_for(lambda: len(list(descriptors.iterdir())) <= before, "the descriptors to be closed")

    def test_silent_callers_keep_nobody_out_and_are_dismissed_in_time(self):
        with device(service()) as phone, contextlib.ExitStack() as lines:
            began = time.monotonic()
            silent = [lines.enter_context(line.open_line(phone.folder)) for _ in range(300)]
            call(phone)
            self.assertEqual(silent[-1].recv(1), b"")
            self.assertEqual(select.select(silent[:1], [], [], 0)[0], [], "the caller had to wait for their dismissal")
            self.assertEqual(silent[0].recv(1), b"")
            self.assertGreaterEqual(time.monotonic() - began, 10)

    def test_one_process_gets_only_so_many_lines(self):
        with device(service()) as phone, contextlib.ExitStack() as lines:
            held = []
            for _ in range(65):
                held.append(lines.enter_context(line.open_line(phone.folder)))
                held[-1].send(line.encode(op="forget", name="anything"))
                welcome = held[-1].recv(4096)
            self.assertEqual(welcome, b"")
            phone.wait_for_log("it has too many lines")
            call(phone)

    @unittest.skipUnless(os.geteuid() == 0, "only root can be another user")
    def test_another_user_is_turned_away_even_where_the_socket_is_open_to_all(self):
        with device(service()) as phone, socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET) as foreign:
            path = phone.folder / "launcher.sock"
            opened = os.open(path, os.O_PATH)
            self.addCleanup(os.close, opened)

            def connect_as_another_user():
                os.seteuid(ANOTHER_USER)
                try:
                    foreign.connect(f"/proc/self/fd/{opened}")
                finally:
                    os.seteuid(0)

            self.assertRaises(PermissionError, connect_as_another_user)
            path.chmod(0o666)
            connect_as_another_user()
            phone.wait_for_log(f"Process {os.getpid()} of another user is turned away")
            self.assertEqual(foreign.recv(1), b"")


class Preferences(unittest.TestCase):
    def test_a_killed_writer_leaves_the_old_value_or_the_new(self):
        with device() as phone:
            file = phone.folder / "Library/Preferences/test.plist"
            stored = kills = 0
            while stored < 200 or kills < 10:
                writer = phone.spawn(SUBJECT, "write")
                writer.wait_for_output("\n", count=1 + kills % 20)
                writer.kill()
                writer.finish()
                kills += 1
                written = int(writer.output().split()[-1])
                stored = plistlib.loads(file.read_bytes())["count"]
                self.assertIn(stored, (written, written + 1))
            phone.set_preference("count", 0, domain="test")
            self.assertEqual({left.name for left in file.parent.glob(".test.*")}, {".test.plist.lock"})


if __name__ == "__main__":
    unittest.main()
