"""play_scene.py SCENE: plays it with the programs under test, without a display, in a network and a home of its own."""

import os
import subprocess
import sys
import tempfile
from pathlib import Path

from device import BIN_DIR, SANITIZER_MARKS, SANITIZER_OPTIONS, read_text
from isolation import enter_own_network

enter_own_network()
scene = Path(__file__).resolve().parents[2] / "scenes" / sys.argv[1]
with tempfile.TemporaryDirectory() as home:
    environment = {"PATH": os.environ["PATH"], "HOME": home, "TMPDIR": home, "XDG_RUNTIME_DIR": home,
                   "ASAN_OPTIONS": SANITIZER_OPTIONS}
    played = subprocess.run([scene, BIN_DIR, "run"], cwd=home, env=environment, stdin=subprocess.DEVNULL,
                            stderr=subprocess.PIPE, text=True)
    for log in Path(home).glob("run/*/output.log"):
        assert not any(mark in read_text(log) for mark in SANITIZER_MARKS), read_text(log)
sys.exit(played.stderr or played.returncode)  # a scene that works complains about nothing
