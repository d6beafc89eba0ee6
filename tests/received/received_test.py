"""What becomes of received items, with the real programs."""

import hashlib
import json
import os
import plistlib
import signal
import sys
import time
import unittest
import urllib.parse
from pathlib import Path

from accounts import AccountServer
from beamers import CONVEYD, Beamers, names_in, start_receiving, write_script
from device import LIMIT, wait_for
from isolation import enter_own_network
from kondu import Signed, connect

sys.path.append(str(Path(__file__).resolve().parents[1] / "receive"))
from receiving import Sender, cpio, is_listening  # noqa: E402

EVENT = "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:Party\r\nDTSTART:20271231T200000Z\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n"
PASS = json.dumps({"description": "Ferry", "seat": 7})
SECRET = "correct%42horse-4711"


def digest(text):
    return hashlib.sha256(text.encode()).hexdigest()


class Files(Beamers):
    def setUp(self):
        self.desk, self.sofa = self.start_device("Desk"), self.start_device("Sofa")
        self.library = self.sofa.folder / "Library"
        self.receiver = start_receiving(self.sofa, "--yes")

    def test_each_kind_reaches_its_place(self):
        media = [self.write(name, os.urandom(5000)) for name in ("beach.jpg", "dune.png", "waves.mov")]
        others = [self.write("ann.vcf", "BEGIN:VCARD\r\nFN:Ann\r\nEND:VCARD\r\n"), self.write("party.ics", EVENT),
                  self.write("ferry.pass", PASS), self.write("wifi.configprofile", plistlib.dumps({"Name": "Wi-Fi"})),
                  self.write("idea.jotterly", "Idea"), self.write("a.pdf", "%PDF"), self.write("a.unknown", "?")]
        recordings = [self.write(f"{name}.m4a", os.urandom(500)) for name in "abc"]
        self.send(*media, *others)
        self.send(*recordings, "--as", "com.velmar.Voxnote")
        self.receiver.wait_for_output("Done.", 9)

        self.assert_saved(self.sofa, media + others + recordings)
        self.assertRegex(self.receiver.output(), r"wants to send you 2 photos and a video.*\n(Receiving.*\n)?"
                         r"Done\. Added to Framehall, and saved as\n(  \S*/Downloads/\w+\.\w+\n){3}")
        self.assertRegex(self.receiver.output(), r"Done\. Added to Calendar, and saved as \S*/Downloads/party.ics\n")
        for folder, originals in ("Photos", media), ("Recordings", recordings), ("Profiles/Pending", others[3:4]):
            for original in originals:
                [copy] = self.library.glob(f"{folder}/*/{original.name}")
                self.assertEqual(copy.read_bytes(), original.read_bytes())
        self.assertEqual(names_in(self.library / "Calendar"), [digest(EVENT) + ".ics"])
        self.assertEqual(names_in(self.library / "Passes"), [digest(PASS) + ".json"])
        self.assertEqual(names_in(self.library, "Apps/*/Inbox/*"), ["ann.vcf", "idea.jotterly"])
        self.assertNotIn("Ann", self.sofa.tool("contacts", "list"))

    def test_no_received_byte_disappears(self):
        (self.library / "Photos").touch()
        files = [self.write("bad.pass", "no JSON"), self.write("empty.ics", "BEGIN:VCALENDAR\r\nEND:VCALENDAR\r\n"),
                 self.write("a.jpg", "a"), self.write("b.jpg", "b")]
        self.send(*files)
        self.receiver.wait_for_output("bad.pass, but it could not be added to Ticketra: ")
        self.receiver.wait_for_output("empty.ics, but it could not be added to Calendar: there is no event.\n")
        self.receiver.wait_for_output("Not all could be added to Framehall: ")

        (self.library / "Photos").unlink()
        wait_for(is_listening)
        with Sender() as sender:
            announced = {"FileName": "plain", "FileType": "image.jpeg", "FileQuelbPath": "./plain"}
            sender.post("Ask", plistlib.dumps({"SenderID": "abcdef012345", "SenderComputerName": "Tester",
                                               "Items": [], "Files": [announced]}))
            sender.post("Upload", cpio({"plain": b"photo"}), headers=["Connection: close"])
            self.assertEqual(sender.statuses(), [200, 200])
        self.receiver.wait_for_output("Added to Framehall")
        self.assertEqual(names_in(self.library, "Photos/*/*"), ["plain"])
        self.assert_saved(self.sofa, [*files, self.write("plain", "photo")])

    def test_a_kill_during_an_import_leaves_every_photo_and_only_whole_assets(self):
        photos = [self.write(f"{number}.jpg", os.urandom(2000)) for number in range(300)]
        daemon = self.sofa.process(CONVEYD)
        self.desk.spawn("beam", "send", *photos, "--to", "Sofa")
        deadline = time.monotonic() + LIMIT
        while not (self.library / "Photos").exists():  # looks often: the import takes milliseconds
            self.assertLess(time.monotonic(), deadline)
            time.sleep(0.001)
        os.kill(daemon, signal.SIGKILL)
        self.sofa.wait_for_process(CONVEYD, other_than=daemon)
        self.assert_saved(self.sofa, photos)
        for asset in (self.library / "Photos").iterdir():
            [file] = asset.iterdir()
            self.assertEqual(file.read_bytes(), (self.desk.scratch / file.name).read_bytes())


