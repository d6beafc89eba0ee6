"""One day of a household: a phone, its watch and a computer of one account, and a stranger's phone, with all programs."""

import base64
import contextlib
import filecmp
import json
import os
import re
import signal
import unittest
from pathlib import Path

import ether
from accounts import AccountServer, account_of, wait_until_all_good
from auto_unlock import MODERN, key_record
from device import Device, wait_for
from isolation import enter_own_network

KIM, EVE = "kim@example.com", "eve@example.com"
PICTURE = Path(__file__).resolve().parents[2] / "DemoApp/Vuvidir.app/kitten.jpg"
# Each is typed or sent somewhere, and must then be found nowhere in the clear.
PASSCODES = {"Phone": "passcode-of-phone", "Watch": "passcode-of-watch", "Desk": "passcode-of-desk", "Eve": "passcode-of-eve"}
HOTSPOT_PASSWORD, SITE_PASSWORD, MESSAGE = "hotspot-password", "site-password", "Meet me at the old mill"
TICKET = "Concert, row 12"


class Day(unittest.TestCase):
    def setUp(self):
        self.server = self.enterContext(AccountServer())
        self.server.add(KIM)
        self.server.add(EVE)
        self.phone = self.add("Phone", "phone", {"sim": "ready", "cellular-data": True, "phone-number": "+14155550101"})
        self.watch, self.desk = self.add("Watch", "watch"), self.add("Desk", "computer")
        self.eve = self.add("Eve", "phone", account=EVE)
        self.own = self.phone, self.watch, self.desk
        self.tapping = self.phone.spawn("air", "tap")

    def add(self, name, device_class, facts=None, account=KIM):
        first = getattr(self, "phone", None)
        shared = {"QUOLM_ETHER": first.environment["QUOLM_ETHER"]} if first else {}
        device = self.enterContext(Device(name, device_class=device_class, facts={"name": name, **(facts or {})}, environment=shared))
        device.run("device", "passcode", input=PASSCODES[name] + "\n")
        self.server.sign_in(device, account, wait=False)
        return device

    def unlock(self, device):
        device.run("device", "unlock", input=PASSCODES[device.folder.name] + "\n")

    def eventually(self, device, piece, *command):
        """Waits until the command prints that."""
        wait_for(lambda: piece in device.run(*command, check=False).stdout, f"{piece!r} from {' '.join(map(str, command))}")

    def tap(self, text):
        """Waits until it can be tapped."""
        wait_for(lambda: self.phone.run("device", "ui", "tap", text, check=False).returncode == 0, f"the button {text!r}")

    def wait_until_keys_are_known(self):
        wait_for(lambda: self.watch.tool("get", "device-id") in self.desk.run("unlock", "auto", "list", check=False).stdout, "the watch")

    def test_one_day(self):
        self.morning()
        self.everything_at_once()
        self.a_pass_and_a_password()
        self.signing_out_and_in()
        self.radios_lock_and_sleep()
        self.kills()
        self.nothing_secret_lies_about()

    def morning(self):
        for device, account in [(device, KIM) for device in self.own] + [(self.eve, EVE)]:
            wait_until_all_good(device, account)
        self.phone.tool("pair", self.phone.folder, self.watch.folder)
        self.wait_until_keys_are_known()
        wait_for(lambda: key_record(self.desk, self.watch.tool("get", "device-id"), MODERN), "the watch's key on the computer")
        self.assertIn("On.", self.desk.run("unlock", "auto", "enable", input=PASSCODES["Desk"] + "\n").stdout)

    def hand_over(self, text):
        offer = self.phone.spawn("handover", "offer", text)
        self.assertEqual(self.desk.run("handover", "take").stdout, text)
        offer.send_signal(signal.SIGINT)
        offer.finish()

    def unlock_by_watch(self):
        self.desk.tool("lock")
        self.assertIn("Unlocked by Watch", self.desk.run("unlock", "auto", "attempt").stdout)

    def write(self, sender, receiver, text, *more):
        self.assertIn("Sent.", sender.run("messages", "send", receiver, text, "--wait", 30, *more).stdout)

    def everything_at_once(self):
        """A large file comes while the watch unlocks, an activity is taken, earbuds are opened and a picture arrives."""
        with open(large := self.eve.scratch / "large.bin", "wb") as file:
            file.writelines([os.urandom(1 << 20)] * 300)
        receiver = self.desk.spawn("beam", "receive", "--yes")
        receiver.wait_for_output("Press Ctrl-C")
        offer = self.phone.spawn("handover", "offer", "https://example.org/recipe")
        self.desk.tool("lock")
        sending = self.eve.spawn("beam", "send", large, "--to", "Desk")
        sending.wait_for_output("Desk accepted")
        unlocking = self.desk.spawn("unlock", "auto", "attempt")
        taking = self.desk.spawn("handover", "take")
        buds = self.phone.spawn("air", "simulate", "earbuds", "--near", "Phone")
        writing = self.eve.spawn("messages", "send", KIM, MESSAGE, "--wait", 30, "--attach", PICTURE)
        self.tap("Connect")
        buds.wait_for_output("Paired with Phone")
        self.tap("Done")
        unlocking.wait_for_output("Unlocked by Watch")
        taking.wait_for_output("https://example.org/recipe")
        writing.wait_for_output("Sent.")
        offer.kill()

        def has_picture():
            paths = re.findall(r"^    (/.*)$", self.phone.run("messages", "read", EVE).stdout, re.MULTILINE)
            return paths and Path(paths[-1]).read_bytes() == PICTURE.read_bytes()
        wait_for(has_picture, "the picture")
        self.assertEqual(sending.finish(), 0, sending.output())
        wait_for((copy := self.desk.folder / "Downloads/large.bin").exists, "the large file")
        self.assertTrue(filecmp.cmp(copy, large, shallow=False))
        receiver.kill()
        self.desk.wait_for_log("Discoverable mode changed: Everyone -> ContactsOnly")  # so that Eve no longer sees it

    def a_pass_and_a_password(self):
        """The stranger sees only the phone, since that alone receives from everyone."""
        (ticket := self.eve.scratch / "a.pass").write_text(json.dumps({"description": TICKET}))
        receiver = self.phone.spawn("beam", "receive", "--yes")
        receiver.wait_for_output("Press Ctrl-C")
        sending = self.eve.spawn("beam", "send", ticket)
        sending.wait_for_output("Only Phone is near. Send there?")
        sending.type("y\n")
        sending.wait_for_output("Done.")
        self.eventually(self.phone, TICKET, "device", "ui", "look")
        receiver.kill()
        self.phone.tool("ui", "home")

        item = ["--service", "example.org", "--account", "kim", "--sync"]
        self.phone.run("device", "keychain", "add", *item, input=SITE_PASSWORD + "\n")
        self.eventually(self.desk, SITE_PASSWORD, "device", "keychain", "read", *item)
        self.phone.run("hotspot", "password", input=HOTSPOT_PASSWORD + "\n")
        self.join_hotspot()

    def join_hotspot(self):
        self.assertIn('Joined "Phone"', self.desk.run("hotspot", "join").stdout)
        self.desk.run("hotspot", "leave")

    def all_works(self):
        self.hand_over("https://example.org/again")
        self.unlock_by_watch()
        self.join_hotspot()
        self.write(self.phone, EVE, "Still here")

    def signing_out_and_in(self):
        listing = self.desk.spawn("handover", "list")
        offer = self.phone.spawn("handover", "offer", "secret plan")
        listing.wait_for_output("Phone has something open")
        self.phone.tool("account", "sign-out")
        listing.wait_for_output("Phone has gone")
        offer.kill()
        wait_for(lambda: "Phone" not in self.desk.tool("nearby"), "the computer to forget the phone")
        offer = self.phone.spawn("handover", "offer", "for the watch alone")
        in_vain = self.desk.spawn("handover", "take"), self.desk.spawn("hotspot", "join")
        self.assertIn("account", self.phone.run("hotspot", "list", check=False).stderr)
        self.write(self.eve, KIM, "For Kim's devices only")
        self.eventually(self.desk, "For Kim's devices only", "messages", "read", EVE)
        self.assertNotIn("For Kim's devices only", self.phone.run("messages", "read", EVE, check=False).stdout)
        self.assertEqual([process.finish() for process in in_vain], [1, 1])
        offer.kill()
        self.assertNotIn("All Good", account_of(self.phone).get("Account state", ""))

        self.server.sign_in(self.phone, KIM)
        self.eventually(self.desk, "Phone", "device", "nearby")
        self.all_works()

    def radios_lock_and_sleep(self):
        for fact, off, command in ("bluetooth", False, ["handover", "list"]), ("airplane-mode", True, ["hotspot", "on"]):
            self.phone.set_fact(fact, off)
            self.assertEqual(self.phone.run(*command, check=False).returncode, 1, fact)
            self.phone.set_fact(fact, not off)
            self.all_works()
        self.phone.tool("lock")
        self.unlock(self.phone)
        self.phone.set_fact("asleep", True)
        self.phone.set_fact("asleep", False)
        self.all_works()

    def kills(self):
        for name in sorted({name for device in self.own for _, name in map(str.split, device.tool("programs").splitlines())}):
            for device in self.own:
                if process := device.process(name):
                    with contextlib.suppress(ProcessLookupError):  # one that nobody needs ends by itself
                        os.kill(process, signal.SIGKILL)
        self.all_works()
        os.kill(ether.process(Path(self.phone.environment["QUOLM_ETHER"])), signal.SIGKILL)
        self.eventually(self.desk, "Phone", "device", "nearby")
        self.all_works()
        self.assertEqual(self.phone.run("messages", "read", EVE).stdout.count(MESSAGE), 1)
        self.assertIn(TICKET, self.phone.run("device", "wallet", "list").stdout)

    def nothing_secret_lies_about(self):
        """Neither in the devices' logs and metrics, nor in what `air tap` prints, nor in the neighbourhood's files."""
        folders = [device.folder / "Metrics" for device in (*self.own, self.eve)] + [Path(self.phone.environment["QUOLM_ETHER"])]
        files = [file for folder in folders for file in folder.rglob("*") if file.is_file()] + [self.tapping.output_path]
        files += [file for device in (*self.own, self.eve) for file in device.folder.glob("*.log*")]
        self.assertIn(b"com.velmar.quillet", self.tapping.output_path.read_bytes())
        for secret in *PASSCODES.values(), HOTSPOT_PASSWORD, SITE_PASSWORD, MESSAGE:
            data = secret.encode()
            for spelling in data, data.hex().encode(), base64.b64encode(data)[:-4]:
                for file in files:
                    self.assertNotIn(spelling, file.read_bytes(), f"{secret} in {file}")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
