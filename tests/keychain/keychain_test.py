"""Classes, locking, and the keychain with its sync, through `device`."""

import signal
import sqlite3
import unittest
from contextlib import closing
from pathlib import Path

from device import LIMIT, Device, wait_for
from keychain import SECRET, attempt, check_locking, check_sync, read

COURIERD, WARDEND = "com.velmar.courierd", "com.velmar.wardend"


class Keychain(unittest.TestCase):
    def test_items_travel_sealed_and_follow_the_lock(self):
        options = {"programs": [COURIERD], "facts": {"account": "kim@example.com"}}
        private = {"QUOLM_LOG_PRIVATE": "1"}
        with Device(environment=private, **options) as phone:
            ether = phone.environment["QUOLM_ETHER"]
            with Device("desk", environment={**private, "QUOLM_ETHER": ether}, **options) as desk:
                check_sync(self, phone, desk)
                check_locking(self, phone, desk)

                files = [file for folder in (phone.folder, desk.folder, Path(ether)) for file in folder.rglob("*")]
                databases = [file for file in files if file.suffix in (".db", ".sqlite")]
                self.assertLessEqual({"items.db", "keychain.sqlite"}, {file.name for file in databases})
                for file in filter(Path.is_file, files):
                    self.assertNotIn(SECRET.encode(), file.read_bytes(), file)
                phone.stop()
                desk.stop()
                for file in databases:
                    with closing(sqlite3.connect(file, timeout=LIMIT)) as database:  # etherd ends a little later
                        self.assertEqual(database.execute("PRAGMA integrity_check").fetchone(), ("ok",))

    def test_passwords_wait_for_their_owner_while_somebody_else_is_signed_in(self):
        with Device(programs=[COURIERD], facts={"account": "ann@example.com", "wifi": "no"}) as desk:
            attempt(desk, "keychain", "add", "--service", "films", "--sync", typed=SECRET)
            desk.stop()
            for account in ("", "bob@example.com"):
                desk.tool("set", "account", account)
                self.assertIn("-41001", read(desk, "films"), account)
            desk.start()
            self.assertEqual(attempt(desk, "keychain", "add", "--service", "films", "--sync", typed="Bob's"), "")
            desk.tool("unset", "account")
            desk.tool("set", "account", "ann@example.com")
            self.assertEqual(read(desk, "films"), SECRET)

    def test_an_assertion_puts_the_lock_off_until_its_holder_or_wardend_dies(self):
        with Device(programs=[WARDEND]) as phone:
            for victim in ("probe", "wardend"):
                phone.tool("unlock")
                probe = phone.spawn("probe", "hold-unlocked")
                probe.wait_for_output("holding")
                phone.tool("lock")
                self.assertEqual((phone.tool("lock-state"), phone.tool("get", "ui-locked")), ("unlocked", "yes"))
                probe.kill() if victim == "probe" else phone.signal(WARDEND, signal.SIGKILL)
                wait_for(lambda: phone.tool("lock-state") == "locked", f"the lock after the death of {victim}")
            self.assertEqual(phone.run("probe", "hold-unlocked", check=False).returncode, 1)

    def test_a_class_is_given_once_and_identifiers_last(self):
        with Device("Wrist", programs=[], device_class="watch") as watch:
            facts = {fact: watch.tool("get", fact) for fact in ("name", "model-code", "wrist", "device-id")}
            self.assertRegex(" ".join(facts.values()), r"^Wrist Watch30,1 on [0-9A-F-]{36}$")
            watch.stop()
            self.assertIn("of class watch", attempt(watch, "start", "--class", "phone"))
            self.assertIn("no class", attempt(watch, "start", "--class", "toaster"))
            watch.tool("unset", "bluetooth-address")
            watch.start()
            self.assertEqual(watch.tool("get", "device-id"), facts["device-id"])
            self.assertRegex(watch.tool("get", "bluetooth-address"), r"^([0-9A-F]{2}:){5}[0-9A-F]{2}$")


if __name__ == "__main__":
    unittest.main()
