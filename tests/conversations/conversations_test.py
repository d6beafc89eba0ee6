"""Messages between real devices, judged by their stores."""

import contextlib
import itertools
import json
import os
import random
import signal
import sqlite3
import sys
import tempfile
import time
import unittest
from pathlib import Path

import ether
from device import Device, is_alive, wait_for

ANN, BOB, CARL = "ann@example.com", "bob@example.com", "carl@example.com"
ANNS_NUMBER, BOBS_NUMBER = "+14155550101", "+14155550102"
PARLEYD, COURIERD, APP = "com.velmar.parleyd", "com.velmar.courierd", "com.velmar.Textery"
POSTWRIGHT, KEEPWELL = "com.velmar.relaymoor.Postwright", "com.velmar.chatterstore.Keepwell"
PROGRAMS = [PARLEYD, COURIERD, APP, POSTWRIGHT, KEEPWELL,
            *(f"com.velmar.{name}" for name in ("device", "messages", "plinthos", "wardend"))]
FULL = "--full" in sys.argv
MESSAGE_COUNT = 200 if FULL else 40


def query(device, text, *arguments):
    """The rows; none while there is no store yet, or a program that was killed has left it to be recovered."""
    with contextlib.suppress(sqlite3.OperationalError):
        file = device.folder / "Store/Messages/messages.sqlite"
        with contextlib.closing(sqlite3.connect(f"file:{file}?mode=ro", uri=True)) as store:
            return store.execute(text, arguments).fetchall()
    return []


def texts(device):
    return [text for text, in query(device, "select text from message where itemType = 0 order by rowID")]


def request(device, name, *arguments, options=("--wait", 0)):
    return device.run("messages", "request", name, *map(json.dumps, arguments), *options).stdout


