"""The real parleyd from outside: who gets in, its signals, its properties, suspended clients, and the tool."""

import json
import os
import plistlib
import random
import re
import signal
import unittest
import uuid
from collections import Counter

import kondu
import parleyd
from device import Device, hold, wait_for
from parleyd import MALFORMED, REFUSED, SERVED, Listener

PARLEYD, APP, TOOL = "com.velmar.parleyd", "com.velmar.Textery", "com.velmar.messages"
PROGRAMS = [PARLEYD, APP, TOOL, "com.velmar.courierd", "com.velmar.plinthos", "com.velmar.device"]
BOB, ACCOUNT, CHAT = "bob@example.com", "Quillet/ann@example.com", "Quillet/45/bob@example.com"

WELL_FORMED = {"s": "text", "S": ["text"], "a": [], "d": {}, "x": b"data", "t": kondu.Date(0.0), "n": 1, "v": 1,
               "m": kondu.Archived("IMItem", {"GUID": "G"}), "b": False, "c": 45, "u": 0, "U": 0, "i": 0, "I": 0}
WRONG = {**dict.fromkeys("sadxtnm", uuid.UUID(int=1)), "S": [1], "v": [kondu.Archived("Error", {})],
         "b": None, "c": 256, "u": 1 << 32, "U": -1, "i": 1 << 31, "I": "1"}


def ann():
    return Device("Ann", programs=PROGRAMS, facts={"account": "ann@example.com", "sim": "ready", "phone-number": "+15550100100"},
                  manifests=[parleyd.manifest("python", "com.velmar.parleyd.chat"), parleyd.manifest("stranger")])


def receive_a_message(phone, text, *handles):
    arguments = map(json.dumps, [text, "Quillet", [BOB, *handles], BOB])
    phone.run("messages", "request", "--capabilities", 0, "--wait", 0, "simulateMessageReceive:serviceName:handles:sender:", *arguments)


class RandomArguments:
    """Of the right kinds, and made of things that the daemon knows, so that they get past its first checks."""

    def __init__(self, seed, folder):
        self.random = random.Random(seed)
        self.texts = ["", "G1", "G2", "room", "all", BOB, "+15550100100", "Quillet", "SMS", "Visavi", CHAT, "Quillet/43/room",
                      "../%s\0", "ü" * 300, str(folder), str(folder / "file")]
        self.pick = self.random.choice

    def number(self, bits):
        return self.pick([0, 1, 2, 45, (1 << bits) - 1, self.random.getrandbits(bits)])

    def item(self):
        fields = {key: self.of(kind) for key, kind in [("text", "s"), ("handle", "s"), ("service", "s"), ("account", "s"),
                  ("flags", "U"), ("dateSent", "I"), ("itemType", "c"), ("associationType", "I"), ("parentGUID", "s"),
                  ("fileTransferGUIDs", "S"), ("body", "a")] if self.random.random() < 0.3}
        return kondu.Archived("IMItem", {"GUID": self.pick(self.texts[:4]), **fields})

    def of(self, kind):
        if kind in "sSadxtnmv" and self.random.random() < 0.1:
            return None
        several = range(self.random.randrange(3))
        match kind:
            case "s": return self.pick(self.texts)
            case "S": return [self.pick(self.texts) for _ in several]
            case "a": return [self.of(self.pick("sdm")) for _ in several]
            case "d": return {self.pick(["ID", "path", "guid", "LoginID", "displayName"]): self.of("v") for _ in several}
            case "x": return self.random.randbytes(5)
            case "t": return kondu.Date(self.pick([0.0, -1e300, float("nan")]))
            case "n": return self.pick([-1, 1e300, float("inf")])
            case "m": return self.item()
            case "v": return self.of(self.pick("sssxtnbUd"))
            case "b": return self.pick([False, True])
            case "c": return self.pick([45, 45, 43, 0, 255])
            case "u" | "U": return self.number(32 if kind == "u" else 64)
            case "i" | "I": return self.pick([1, -1]) * self.number(31 if kind == "i" else 63)

    def for_request(self, request):
        likely = {"account": [ACCOUNT, "SMS/+15550100100", "Visavi/ann@example.com"], "onServices": [["Quillet"]]}
        return [self.pick(likely[piece]) if piece in likely and self.random.random() < 0.8 else self.of(kind)
                for piece, kind in zip(request.name.split(":"), request.kinds)]


