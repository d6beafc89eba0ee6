"""The home process with real programs: conveyd, the specimen, a requester, and `device` as the user."""

import json
import signal
import unittest
from pathlib import Path

import kondu
from device import BIN_DIR, Device, built_manifests, wait_for
from isolation import enter_own_network

HOME, SPECIMEN, CARDS = "com.velmar.plinthos", "com.velmar.specimen", "com.velmar.Cardstage"
DISMISSED = "com.velmar.usernotes.dismiss-action"


def phone_with(*programs):
    """The specimen serves its cards under the name that conveyd has a flag for."""
    specimen = built_manifests()[SPECIMEN]
    specimen.update(Services=[*specimen["Services"], CARDS], Arguments=[CARDS])
    return Device(programs=["com.velmar.device", "com.velmar.requester", HOME, *programs], manifests=[specimen])


class Requester:
    def __init__(self, device, program="requester"):
        self.process = device.spawn(program)

    def send(self, do, name, **rest):
        self.process.type(json.dumps({"do": do, "id": name, **rest}) + "\n")

    def raise_card(self, name, card="SpecimenCard", /, **user_info):
        self.send("raise", name, service=CARDS, userInfo=user_info, **{"class": card})

    def wait(self, line, count=1):
        self.process.wait_for_output(line, count)

    def heard(self, name):
        return [line.split(" ", 1)[1] for line in self.process.output().splitlines() if line.startswith(name + " ")]


def ui(device, *arguments):
    return device.tool("ui", *arguments)


def listed(device, what):
    return json.loads(ui(device, what, "--json"))


