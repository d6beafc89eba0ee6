"""A phone unlocks its watch: real programs, driven with `unlock`, `device` and `air`."""

import contextlib
import os
import plistlib
import signal
import unittest

from device import hold, wait_for
from unlocking import CONVEYD, ON, TOPIC, Pair, change_lock, escrow_records, fields, key_file, set_passcode, unlock

OFF = "Unlocking is off.\n"
NO_PHONE = "No phone is paired, or it has another active watch, which `device pair activate WATCH` changes there. (104)\n"
SECRET_ITEM = ["--account", "com.velmar.conveyd.unlock"]


class PairedUnlock(unittest.TestCase):
    def setUp(self):
        self.pair = Pair(self.enterContext(contextlib.ExitStack()), {"QUOLM_LOG_PRIVATE": "1"})
        self.phone, self.watch = self.pair.phone, self.pair.watch
        self.tap = self.phone.spawn("air", "tap", "--payloads")
        self.tap.wait_for_output("Listening")
        self.taken = 0
        self.secrets = {device.passcode.encode() for device in (self.phone, self.watch)}

    def take(self, last):
        """Waits for a message of that type. Answers the payloads up to it, by type, without the reports of locking."""

        def found():
            rows = [line.split() for line in self.tap.output().splitlines(keepends=True) if TOPIC in line and "\n" in line]
            carried = {}
            for index, row in enumerate(rows[self.taken:], self.taken + 1):
                kind, payload = int(row[5]), bytes.fromhex(row[7])
                if kind != 1001 or fields(payload)[2]:
                    carried.setdefault(kind, payload)  # the screen's unlock may repeat the bag's request
                    if kind == last:
                        self.taken = index
                        return carried

        return wait_for(found, f"a message of type {last}")

    def skip_messages(self):
        unlock(self.phone, "state")
        self.take(4)

    def enable(self):
        self.pair.enable()
        return self.finish_enabling()

    def finish_enabling(self):
        self.secrets.add(bytes.fromhex(self.phone.tool("keychain", "read", "--hex", *SECRET_ITEM)))
        return self.take(102)

    def cycle(self):
        self.pair.cycle()
        wait_for(self.pair.watch_is_open, "the watch to open")

    def expect_both_off(self):
        self.assertEqual(unlock(self.phone, "state")[1][:4], "Off.")
        self.assertEqual(unlock(self.watch, "state"), (0, "Off.\n"))
        self.take(4)

    def restart_conveyd(self, device):
        started = device.log().count("[daemon] Started")
        device.signal(CONVEYD, signal.SIGKILL)
        device.wait_for_log("[daemon] Started", started + 1)

    def test_from_two_new_devices_to_the_end_of_their_pairing(self):
        passcode = self.watch.passcode
        set_passcode(self.watch, "")
        without = "This watch has no passcode. `device passcode` sets one. (112)\n" + OFF
        self.assertEqual(unlock(self.watch, "enable", typed=""), (1, without))
        set_passcode(self.watch, passcode)
        self.assertEqual(unlock(self.watch, "enable", typed="x"), (1, NO_PHONE + OFF))
        self.assertIn("belongs on a watch", unlock(self.phone, "enable")[1])
        self.pair.pair()
        self.assertEqual(list(self.take(107)), [108, 1008, 107])
        for step in (self.check_refusals, self.check_main_road, self.check_replay, self.check_wrist, self.check_clients,
                     self.check_crashes, self.check_changed_key, self.check_ends, self.check_secrets):
            step()

    def check_refusals(self):
        self.assertEqual(unlock(self.watch, "enable", typed=""), (1, "No passcode was given. (112)\n" + OFF))
        self.assertEqual(unlock(self.phone, "stash"), (1, "Unlocking is off. (109)\n"))
        self.assertEqual(unlock(self.watch, "enable", typed="wrong"), (1, "The passcode was not accepted. (101)\n" + OFF))
        self.assertEqual(list(self.take(2)), [1002, 101, 1003, 102, 2])
        self.expect_both_off()

    def check_main_road(self):
        messages = self.enable()
        self.assertEqual((list(messages), list(fields(messages[1002]))), ([1002, 101, 1003, 102], [1, 2]))
        for uses_record in (True, False, False):
            self.cycle()
            self.recorded = self.take(1001)
            self.assertEqual(list(self.recorded), [103, 1004, 104, 1005, 1001])
            self.assertEqual(fields(self.recorded[103])[3], uses_record)
            self.assertEqual(unlock(self.phone, "state"), (0, "On. The watch has a passcode.\n"))
            self.take(4)
        self.assertEqual(len(plistlib.loads(key_file(self.watch).read_bytes(), fmt=plistlib.FMT_BINARY)), 5)

    def check_replay(self):
        change_lock(self.watch, "lock")
        for kind in (103, 104):
            self.phone.run("air", "send", "Phone", "Watch", TOPIC, kind, self.recorded[kind].hex())
        for kind in (1004, 1005):
            self.phone.run("air", "send", "Watch", "Phone", TOPIC, kind, self.recorded[kind].hex())
        self.skip_messages()
        self.assertEqual(self.watch.tool("lock-state"), "locked")

    def check_wrist(self):
        self.watch.set_fact("wrist", "off")
        self.pair.cycle()
        self.assertEqual(fields(self.take(1)[1])[3], 5)
        self.skip_messages()
        self.assertEqual(self.watch.tool("lock-state"), "locked")
        self.watch.set_fact("wrist", "on")
        self.cycle()
        self.skip_messages()

    def check_clients(self):
        def begin():
            client = self.watch.spawn("unlock", "enable")
            client.type(self.watch.passcode + "\n")
            self.take(1002)
            return client

        stopped = hold(self.phone.wait_for_process(CONVEYD))
        try:
            interrupted = begin()
            interrupted.send_signal(signal.SIGINT)
            off = "Off. Unlocking the phone does not unlock the watch.\n"
            self.assertEqual((interrupted.finish(), interrupted.output()), (128 + signal.SIGINT, off))
            replaced, last = begin(), begin()
            self.assertEqual((replaced.finish(), "(101)" in replaced.output()), (1, True))
        finally:
            os.kill(stopped, signal.SIGCONT)
        self.assertEqual((last.finish(), last.output()), (0, ON))
        self.finish_enabling()
        self.assertEqual(unlock(self.phone, "stash")[0], 0)
        self.assertEqual(list(self.take(1007)), [105, 1006, 106, 1007])

    def check_crashes(self):
        for device in (self.watch, self.phone):
            self.restart_conveyd(device)
            self.cycle()
        self.skip_messages()

        for device in (self.watch, self.phone):  # while the request waits for the watch
            change_lock(self.watch, "lock")
            self.skip_messages()
            stopped = hold(self.watch.wait_for_process(CONVEYD))
            try:
                self.pair.cycle()
                self.take(103)
                self.restart_conveyd(device)
            finally:
                with contextlib.suppress(ProcessLookupError):
                    os.kill(stopped, signal.SIGCONT)
            self.take(1001 if device is self.watch else 1)
            self.cycle()
            self.skip_messages()

    def check_changed_key(self):
        stored = plistlib.loads(key_file(self.watch).read_bytes())
        key = stored["SDUnlockRemoteLTK"]
        stored["SDUnlockRemoteLTK"] = key[:30] + bytes([key[30] ^ 1]) + key[31:]
        change_lock(self.watch, "lock")
        self.skip_messages()
        key_file(self.watch).write_bytes(plistlib.dumps(stored))
        self.restart_conveyd(self.watch)
        self.pair.cycle()
        self.assertEqual(list(self.take(2)), [103, 2])
        self.expect_both_off()
        self.assertEqual(self.watch.tool("lock-state"), "locked")
        self.assertIn(1009, self.enable())
        self.cycle()

    def check_ends(self):
        set_passcode(self.watch, "")
        self.take(2)
        set_passcode(self.watch, "a-new-sesame")
        self.secrets.add(b"a-new-sesame")
        self.expect_both_off()

        self.enable()
        self.assertEqual(len(escrow_records(self.watch)), 1)
        self.phone.tool("pair", "remove", "Watch")
        wait_for(lambda: not escrow_records(self.watch), "the record to go")
        wait_for(lambda: "com.velmar.conveyd.unlock" not in self.phone.tool("keychain", "list"), "the secret to go")
        self.assertEqual(unlock(self.phone, "state"), (0, "Off. No watch is paired.\n"))

    def check_secrets(self):
        forms = [form for secret in self.secrets for form in (secret, secret.hex().encode(), secret.hex().upper().encode())]
        for folder in (self.phone.scratch, self.watch.scratch, self.pair.ether):
            for file in folder.rglob("*"):
                with contextlib.suppress(FileNotFoundError):
                    content = file.read_bytes() if file.is_file() else b""
                    self.assertEqual([form for form in forms if form in content], [], file)


if __name__ == "__main__":
    unittest.main()
