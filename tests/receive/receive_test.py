"""The receiving side from outside: tools that others wrote send, and `beam receive` answers.

With FULL_SIZE=1 in the environment the heavy cases run at their full size, which takes minutes.
"""

import contextlib
import gzip
import os
import plistlib
import random
import shutil
import signal
import stat
import struct
import subprocess
import time
import unittest
import zlib
from pathlib import Path

from accounts import AccountServer
from device import Device, is_alive, wait_for
from isolation import enter_own_network
from receiving import (CONVEYD, CPIO, CPIO_END, CURL, BLOCKZIP, MIB, URL, ZIP, Receiver, Sender, ask_body, cpio,
                       cpio_entry, cpio_header, is_listening, read_tree)

FULL_SIZE = os.environ.get("FULL_SIZE") == "1"
BLOCK = 128 << 10


def noise(size):
    return random.Random(size).randbytes(size)


def blockzip(archive):
    """Stored and compressed blocks in turns."""
    stream = b""
    for number, at in enumerate(range(0, len(archive), BLOCK)):
        block = archive[at:at + BLOCK]
        payload, stored = (block, 1 << 31) if number % 2 else (zlib.compress(block), 0)
        stream += struct.pack(">I", len(payload) | stored) + payload
    return stream


def cpio_link(name, target):
    return cpio_entry(name, bytes(target), mode=stat.S_IFLNK | 0o777)


def write_tree(folder, tree):
    folder.mkdir(parents=True, exist_ok=True)
    for name, content in tree.items():
        (folder / name).mkdir() if content is None else (folder / name).write_bytes(content)


def output_of(command, folder):
    return subprocess.run(command, shell=True, check=True, capture_output=True, cwd=folder).stdout


def events(sofa, name):
    return sofa.log().count(f"SDNetworkOperationCallBack (event = {name},")


def empty_downloads(sofa):
    for item in sofa.downloads.iterdir():
        if item.name != "com.velmar.Flicket":
            shutil.rmtree(item, ignore_errors=True) if item.is_dir() else item.unlink(missing_ok=True)


def peak_memory(process):
    return int(Path(f"/proc/{process}/status").read_text().split("VmHWM:")[1].split()[0]) << 10


def size_of(path):
    try:
        return path.stat().st_size
    except FileNotFoundError:
        return 0