class Links(Beamers):
    def test_each_link_reaches_its_app(self):
        links = {
            "https://share.velmar.com/penmere/1#Minutes": "Nimbase.Pondlark",
            "https://slidewell.velmar.com/live/1": "Slidewell",
            "lcf1://foo": "skyloft.lcf1",
            "https://penmere.velmar.com/document/1#Report": "Penmere",
            "https://apps.velmar.com/app/1": "Appvane",
            "tel:+18005550100": "Ringwell",
            "folian://book/1": "Folian",
            "casterly://podcast/1": "casterly",
            "lectoria://course/1": "lectoria",
            "wrenmart://movie/1": "Wrenmart",
            "jamshed://song/1": "pocketjamshed",
            "chartlet://?q=a;$(x)": "Chartlet",
            "gazettra://story/1": "gazettra",
            "own:1": "own",
            "https://example.org/": "pocketroamly",
        }
        without_app = "https://cellwick.velmar.com/document/1"
        self.desk, self.sofa = self.start_device("Desk"), self.start_device("Sofa")
        opened = self.sofa.scratch / "opened"
        apps = [{"Identifier": "com.velmar.Cellwick", "Installed": False}]
        for app in links.values():
            script = write_script(self.sofa.scratch / app, f'printf "%s %s %s\\n" {app} $# "$1" >>{opened}')
            own = {"Name": "Own", "URLSchemes": ["own"]} if app == "own" else {}
            apps.append({"Identifier": f"com.velmar.{app}", "Program": str(script), **own})
        (self.sofa.folder / "Library/Apps.plist").write_bytes(plistlib.dumps(apps))
        self.sofa.stop()
        self.sofa.start()
        receiver = start_receiving(self.sofa)

        links[without_app] = "pocketroamly"
        receiver.type("y\n" * len(links))
        senders = [self.desk.spawn("beam", "send", link, "--to", "Sofa") for link in links if link.startswith("https")]
        self.send("-", input="".join(link + "\n" for link in links if not link.startswith("https")))
        self.assertEqual({sender.finish() for sender in senders}, {0})
        for link in links:
            receiver.wait_for_output(f"Done. Received {link}\n")
        self.assertCountEqual(opened.read_text().splitlines(), [f"{app} 1 {link}" for link, app in links.items()])


