"""Falling back to SMS, expiry, deletion, the first unlock and the two plug-ins, with the real programs."""

import contextlib
import os
import signal
import sqlite3
import subprocess
import tempfile
import time
import unittest

import kondu
import parleyd
from accounts import PASSWORD, AccountServer
from conversations_test import ANN, ANNS_NUMBER, BOB, BOBS_NUMBER, KEEPWELL, PARLEYD, POSTWRIGHT, PROGRAMS, query, texts
from device import Device, wait_for

SCYTHEWELL, REMOULDER, FERRYWRIGHT = "com.velmar.scythewell", "com.velmar.chattercore.Remoulder", "com.velmar.hauldock.Ferrywright"
ROUTER, READER, SENDER = "com.example.router", "com.example.reader", "com.example.sender"
CLIENTS = [parleyd.manifest(SENDER, "com.velmar.parleyd"),
           parleyd.manifest(ROUTER, "com.velmar.private.chattercore.relaymoor"),
           parleyd.manifest(READER, "com.velmar.private.chattercore.chatterstore.database-access")]
DAY, DOWNGRADED = 86400, 0x80000


def change(device, script):
    with contextlib.closing(sqlite3.connect(device.folder / "Store/Messages/messages.sqlite", timeout=30)) as store:
        store.executescript(script)


def ago(seconds):
    return int((time.time() - seconds - 978307200) * 1e9)


def ask(device, service, client, **request):
    with kondu.connect(device.folder, service, client) as connection:
        return connection.request(request)


