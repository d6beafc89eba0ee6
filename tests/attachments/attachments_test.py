"""Attachments between real devices, and the two agents that carry and convert them, judged with the computer's tools."""

import contextlib
import filecmp
import hashlib
import os
import re
import sqlite3
import struct
import subprocess
import tempfile
import unittest
import zlib
from pathlib import Path

import kondu
import parleyd
from device import Device, wait_for
from isolation import enter_own_network

ANN, BOB, ANNS_NUMBER, BOBS_NUMBER = "ann@example.com", "bob@example.com", "+14155550101", "+14155550102"
FERRYWRIGHT, REMOULDER = "com.velmar.hauldock.Ferrywright", "com.velmar.chattercore.Remoulder"
PROGRAMS = [FERRYWRIGHT, REMOULDER, *(f"com.velmar.{name}" for name in ("parleyd", "courierd", "device", "messages"))]
CLIENTS = [parleyd.manifest("entitled", "com.velmar.private.chattercore.remoulder"), parleyd.manifest("plain")]
OUTSIDE = ("POSIX", 13)

KEY = bytes(range(64))
HELLO = bytes.fromhex("9af56cda4569fea4dd92f902b04b19f4" "29ba6fb8cf738d143c7a7bc836f1fddeea4ce79820e82f7661847d66b8d19426")


def tool(*words, **options):
    return subprocess.run(list(map(str, words)), check=True, capture_output=True, **options).stdout


def draw(file, size, source="testsrc2"):
    tool("ffmpeg", "-f", "lavfi", "-i", f"{source}=s={size}", "-frames:v", 1, "-q:v", 2, f"file:{file}")
    return file


def size_of(picture):
    """As `file` prints it."""
    return re.findall(r"\d+ ?x ?\d+", tool("file", "-b", picture).decode())[-1].replace(" ", "")


def error_of(reply):
    return (reply["error"].fields["domain"], reply["error"].fields["code"]) if "error" in reply else None


def files_in(*folders):
    return sorted(file for folder in folders for file in folder.rglob("*") if file.is_file())


def attachments(device):
    """Those that are finished."""
    with contextlib.suppress(sqlite3.OperationalError):
        file = device.folder / "Store/Messages/messages.sqlite"
        with contextlib.closing(sqlite3.connect(f"file:{file}?mode=ro", uri=True)) as store:
            return [Path(path) for path, in store.execute("select path from attachment where state = 3 order by rowID")]
    return []


