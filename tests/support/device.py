"""Temporary devices with real processes, for scenarios.

    with Device(programs=["com.velmar.notewaved"]) as phone:
        watcher = phone.spawn("noteutil", "watch", "n")
        phone.run("noteutil", "post", "n")
        watcher.wait_for_output("n")

Programs are looked for in $BIN_DIR. Every wait polls, with a generous limit, and raises AssertionError at its end.
"""

import json
import os
import plistlib
import re
import shutil
import signal
import subprocess
import sys
import tempfile
import time
from pathlib import Path

BIN_DIR = Path(os.environ.get("BIN_DIR", Path(__file__).resolve().parents[2] / "build/asan/bin")).resolve()
LIMIT = 300 if BIN_DIR.parent.name == "tsan" else 120  # seconds; the thread sanitizer makes programs much slower
# Also a program that aborts, as after a failed check, is reported.
SANITIZER_OPTIONS = "handle_abort=1:handle_sigill=1"
SANITIZER_MARKS = ("ERROR: AddressSanitizer", "WARNING: ThreadSanitizer", "ERROR: ThreadSanitizer", "runtime error:")
UNASKED_END = re.compile(r"[\w.]{1,99} \(process \d+\) has ended with status (?!(?:0|129|130|137|143)$)\d+", re.MULTILINE)


def wait_for(condition, what="a condition", limit=LIMIT):
    """Calls `condition` until it answers something true, and answers that. In between it leaves the processor to others
    for twice as long as a call takes."""
    deadline = time.monotonic() + limit
    while True:
        called = time.monotonic()
        if result := condition():
            return result
        now = time.monotonic()
        if now > deadline:
            raise AssertionError(f"waited {limit} s in vain for {what}")
        time.sleep(max(0.02, 2 * (now - called)))


def _state(process):
    """The letter of a process or thread, given by its folder in /proc. "X": it has ended."""
    try:
        return (process / "stat").read_text().rpartition(")")[2].split()[0]
    except OSError:
        return "X"


def is_alive(process):
    """Whether a process of that number exists and is no zombie."""
    return _state(Path(f"/proc/{process}")) not in "ZX"


def hold(process):
    """Stops it until SIGCONT, and answers it. On a busy machine its threads run on for a while after the signal."""
    os.kill(process, signal.SIGSTOP)
    wait_for(lambda: all(_state(thread) == "T" for thread in Path(f"/proc/{process}/task").iterdir()), "its standstill")
    return process


def switches(process):
    """How often its threads have gone to sleep."""
    return sum(int(re.search(r"^voluntary_ctxt_switches:\s*(\d+)", status.read_text(), re.MULTILINE)[1])
               for status in Path(f"/proc/{process}/task").glob("*/status"))


def built_manifests():
    """The manifests of the build, those for tests too, by identifier; their programs as absolute paths."""
    manifests = {}
    for file in [*BIN_DIR.glob("manifests/*.plist"), *BIN_DIR.glob("test-manifests/*.plist")]:
        manifest = plistlib.loads(file.read_bytes())
        manifest["Program"] = os.path.normpath(file.parent / manifest["Program"])
        manifests[manifest["Identifier"]] = manifest
    return manifests


def read_text(path):
    try:
        return Path(path).read_text(errors="replace")
    except FileNotFoundError:
        return ""


class Process(subprocess.Popen):
    """A program in the background. What it prints, errors too, goes to a file, so it never waits for a reader."""

    def __init__(self, command, output_path, **options):
        self.output_path = output_path
        with open(output_path, "wb") as output:
            defaults = {"stdin": subprocess.PIPE, "stdout": output, "stderr": subprocess.STDOUT, "text": True}
            super().__init__(command, **{**defaults, **options})

    def output(self):
        return read_text(self.output_path)

    def wait_for_output(self, piece, count=1):
        try:
            wait_for(lambda: self.poll() is not None or self.output().count(piece) >= count)
        finally:
            assert self.output().count(piece) >= count, f"{self.args} has not printed {piece!r}:\n{self.output()}"

    def type(self, text):
        self.stdin.write(text)
        self.stdin.flush()

    def finish(self):
        """Waits for its end and answers its status."""
        return self.wait(LIMIT)


