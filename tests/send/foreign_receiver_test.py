"""`beam list` and `beam send` against receivers that are not ours."""

import gzip
import os
import plistlib
import re
import signal
import subprocess
import tempfile
import unittest
from pathlib import Path

from avahi import avahi_daemon
from device import Device, wait_for
from isolation import enter_own_network
from receiver import blockzip_blocks, published_receiver

PLAIN, CODEC_AND_PIPELINING = 361, 487


class ForeignReceiver(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = Path(cls.enterClassContext(tempfile.TemporaryDirectory(prefix="vuvidir-")))
        cls.enterClassContext(avahi_daemon(cls.folder))
        cls.tester = cls.enterClassContext(published_receiver(cls.folder, "Tester", "abcdef012345", PLAIN))
        cls.modern = cls.enterClassContext(published_receiver(cls.folder, "Modern", "abcdef012346", CODEC_AND_PIPELINING))
        cls.desk = cls.enterClassContext(Device("desk", facts={"name": "Desk"}))
        cls.listing = cls.desk.spawn("beam", "list")
        cls.listing.wait_for_output("is here", 2)

    def setUp(self):
        self.tester.reset()
        self.modern.reset()
        self.files = Path(tempfile.mkdtemp(dir=self.folder))
        (self.files / "a.txt").write_text("hello")

    def send(self, *arguments, **options):
        done = self.desk.run("beam", "send", *arguments, check=False, cwd=self.files, **options)
        return done.returncode, (done.stdout + done.stderr).splitlines()

    def test_two_files_are_offered_and_uploaded_on_one_connection(self):
        (self.files / "b.txt").write_bytes(bytes(1495))
        status, lines = self.send("a.txt", "b.txt", "--to", "tester")
        self.assertEqual(status, 0, lines)
        self.assertEqual(lines[:2], ["Asking Tester to accept 2 items (1.5 kB).", "Tester accepted."])
        self.assertEqual([line[:10] for line in lines[2:-1]], ["25 % sent,", "50 % sent,", "75 % sent,"])
        self.assertRegex(lines[-1], r"^Done\. Tester has 2 items \(1\.5 kB in \d+ seconds?\)\.$")

        [ask], [upload] = self.tester.received("/Ask"), self.tester.received("/Upload")
        offer = plistlib.loads(ask.body)
        self.assertRegex(offer["SenderID"], "^[0-9a-f]{12}$")
        self.assertEqual((offer["SenderComputerName"], offer["BundleID"], offer["Items"]), ("Desk", "com.velmar.beam", []))
        self.assertEqual([(file["FileName"], file["FileQuelbPath"]) for file in offer["Files"]],
                         [("a.txt", "./a.txt"), ("b.txt", "./b.txt")])
        self.assertEqual(ask.client_port, upload.client_port)
        self.assertEqual(ask.tls, "TLSv1.2")  # although both sides know a newer one
        self.assertEqual([upload.headers[name] for name in ("User-Agent", "Expect", "Content-Type", "TotalBytes")],
                         ["Flicket/1.0", "100-continue", "application/x-cpio", "1500"])
        listed = subprocess.run(["cpio", "-t"], input=gzip.decompress(upload.body), capture_output=True, check=True)
        self.assertEqual(listed.stdout.split(), [b".", b"./a.txt", b"./b.txt"])

    def test_each_refusal_is_told_as_it_is(self):
        no_room = "Tester has too little free space for a.txt (5 bytes). Nothing was kept there."
        failed = "Tester did not get a.txt. The transfer failed."
        for answer, text, logged in [(401, "Tester did not accept a.txt.", None), (417, no_room, "SFOperation -2"),
                                     (507, no_room, "SFOperation -2"), (500, failed, "POSIX 32"),
                                     (400, failed, "POSIX 94"), (204, failed, "POSIX 94"), (403, failed, "POSIX 100")]:
            with self.subTest(answer):
                self.tester.ask_status = answer
                start = len(self.desk.log())
                status, lines = self.send("a.txt", "https://example.com/", "--to", "Tester")
                self.assertEqual((status, lines[1:]), (1, [text, "Not offered: https://example.com/"]))
                if logged:
                    wait_for(lambda: re.search(f"ended with .*{logged}", self.desk.log()[start:]), logged)

    def test_each_kind_of_item_is_a_transfer_of_its_own_through_the_codec(self):
        (self.files / "trip/day 1").mkdir(parents=True)
        (self.files / "trip/day 1/notes.txt").write_text("a line of text\n" * 30_000)
        (self.files / "写真のメモ.txt").write_text("こんにちは")
        (self.files / "random").write_bytes(os.urandom(8 << 20))
        status, lines = self.send("trip", "https://example.com/", "写真のメモ.txt", "a.txt", "random", "--to", "Modern")
        self.assertEqual(status, 0, lines)
        self.assertIn("Done. Modern has https://example.com/.", lines)
        offers = [plistlib.loads(ask.body) for ask in self.modern.received("/Ask")]
        self.assertEqual([offer["Items"] + [file["FileName"] for file in offer.get("Files", [])] for offer in offers],
                         [["trip"], ["https://example.com/"], ["写真のメモ.txt", "a.txt"], ["random"]])

        copy = tempfile.mkdtemp(dir=self.folder)
        stored = []
        for upload in self.modern.received("/Upload"):
            self.assertEqual(upload.headers["Content-Type"], "application/x-blockzip")
            self.assertNotIn("Expect", upload.headers)
            blocks, flags = zip(*blockzip_blocks(upload.body))
            subprocess.run(["cpio", "-id", "--quiet"], input=b"".join(blocks), cwd=copy, check=True)
            stored.append(flags)
        subprocess.run(["diff", "-r", self.files, copy], check=True)
        folder, _, random = stored
        self.assertFalse(folder[0])
        self.assertGreaterEqual(len(random), 64)
        self.assertTrue(all(random[29:64]), random)

    def test_a_cut_upload_is_no_success(self):
        (self.files / "random").write_bytes(os.urandom(32 << 20))
        self.tester.upload_bytes_max = 1 << 20
        status, lines = self.send("random", "--to", "Tester")
        self.assertEqual(status, 1)
        self.assertRegex(lines[-1], r"^Stopped at \d\d? %: cancelled there, or the connection was lost\.$")

    def test_what_would_not_arrive_is_not_offered(self):
        os.mkfifo(self.files / "pipe")
        for item, reason in [("missing", "No such file"), ("pipe", "pipe: Neither a file nor a folder")]:
            status, [line] = self.send("a.txt", item, "--to", "Tester")
            self.assertEqual(status, 1)
            self.assertIn(reason, line)

    def test_the_user_picks_among_several_and_ctrl_c_hangs_up(self):
        self.assertIn("name one with --to", self.send("a.txt")[1][-1])
        with published_receiver(self.folder, "Modern", "abcdef012348", PLAIN):
            self.listing.wait_for_output("Modern is here", 2)
            status, lines = self.send("a.txt", "--to", "Modern")
        self.assertEqual(status, 1)
        self.assertIn("several devices nearby are called Modern", lines[-1])
        self.tester.ask_status = None
        sender = self.desk.spawn("beam", "send", self.files / "a.txt")
        sender.wait_for_output("To whom? [1-2] ")
        sender.type("3\n" + re.search(r"(\d)  Tester", sender.output())[1] + "\n")
        wait_for(lambda: self.tester.received("/Ask"), "the question")
        sender.send_signal(signal.SIGINT)
        self.assertEqual(sender.finish(), 130)
        wait_for(lambda: self.tester.hang_ups, "the hang-up")

    def test_the_list_tells_who_comes_and_goes(self):
        with published_receiver(self.folder, "Guest\033", "abcdef012347", PLAIN):
            self.listing.wait_for_output("Guest  is here")
        self.listing.wait_for_output("Guest  has gone")
        self.assertRegex(self.listing.output(), r"^Looking for devices nearby\. Press Ctrl-C to end\.\n\d\d:\d\d:\d\d  \w+ is here\n")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
