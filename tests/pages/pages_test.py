"""The examples of the pages for users, typed as they stand by somebody who has no device yet."""

import os
import re
import subprocess
import tempfile
import unittest
from pathlib import Path

from device import BIN_DIR, LIMIT

PAGES = Path(__file__).resolve().parents[2] / "docs/using"
TYPE_SLOWLY = "set -m; trap 'sleep 1' DEBUG"
STOP_ALL = "trap - DEBUG; for device in ~/.local/share/vuvidir/devices/*; do device stop $device --now & done; wait"


class Examples(unittest.TestCase):
    def check(self, page):
        lines = re.findall(r"^```\n(.*?)^```$", (PAGES / page).read_text(), re.MULTILINE | re.DOTALL)
        lines = "".join(lines).splitlines()
        with tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True) as home:
            environment = {"HOME": home, "QUOLM_ETHER": f"{home}/ether", "PATH": f"{BIN_DIR}:{os.environ['PATH']}",
                           "LC_ALL": "C.UTF-8", "ASAN_OPTIONS": "detect_leaks=0"}
            typed = "\n".join([TYPE_SLOWLY, *(line[2:] for line in lines if line.startswith("$ ")), STOP_ALL])
            done = subprocess.run(["bash", "-c", typed], cwd=home, env=environment, stdin=subprocess.DEVNULL, text=True,
                                  stdout=subprocess.PIPE, stderr=subprocess.STDOUT, timeout=LIMIT)
        missing = [line for line in lines if not line.startswith("$ ") and line not in done.stdout]
        self.assertEqual(missing, [], done.stdout)

    def test_each_page(self):
        for page in ("devices.md", "nearby.md", "handover.md", "keychain.md"):
            with self.subTest(page):
                self.check(page)


if __name__ == "__main__":
    unittest.main()
