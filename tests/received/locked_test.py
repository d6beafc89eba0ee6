"""What was accepted while the device was locked, and what becomes of it when the device goes off before the unlock."""

import json
import os
import signal
import unittest

from accounts import AccountServer
from beamers import CONVEYD, Beamers, names_in, start_receiving
from device import wait_for
from isolation import enter_own_network

EVENT = "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nUID:party\r\nDTSTART:20271231T{}0000Z\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n"


class Locked(Beamers):
    def setUp(self):
        server = self.enterContext(AccountServer())
        self.desk, self.sofa, self.bob = (self.start_device(name) for name in ("Desk", "Sofa", "Bob"))
        self.desk.tool("contacts", "set", "bob", "--name", "Bob", "--email", "bob@example.com")
        self.bob.tool("contacts", "set", "ann", "--name", "Ann", "--email", "ann@example.com")
        for name in "ann@example.com", "bob@example.com":
            server.add(name)
        for device, name in (self.desk, "ann"), (self.sofa, "ann"), (self.bob, "bob"):
            server.sign_in(device, f"{name}@example.com")

    def test_all_is_done_after_the_unlock(self):
        self.bob.run("device", "passcode", input="4711\n")
        library, addresses = self.bob.folder / "Library", []
        for number, goes_off in enumerate([self.stop_device, self.kill_daemon]):
            with self.subTest(goes_off.__name__):
                self.bob.tool("lock")
                receiver = start_receiving(self.bob)
                receiver.type("y\n" * 4)
                files = [self.write(f"party{number}.ics", EVENT.format(20 + number)),
                         self.write(f"ferry{number}.pass", json.dumps({"description": "Ferry", "seat": number}))]
                addresses.append(f"chartlet://?q={number}")
                for item in *files, addresses[-1]:
                    self.assertIn("Done", self.send(item, to="Bob"))
                self.desk.run("beam", "send", "--as", "com.velmar.Preferences", "--to", "Bob", "-",
                              input=f"SharablePassword://ann:secret{number}@example.org")
                receiver.wait_for_output("It has arrived, and waits for", 4)
                receiver.kill()
                goes_off()

                self.bob.run("device", "unlock", input="4711\n")
                self.assert_saved(self.bob, [self.desk.scratch / f"{name}{each}.{kind}" for each in range(number + 1)
                                             for name, kind in (("party", "ics"), ("ferry", "pass"))])
                account = "ann 2" if number else "ann"
                read = "device", "keychain", "read", "--service", "example.org", "--account", account
                wait_for(lambda: self.bob.run(*read, check=False).stdout.strip() == f"secret{number}", "the password")
                wait_for(lambda: len(names_in(library, "Passes/*")) == number + 1, "the ticket")
                wait_for(lambda: self.bob.tool("app", "opened").count(addresses[-1]) == 1, "the link")
                wait_for(lambda: not (self.bob.folder / "Downloads/com.velmar.Flicket").exists(), "the clean-up")
                [event] = (library / "Calendar").iterdir()
                self.assertEqual(event.read_bytes(), files[0].read_bytes())

    def stop_device(self):
        self.bob.stop()
        self.bob.start()

    def kill_daemon(self):
        daemon = self.bob.process(CONVEYD)
        os.kill(daemon, signal.SIGKILL)
        self.bob.wait_for_process(CONVEYD, other_than=daemon)

    def test_a_link_from_an_own_device_is_opened_without_a_screen(self):
        self.assertEqual(self.sofa.tool("app", "opened"), "No address was opened.")
        self.send("chartlet://?q=Rome")
        wait_for(lambda: self.sofa.tool("app", "opened") == "chartlet://?q=Rome", "the link")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