class Attachments(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.made = Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        cls.photo = draw(cls.made / "photo.jpg", "4000x3000")

    def setUp(self):
        self.ether = Path(self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True)))

    def add(self, name, account, number=None):
        facts = {"name": name, "account": account, **({"sim": "ready", "phone-number": number} if number else {})}
        environment = {"QUOLM_ETHER": str(self.ether), "QUOLM_LOG_PRIVATE": "1", "ASAN_OPTIONS": "quarantine_size_mb=1"}
        device = self.enterContext(Device(name, PROGRAMS, CLIENTS, facts, environment=environment))
        wait_for(lambda: name in device.run("air", "list").stdout, f"{name} in the neighbourhood")
        (device.folder / "Store/SMS").mkdir(parents=True, exist_ok=True)
        return device

    def test_files_travel_encrypted_and_a_photo_goes_as_a_smaller_mms(self):
        ann, bob, tablet = self.add("Ann", ANN, ANNS_NUMBER), self.add("Bob", BOB, BOBS_NUMBER), self.add("Tablet", ANN)
        empty, odd = self.made / "empty", self.made / "-my 写真 notes.txt"
        empty.write_bytes(b""), odd.write_text("planted-secret")
        files = [self.photo, empty, odd]
        sent = ann.run("messages", "send", BOB, "--wait", 50, "--attach", *(file.name for file in files), cwd=self.made)
        self.assertIn("Sent.", sent.stdout)
        for device in bob, tablet, ann:
            wait_for(lambda: len(attachments(device)) == 3, "the files")
            for original, copy in zip(files, attachments(device)):
                self.assertTrue(copy.name == original.name and filecmp.cmp(original, copy, shallow=False), copy)
            wait_for(lambda: files_in(device.folder / "Store/SMS", device.folder / "Temporary") == sorted(attachments(device)))
        self.assertEqual(bob.run("messages", "read", ANN).stdout.splitlines()[1:], [f"    {file}" for file in attachments(bob)])
        self.assertEqual(list(map(size_of, files_in(bob.folder / "Store/Caches"))), ["480x360"])
        self.assertEqual([file for file in files_in(self.ether) if b"planted-secret" in file.read_bytes()], [])

        bob.set_fact("wifi", False)
        ann.set_fact("carrier", {"maximumMessageByteCount": 60_000})
        self.assertIn("Sent.", ann.run("messages", "send", BOBS_NUMBER, "--sms", "--wait", 50, "--attach", self.photo).stdout)
        wait_for(lambda: len(attachments(bob)) == 4, "the MMS")
        self.assertTrue(20_000 < attachments(bob)[3].stat().st_size <= 60_000)
        self.assertEqual(files_in(ann.folder / "Temporary"), [])

        empty.write_bytes(bytes(60_001))
        for file, said in (empty, "empty has failed: it is too large for an MMS"), (self.made, "is no file"):
            refused = ann.run("messages", "send", BOBS_NUMBER, "--sms", "--wait", 50, "--attach", file, check=False)
            self.assertEqual(refused.returncode, 1)
            self.assertIn(said, refused.stdout + refused.stderr)

    def test_a_download_waits_for_room(self):
        ann, bob = self.add("Ann", ANN), self.add("Bob", BOB)
        file, disk = self.made / "noise", bob.folder / "Store/SMS"
        file.write_bytes(os.urandom(200_000))
        tool("mount", "-t", "tmpfs", "-o", "size=40m,nr_inodes=1", "disk", disk)
        self.addCleanup(tool, "umount", "--lazy", disk)
        ann.run("messages", "send", BOB, "--wait", 50, "--attach", file)

        def failures():
            return [line for line in bob.log().splitlines() if "Could not download" in line]

        # No room for its folder, and then none for the file and its encrypted form beside the 20 MiB that stay free.
        wait_for(failures, "the first attempt")
        tool("mount", "-o", "remount,size=20700k,nr_inodes=100", "disk", disk)
        bob.wait_for_log("waits for room")
        self.assertEqual(files_in(disk), [])
        tool("mount", "-o", "remount,size=40m", "disk", disk)
        wait_for(lambda: attachments(bob), "the file")
        self.assertTrue(filecmp.cmp(file, attachments(bob)[0], shallow=False))
        self.assertEqual(files_in(disk), attachments(bob))
        self.assertEqual([line for line in failures() if "POSIX 28" not in line], [])

    def test_the_transfer_agent(self):
        phone = self.add("Phone", ANN)
        inside, agent = phone.folder / "Store/SMS", self.enterContext(kondu.connect(phone.folder, FERRYWRIGHT))

        def send(content, **more):
            (inside / "out").write_bytes(content)
            return agent.request({"isSend": True, "transferURL": str(inside / "out"), "transferID": "T", **more})

        def receive(sent, key=b"", path=inside / "in"):
            (inside / "in").unlink(missing_ok=True)
            return agent.request({"urlString": sent["requestURLString"], "ownerID": sent["ownerID"], "transferID": "R",
                                  "signature": sent["signature"], "file-size": sent["fileSize"], "decryptionKey": key,
                                  "receivePath": str(path)})

        content = os.urandom(2_500_000)
        sent = send(content, encryptFile=True)
        key = sent["encryptionKey"]
        stored, = (file for file in files_in(self.ether) if hashlib.sha256(file.read_bytes()).digest() == sent["signature"])
        cipher_text, tag = stored.read_bytes()[:-32], stored.read_bytes()[-32:]
        self.assertEqual(tool("openssl", "enc", "-d", "-aes-256-ctr", "-K", key[:32].hex(), "-iv", "0" * 32, input=cipher_text), content)
        self.assertEqual(tool("openssl", "dgst", "-sha256", "-binary", "-mac", "HMAC", "-macopt", f"hexkey:{key[32:].hex()}",
                              input=cipher_text), tag)
        progress = agent.unasked[0].values[0]
        self.assertEqual((progress["__message_type__"], progress["totalBytes"], sent["fileSize"]), (1, 2_500_032, 2_500_032))
        self.assertNotIn(key.hex(), phone.log())
        self.assertEqual(receive(sent, key)["path"], str(inside / "in"))
        self.assertEqual((inside / "in").read_bytes(), content)
        wait_for(lambda: files_in(inside, phone.folder / "Temporary") == [inside / "in", inside / "out"])

        known = send(HELLO)
        self.assertTrue(receive(known, KEY)["success"])
        self.assertEqual((inside / "in").read_bytes(), b"hello attachment")
        self.assertTrue(receive(known)["success"])
        self.assertEqual((inside / "in").read_bytes(), HELLO)
        stored.write_bytes(bytes([cipher_text[0] ^ 1]) + cipher_text[1:] + tag)
        for what, its_key in (known, KEY[:-1] + b"!"), (known, KEY[:32]), (send(b"!" + HELLO[1:]), KEY), (sent, key):
            self.assertFalse(receive(what, its_key)["success"])
            self.assertFalse((inside / "in").exists())

        (inside / "link").symlink_to(phone.folder)
        for path in phone.folder / "facts.plist", inside / "../../facts.plist", inside / "link/facts.plist":
            self.assertEqual(error_of(send(b"", transferURL=str(path))), OUTSIDE)
            self.assertEqual(error_of(receive(known, KEY, path)), OUTSIDE)
        phone.set_preference("FailAttachmentDownload", True, "Ferrywright")
        self.assertEqual(error_of(receive(known)), ("com.velmar.private.FerrywrightForcedFailure", 0))

    def test_the_transcoder_agent(self):
        phone = self.add("Phone", ANN)
        inside = phone.folder / "Store/SMS"
        with kondu.connect(phone.folder, REMOULDER, "plain") as stranger:
            self.assertRaises(EOFError, stranger.request, {"message_type": 1})
        phone.wait_for_log("task does not have entitlement: com.velmar.private.chattercore.remoulder  (plain:")
        agent = self.enterContext(kondu.connect(phone.folder, REMOULDER, "entitled"))
        self.assertRaises(kondu.Failure, agent.request, {"message_type": 5})

        def put(name, content):
            (inside / name).write_bytes(content)
            return inside / name

        def transcode(file, type, **more):
            reply = agent.request({"transferURL": str(file), "typeIdentifier": type, **more})
            return reply, *(Path(url.removeprefix("file://")) for url in reply["outputURLs"])

        def preview(source, target):
            return {"message_type": 4, "sourceURL": source.as_uri(), "previewURL": target.as_uri(),
                    "constraints": {"width": 40, "height": 100}}

        self.assertEqual(size_of(transcode(put("big.jpg", self.photo.read_bytes()), "image.jpeg", maxDimension=1280)[1]), "1280x960")
        small, png = draw(inside / "a 100%.jpg", "160x120"), draw(inside / "a.png", "160x120")
        camera = b"Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0"
        turned = put("turned.jpg", b"\xff\xd8\xff\xe1" + struct.pack(">H", len(camera) + 2) + camera + small.read_bytes()[2:])
        self.assertEqual(size_of(transcode(turned, "image.jpeg")[1]), "120x160")
        tool("heif-enc", png, "-o", inside / "a.heic")
        self.assertEqual(size_of(transcode(inside / "a.heic", "image.heic", maxDimension=80)[1]), "80x60")
        tool("ffmpeg", "-f", "lavfi", "-i", "testsrc=s=64x64:d=0.2", "-c:v", "libx265", "-pix_fmt", "yuv420p", inside / "a.mov")
        self.assertIn(b"h264", tool("ffprobe", "-show_streams", transcode(inside / "a.mov", "video.mov")[1]))
        reply, same = transcode(put("a.BMP", png.read_bytes()), "image.png", maxDimension=10, payloadData=b"secret")
        self.assertEqual((reply["success"], reply["attemptedTranscode"], same), (True, False, inside / "a.BMP"))
        self.assertEqual(transcode(png, "", balloonBundleID="b", payloadData=b"secret")[0]["outputURLs"], [])
        self.assertNotIn("secret", phone.log())

        header = b"IHDR" + struct.pack(">II", 30_000, 30_000) + png.read_bytes()[24:29]
        bomb = put("bomb.png", png.read_bytes()[:12] + header + struct.pack(">I", zlib.crc32(header)) + png.read_bytes()[33:157])
        self.assertEqual(error_of(transcode(bomb, "image.png")[0]), ("POSIX", 27))

        long_text = put("long.txt", "写".encode() * 100_000)
        for request, error in [
            ({"message_type": 1, "transferURL": str(png), "typeIdentifier": "image.png"}, None),
            ({"message_type": 1, "transferURL": str(png), "typeIdentifier": "image.jpeg"}, ("POSIX", 94)),
            ({"message_type": 1, "transferURL": str(png), "typeIdentifier": "text.vcard"}, ("POSIX", 94)),
            ({"message_type": 1, "transferURL": str(long_text), "typeIdentifier": "text.plain"}, None),
            ({"message_type": 1, "transferURL": str(self.photo), "typeIdentifier": "image.jpeg"}, OUTSIDE),
            ({"message_type": 2, "message": kondu.Archived("IMItem", {"text": "写真"})}, None),
            ({"message_type": 2}, ("POSIX", 22)),
            ({"message_type": 3, "balloonBundleID": "b"}, ("POSIX", 45)),
            (preview(inside / "a.heic", inside / "p.png"), None),
            (preview(self.photo, inside / "p.jpg"), OUTSIDE),
            (preview(small, phone.folder / "facts.plist"), OUTSIDE),
            ({"transferURL": str(self.photo)}, OUTSIDE),
        ]:
            reply = agent.request(request)
            self.assertEqual((reply["success"], error_of(reply)), (error is None, error), request)
        self.assertEqual(size_of(inside / "p.png"), "40x30")

        waiting = {"transferURL": str(inside / "big.jpg"), "typeIdentifier": "image.jpeg", "maxDimension": 100}
        for number in range(1000, 1020):
            agent.socket.sendall(kondu.frame(kondu.MESSAGE, kondu.encode(waiting), number=number))
        self.assertTrue(agent.request(preview(small, inside / "a preview.jpg"))["success"])
        self.assertLess(len(agent.unasked), 20)
        self.assertEqual(size_of(inside / "a preview.jpg"), "40x30")


if __name__ == "__main__":
    enter_own_network()  # to mount a small disk
    unittest.main()
