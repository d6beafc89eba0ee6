"""All command-line tools behave alike: help, mistakes, exit statuses, names behind "--", missing devices, lost output."""

import contextlib
import itertools
import os
import pty
import re
import shutil
import signal
import socket
import subprocess
import tempfile
import termios
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import ether
from device import BIN_DIR, Device, built_manifests, hold, wait_for

ROOT = Path(__file__).parents[2]
TOOLS = sorted(main.parent.name for main in (ROOT / "tools").glob("*/main.cpp"))
WORKED, FAILED, MISUSED = 0, 1, 2


class Tools(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.device = cls.enterClassContext(Device(programs=["com.velmar.notewaved"]))

    def check(self, cases):
        """Each case is a command line, its status, and what it says: on standard output if it worked, else as an error.
        Answers what each has printed as errors."""
        def run(case):
            return self.device.run(*case[0], check=False)

        with ThreadPoolExecutor(os.cpu_count()) as pool:
            ended = list(pool.map(run, cases))
        for (command, status, text), done in zip(cases, ended):
            with self.subTest(" ".join(command)):
                said, silent = (done.stdout, done.stderr) if status == WORKED else (done.stderr, done.stdout)
                self.assertEqual(done.returncode, status, done.stderr)
                self.assertIn(text, said)
                self.assertEqual(silent, "")
        return [done.stderr for done in ended]

    def commands(self, tool):
        """The words of each of its commands, as its help has them."""
        for line in re.findall(rf"^  {tool} (.*)$", self.device.run(tool, "help").stdout, re.MULTILINE):
            yield tuple(itertools.takewhile(lambda word: re.fullmatch("[a-z][a-z-]*", word), line.split()))

    def test_help_and_mistakes(self):
        cases = []
        for tool in TOOLS:
            advice = f'"{tool} help" lists the commands.'
            cases += [([tool], MISUSED, advice), ([tool, "nonsense"], MISUSED, advice), ([tool, "--nonsense"], MISUSED, advice)]
            cases += [([tool, *words.split()], WORKED, f"\n  {tool} ") for words in ("help", "--help", "-h", "--device Den help")]
            for command in self.commands(tool):
                line = " ".join([tool, *command])
                cases.append(([tool, *command, "--help"], WORKED, f"  {line}"))
                if command != ("run",):  # what follows that is another program's
                    cases.append(([tool, *command, "--nonsense"], MISUSED, f"usage: {line}"))
        self.assertGreater(len(cases), 10 * len(TOOLS))
        errors = self.check(cases)

        # An option whose usage goes on with a value needs one, unless it offers "".
        without_value = [([*command[:-1], option, value], MISUSED, f"{option} needs a value")
                         for (command, *_), error in zip(cases, errors) if command[-1] == "--nonsense"
                         for option in re.findall(r'(--[a-z-]+) [A-Za-z](?![^ \]]*"")', error.partition("usage:")[2])
                         for value in ("", "\n")]
        self.assertGreater(len(without_value), 2 * 30)
        self.check(without_value)

    def test_devices_and_names(self):
        nowhere = str(self.device.scratch / "nowhere")
        self.device.tool("prefs", "set", "--", "--key", "--value")
        self.device.tool("set", "name", "--", "--phone")
        server = self.enterContext(socket.create_server(("", 0)))
        port = str(server.getsockname()[1])
        self.check([
            (["device", "prefs", "get", "--", "--key"], WORKED, "--value"),
            (["device", "get", "name"], WORKED, "--phone"),
            (["device", "unset", "--", "--name"], FAILED, "there is no fact --name"),
            (["device", "set", "wrist", "yes"], FAILED, "on, off, undetected"),
            (["device", "set", "account", "mum"], FAILED, '"mum" is neither an e-mail address nor'),
            (["device", "set", "account-emails", '["you"]'], FAILED, '"you" is neither an e-mail address nor'),
            (["air", "forget", "--", "--name"], FAILED, "--name"),
            (["device", "--device", nowhere, "get", "name"], FAILED, f"`device start {nowhere}` makes it"),
            (["device", "--device", nowhere, "programs"], FAILED, f"`device start {nowhere}` makes it"),
            (["device", "--device", nowhere, "passcode"], FAILED, f"`device start {nowhere}` makes it"),
            (["beam", "--device", nowhere, "list"], FAILED, f"`device start {nowhere}` makes it"),
            (["device", "--device"], MISUSED, "--device takes a device"),
            (["device", "--device", " ", "get", "name"], MISUSED, "--device takes a device"),
            (["air", "simulate", "guest", "--near", "phone", "--wants", ""], MISUSED, "--wants needs a value"),
            (["beam", "send", ""], MISUSED, "an empty name"),
            (["beam", "send", "a.txt", "--to"], MISUSED, "--to needs a value"),
            (["beam", "send", "a.txt", "--to="], MISUSED, "--to needs a value"),
            (["messages", "send", "a@example.com,", "Hello"], MISUSED, 'a name is missing in "a@example.com,"'),
            (["device", "contacts", "set", "ann", "--name", ""], WORKED, ""),
            (["device", "contacts", "remove", "bob"], FAILED, "there is no contact bob"),
            (["device", "set", "picture", ""], WORKED, ""),
            (["device", "prefs", "set", "note", ""], WORKED, ""),
            (["account-server", "serve", ""], MISUSED, "the server's folder comes first"),
            (["account-server", "serve", str(self.device.scratch / "accounts"), "--port", port], FAILED,
             f"cannot listen on port {port}; is the server running already?"),
            (["account-server", "script", "accounts", "nonsense"], MISUSED, "there is no request nonsense"),
        ])

    def test_a_blank_name_is_refused(self):
        """As where a shell's variable is not set."""
        lines = """
            air distance . . 3|air cut .|air join .|air forget .|albums create .|albums invite Trip .|albums remove .
            beam eject .|beam send .|device contacts remove .|device get .|device open .|device pair remove .
            device prefs get .|device prefs remove .|device prefs set . 1|device set . 1|device store .|handover take .
            hotspot join .|hotspot forget .|messages delete .|messages read .|messages request .|messages save .
            messages rename . Hikers|messages add . bob@example.com|messages send . Hello|noteutil post .|noteutil watch .|unlock auto enable ."""
        self.check([
            ([blank if word == "." else word for word in line.split()], MISUSED, "an empty name stands for nothing")
            for line, blank in zip(lines.strip().replace("\n", "|").split("|"), itertools.cycle(("", " ", "\n")))
        ])
        for words in ([""], ["--nonsense"], ["photos", "nonsense"]):
            done = subprocess.run([ROOT / "run", *words], capture_output=True, text=True)
            self.assertEqual((done.returncode, done.stdout), (MISUSED, ""))
            self.assertIn('"./run help" lists the scenes.', done.stderr)

    def test_reading_makes_no_device(self):
        with tempfile.TemporaryDirectory() as home:
            nobodys = {"QUOLM_DEVICE": "", "HOME": home}
            for command in ("pair list", "get name", "facts", "prefs get", "contacts list", "power", "store", "log", "nearby"):
                with self.subTest(command):
                    done = self.device.run("device", *command.split(), check=False, environment=nobodys)
                    self.assertEqual(done.returncode, WORKED if command == "pair list" else FAILED, done.stderr)
                    self.assertIn("Nothing is paired." if command == "pair list" else "`device start` makes it",
                                  done.stdout + done.stderr)
            self.assertEqual(os.listdir(home), [])

    def test_a_terminal_gets_no_control_characters(self):
        evil = "\x1b]0;title\x07\x9b31mred\n\x7f"
        self.device.tool("set", "name", evil)
        self.device.tool("contacts", "set", "eve", "--name", evil)
        self.device.tool("prefs", "set", "--domain", "evil", "note", evil)
        self.assertEqual(self.device.run("device", "prefs", "get", "--domain", "evil", "note").stdout, evil + "\n")
        for command in (["device", "get", "name"], ["device", "facts"], ["device", "contacts", "list"], ["air", "list"],
                        ["device", "prefs", "get", "--domain", "evil"], ["device", "prefs", "get", "--domain", "evil", "note"],
                        ["device", evil], ["air", "cut", evil], ["account-server", "add", "accounts", evil],
                        ["messages", "send", "a@example.com", "--attach", evil], ["device", "get", evil * 1000]):
            with self.subTest(command):
                screen, terminal = pty.openpty()
                self.addCleanup(os.close, screen)
                tool = self.device.spawn(*command, stdout=terminal, stderr=terminal)
                os.close(terminal)
                shown = b""
                with contextlib.suppress(OSError):  # the tool has ended
                    while block := os.read(screen, 4096):
                        shown += block
                tool.finish()
                self.assertNotRegex(shown.decode().replace("\r\n", "\n"), "[^\n\t -~\xa0-\uffff]")
                self.assertLess(len(shown), 20000)
                self.assertNotEqual(shown, b"")

    def test_a_device_goes_by_its_folders_and_by_its_own_name(self):
        def tool(*words):
            done = self.device.run(*words, check=False, environment={"QUOLM_DEVICE": ""})
            return done.stdout + done.stderr

        self.assertEqual(tool("device", "--device", "Den", "set", "wifi", "no"), "Made the new device Den.\n")
        self.assertEqual(tool("device", "--device", "Den", "get", "name"), "Den\n")
        tool("device", "--device", "Den", "set", "name", "Kim's phone")
        self.assertEqual(tool("device", "--device", "Kim's phone", "get", "wifi"), "no\n")
        self.assertIn("Did you mean Den?", tool("device", "--device", "Dan", "get", "name"))
        self.assertIn("Did you mean Den?", tool("device", "pair", "Dan", "Kim's phone"))
        self.assertIn("`device --device Den facts` lists them", tool("device", "--device", "Den", "get", "weather"))
        unknown = tool("beam", "--device", "Kims phone", "list")
        self.assertIn('`device start "Kims phone"` makes it. Did you mean Kim\'s phone?', unknown)

    def test_lost_output(self):
        commands = [[tool, "help"] for tool in TOOLS] + [["noteutil", "watch"], ["air", "list"]] + [
            ["device", *words.split()] for words in
            ("facts", "get name", "log", "list", "programs", "prefs get", "contacts list", "keychain list", "pair list",
             "power", "store", "job list", "wallet list", "app opened")]
        for command in commands:
            with self.subTest(" ".join(command)), open("/dev/full", "w") as full:
                done = self.device.run(*command, check=False, capture_output=False, stdout=full, stderr=-1)
                self.assertNotEqual(done.returncode, WORKED)
                self.assertEqual(done.stderr.count("No space left on device"), 1, done.stderr)
            with self.subTest(" ".join(command) + " | true"):
                reading, writing = os.pipe()
                os.close(reading)
                done = self.device.run(*command, check=False, capture_output=False, stdout=writing, stderr=-1)
                os.close(writing)
                self.assertNotEqual(done.returncode, WORKED)
                self.assertEqual(done.stderr, "")

    def test_a_terminal_never_shows_a_secret_and_is_usable_afterwards(self):
        for command in (("hotspot", "password"), ("device", "passcode")):
            with self.subTest(command[0]):
                screen, terminal = pty.openpty()
                self.addCleanup(os.close, screen)
                self.addCleanup(os.close, terminal)
                usual = termios.tcgetattr(terminal)

                def shows():
                    return bool(termios.tcgetattr(terminal)[3] & termios.ECHO)

                tool = self.device.spawn(*command, stdin=terminal)
                wait_for(lambda: not shows(), "the prompt")
                tool.send_signal(signal.SIGSTOP)
                termios.tcsetattr(terminal, termios.TCSANOW, usual)  # as a shell does
                tool.send_signal(signal.SIGCONT)
                wait_for(lambda: not shows(), "the prompt's return")
                tool.send_signal(signal.SIGINT)
                tool.finish()
                self.assertTrue(shows())

                tool = self.device.spawn(*command, stdin=terminal)
                wait_for(lambda: not shows(), "the prompt")
                os.write(screen, b"\x04")  # Ctrl-D
                self.assertEqual(tool.finish(), FAILED)
                self.assertRegex(tool.output(), r": \nNothing was typed\.\n$")

    def test_who_does_not_answer_is_named(self):
        """In place of an empty list, or of nothing at all."""
        facts = {"account": "kim@example.com"}  # which keeps the neighbourhood up
        with Device(facts=facts) as phone, Device("desk", programs=["com.velmar.device"]) as desk:
            phone.run("messages", "status")
            phone.run("device", "ui", "look")
            phone.run("albums", "list")
            stopped = [hold(phone.wait_for_process(name)) for name in
                       ("com.velmar.conveyd", "com.velmar.courierd", "com.velmar.parleyd", "com.velmar.plinthos",
                        "com.velmar.glimvar.lumend")]
            stopped += [hold(ether.process(phone.scratch / "ether")), hold(desk.launcher_process())]
            cases = [(phone, command, who) for who, commands in {
                "conveyd": "beam list --once|beam browse --once|handover list --once|hotspot list --once|unlock state|"
                           "device nearby|device account show",
                "courierd": "device push topic {}",
                "lumend": "albums list|albums status",
                "the messaging daemon": "messages list|messages watch",
                "the home process": "device ui look|device ui picture a.png|device open settings:",
                "the neighbourhood": "air list|air tap",
            }.items() for command in commands.split("|")] + [(desk, "device get name", "the launcher")]
            try:
                with ThreadPoolExecutor(len(cases)) as pool:
                    ended = list(pool.map(lambda case: case[0].run(*case[1].split(), check=False), cases))
                for (_, command, who), done in zip(cases, ended):
                    with self.subTest(command):
                        self.assertEqual(done.returncode, FAILED)
                        self.assertIn(f"{who} does not answer", done.stderr)
            finally:
                for process in stopped:
                    os.kill(process, signal.SIGCONT)

    def test_a_copy_from_another_folder_says_why_it_has_no_rights(self):
        with Device(programs=["com.velmar.beam", "com.velmar.notewaved"]) as device:
            beam, noteutil = (shutil.copy(BIN_DIR / tool, device.scratch) for tool in ("beam", "noteutil"))
            for command in "list", "receive":
                done = device.run(beam, command, check=False)
                self.assertEqual((done.returncode, done.stdout), (FAILED, ""))
                self.assertIn(f"was started from {BIN_DIR}, and gives rights only to the programs there", done.stderr)
            device.run(noteutil, "post", "door")  # needs none

    def test_nearby_says_that_conveyd_cannot_be_started(self):
        conveyd = {**built_manifests()["com.velmar.conveyd"], "Program": "missing"}
        with Device(programs=["com.velmar.device"], manifests=[conveyd]) as device:
            done = device.run("device", "nearby", check=False)
            self.assertEqual((done.returncode, done.stdout), (FAILED, ""))
            self.assertIn("device: conveyd cannot be reached", done.stderr)


if __name__ == "__main__":
    unittest.main()
