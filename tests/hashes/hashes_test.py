"""The contact hash file of a real conveyd, filled through `device contacts` and read without our code."""

import hashlib
import signal
import struct
import subprocess
import unittest

from device import Device, wait_for

CONVEYD = "com.velmar.conveyd"
ACTIVATED = "SDFlicketContactHashManager activated."
STAGED = "Scheduling persist."


def hash_file(device):
    return device.folder / "Library/Vuvidir/FlicketHashDB/FlicketHashDB.flicket_dbv4"


def records_in(device):
    """They lie from byte 2048 up to the first table: two lengths, key, value."""
    data = hash_file(device).read_bytes()
    records, at = [], 2048
    while at < struct.unpack_from("<I", data)[0]:
        key_size, value_size = struct.unpack_from("<II", data, at)
        value_at = at + 8 + key_size
        records.append((data[at + 8:value_at], data[value_at:value_at + value_size]))
        at = value_at + value_size
    return records


def records_for(identifier, *fields):
    records = []
    for field in fields:
        digest, value = hashlib.sha256(field.encode()).digest(), f"{identifier},{field}".encode()
        records += [(digest, value), (digest[:2], digest[2:3] + value)]
    return records


def seeded_phone():
    phone = Device(programs=[CONVEYD, "com.velmar.notewaved"])
    phone.set_fact("name", "Phone")  # makes the device
    phone.tool("contacts", "set", "c1", "--name", "Ada Love", "--email", "User@Example.com",
               "--im", "user@example.com", "--phone", "+1 415 555 0123")
    return phone


class HashFile(unittest.TestCase):
    def test_it_holds_two_records_for_each_address_and_number(self):
        with seeded_phone() as phone:
            phone.wait_for_log(ACTIVATED)
            expected = records_for("c1", "user@example.com", "user@example.com", "14155550123")
            self.assertEqual(records_in(phone), expected)

            dump = subprocess.run(["cdb", "-d", hash_file(phone)], capture_output=True, check=True).stdout
            lines = (b"+%d,%d:%s->%s\n" % (len(key), len(value), key, value) for key, value in expected)
            self.assertEqual(dump, b"".join(lines) + b"\n")
            self.assertNotIn("example.com", phone.log())

    def test_an_edit_is_written_after_a_crash_or_on_request(self):
        with seeded_phone() as phone:
            phone.wait_for_log(ACTIVATED)
            phone.tool("contacts", "set", "c1", "--phone", "+1 415 555 0199")
            phone.wait_for_log(STAGED)
            self.assertIn(b"14155550123", hash_file(phone).read_bytes())

            phone.signal(CONVEYD, signal.SIGKILL)
            phone.wait_for_log(ACTIVATED, 2)
            self.assertIn("Possibly recovering from crash, so persist immediately", phone.log())
            self.assertEqual(records_in(phone), records_for("c1", "user@example.com", "14155550199"))

            phone.tool("contacts", "remove", "c1")
            phone.wait_for_log("numDeletes: 1")
            phone.run("noteutil", "post", "com.velmar.conveyd.forceFlicketHashPersist")
            wait_for(lambda: records_in(phone) == [], "the forced write")


class ContactsCommand(unittest.TestCase):
    def test_it_changes_what_is_given_and_refuses_nonsense(self):
        with Device(programs=[]) as phone:
            phone.tool("contacts", "set", "a", "--name", "Ada M Love", "--email", "1@x", "--email", "2@x", "--phone", "1")
            phone.tool("contacts", "set", "a", "--blocked")
            phone.tool("contacts", "set", "a", "--phone", "")
            phone.tool("contacts", "set", "b", "--name", "Bob", "--blocked")
            phone.tool("contacts", "set", "b", "--unblocked")
            phone.tool("contacts", "me", "b")
            for arguments in (["set", "a,b"], ["set", "a", "--email"], ["set", "--blocked"], ["remove", "c"], ["me", "c"]):
                self.assertGreater(phone.run("device", "contacts", *arguments, check=False).returncode, 0, arguments)
            self.assertEqual(phone.tool("contacts", "list").splitlines(),
                             ["a\tAda M Love\t1@x, 2@x\tblocked", "b\tBob\t\tme"])


if __name__ == "__main__":
    unittest.main()
