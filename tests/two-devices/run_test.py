"""What ./run does once it has built, with the programs under test."""

import os
import signal
import subprocess
import tempfile
import unittest
from pathlib import Path

from device import BIN_DIR, SANITIZER_MARKS, SANITIZER_OPTIONS, Process, read_text
from isolation import enter_own_network
from machines import BeamingTest, start_receiving

SCRIPT = Path(__file__).resolve().parents[2] / "scenes/beaming"


class Scripts(unittest.TestCase):
    def test_a_scene_comes_before_a_file_of_its_name(self):
        root = Path(self.enterContext(tempfile.TemporaryDirectory()))
        for script in ["run", "scenes/beaming", "scenes/wallet", "scripts/install-packages", "scripts/build"]:
            (root / script).parent.mkdir(exist_ok=True)
            (root / script).write_text('#!/bin/sh\necho "${0##*/}" "$3"\n')
            (root / script).chmod(0o755)
        (root / "run").write_text((SCRIPT.parents[1] / "run").read_text())
        (root / "wallet").mkdir()
        for arguments, played in [([], "beaming"), (["wallet"], "wallet"), (["./wallet"], "beaming ./wallet")]:
            output = subprocess.run([root / "run", *arguments], cwd=root, check=True, capture_output=True, text=True).stdout
            self.assertEqual(output.splitlines()[-1].strip(), played)

    def test_who_may_not_use_sudo_gets_the_line_that_installs_what_is_missing(self):
        root = Path(self.enterContext(tempfile.TemporaryDirectory()))
        for command, body in {"id": "echo 1000", "dpkg-query": "", "apt-cache": "", "sudo": "exit 1"}.items():
            (root / command).write_text("#!/bin/sh\n" + body)
            (root / command).chmod(0o755)
        done = subprocess.run([SCRIPT.parents[1] / "scripts/install-packages", "run"], capture_output=True, text=True,
                              env={"PATH": f"{root}:{os.environ['PATH']}"})
        self.assertEqual(done.returncode, 1)
        self.assertRegex(done.stderr.splitlines()[-1], "^su - -c 'apt-get update && apt-get install .* ninja-build .*'$")


class Run(BeamingTest):
    def setUp(self):
        self.scratch = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.home, self.clone = self.scratch / "home", self.scratch / "my projects" / ("deep" * 30)
        self.home.mkdir()
        self.clone.mkdir(parents=True)

    def start(self, *files):
        environment = {"PATH": os.environ["PATH"], "HOME": self.home, "TMPDIR": self.home, "XDG_RUNTIME_DIR": self.home,
                       "ASAN_OPTIONS": SANITIZER_OPTIONS}
        run = Process([SCRIPT, BIN_DIR, "build/run", *files], self.scratch / "output", cwd=self.clone, env=environment,
                      stdin=None, start_new_session=True)
        self.addCleanup(run.wait)
        self.addCleanup(run.kill)
        return run

    def assert_nothing_is_left(self):
        def environment_of(process):
            try:
                return (process / "environ").read_bytes()
            except OSError:
                return b""

        self.assertEqual([read_text(process / "cmdline") for process in Path("/proc").glob("[0-9]*")
                          if os.fsencode(self.home) in environment_of(process)], [])
        self.assertEqual(list(self.home.iterdir()), [])
        for file in self.clone.glob("build/run/*/output.log"):
            self.assertFalse(any(mark in read_text(file) for mark in SANITIZER_MARKS), read_text(file))

    def test_twice_beside_another_sofa(self):
        other = start_receiving(self.start_device("Sofa"), "--yes")
        run = self.start()
        self.assertEqual((run.finish(), run.output().splitlines()), (0, [
            "Starting two devices on this computer: Desk and Sofa.",
            "Desk sends sample.txt to Sofa. Sofa is asked and accepts.",
            "Done. Sofa has the same file: build/run/Sofa/Downloads/sample.txt",
            'Between two computers: "beam receive" on one, "beam send FILE" on the other.']))
        self.assert_arrives(self.clone / "build/run/sample.txt", self.clone / "build/run/Sofa/Downloads")
        self.assert_nothing_is_left()

        files = ["--odd name", "a/notes.txt", "b/notes.txt"]
        for name in files:
            (self.clone / name).parent.mkdir(exist_ok=True)
            (self.clone / name).write_text(name)
        run = self.start(*files)
        self.assertEqual(run.finish(), 0, run.output())
        copies = [line.partition(": ")[2] for line in run.output().splitlines() if line.startswith("Done.")]
        self.assertEqual([(self.clone / copy).read_text() for copy in copies], files)
        self.assert_nothing_is_left()
        self.assertNotIn("Desk", other.output())

    def test_failures_and_ctrl_c(self):
        os.mkfifo(self.clone / "pipe")
        for file, words in [("missing", "^Cannot read"), ("pipe", "^That did not work"),
                            ("build/run/Desk.txt", "^Cannot send"), (".", "^Cannot send")]:
            self.assert_ends(self.start(file), 1, words)
            self.assert_nothing_is_left()

        run = self.start()
        run.wait_for_output("Desk sends")
        os.killpg(run.pid, signal.SIGINT)
        self.assert_ends(run, 128 + signal.SIGINT, "^Desk sends")
        self.assert_nothing_is_left()


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