class HomeProcess(unittest.TestCase):
    def test_the_life_of_an_alert(self):
        with phone_with("com.velmar.conveyd", "com.velmar.notewaved") as phone:
            requester = Requester(phone)
            phone.run("device", "ui", "test", "nonsense", check=False)  # conveyd is up

            def swipe_ends_it():
                """A card cannot be dragged before it has risen."""
                phone.run("device", "ui", "drag", "300", check=False)
                return "drag invalidated" in requester.process.output()

            gone = ["activated", "deactivated", "invalidated"]
            ends = [("close", lambda: ui(phone, "tap", "Close"), gone, 5),
                    ("beside", lambda: ui(phone, "tap", "--beside"), gone, 1),
                    ("home", lambda: ui(phone, "home"), gone, 4),
                    ("drag", lambda: wait_for(swipe_ends_it), gone, 19),
                    ("handle", lambda: requester.send("invalidate", "handle"), ["activated"], 21),
                    ("off", lambda: phone.set_fact("screen", False), gone, 21),
                    ("lock", lambda: phone.tool("lock"), gone, 21),
                    ("dismiss", lambda: ui(phone, "dismiss"), gone, 21)]
            for count, (name, end, events, reason) in enumerate(ends, 1):
                ui(phone, "touch")
                requester.raise_card(name)
                self.assertIn("Card SpecimenCard, page Start\n", ui(phone, "look", "--wait", "Start"))
                phone.wait_for_log("SystemUI changed: 0x0 -> 0x8000", count)
                end()
                phone.wait_for_log("SystemUI changed: 0x8000 -> 0x0", count)
                requester.wait(f"{name} {events[-1]}")
                phone.wait_for_log("Dismissing with reason", count)
                self.assertEqual(requester.heard(name), events)
                self.assertEqual(phone.log().rpartition("Dismissing with reason ")[2].split()[0], str(reason))

            ui(phone, "touch")
            early = phone.spawn("device", "ui", "tap", "Close")
            requester.raise_card("late")
            self.assertEqual(early.finish(), 0)
            requester.wait("late invalidated")

            requester.raise_card("unknown", "NoSuchCard")
            requester.wait("unknown invalidated: the program has no card NoSuchCard")
            requester.raise_card("first", "PlainCard")
            requester.wait("first activated")
            requester.raise_card("second")
            wait_for(lambda: [alert["state"] for alert in listed(phone, "alerts")] == ["shown", "waiting"])
            ui(phone, "type", "s3cret")
            self.assertIn("••••••", shown := ui(phone, "look", "--json"))
            self.assertNotIn("s3cret", shown + phone.log())
            wrong = phone.run("device", "ui", "tap", "Pear", check=False)
            self.assertEqual((wrong.returncode, wrong.stderr),
                             (1, 'No button "Pear" here. There are: Red, Green, Count, Done.\n'))
            ui(phone, "tap", "doneButton")
            requester.wait("second activated")
            self.assertEqual(requester.heard("first"), gone)

            phone.signal(HOME, signal.SIGKILL)
            requester.wait("second invalidated: the home process has ended")
            wait_for(lambda: phone.tool("get", "display-layout") == "[]", "the stale element to go")

    def test_held_cards_and_one_that_nobody_asked_for(self):
        with phone_with() as phone:
            phone.set_fact("hold-cards", True)
            requester = Requester(phone)
            user_info = {"name": "Kitchen", "colorCode": 5, "autoStart": True, "list": [1.5, {"a": "b"}]}
            requester.raise_card("held", **user_info)
            requester.wait("held activated")
            [alert] = listed(phone, "alerts")
            self.assertEqual((alert["service"], alert["class"], alert["userInfo"]), (CARDS, "SpecimenCard", user_info))
            self.assertIsNone(phone.process(SPECIMEN))
            requester.process.kill()
            wait_for(lambda: ui(phone, "alerts") == "No alerts.")

            phone.set_fact("hold-cards", False)
            self.assertIn("no card Missing", phone.run("device", "ui", "show", "Missing", check=False).stderr)
            ui(phone, "show", "PlainCard", "name:text=007", "awake=yes")
            self.assertRegex(ui(phone, "look"), r"This is 007\n(.|\n)*Keeps the screen awake: specimen")

    def test_notifications(self):
        with phone_with() as phone:
            poster = Requester(phone)
            for count, body in enumerate(["one", "two"], 1):
                poster.send("post", "a", content={"body": body, "categoryIdentifier": "specimen", "userInfo": {"pin": "s3cret"}})
                poster.wait("a posted", count)
            [note] = listed(phone, "notifications")
            self.assertEqual((note["identifier"], note["body"], note["userInfo"]), ("a", "two", {"pin": "s3cret"}))
            ui(phone, "open", note["number"])
            self.assertIn("This is extension", ui(phone, "look"))
            ui(phone, "tap", "Forward")
            poster.wait("a forward")

            for name in "bc":
                poster.send("post", name, content={"title": name})
                poster.wait(f"{name} posted")
            ui(phone, "dismiss", "--notification", listed(phone, "notifications")[0]["number"])
            poster.wait(f"b {DISMISSED}")
            phone.signal(HOME, signal.SIGKILL)
            poster.wait(f"c {DISMISSED}")
            poster.send("post", "d", content={"title": "After the crash"})
            ui(phone, "look", "--wait", "After the crash")
            self.assertNotIn("s3cret", phone.log())

    def test_addresses_apps_and_the_passcode(self):
        with phone_with() as phone:
            def state_of(identifier):
                rows = (row.split() for row in phone.tool("app", "list").splitlines())
                return next((row[1] for row in rows if row[0] == identifier), None)

            self.assertEqual((state_of("com.velmar.Home"), phone.tool("app", "opened")),
                             ("not", "No address was opened."))
            self.assertIn("-10814", phone.run("device", "open", "nobody://here", check=False).stderr)
            self.assertIsNone(phone.process(HOME))

            phone.tool("open", "settings:page=WIFI")
            self.assertEqual(ui(phone, "look"), "App Settings, page App\n  Settings\n  settings:page=WIFI")
            phone.tool("open", "com.velmar.Home")
            self.assertEqual((state_of("com.velmar.Home"), state_of("com.velmar.Preferences")), ("frontmost", "background"))
            self.assertEqual(phone.tool("app", "opened"), "settings:page=WIFI")
            phone.tool("app", "remove", "com.velmar.Home")
            wait_for(lambda: state_of("com.velmar.Home") == "removed")

            listener = Requester(phone)
            phone.wait_for_process("com.velmar.requester")
            phone.tool("app", "suspend", "com.velmar.requester")
            self.assertEqual(state_of("com.velmar.requester"), "suspended")
            phone.tool("open", "com.velmar.requester")
            self.assertEqual(state_of("com.velmar.requester"), "background")
            listener.process.kill()
            wait_for(lambda: state_of("com.velmar.requester") is None)

            phone.run("device", "passcode", input="2580\n")
            phone.tool("lock")
            with kondu.connect(phone.folder, HOME) as asker:
                asker.tell("requestPasscodeUnlock")
                ui(phone, "look", "--wait", "Passcode")
                phone.run("device", "ui", "type", input="2580\n")
                ui(phone, "key", "return")
            self.assertEqual(phone.tool("lock-state"), "unlocked")

    def test_bad_input_ends_only_what_it_belongs_to(self):
        with phone_with() as phone:
            requester = Requester(phone)
            requester.raise_card("bystander", "PlainCard", stacking=True)
            requester.wait("bystander activated")
            home = phone.process(HOME)

            copy = phone.scratch / "stranger"
            copy.write_bytes((BIN_DIR / "requester").read_bytes())
            copy.chmod(0o700)
            stranger = Requester(phone, copy)
            stranger.raise_card("card")
            stranger.send("post", "note")
            stranger.send("look", "viewer")
            for line in "card invalidated", "note posted", "viewer is blind", "viewer tapped":
                stranger.wait(f"{line}: the entitlement")

            for service in [*built_manifests()[HOME]["Services"], CARDS]:
                with self.subTest(service), kondu.connect(phone.folder, service) as connection:
                    with self.assertRaises((EOFError, OSError)):
                        connection.socket.sendall(kondu.frame(kondu.CALL, b"\xff" * 40))
                        connection.receive()
            with kondu.connect(phone.folder, HOME) as connection:
                self.assertRaises(kondu.Failure, connection.call, "launchApplication", [1], {})
                self.assertEqual(connection.call("isAlive"), [None])

            requester.raise_card("broken", "BrokenCard")
            requester.wait('broken invalidated: Broken/Start.json: there is no kind "slider"')

            ui(phone, "tap", "Count")
            self.assertEqual((requester.heard("bystander"), phone.process(HOME)), (["activated"], home))

    def test_beaming_asks_on_the_screen_only_where_the_home_process_runs(self):
        with Device("desk") as desk, Device("sofa", facts={"name": "Sofa"}) as sofa:
            receiver = sofa.spawn("beam", "receive")
            receiver.type("y\n")
            (desk.scratch / "note.txt").write_text("hello")
            desk.run("beam", "send", desk.scratch / "note.txt", "--to", "Sofa")
            receiver.wait_for_output("Done. Saved as")
            receiver.terminate()
            receiver.wait()

            sofa.set_fact("fennamoor-region", True)
            sofa.set_fact("bluetooth", False)
            receiver = sofa.spawn("beam", "receive")
            sofa.wait_for_log("Error presenting enable radios alert")
            for device in desk, sofa:
                self.assertIsNone(device.process(HOME))
                for row in device.tool("programs").splitlines():
                    if (maps := Path(f"/proc/{row.split()[0]}/maps")).exists():
                        self.assertNotIn("libQt", maps.read_text())
            receiver.terminate()
            receiver.wait()

            ui(sofa, "touch")
            sofa.spawn("beam", "receive")
            self.assertIn("[Turn On] [Cancel]", ui(sofa, "look", "--wait", "Flicket needs Bluetooth"))
            ui(sofa, "tap", "Turn On")
            wait_for(lambda: sofa.tool("get", "bluetooth") == "yes")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