class StoreHelpers(unittest.TestCase):
    def setUp(self):
        self.ether = self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True))

    def add(self, name, account=None, number=None, more=()):
        facts = {"name": name, **({"account": account} if account else {}),
                 **({"sim": "ready", "phone-number": number, "account-phones": [number]} if number else {})}
        environment = {"QUOLM_ETHER": self.ether, "ASAN_OPTIONS": "quarantine_size_mb=1"}
        programs = [*PROGRAMS, SCYTHEWELL, REMOULDER, FERRYWRIGHT, *more]
        device = self.enterContext(Device(name, list(set(programs)), CLIENTS, facts, environment=environment))
        if account:
            wait_for(lambda: name in device.run("air", "list").stdout, f"{name} in the neighbourhood")
        return device

    def send(self, device, *arguments):
        done = device.run("messages", "send", "--wait", 50, *arguments, check=False)
        return done.stdout + done.stderr

    def test_falling_back(self):
        ann, bob = self.add("Ann", ANN, ANNS_NUMBER), self.add("Bob", BOB, BOBS_NUMBER)
        ann.set_preference("DowngradeSeconds", 2, PARLEYD)
        photo = ann.scratch / "photo.jpg"
        subprocess.run(["ffmpeg", "-v", "error", "-nostdin", "-f", "lavfi", "-i", "testsrc2=s=1600x1200", "-frames:v", "1", "-q:v", "2", photo], check=True)
        ann.set_fact("carrier", {"maximumMessageByteCount": photo.stat().st_size // 2})
        bob.set_fact("wifi", False)
        for to in BOB, f"{BOB},{ANNS_NUMBER}":
            self.assertIn("Sent.", self.send(ann, to, "no SMS"))
        tool = ann.spawn("messages", "send", BOBS_NUMBER, "Call me.", "--wait", 50)
        tool.wait_for_output("Sent")
        tool.kill()
        ann.signal(PARLEYD, signal.SIGKILL)
        wait_for(lambda: query(bob, "select text, service from message") == [("Call me.", "SMS")], "the SMS")
        self.assertEqual(query(ann, f"select text from message where flags & {DOWNGRADED}"), [("Call me.",)])

        self.assertIn("Sent", self.send(ann, BOBS_NUMBER, "photo", "--attach", photo))
        (path,), = wait_for(lambda: query(bob, "select path from attachment where state = 3"), "the MMS")
        self.assertLessEqual(os.path.getsize(path), photo.stat().st_size // 2)
        bob.set_fact("wifi", True)
        self.send(ann, BOB, "last")
        wait_for(lambda: "last" in texts(bob), "all that has waited")
        self.assertEqual(texts(bob), ["Call me.", "photo", "no SMS", "no SMS", "last"])

        self.assertEqual(self.send(ann, "+14155550199", "hello"),
                         "Not sent: +14155550199 has no Quillet account, and is no number of the telephone network.\n")
        self.assertIn("+14155550199 (Quillet, 1 not sent)", ann.run("messages", "list").stdout)
        bob.set_fact("account-phones", [])
        wait_for(lambda: self.send(ann, BOBS_NUMBER, "at once") == "Sent as SMS.\n", "a number without an account")
        ann.run("messages", "fallback", "off")
        self.assertEqual(self.send(ann, BOBS_NUMBER, "no"), f"Not sent: {BOBS_NUMBER} has no Quillet account.\n")

        self.assertEqual(ask(ann, POSTWRIGHT, ROUTER, command="route"), {})
        with self.assertRaises((EOFError, ConnectionError)):
            ask(ann, POSTWRIGHT, READER, command="route")

    def test_expiry_and_deletion(self):
        ann, bob = self.add("Ann", ANN), self.add("Bob", BOB)
        for text in "fleeting", "saved":
            self.assertIn("Sent.", self.send(ann, BOB, text, "--expiring"))
        wait_for(lambda: len(texts(bob)) == 2)
        (fleeting,), (saved,) = query(bob, "select GUID from message order by rowID")
        self.assertIn("fleeting  [unread, expiring", bob.run("messages", "play", fleeting).stdout)
        bob.run("messages", "save", saved)
        self.assertEqual(bob.run("messages", "play", "unknown", check=False).returncode, 1)
        wait_for(lambda: query(ann, "select expireState from message order by rowID") == [(1,), (3,)], "the receipt")
        change(bob, f"update message set expiryReferenceTime = {ago(181)}")
        bob.run("device", "job", "run", "com.velmar.parleyd.relaymoor", check=False)  # a check may have come first
        wait_for(lambda: texts(bob) == ["saved"], "the expiry")

        change(bob, f"insert into message (rowID, GUID, text, dateSent) values (1, 1, 'old', {ago(31 * DAY)}), (3, 2, 'young', {ago(29 * DAY)})")
        ages = {"Store/SMS/Attachments/a/old": 2 * DAY, "Store/SMS/Attachments/b/young": 0,
                "Temporary/AnimatedImagePreviews/old": 61 * 60, "Temporary/AnimatedImagePreviews/young": 55 * 60}
        for name, age in ages.items():
            (file := bob.folder / name).parent.mkdir(parents=True, exist_ok=True)
            file.touch()
            os.utime(file, (time.time() - age,) * 2)
        bob.set_preference("TargetAttachmentCleanupDate", int(time.strftime("%w")) + 1, "com.velmar.Textery")
        bob.tool("prefs", "set", "--domain", SCYTHEWELL, "--type", "date", "DeletesFrom", time.strftime("%FT%TZ", time.gmtime()))
        bob.run("messages", "keep", 30)
        bob.wait_for_log("Notifying to kick off daily periodic sync")
        self.assertEqual(texts(bob), ["saved", "young"])
        self.assertEqual([name for name in ages if (bob.folder / name).exists()], [name for name in ages if "young" in name])
        bob.wait_for_log("Reloading the chats")

    def test_messages_arrive_before_during_and_after_the_first_unlock(self):
        ann, bob = self.add("Ann", ANN), self.add("Bob", BOB)
        self.send(bob, ANN, "history")
        bob.stop()
        bob.tool("lock-state", "locked-since-boot")
        bob.start()
        self.send(ann, BOB, "locked")
        wait_for(lambda: '"text":"locked"' in bob.run("messages", "request").stdout, "the first message")
        for command in ("list", f"read {ANN}", "send Hikers Hello", "rename Hikers Walkers", f"delete --chat {ANN}",
                        "delete 1F07", "play 1F07"):
            done = bob.run("messages", *command.split(), check=False)
            self.assertEqual((done.returncode, done.stdout), (1, ""))
            self.assertIn("Unlock the device first.", done.stderr, command)
        self.assertEqual(texts(bob), ["history"])

        numbers = [str(number) for number in range(60)]
        with parleyd.Listener(ann.folder, SENDER, capabilities=2) as sender:
            for number in numbers:
                sender.request("sendMessage:toChatID:identifier:style:account:",
                               kondu.Archived("IMItem", {"GUID": number, "text": number}), None, BOB, 45, f"Quillet/{ANN}")
                if number == "10":
                    bob.tool("unlock")
        wait_for(lambda: texts(bob) == ["history", "locked", *numbers], "all in the real store")
        self.assertEqual(list(bob.folder.glob("Store/Messages/unprotected*")), [])
        self.assertEqual(bob.log().count("notifying parleyd to rebuild chats"), 1)
        self.assertEqual(bob.tool("prefs", "get", "LogAllIOErrors", "--domain", KEEPWELL), "yes")

    def test_the_keyboard_learns_each_message_once(self):
        phone = self.add("Phone")
        self.assertEqual(phone.tool("keyboard", "learn"), "There are no messages.")
        change(phone, """insert into handle (rowID, ID, service) values (1, 'bob@example.com', 'Quillet');
                         with recursive n(i) as (select 1 union all select i + 1 from n limit 2500)
                         insert into message (GUID, handle, text, dateSent) select i, 1, 'word' || i, i from n;
                         delete from message where rowID <= 500""")
        message = kondu.Archived("IMItem", {"GUID": "new", "text": "word2501", "handle": BOB, "service": "Quillet", "flags": 4})
        self.assertEqual(ask(phone, KEEPWELL, READER, request="storeMessage", message=message), {"row": 2501})
        self.assertIn("error", ask(phone, KEEPWELL, READER, request="select * from message"))
        with self.assertRaises((EOFError, ConnectionError)):
            ask(phone, KEEPWELL, ROUTER, request="greatestRow")

        lines = [line for line in phone.tool("keyboard", "learn").splitlines() if "word" in line]
        self.assertEqual([line.split()[-1] for line in lines], [f"word{number}" for number in range(501, 2502)])
        self.assertIn(f"to {BOB}", lines[-1])

    def test_a_sign_in_is_announced_by_its_security_level(self):
        server, phone = self.enterContext(AccountServer()), self.add("Phone", more=["com.velmar.notewaved"])
        server.add(ANN)
        two, other = (f"IMNimbaseNimbrelLoggedInto{kind}AccountNotification" for kind in ("DXA2", "NonDXA2"))
        watcher = phone.spawn("noteutil", "watch", two, other, "end")
        watcher.wait_for_output("watching")
        for level in 4, 2, 0:
            phone.set_fact("account-security-level", level)
            server.sign_in(phone, ANN, wait=False)
            self.assertEqual(phone.tool("prefs", "get", "IMNimbaseEligibleToToggleQocSwitch", "--domain", "IMNimbaseDefinesDomain"),
                             "yes" if level == 4 else "no")
            phone.run("device", "account", "sign-in", ANN, input=PASSWORD)  # the same again is a change
            phone.tool("account", "sign-out")
        phone.run("noteutil", "post", "end")
        wait_for(lambda: watcher.output().splitlines()[-1].startswith("end"), "the last notification")
        self.assertEqual([line.split()[0] for line in watcher.output().splitlines()[1:]], [two, other, "end"])


if __name__ == "__main__":
    unittest.main()