class Device:
    """A device in a temporary folder. `with` starts it, and in the end stops it and removes everything.

    programs     identifiers of the built manifests that it gets; None: all but those for tests
    manifests    further ones, as dictionaries; "Program" is a name in BIN_DIR or an absolute path
    facts        set before the start, as with `device set`
    preferences  likewise, in the domain com.velmar.Vuvidir
    environment  further settings for all its programs; devices hear each other's radios if they share QUOLM_ETHER
    prefix       put before every command, such as ["ip", "netns", "exec", "a"]
    device_class as with `device start --class`
    """

    def __init__(self, name="phone", programs=None, manifests=(), facts=None, preferences=None, environment=None,
                 prefix=(), device_class=None):
        self.scratch = Path(tempfile.mkdtemp(prefix="vuvidir-"))  # also for the test's own files
        self.folder = self.scratch / name
        self.manifest_folder = self.scratch / "manifests"
        self.prefix = list(prefix)
        self.environment = {**os.environ, "QUOLM_DEVICE": str(self.folder), "QUOLM_LOG_LEVEL": "10",
                            "HOME": str(self.scratch), "XDG_DATA_HOME": "", "XDG_CONFIG_HOME": "",
                            "QUOLM_ETHER": str(self.scratch / "ether"), "DISPLAY": "", "WAYLAND_DISPLAY": "",
                            **(environment or {})}
        # A file for each report, since not every output is kept. A write to one file orders no reader of another.
        # Newer compilers check returned stacks unasked, which looks like growth of the program.
        for options, more in ("ASAN_OPTIONS", ":detect_stack_use_after_return=0"), ("TSAN_OPTIONS", ":io_sync=0:halt_on_error=0"):
            more += f":{SANITIZER_OPTIONS}:log_path={self.scratch}/sanitizer"
            self.environment[options] = self.environment.get(options, "") + more
        self._facts, self._preferences = facts or {}, preferences or {}
        self._class = device_class
        self._processes = []

        self.manifest_folder.mkdir(mode=0o700)
        built = built_manifests()
        if programs is None:
            programs = [plistlib.loads(file.read_bytes())["Identifier"] for file in BIN_DIR.glob("manifests/*.plist")]
        for manifest in [*(built[identifier] for identifier in programs), *manifests]:
            self.add_manifest(manifest)

    def add_manifest(self, manifest):
        """It counts from the next start."""
        file = self.manifest_folder / f"{manifest['Identifier']}.plist"
        file.write_bytes(plistlib.dumps({**manifest, "Program": str(BIN_DIR / manifest["Program"])}))
        file.chmod(0o600)

    def __enter__(self):
        try:
            if self._class:  # its programs are to find the facts and preferences at their first start
                (no_manifests := self.scratch / "no-manifests").mkdir(mode=0o700)
                self.tool("start", "--class", self._class, "--manifests", no_manifests)
                self.stop()
            else:
                self.set_fact("name", "")  # makes the device; it goes by the machine's name
            for name, value in self._facts.items():
                self.set_fact(name, value)
            for key, value in self._preferences.items():
                self.set_preference(key, value)
            self.start()
        except BaseException:
            self.close()
            raise
        return self

    def __exit__(self, kind, value, traceback):
        if kind:
            print(f"--- the end of the log of {self.folder.name}:\n{self.log()[-6000:]}", file=sys.stderr)
        self.close()

    def close(self):
        """Also fails when a sanitizer has found something in one of its programs, or one has ended in another way than by
        itself or by a signal that tests and users send."""
        try:
            for process in self._processes:
                process.kill()
                process.wait()
                if process.stdin:
                    process.stdin.close()
            self.run("device", "stop", "--now", check=False)
            outputs = self.output(), *(process.output() for process in self._processes), *map(read_text, self.scratch.glob("sanitizer.*"))
            found = [output for output in outputs if any(mark in output for mark in SANITIZER_MARKS)]
            found += UNASKED_END.findall(self.log())
            assert not found, "\n".join(found)
        finally:
            shutil.rmtree(self.scratch, ignore_errors=True)

    # Its life

    def start(self):
        self.tool("start", "--manifests", self.manifest_folder, "--until-exit-of", os.getpid())

    def stop(self):
        self.tool("stop", "--now")

    # Running programs

    def _command(self, program, arguments):
        return [*self.prefix, str(BIN_DIR / program), *map(str, arguments)]

    def run(self, program, *arguments, check=True, environment=None, **options):
        """Runs a program of BIN_DIR to its end, as typed in a shell. Answers the subprocess.CompletedProcess."""
        if "input" not in options:
            options.setdefault("stdin", subprocess.DEVNULL)
        done = subprocess.run(self._command(program, arguments), env={**self.environment, **(environment or {})},
                              **{"capture_output": True, "text": True, "timeout": LIMIT, **options})
        assert not check or done.returncode == 0, f"{done.args}: status {done.returncode}\n{done.stdout}{done.stderr}"
        return done

    def spawn(self, program, *arguments, environment=None, **options):
        """Starts one in the background. It is killed when the device is closed."""
        process = Process(self._command(program, arguments), self.scratch / f"output-{len(self._processes)}",
                          env={**self.environment, **(environment or {})}, **options)
        self._processes.append(process)
        return process

    def tool(self, *arguments):
        """What `device ARGUMENTS` prints. `tool("run", IDENTIFIER, ...)` runs a program as that manifest's."""
        return self.run("device", *arguments).stdout.rstrip("\n")

    def set_fact(self, name, value):
        self.tool("set", name, _typed(value)[1])

    def set_preference(self, key, value, domain="com.velmar.Vuvidir", managed=False):
        kind, text = _typed(value)
        self.tool("prefs", "set", "--domain", domain, "--type", kind, *(["--managed"] if managed else []), key, text)

    # Looking at it

    def process(self, identifier):
        """The process number of a running program, else None."""
        running = (line.split() for line in self.tool("programs").splitlines())
        return next((int(number) for number, name in running if name == identifier), None)

    def wait_for_process(self, identifier, other_than=None):
        def found():
            number = self.process(identifier)
            return number != other_than and number

        return wait_for(found, f"a process of {identifier}")

    def launcher_process(self):
        return int(self.log().rpartition("The device has started with the launcher as process ")[2].split()[0])

    def signal(self, identifier, number=signal.SIGTERM):
        """Answers the process that it was sent to."""
        process = self.wait_for_process(identifier)
        os.kill(process, number)
        return process

    def log(self):
        return read_text(self.folder / "device.log.1") + read_text(self.folder / "device.log")

    def wait_for_log(self, piece, count=1):
        wait_for(lambda: self.log().count(piece) >= count, f"{piece!r} in the log, {count} times")

    def output(self):
        """What the programs that the launcher has started have printed."""
        return read_text(self.folder / "output.log")


def _typed(value):
    if isinstance(value, (list, dict)):
        return "json", json.dumps(value)
    if isinstance(value, bytes):
        return "hex", value.hex()
    return {bool: "bool", int: "int", float: "real"}.get(type(value), "text"), str(value)