class SmallDisk:
    """Puts the folder on a volume of that size."""

    def __init__(self, folder, size):
        self.folder, self.size = folder, size

    def __enter__(self):
        self.folder.mkdir(exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", f"size={self.size}", "small", self.folder], check=True)

    def __exit__(self, *exception):
        subprocess.run(["umount", "--lazy", self.folder], check=True)


class Protocol(unittest.TestCase):
    def post(self, path, body, *options):
        done = subprocess.run(["curl", *CURL, "--data-binary", "@-", "-H", "Expect:", "-i", *options, URL + path],
                              input=body, capture_output=True, check=True)
        head, _, answer = done.stdout.partition(b"\r\n\r\n")
        self.assertEqual(b"\r\nConnection: close" in head, path != "/Ask")
        return int(head.split()[1]), answer

    def test_discover(self):
        with Receiver("--yes") as sofa:
            status, answer = self.post("/Discover", plistlib.dumps({}, fmt=plistlib.FMT_BINARY))
            self.assertEqual(status, 200)
            self.assertEqual(plistlib.loads(answer).keys(), {"ReceiverComputerName", "ReceiverMediaCapabilities"})
            self.assertEqual(plistlib.loads(answer)["ReceiverComputerName"], "Sofa")
            self.assertEqual(self.post("/Discover", b"", "-X", "GET"), (400, b""))
            self.assertEqual(self.post("/discover", b""), (400, b""))
            self.assertEqual(self.post("/Upload", b""), (400, b""))
            self.assertEqual(self.post("/Discover", bytes(MIB))[0], 200)
            self.assertEqual(self.post("/Discover", bytes(MIB + 1)), (500, b""))
            self.assertEqual(sofa.kept(), {})

    def test_in_contacts_only_mode_a_stranger_learns_nothing(self):
        with AccountServer() as server, Device() as sofa:
            server.add("ann@example.com")
            server.sign_in(sofa, "ann@example.com")
            sofa.spawn("beam", "receive", "--yes", "--from-contacts").wait_for_output("Press Ctrl-C to end.")
            wait_for(is_listening, "the receiving server")
            status, answer = self.post("/Discover", plistlib.dumps({}))
            self.assertEqual((status, list(plistlib.loads(answer))), (200, ["ReceiverMediaCapabilities"]))
            self.assertEqual(self.post("/Ask", ask_body("a.txt")), (401, b""))

    def test_archives_of_other_tools_arrive_unharmed(self):
        tree = {"trip": None, "trip/a.txt": b"alpha\n", "trip/empty": None, "trip/写真.bin": noise(300_000),
                "trip/text": b"words " * 50_000}
        with Receiver("--yes") as sofa:
            source = sofa.scratch / "source"
            write_tree(source, tree)
            plain = output_of("find . -mindepth 1 | cpio -o -H odc", source)
            archives = {"gzip": (CPIO, output_of("find . -mindepth 1 | cpio -o -H odc | gzip", source)),
                        "zip": (ZIP, output_of("zip -r - trip | cat", source)),
                        "plain": (CPIO, plain), "blockzip": (BLOCKZIP, blockzip(plain))}
            for number, (name, (content_type, archive)) in enumerate(archives.items(), 1):
                with self.subTest(name):
                    self.assertEqual(sofa.curl(ask_body("trip/"), archive, content_type), [200, 200])
                    sofa.beam.wait_for_output("Done.", number)
                    sofa.wait_until_kept(tree)
                    self.assertEqual([mark for item in tree for mark in os.listxattr(sofa.downloads / item)], [])
                    empty_downloads(sofa)

    def test_a_pipelined_upload_waits_for_the_user(self):
        with Receiver() as sofa:
            cases = [("n", [401], {}), ("y", [200, 200], {"a.txt": b"a"})]
            for number, (answer, statuses, kept) in enumerate(cases, 1):
                with Sender() as sender:
                    sender.post("Ask", ask_body("a.txt"))
                    sender.post("Upload", cpio({"a.txt": b"a"}))
                    sofa.beam.wait_for_output("Accept? [y/n]", number)
                    wait_for(lambda: b"a" in sofa.kept().values(), "the file in the transfer's folder")
                    self.assertTrue(sender.hears_nothing(1.2))
                    sofa.beam.type(answer + "\n")
                    self.assertEqual(sender.statuses(), statuses)
                sofa.wait_until_kept(kept)
            sofa.beam.wait_for_output("Declined. Nothing was kept.")


class HostileSenders(unittest.TestCase):
    def test_hostile_archives_write_nothing_outside(self):
        with Receiver("--yes") as sofa:
            outside = sofa.scratch / "outside"
            write_tree(outside, {"precious": b"mine"})
            up = "../" * 12 + str(outside).lstrip("/")
            folder = cpio_entry("./d", mode=stat.S_IFDIR | 0o755)
            good, only_good = folder + cpio_entry("./d/a", b"good"), {"d": None, "d/a": b"good"}
            one = ask_body("d/")
            # What is kept; None where the transfer fails.
            cases = {
                "dots": (one, good + cpio_entry(f"./{up}/precious", b"evil"), None),
                "an absolute name": (one, good + cpio_entry(f"{outside}/precious", b"evil"), None),
                "a file through a link": (one, good + cpio_link("./d/l", outside)
                                          + cpio_entry("./d/l/precious", b"evil"), None),
                "a link as an item": (one, cpio_link("./d", outside), None),
                "hard links": (one, folder + cpio_entry("./d/a", b"1", links=2) + cpio_entry("./d/b", b"2", links=2),
                               {"d": None, "d/a": b"1", "d/b": b"2"}),
                "devices": (one, good + cpio_entry("./d/null", mode=stat.S_IFCHR | 0o666)
                            + cpio_entry("./d/pipe", mode=stat.S_IFIFO | 0o666), only_good),
                "an unannounced item": (one, good + cpio_entry("./extra.bin", b"evil"), only_good),
                "an announced path with dots": (ask_body("precious", paths={"precious": f"./{up}/precious"}),
                                                good, None),
            }
            for name, (ask, entries, kept) in cases.items():
                with self.subTest(name):
                    self.assertEqual(sofa.curl(ask, entries + CPIO_END), [200, 200 if kept else 500])
                    sofa.wait_until_kept(kept or {})
                    self.assertEqual(read_tree(outside), {"precious": b"mine"})
                empty_downloads(sofa)

            self.assertEqual(sofa.curl(ask_body("../x"), cpio_entry("../x", b"evil") + CPIO_END), [401, 400])
            self.assertEqual(sofa.curl(one, struct.pack(">I", 0x7FFFFFFF) + bytes(MIB), BLOCKZIP), [200, 500])
            sofa.wait_until_kept({})
            self.assertEqual(events(sofa, "Finished") + events(sofa, "ErrorOccured"), len(cases) + 1)

    def test_bombs_end_with_too_little_space_while_the_user_is_asked(self):
        """The small disk ends them in the suite, the allowance for unaccepted transfers at full size."""
        size, entries = (800 * MIB, 1_000_000) if FULL_SIZE else (64 * MIB, 20_000)
        zeros = gzip.compress(cpio_header("./d/bomb", size)) + gzip.compress(bytes(MIB)) * (size // MIB)
        flood = gzip.compress(b"".join(cpio_entry(f"./d/{number}") for number in range(entries)), 1)
        # Memory that AddressSanitizer holds back would count as growth.
        with Receiver(environment={"ASAN_OPTIONS": "quarantine_size_mb=1"}) as sofa, \
                SmallDisk(sofa.downloads, "700m" if FULL_SIZE else "40m,nr_inodes=3000"):
            daemon = sofa.process(CONVEYD)
            before = peak_memory(daemon)
            for number, bomb in enumerate([zeros, flood], 1):
                with Sender() as sender:
                    sender.post("Ask", ask_body("d/"))
                    sofa.beam.wait_for_output("Accept? [y/n]", number)
                    sender.post("Upload", bomb + gzip.compress(CPIO_END), headers=["TotalBytes: 1"])
                    if not FULL_SIZE:
                        sofa.wait_for_log("Power assertion released", number)  # the disk is free again
                        sofa.beam.type("y\n")
                    self.assertEqual(sender.statuses(), [401] if FULL_SIZE else [200, 507])
                sofa.beam.wait_for_output("Too little free space", number)
                sofa.wait_until_kept({})
            self.assertLess(peak_memory(daemon) - before, 48 * MIB)

    def test_a_full_disk(self):
        with Receiver("--yes") as sofa, SmallDisk(sofa.downloads, "40m"):
            small, large = noise(10 * MIB), cpio({"large.bin": bytes(30 * MIB)})
            self.assertEqual(sofa.curl(ask_body("small.bin"), cpio({"small.bin": small}),
                                       headers=[f"TotalBytes: {10 * MIB}"]), [200, 200])
            sofa.wait_until_kept({"small.bin": small})
            total = f"TotalBytes: {30 * MIB}"
            cases = [([total, "Expect: 100-continue"], 417), ([total, "Expect:"], 507), (["Expect: 100-continue"], 507)]
            for number, (headers, status) in enumerate(cases, 1):
                self.assertEqual(sofa.curl(ask_body("large.bin"), large, headers=headers), [200, status])
                sofa.beam.wait_for_output("Too little free space for large.bin", number)
                sofa.wait_until_kept({"small.bin": small})


class Interruptions(unittest.TestCase):
    def assert_receives(self, sofa):
        before = sofa.kept()
        self.assertEqual(sofa.curl(ask_body("next.bin"), cpio({"next.bin": b"next"})), [200, 200])
        sofa.wait_until_kept({**before, "next.bin": b"next"})
        (sofa.downloads / "next.bin").unlink()

    def test_a_cut_body_is_never_finished(self):
        tree = {f"{number}.bin": noise(40_000 + number) for number in range(8)}
        with Receiver("--yes") as sofa:
            write_tree(sofa.scratch / "source", tree)
            archives = [(CPIO, cpio(tree)), (CPIO, gzip.compress(cpio(tree))), (BLOCKZIP, blockzip(cpio(tree))),
                        (ZIP, output_of("zip -r - * | cat", sofa.scratch / "source"))]
            places = 10 if FULL_SIZE else 3
            for content_type, archive in archives:
                last = archive.index(b"PK\1\2") if content_type == ZIP else len(archive) - 1
                for place in range(1, places + 1):
                    with self.subTest(content_type, place=place):
                        cut = archive[:last * place // places]
                        self.assertEqual(sofa.curl(ask_body(*tree), cut, content_type), [200, 500])
            wait_for(lambda: events(sofa, "ErrorOccured") == len(archives) * places, "an error for each")
            sofa.wait_until_kept({})

            command = sofa.curl_command(ask_body("big.bin"), cpio({"big.bin": noise(8 * MIB)}), CPIO, [])
            with subprocess.Popen([*command, "--limit-rate", "200k"], stdout=subprocess.DEVNULL) as curl:
                wait_for(lambda: any(sofa.kept().values()), "the first bytes")
                curl.kill()
            wait_for(lambda: events(sofa, "Cancelled") == 1, "the transfer to be cancelled")
            sofa.wait_until_kept({})
            self.assertEqual(events(sofa, "Finished"), 0)
            self.assert_receives(sofa)

    def test_after_a_crash_each_item_is_whole_or_absent(self):
        tree = {f"{number:03}.txt": noise(2000 + number) for number in range(200)}
        archive, older = cpio(tree), {"000.txt": b"was here", "other": b"too"}
        arrived = {("000 2.txt" if name == "000.txt" else name): content for name, content in tree.items()}
        with Receiver("--yes") as sofa:
            def whole_files(pattern):
                return sum(1 for path in sofa.downloads.glob(pattern) if size_of(path) >= 2000)

            # How much is sent, and how many files must have come how far.
            extracted, placed, opened = "com.velmar.Flicket/*/Files/.*/*/*", "com.velmar.Flicket/*/Files/*.txt", "*.txt"
            places = [*((len(archive) * part // 10, extracted, part * 10) for part in range(10)),
                      *((None, stage, count) for stage in (placed, opened) for count in (1, 50, 100, 150, 200))]
            for only, stage, count in places if FULL_SIZE else places[5::5]:
                with self.subTest(only=only, stage=stage, count=count):
                    empty_downloads(sofa)
                    write_tree(sofa.downloads, older)
                    daemon = sofa.process(CONVEYD)
                    with Sender() as sender:
                        sender.post("Ask", ask_body(*tree))
                        sender.post("Upload", archive, only=only)
                        deadline = time.monotonic() + 60
                        while whole_files(stage) < count and whole_files(opened) < len(tree):
                            self.assertLess(time.monotonic(), deadline)
                        os.kill(daemon, signal.SIGKILL)
                    sofa.beam.kill()
                    sofa.stop()  # the launcher itself would wait longer after each crash
                    sofa.start()

                    whole = {**arrived, **older}.items()
                    wait_for(lambda: sofa.kept().items() <= whole, "only whole items")  # it still opens what is complete
                    self.assertLessEqual(older.items(), sofa.kept().items())
                    self.assert_receives(sofa)

    def test_silent_askers_keep_nobody_out_and_a_killed_beam_lets_nobody_in(self):
        with Receiver("--yes") as sofa:
            for _ in range(130):
                with contextlib.suppress(OSError):  # turned away
                    self.enterContext(Sender("127.0.0.2")).post("Ask", ask_body("never.bin"))
            self.assertEqual(sofa.curl(ask_body("real.bin"), cpio({"real.bin": b"real"})), [200, 200])
            sofa.beam.wait_for_output("Done. Saved as")

            with Sender() as early:
                sofa.beam.kill()
                wait_for(lambda: not is_listening(), "the device to be hidden")
                early.post("Ask", ask_body("late.bin"))
                self.assertEqual(early.statuses(), [401])

    def test_a_sender_who_waits_for_an_answer_hears_of_the_daemons_end(self):
        with Receiver() as sofa:
            for number, ending in enumerate([signal.SIGINT, signal.SIGHUP, signal.SIGTERM, None], 1):
                with self.subTest(ending), Sender() as sender:
                    daemon = sofa.process(CONVEYD)
                    sender.post("Ask", ask_body("a.txt"))
                    sofa.beam.wait_for_output("Accept? [y/n]")
                    os.kill(daemon if ending else sofa.launcher_process(), ending or signal.SIGKILL)
                    self.assertEqual(sender.statuses(), [401])
                    wait_for(lambda: not is_alive(daemon), "the daemon's end")
                    self.assertNotIn("must run on", sofa.output())
                sofa.beam.kill()
                if not ending:
                    break
                sofa.start_beam()

    def test_what_was_answered_with_success_survives_the_daemon(self):
        tree = {f"{number:04}.txt": noise(20 + number % 7) for number in range(1500)}
        with Receiver("--yes") as sofa:
            for ending in signal.SIGKILL, signal.SIGTERM:
                with self.subTest(ending.name):
                    daemon = sofa.process(CONVEYD)
                    with Sender() as sender:
                        sender.post("Ask", ask_body(*tree))
                        sender.post("Upload", cpio(tree))
                        self.assertEqual(sender.statuses(), [200, 200])
                        os.kill(daemon, ending)
                    sofa.beam.kill()
                    sofa.stop()
                    sofa.start()
                    sofa.wait_until_kept(tree)
                    wait_for(lambda: not (sofa.downloads / "com.velmar.Flicket").exists(), "the clean-up")
                    empty_downloads(sofa)


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