class Conversations(unittest.TestCase):
    def setUp(self):
        self.stack = self.enterContext(contextlib.ExitStack())
        self.folder = Path(self.stack.enter_context(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True)))

    def add(self, name, account, number=None):
        facts = {"name": name, "account": account, **({"sim": "ready", "phone-number": number} if number else {})}
        environment = {"QUOLM_ETHER": str(self.folder), "QUOLM_LOG_PRIVATE": "1", "ASAN_OPTIONS": "quarantine_size_mb=1"}
        device = self.stack.enter_context(Device(name, PROGRAMS, facts=facts, environment=environment))
        wait_for(lambda: name in device.run("air", "list").stdout, f"{name} in the neighbourhood")
        return device

    def send(self, device, *arguments):
        self.assertIn("Sent.", device.run("messages", "send", *arguments, "--wait", 50).stdout)

    def test_messages_wake_the_app_are_read_and_are_deleted_without_a_trace(self):
        ann, bob, tablet = self.add("Ann", ANN, ANNS_NUMBER), self.add("Bob", BOB, BOBS_NUMBER), self.add("Tablet", ANN)
        self.assertNotIn("parleyd launching", bob.log())
        self.send(ann, BOB, "hello")
        notifications = wait_for(lambda: json.loads(bob.tool("ui", "notifications", "--json")), "a notification")
        for device, flag in (bob, 0), (ann, 4), (tablet, 4):
            wait_for(lambda: query(device, "select text, flags & 4, service from message") == [("hello", flag, "Quillet")])
        self.assertEqual([(each["identifier"],) for each in notifications], query(bob, "select GUID from message"))
        self.assertIn("hello", bob.run("messages", "read", ANN).stdout)
        wait_for(lambda: query(ann, "select 1 from message where dateDelivered and dateRead"), "the receipts")
        shown = lambda device: json.loads(device.tool("ui", "notifications", "--json"))
        wait_for(lambda: not shown(bob), "the end of a notification that was read")

        self.send(bob, ANN, "an answer")
        for device in ann, tablet:
            wait_for(lambda: shown(device), "a notification on both her devices")
        ann.run("messages", "delete", query(ann, "select GUID from message where text = 'an answer'")[0][0])
        for device in ann, tablet:
            wait_for(lambda: not shown(device), "the end of a notification whose message was deleted")

        self.send(ann, BOB, "planted-secret")
        wait_for(lambda: "planted-secret" in texts(tablet) and "planted-secret" in texts(bob))
        ann.run("messages", "delete", query(ann, "select GUID from message where text = 'planted-secret'")[0][0])
        wait_for(lambda: texts(ann) == texts(tablet) == ["hello"], "the deletion on both her devices")
        self.assertEqual(texts(bob), ["hello", "an answer", "planted-secret"])
        ann.stop(), tablet.stop()
        files = [file for folder in (ann.folder, tablet.folder, self.folder) for file in folder.rglob("*") if file.is_file()]
        self.assertEqual([file for file in files if b"planted-secret" in file.read_bytes()], [])
        self.assertNotIn("planted-secret", bob.log())

    def test_a_locked_device_launches_no_app_and_has_each_message_once(self):
        ann, bob = self.add("Ann", ANN, ANNS_NUMBER), self.add("Bob", BOB, BOBS_NUMBER)
        bob.tool("lock-state", "locked-since-boot")
        self.send(ann, BOB, "while locked")
        for device in ann, bob:
            device.set_fact("wifi", False)
        self.send(ann, BOBS_NUMBER, "without Wi-Fi", "--sms")
        bob.wait_for_log("We are under first lock, shouldn't launch app", 2)
        self.assertIsNone(bob.process(APP))
        bob.tool("unlock")
        wait_for(lambda: query(bob, "select text, service from message") == [("while locked", "Quillet"), ("without Wi-Fi", "SMS")])

        self.send(ann, BOBS_NUMBER, "unlocked", "--sms")
        wait_for(lambda: "unlocked" in bob.tool("ui", "notifications"), "a notification")

    def test_a_group_is_answered_renamed_and_left_and_a_call_waits_for_its_app(self):
        ann, bob, carl = self.add("Ann", ANN), self.add("Bob", BOB), self.add("Carl", CARL)
        self.send(ann, f"{BOB},{CARL}", "all")
        self.send(ann, f"{ANN},{CARL},{BOB}", "again")  # the same group
        wait_for(lambda: texts(bob) == texts(carl) == ["all", "again"])
        for friend, others in (bob, f"{ANN},{CARL}"), (carl, f"{BOB}, {ANN}"):
            self.send(friend, others, "an answer")
        said = ["all", "again", "an answer", "an answer"]
        wait_for(lambda: texts(ann) == texts(bob) == texts(carl) == said, "the answers")
        (guid,), = query(bob, "select GUID from chat")
        self.assertEqual([query(each, "select GUID from chat") for each in (ann, carl)], [[(guid,)]] * 2)
        bob.run("messages", "rename", f"{ANN},{CARL}", "Lunch")
        wait_for(lambda: query(carl, "select 1 from chat where displayName = 'Lunch'"), "the name")
        for count, (device, change) in enumerate([(carl, "remove"), (ann, "add"), (bob, "remove")], 2):
            device.run("messages", change, "Lunch", CARL)
            for each in ann, bob:
                wait_for(lambda: len(query(each, "select 1 from message where itemType")) == count, change)
        self.send(ann, "Lunch", "just us")
        wait_for(lambda: texts(bob) == [*said, "just us"])
        self.assertEqual(query(ann, "select ID from chatHandle join handle on handle = rowID"), [(BOB,)])
        self.assertEqual(texts(carl), said)
        for command, why in {
            f"add Lunch {BOB}": f"{BOB} is in the group already.",
            f"remove Lunch {CARL}": f"{CARL} is not in the group.",
            "rename Lunch Lunch": "That is its name already.",
        }.items():
            self.assertEqual(ann.run("messages", *command.split(), check=False).stderr, why + "\n")
        self.assertEqual(carl.run("messages", "add", "Lunch", ANN, check=False).stderr, "You have left Lunch.\n")
        self.send(carl, f"{ANN},{BOB}", "without Lunch")
        choice = carl.run("messages", "read", f"{ANN},{BOB}", check=False).stderr
        self.assertRegex(choice, rf"{guid} \(with [^)]*, left\)")
        self.assertEqual(choice.count(", left)"), 1)

        # A member without an account is left out.
        sent = ann.run("messages", "send", f"{BOB},nobody@example.com", "two of us", "--wait", 50).stdout
        self.assertIn("Sent.\nNot to nobody@example.com, who has no Quillet account.\n", sent)
        wait_for(lambda: "two of us" in texts(bob))

        # Others choose a group's room and name: neither passes for the user's own group, nor for its GUID.
        stranger = self.add("Zed", "zed@example.com")
        for other, name in ("Lunch", "lunch"), ("chatZed", guid):
            request(stranger, "joinChatID:handleInfo:identifier:style:groupID:lastAddressedHandle:lastAddressedSIMID:joinProperties:account:",
                    None, [{"ID": ANN}], other, 43, None, None, None, None, "Quillet/zed@example.com")
            self.send(stranger, f"Quillet/43/{other}", other)
            wait_for(lambda: other in texts(ann))
            if other == "Lunch":
                self.assertIn("just us", ann.run("messages", "read", "Lunch").stdout)
                self.assertIn("Quillet/43/Lunch (Quillet, with zed@example.com, 1 unread)", ann.run("messages", "list").stdout)
            request(stranger, "chat:updateDisplayName:", f"Quillet/43/{other}", name)
            wait_for(lambda: query(ann, "select 1 from chat where displayName = ?", name), "the name")
        refusal = ann.run("messages", "send", "Lunch", "for friends", check=False).stderr
        self.assertIn(f"{guid} (with {BOB})", refusal)
        self.assertIn("Quillet/43/Lunch (with zed@example.com)", refusal)
        self.assertIn("just us", ann.run("messages", "read", guid).stdout)

        request(ann, "requestVCWithPerson:properties:conference:account:", BOB, {}, "call-1", f"Visavi/{ANN}")
        bob.wait_for_log("Attempt to queue invocation: account:conference:receivedInvitationFrom")
        told = request(bob, "requestPendingVCInvites", options=("--capabilities", 1 << 16, "--wait", 0))
        self.assertRegex(told, f'receivedInvitationFrom.*"call-1","{ANN}"')

        # Whoever has corrected his address can take the former one out, which may be another's one day.
        bob.set_fact("account", "rob@example.com")
        bob.run("messages", "remove", "Lunch", BOB)
        members = "select ID from chat c join chatHandle on chat = c.rowID join handle h on handle = h.rowID where GUID = ?"
        wait_for(lambda: query(ann, members, guid) == [("rob@example.com",)], "his former address to go")

    def test_what_waits_goes_by_itself_and_jobs_outlast_a_restart(self):
        ann, bob = self.add("Ann", ANN), self.add("Bob", BOB)
        refused = ann.run("messages", "send", "nobody@example.com", "hello", "--wait", 50, check=False)
        self.assertEqual((refused.returncode, refused.stderr), (1, "Not sent: nobody@example.com has no Quillet account.\n"))
        ann.set_fact("wifi", False)
        waiting = ann.spawn("messages", "send", BOB, "later", "--wait", 50)
        wait_for(lambda: "later" in texts(ann))
        waiting.send_signal(signal.SIGINT)
        self.assertEqual(waiting.finish(), 128 + signal.SIGINT)
        self.assertIn("it will go by itself", waiting.output())
        wait_for(lambda: "1 message waits" in ann.run("messages", "status").stdout)

        def activities():
            return [line for line in ann.tool("job", "list").splitlines() if "com.velmar.messages." in line]

        before = activities()
        self.assertEqual(len(before), 4, before)
        ann.stop(), ann.start()
        ann.wait_for_log("Now accepting grants", 2)
        self.assertEqual(activities(), before)
        ann.set_fact("wifi", True)
        wait_for(lambda: texts(bob) == ["later"])
        wait_for(lambda: "unsent" not in ann.tool("job", "list"), "the end of the standing job")

        ann.set_fact("wifi", False)
        ann.run("messages", "send", BOB, "never", "--wait", 1, check=False)
        ann.set_fact("account", "")
        wait_for(lambda: "me: never  [failed, Quillet" in ann.run("messages", "read", BOB).stdout)

    def test_a_damaged_store_is_told_and_misses_nothing_once_it_is_back(self):
        ann, bob = self.add("Ann", ANN), self.add("Bob", BOB)
        self.send(ann, BOB, "before")
        wait_for(lambda: texts(bob) == ["before"])
        bob.stop()
        store = bob.folder / "Store/Messages/messages.sqlite"
        with contextlib.closing(sqlite3.connect(store)) as database:
            database.execute("pragma wal_checkpoint(truncate)")
        whole = store.read_bytes()
        store.write_bytes(b"x" * len(whole))
        bob.start()
        for command in ["list"], ["read", ANN]:
            told = bob.run("messages", *command, check=False)
            self.assertEqual((told.returncode, told.stdout), (1, ""))
            self.assertIn("cannot be read", told.stderr)
        self.send(ann, BOB, "meanwhile")
        bob.stop()
        store.write_bytes(whole)
        bob.start()
        wait_for(lambda: texts(bob) == ["before", "meanwhile"], "both messages")

    def test_nothing_is_lost_or_doubled_whatever_is_killed(self):
        ann, bob = self.add("Ann", ANN), self.add("Bob", BOB)
        seed = int(os.environ.get("SEEDS", random.randrange(1 << 30)))
        dice, tools, killed = random.Random(seed), [], []

        def kill(process):
            with contextlib.suppress(ProcessLookupError):
                if process and is_alive(process):
                    os.kill(process, signal.SIGKILL)
                    killed.append(process)

        def restart(device):
            kill(launcher := device.launcher_process())

            def is_back():  # a tool that is just beginning may be the quicker to start it
                device.run("device", "start", "--manifests", device.manifest_folder, "--until-exit-of", os.getpid(), check=False)
                return device.launcher_process() != launcher

            wait_for(is_back, "a new launcher")

        # A launcher that is new has forgotten how often its programs have crashed, which keeps their restarts quick.
        blows = [lambda: kill(ann.process(PARLEYD)), lambda: kill(bob.process(PARLEYD)), lambda: kill(ann.process(COURIERD)),
                 lambda: kill(bob.process(COURIERD)), lambda: tools[-1].kill(), lambda: kill(ether.process(self.folder)),
                 lambda: restart(ann), lambda: restart(bob)]
        self.send(ann, BOB, "0")
        for number, blow in zip(range(1, MESSAGE_COUNT), itertools.cycle(each for blow in blows for each in (blow, None))):
            tools.append(tool := ann.spawn("messages", "send", BOB, number, "--wait", 50))
            if blow:
                time.sleep(dice.uniform(0, 0.25))  # any moment will do
                blow()
            wait_for(lambda: tool.poll() is not None or "Sent." in tool.output(), f"message {number}")

        reported = {"0"} | {tool.args[-3] for tool in tools if "Sent." in tool.output()}
        wait_for(lambda: texts(ann) and texts(bob) == texts(ann), f"Bob to have all that Ann has stored (seed {seed})", 180)
        numbers = list(map(int, texts(bob)))
        self.assertEqual(numbers, sorted(set(numbers)))
        self.assertLessEqual(reported, set(texts(bob)))
        self.assertGreater(len(reported), MESSAGE_COUNT / 2)
        self.assertGreaterEqual(len(killed), MESSAGE_COUNT / 5)
        for device in ann, bob:
            self.assertEqual(query(device, "pragma integrity_check"), [("ok",)])


if __name__ == "__main__":
    unittest.main(argv=[argument for argument in sys.argv if argument != "--full"])
