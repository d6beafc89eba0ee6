"""The examples of the pages for users, typed as they stand by somebody who has no device yet."""

import os
import re
import subprocess
import tempfile
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from device import BIN_DIR, LIMIT
from isolation import enter_own_network

ROOT = Path(__file__).resolve().parents[2]
PAGES = ROOT / "docs/using"
TYPE_SLOWLY = "set -m; trap 'sleep 1' DEBUG"
STOP_ALL = """trap - DEBUG; jobs -p | xargs -r kill
for device in ~/.local/share/vuvidir/devices/*; do device stop $device --now & done; wait"""


def examples(page):
    """What is typed, which begins with "$ " and may end with a here-document, and what is printed."""
    typed, printed = [], []
    for block in re.findall(r"^```\n(.*?)^```$", (PAGES / page).read_text(), re.MULTILINE | re.DOTALL):
        for line in re.findall(r"^\$ .*<<END\n(?:.*\n)*?END\n|^.*\n", block, re.MULTILINE):
            typed.append(line[2:]) if line.startswith("$ ") else printed.append(line.rstrip("\n"))
    return typed, printed


def play(page):
    """The lines that the page shows and that did not come, and all that came. Dots stand for what differs each time."""
    typed, printed = examples(page)
    with tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True) as home:
        Path(home, "DemoApp").symlink_to(ROOT / "DemoApp")
        environment = {"HOME": home, "QUOLM_ETHER": f"{home}/ether", "PATH": f"{BIN_DIR}:{os.environ['PATH']}",
                       "LC_ALL": "C.UTF-8", "ASAN_OPTIONS": "detect_leaks=0"}
        script = f"{TYPE_SLOWLY}\n{''.join(typed)}\n{STOP_ALL}"
        done = subprocess.run(["bash", "-c", script], cwd=home, env=environment, stdin=subprocess.DEVNULL, text=True,
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT, timeout=2 * LIMIT)
    return [line for line in printed if "..." not in line and line not in done.stdout], done.stdout


class Examples(unittest.TestCase):
    def test_pages_that_need_no_answers(self):
        pages = ["devices.md", "nearby.md", "handover.md", "keychain.md", "nearby-things.md", "screen.md", "wallet.md",
                 "messaging.md", "photos.md"]
        with ThreadPoolExecutor() as pool:
            for page, (missing, output) in zip(pages, pool.map(play, pages)):
                with self.subTest(page):
                    self.assertEqual(missing, [], output)


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