class Parleyd(unittest.TestCase):
    def test_who_gets_in_and_what_he_may_ask(self):
        requests = parleyd.documented_requests()
        with ann() as phone:
            for identifier, options in (None, {}), ("stranger", {}), ("python", {"plug_in": True}), ("python", {"name": ""}):
                with Listener(phone.folder, identifier, **options) as refused:
                    self.assertIsNone(refused.information)
                    self.assertEqual(refused.request("preWarm"), MALFORMED)
            daemon = phone.process(PARLEYD)

            with Listener(phone.folder, "python") as client:
                self.assertEqual(client.information["serviceNames"], ["Quillet", "SMS", "Visavi"])
                ends = {each.name: client.request(each.name, *map(WELL_FORMED.get, each.kinds)) for each in requests}
                self.assertEqual(Counter(ends.values()), {REFUSED: 105, SERVED: 91})
                self.assertEqual(ends, {each.name: REFUSED if each.needs else SERVED for each in requests})

                for needs in {each.needs for each in requests} - {0}:
                    client.request("setListenerCapabilities:", parleyd.ALL_CAPABILITIES & ~needs)
                    for each in (each for each in requests if each.needs == needs):
                        self.assertEqual(client.request(each.name, *map(WELL_FORMED.get, each.kinds)), REFUSED, each)

                client.request("setListenerCapabilities:", parleyd.ALL_CAPABILITIES)
                for name, kinds, _ in requests:
                    good = [WELL_FORMED[kind] for kind in kinds]
                    wrong = [[*good[:place], WRONG[kind], *good[place + 1:]] for place, kind in enumerate(kinds)]
                    for arguments in [*wrong, good[:-1] if good else [None]]:
                        self.assertEqual(client.request(name, *arguments), MALFORMED, (name, arguments))
                self.assertEqual(client.request("joinChatID:handleInfo:identifier:style:joinProperties:account:", *[None] * 6), MALFORMED)

                seed = int(os.environ.get("SEEDS", 1))
                arguments = RandomArguments(seed, phone.scratch)
                for _ in range(8):
                    client.request("loginAllAccounts")
                    client.request("simulateMessageReceive:serviceName:handles:sender:", "text", "Quillet", [BOB], BOB)
                    for each in requests:
                        if each.name != "setListenerCapabilities:":
                            given = arguments.for_request(each)
                            self.assertEqual(client.request(each.name, *given), SERVED, (seed, each.name, given))

                self.assertIn("services", client.register("again"))
            for name in "python", "again":  # two listeners on one connection
                phone.wait_for_log(f"[Daemon] Removing listener ID: {name}\n")
            self.assertEqual(phone.process(PARLEYD), daemon)

    def test_signals_and_properties(self):
        with ann() as phone:
            with Listener(phone.folder, "python") as client:
                client.request("setValue:ofPersistentProperty:", "kept", "lasting")
                client.request("setValue:ofProperty:", "lost", "fleeting")
                self.assertEqual(json.loads(phone.run("messages", "request").stdout.splitlines()[0])["properties"], {"fleeting": "lost"})
                phone.signal(PARLEYD, signal.SIGKILL)
                self.assertRaises((EOFError, BrokenPipeError), wait_for, lambda: not client.request("preWarm"))

            with Listener(phone.folder, "python", name="second") as client:
                self.assertEqual(client.information["persistentProperties"], {"lasting": "kept"})
                self.assertNotIn("properties", client.information)
                preferences = plistlib.loads(next(phone.folder.glob(f"Library/**/{PARLEYD}.plist")).read_bytes())
                self.assertEqual(preferences["Setting.lasting"], "kept")

                daemon = phone.signal(PARLEYD, signal.SIGTERM)
                phone.wait_for_log("Quit - goodbye!")
                self.assertEqual(phone.log().count("Quit - "), 3)
                phone.signal(PARLEYD, signal.SIGPIPE)
                phone.signal(PARLEYD, signal.SIGRTMIN + 1)  # is handled after the lower number
                phone.wait_for_log("Listener Information")
                phone.signal(PARLEYD, signal.SIGINT)
                phone.wait_for_log("Unhandled signal")
                self.assertEqual(client.request("preWarm"), SERVED)
                self.assertEqual(kondu.notify_state(phone.folder, "_IMDaemonRunningNotifyToken"), 1)

            phone.wait_for_log("Removing listener ID: second")
            phone.signal(PARLEYD, signal.SIGTERM)
            phone.wait_for_log(f"{PARLEYD} (process {daemon}) has ended with status 0")
            self.assertEqual(kondu.notify_state(phone.folder, "_IMDaemonRunningNotifyToken"), 0)

            phone.run("messages", "status")
            daemon = phone.signal(PARLEYD, signal.SIGINT)
            phone.wait_for_log(f"{PARLEYD} (process {daemon}) has ended with status 130")

    def test_suspended_clients(self):
        with ann() as phone:
            listening = phone.spawn("messages", "request", "--capabilities", 0, "--wait", 600)
            listening.wait_for_output("serviceNames")
            receive_a_message(phone, "wakes the app")
            wait_for(lambda: re.search(f"Updating interested bundle IDs to: .*{APP}", phone.log()), "the app")
            wait_for(lambda: re.search(f"{APP} +background", phone.tool("app", "list")), "its launch")
            # Else it would end by itself after 10 s, which a busy machine may need for what follows.
            app = int(re.findall(rf"Started {APP} as process (\d+)", phone.log())[-1])
            hold(app)
            for identifier in APP, TOOL:
                phone.tool("app", "suspend", identifier)
            phone.wait_for_log("Textery got suspended. Not disconnecting it")
            phone.wait_for_log(f"Disconnecting suspended object: <IMRemoteObject of process {listening.pid}>")
            os.kill(app, signal.SIGCONT)

    def test_the_tool(self):
        with ann() as phone:
            def messages(*arguments, status=0, **options):
                done = phone.run("messages", *arguments, check=False, **options)
                self.assertEqual(done.returncode, status, done)
                return done.stdout + done.stderr

            watch = phone.spawn("messages", "watch")
            watch.wait_for_output("Watching")
            receive_a_message(phone, "first\033[2J")
            receive_a_message(phone, "second")
            watch.wait_for_output(f"{BOB}: second")
            self.assertIn(f"{BOB}: first [2J", watch.output())
            self.assertEqual(messages("list"), f"{BOB} (Quillet, 2 unread)  {BOB}: second\n")
            self.assertEqual(messages("read", "Bob@Example.com", "--last", 1).count("[unread, "), 2)
            guid = re.fullmatch(rf"\S+ \S+  {BOB}: second  \[read, Quillet, (\S+)\]\n", messages("read", BOB, "--last", 1))[1]
            self.assertEqual(messages("read", BOB).count("[read, "), 2)
            self.assertEqual(messages("delete", guid, "other", status=1), f"Deleted {guid}.\nThere is no message other.\n")
            watch.wait_for_output(f"Deleted {guid}.")

            # A group's name never passes for an address, whoever has chosen it.
            receive_a_message(phone, "hello all", "cy@example.com")
            group = json.loads(messages("request").splitlines()[0])["chats"][0]["GUID"]
            phone.set_fact("wifi", False)
            wait_for(lambda: "not logged in" in messages("status"), "the loss of the network")
            for name, found in (BOB, "first"), ("Hikers", "hello all"):
                self.assertIn('"name":"chat:displayNameUpdated:"', messages("request", "chat:updateDisplayName:", json.dumps(group), json.dumps(name), "--wait", 0))
                self.assertIn(found, messages("read", name))
            self.assertEqual(messages("send", "hikers", "-", "--wait", 0, input="from\nstandard input\n", status=1),
                             "Not sent yet: this device has no network. It will go by itself or fail after 15 minutes; don't send it again.\n")
            self.assertIn("me: from standard input  [waiting", messages("read", f"cy@example.com,{BOB}"))

            for arguments, words in [(["send", "Nobody", "x"], "Not sent: There is no chat Nobody. Type an address, or a group's name."),
                                     (["send", BOB, "x" * 65537], "at most 64 KiB"),
                                     (["send", ",".join(f"{number}@example.com" for number in range(32)), "x"], "at most 32 members"),
                                     (["send", "Hikers", "x", "--sms"], "an SMS goes to one number"),
                                     (["remove", "Hikers", "dan@example.com"], "dan@example.com is not in the group"),
                                     (["request", "loginAllAccounts", "--capabilities", "0x1"], "needs other capabilities"),
                                     (["request", "loginAllAccounts", "1"], "there is no request")]:
                self.assertIn(words, messages(*arguments, status=1))
            self.assertIn(f"Deleted the chat {CHAT}.", messages("delete", "--chat", BOB))
            self.assertEqual(messages("read", BOB, status=1), f"There is no chat {BOB}.\n")
            watch.send_signal(signal.SIGINT)
            self.assertEqual(watch.finish(), 0)


if __name__ == "__main__":
    unittest.main()
