"""However much a stranger asks, others are served meanwhile: the worst question of each kind, again and again."""

import contextlib
import plistlib
import threading
import time
import unittest
from concurrent import futures

import kondu
from device import BIN_DIR
from isolation import enter_own_network
from receiving import MIB, Receiver, Sender

LINKS = ["appvane:1", "tvappvane:1", "casterly:1", "chartlet:1", "folian:1", "gazettra:1", "jamshed:1", "lectoria:1",
         "lcf1:1", "tel:1", "wrenmart:1", "framehall:1", "penmere://document/1#A", "slidewell://live/1",
         "pondlark://penmere/1#A", "https://share.velmar.com/penmere/1#A", "https://example.com/", "unknown:1"]
FILES = [("a.ics", "text.calendar"), ("a.vcf", "text.vcard"), ("a.jotterly", "com.velmar.note"),
         ("a.jpg", "image.jpeg"), ("a.configprofile", "com.velmar.configuration-profile"), ("a.m4a", "audio.m4a"),
         ("a.pass", "com.velmar.pass"), ("a.pdf", "document.pdf"), ("a.epub", "document.epub"),
         ("a.apppack", "com.velmar.app-pack"), ("a.codeyard", "com.velmar.codeyard-item"), ("a.txt", "text.plain"),
         ("a.unknown", "base.data")]

# A build with sanitizers is not optimized either, and the suite runs on a machine that has other things to do.
# The other number is how many seconds a stranger stays: a question whose sender has gone costs nothing.
SLOWNESS, PATIENCE = (1, 0.2) if BIN_DIR.parent.name == "build" else (60, 3)


def worst_ask(links=(), files=()):
    """A body of the largest size, with a description that takes long to read. What is left of it is an icon."""
    def body(icon_size):
        return plistlib.dumps({"SenderID": "abcdef012345", "SenderComputerName": "Stranger",
                               "BundleID": "com.velmar.voxnote", "Items": list(links), "Files": list(files),
                               "ItemsDescription": '{"a":[' + "0," * 8000 + "0]}", "FileIcon": bytes(icon_size)},
                              fmt=plistlib.FMT_BINARY)

    return body(MIB - len(body(80_000)) + 80_000)


def worst_asks():
    """By kind. A body can name one item many times: here as often as is allowed, and in the end more often."""
    asks = {link: worst_ask(links=[link] * 10_000) for link in LINKS}
    asks |= {name: worst_ask(files=[{"FileName": name, "FileType": kind}] * 10_000) for name, kind in FILES}
    asks["too many links"] = worst_ask(links=["tel:1"] * 300_000)
    asks["different files"] = worst_ask(files=[{"FileName": f"{number}.txt"} for number in range(10_000)])
    return asks


class Reach(unittest.TestCase):
    def test_the_worst_questions_keep_nobody_waiting(self):
        asks = worst_asks()
        posted, waits, done = [], {"Discover": [], "call": []}, threading.Event()

        def flood(turns):
            for name in turns:
                with contextlib.suppress(OSError), Sender("127.0.0.2") as sender:
                    posted.append((time.monotonic(), name))
                    sender.post("Ask", asks[name])
                    sender.hears_nothing(PATIENCE)

        def discover():
            with Sender("127.0.0.3") as sender:
                sender.post("Discover", plistlib.dumps({}))
                self.assertEqual(sender.statuses(), [200])

        def measure(what, action):
            while not done.is_set():
                begun = time.monotonic()
                action()
                waits[what].append((time.monotonic() - begun, begun))
                time.sleep(0.02)

        with Receiver() as sofa, kondu.connect(sofa.folder, "com.velmar.SharingServices") as client:
            def call():
                with self.assertRaises(kondu.Failure):  # it has no right to, and hears so
                    client.call("statusInfo")

            turns = iter(asks)
            with futures.ThreadPoolExecutor(max_workers=6) as pool:
                others = [pool.submit(measure, "Discover", discover), pool.submit(measure, "call", call)]
                strangers = [pool.submit(flood, turns) for _ in range(4)]
                futures.wait(strangers)
                done.set()
            for thread in strangers + others:
                thread.result()
        for what, limit in ("Discover", 0.5), ("call", 0.1):
            wait, begun = max(waits[what])
            meanwhile = [name for at, name in posted if begun - 2 < at < begun + wait]
            self.assertLess(wait, limit * SLOWNESS, f"a {what} had to wait while these were asked: {meanwhile}")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