class Accounts(Beamers):
    def test_own_devices_need_no_observer_and_a_password_reaches_only_a_contacts_keychain(self):
        server = self.enterContext(AccountServer())
        private = {"QUOLM_LOG_PRIVATE": "1"}
        self.desk, self.sofa, bob, stranger = (self.start_device(name, environment=private)
                                               for name in ("Desk", "Sofa", "Bob", "Stranger"))
        self.desk.tool("contacts", "set", "bob", "--name", "Bob", "--email", "bob@example.com")
        bob.tool("contacts", "set", "ann", "--name", "Ann", "--email", "ann@example.com")
        for name in "ann@example.com", "bob@example.com":
            server.add(name)
        for device, name in (self.desk, "ann"), (self.sofa, "ann"), (bob, "bob"):
            server.sign_in(device, f"{name}@example.com")

        files = [self.write(name, os.urandom(500)) for name in ("a.jpg", "b.jpg", "c.pdf")]
        self.send(*files)
        self.assert_saved(self.sofa, files)
        wait_for(lambda: names_in(self.sofa.folder, "Library/Photos/*/*") == ["a.jpg", "b.jpg"], "the import")

        link = f"SharablePassword://ann:{SECRET}@example.org"
        words = "beam", "send", "--as", "com.velmar.Preferences", "--to"
        declining = start_receiving(bob)
        declining.type("n\n")
        self.assertIn("Bob did not accept a password for example.org, but can read what was asked about.",
                      self.desk.run(*words, "Bob", "-", input=link, check=False).stderr)
        declining.send_signal(signal.SIGINT)
        declining.finish()

        receivers = [start_receiving(device, "--yes") for device in (bob, stranger)]
        sent = self.desk.run(*words, "Bob", "-", input=link)
        receivers[0].wait_for_output("wants to send you a password for example.org.")
        receivers[0].wait_for_output("Done. Saved in the keychain for ann.")
        self.assertEqual(bob.tool("keychain", "read", "--service", "example.org", "--account", "ann"), SECRET)

        refused = [self.desk.run(*words, "Stranger", "-", input=link, check=False),
                   self.desk.run(*words, "Bob", link, check=False)]
        self.assertNotIn(0, [run.returncode for run in refused])
        self.assertNotIn("wants to send", receivers[1].output())
        printed = [run.stdout + run.stderr for run in (sent, *refused)] + [each.output() for each in receivers]
        self.assertNotIn(SECRET, "".join(printed))
        for device in self.desk, bob, stranger:
            for file in filter(Path.is_file, device.folder.rglob("*")):
                self.assertNotIn(SECRET.encode(), file.read_bytes(), file)


class OtherSources(Beamers):
    def test_lessonet_and_a_fake_transfer(self):
        self.desk = self.sofa = self.start_device("Sofa", {"internal-build": True}, preferences={"EnableDebugMode": True})
        receiver = start_receiving(self.sofa)
        receiver.type("y\nn\ny\n")
        sheet = self.write("sheet.txt", "Sums")
        offer = {"SenderCompositeName": "Teacher", "Files": [{"FileName": sheet.name, "FileType": "text.plain"}]}
        with connect(self.sofa.folder, "com.velmar.sharing.lessonet-transfer") as client:
            def report(identifier, state, information):
                return client.call("updateTransferWithIdentifier:withState:information:completionHandler:", identifier,
                                   Signed(state), information)

            client.call("establishConnectionWithCompletionHandler")
            _, url, _ = report("one", 1, offer)
            self.assertEqual(client.receive().values, ["transferWithIdentifierWasAccepted:", "one"])
            report("one", 2, {"TotalBytes": 4, "BytesCopied": 2})
            Path(urllib.parse.unquote(url.removeprefix("file://")), sheet.name).write_text("Sums")
            self.assertEqual(report("one", 5, {"Items": [f"{url}/{sheet.name}"]}), [True, None, None])
            self.assert_saved(self.sofa, [sheet])

            report("two", 1, offer)
            self.assertEqual(client.receive().values, ["transferWithIdentifierWasDeclined:withFailureReason:", "two", 0])
            self.assertEqual(report("two", 6, {})[2].fields["code"], 22)
            report("three", 1, offer)
            client.receive()
            report("three", 2, {})
        receiver.wait_for_output("The transfer from Teacher was cancelled.")
        self.assert_saved(self.sofa, [sheet])

        self.sofa.run("noteutil", "post", "com.velmar.conveyd.fake.transfer.0.1")
        receiver.wait_for_output("Ovrin Tallowby wants to send you 3 photos. Accept?")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
