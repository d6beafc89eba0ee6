"""A watch unlocks a computer: real programs, driven with `unlock auto`, `device` and `air`. Another library opens the frames."""

import signal
import unittest

from cryptography.hazmat.primitives import hashes
from cryptography.hazmat.primitives.ciphers.aead import ChaCha20Poly1305
from cryptography.hazmat.primitives.kdf.hkdf import HKDF

from auto_unlock import CONVEYD, PASSCODE, TOPIC, Household, trio
from device import wait_for
from unlocking import change_lock, fields, set_passcode, unlock

FRAMES, FRAGMENT_HEAD_SIZE = "com.velmar.sharing.frames", 4
ON = (0, "On. Watch now unlocks this computer.\n")
OPENED = (0, "Unlocked by Watch, 1.0 m away.\n")
SESSION_ID, PAYLOAD, TYPE, SENDER_ID = 2, 3, 4, 5  # fields of an envelope
USE_TOKEN = 3  # of type 301


def session_key(ranging_key):
    return HKDF(hashes.SHA512(), 32, b"KeyDerivePepr1\0", b"RangeSessionCx\0").derive(ranging_key)


def opened(frame, ranging_key):
    outer = fields(frame)
    assert sorted(outer) == [1, 9, 10, 11] and outer[1] == 2, outer
    return fields(ChaCha20Poly1305(session_key(ranging_key)).decrypt(outer[11], outer[9] + outer[10], None))


def secret(holder, peer, kind):
    done = holder.run("device", "keychain", "read", "--hex", "--group", "com.velmar.kinvale.unlock",
                      "--account", f"com.velmar.kinvale.auto-unlock.{kind}", "--service", peer.id, check=False)
    return bytes.fromhex(done.stdout) if done.returncode == 0 else None


class AutoUnlock(unittest.TestCase):
    def setUp(self):
        home = self.enterContext(Household({"QUOLM_LOG_LEVEL": "10", "QUOLM_LOG_PRIVATE": "1",
                                            "ASAN_OPTIONS": "quarantine_size_mb=1"}))
        self.desk, self.phone, self.watch = trio(home)
        self.desk.passcode = self.watch.passcode = PASSCODE
        self.tap = self.desk.spawn("air", "tap", "--payloads")
        self.tap.wait_for_output("Listening")

    def auto(self, *arguments, typed=PASSCODE):
        return unlock(self.desk, "auto", *arguments, typed=typed)

    def expect_code(self, code, *arguments, **options):
        status, words = self.auto(*arguments, **options)
        self.assertEqual(status, 1, words)
        self.assertIn(f"({code})", words)

    def expect_refusal(self, code):
        self.expect_code(code, "attempt")
        self.assertEqual(self.desk.tool("lock-state"), "locked")

    def expect_unlock_and_lock(self):
        heard = self.desk.log().count("Key bag state changed: 0")
        self.assertEqual(self.auto("attempt"), OPENED)
        self.assertEqual((self.desk.tool("lock-state"), self.desk.tool("get", "ui-locked")), ("unlocked", "no"))
        self.desk.wait_for_log("Key bag state changed: 0", heard + 1)
        change_lock(self.desk, "lock")

    def carried(self, topic):
        """The type and the payload of each line."""
        rows = (line.split() for line in self.tap.output().splitlines(keepends=True) if topic in line and "\n" in line)
        return [(row[5], bytes.fromhex(row[7])) for row in rows if len(row) > 7 and row[7] != "-"]

    def frames(self):
        return [payload[FRAGMENT_HEAD_SIZE:] for _, payload in self.carried(FRAMES) if payload[0] == 7]

    def air(self, *arguments):
        self.desk.run("air", *arguments)

    def change_watch(self, change):
        """Returns when its advertisement says so."""
        count = self.watch.log().count("Advertising for Auto Unlock")
        change()
        self.watch.wait_for_log("Advertising for Auto Unlock", count + 1)

    def test_enabling_and_unlocking_as_the_air_sees_them(self):
        desk, watch = self.desk, self.watch
        self.assertEqual(self.auto("enable"), ON)
        self.assertEqual(self.auto("list"), (0, f"Watch   on    {watch.id}\n"))
        self.tap.wait_for_output(f"{TOPIC}  104")
        setup = [(kind, fields(payload)[SESSION_ID]) for kind, payload in self.carried(TOPIC) if "101" <= kind <= "105"]
        self.assertEqual(setup, [(kind, setup[0][1]) for kind in ("101", "102", "103", "104")])

        ranging_key = secret(desk, watch, "rangingkeys")
        change_lock(desk, "lock")
        for done, use_token in enumerate((0, 1)):
            self.expect_unlock_and_lock()
            wait_for(lambda: len(self.frames()) >= 6 * (done + 1), "the attempt's frames")
            inner = [opened(frame, ranging_key) for frame in self.frames()[6 * done:]]
            self.assertEqual([each[TYPE] for each in inner], [301, 301, 8, 9, 10, 11])
            self.assertEqual(len({each[SESSION_ID] for each in inner}), 1)
            self.assertEqual([SENDER_ID in each for each in inner], [True] + [False] * 5)
            self.assertEqual(fields(inner[0][PAYLOAD])[USE_TOKEN], use_token)
        self.assertEqual(self.auto("state"), (0, "No attempt is running.\n"))

        # A recorded frame pins the format that this test expects.
        known = bytes.fromhex("08024a1e3d8afbb2ea79c23240218e17e4cf42e72b7bb938bd28662b0ab5c30c0b015210a6e3519240bece5627f6"
                              "53439c8a23805a0c000102030405060708090a0b")
        self.assertEqual(opened(known, bytes(range(32)))[TYPE], 10)

        shown = (desk.log() + self.phone.log() + watch.log() + self.tap.output()).lower()
        self.assertNotIn(PASSCODE, shown)
        for each in (PASSCODE.encode(), ranging_key, session_key(ranging_key), fields(secret(watch, desk, "localkeys"))[1]):
            self.assertNotIn(each.hex(), shown.replace(" ", ""))
            self.assertNotIn(each, (desk.folder / "device.log").read_bytes() + (watch.folder / "device.log").read_bytes())

    def test_the_computer_stays_locked(self):
        desk, watch = self.desk, self.watch
        off = "\nAuto-unlock is off.\n"
        self.assertEqual(self.auto("enable", typed=""), (1, "No passcode was given. (112)" + off))
        self.expect_code(174, "enable", typed="password")
        set_passcode(desk, "")
        self.assertEqual(self.auto("enable"), (1, "This computer has no passcode. `device passcode` sets one. (174)" + off))
        set_passcode(desk, PASSCODE)
        self.assertEqual(unlock(watch, "auto", "attempt")[0], 1)
        self.assertNotIn(f"{TOPIC}  101", self.tap.output())
        self.assertEqual(self.auto("enable", "Watch"), ON)
        change_lock(desk, "lock")

        self.air("distance", "Desk", "Watch", 3.5)
        for _ in range(5):
            self.expect_refusal(130)
        self.air("distance", "Desk", "Watch", 1)
        self.expect_refusal(127)
        change_lock(desk, "unlock")
        change_lock(desk, "lock")

        self.change_watch(lambda: change_lock(watch, "lock"))
        self.expect_refusal(135)
        self.change_watch(lambda: change_lock(watch, "unlock"))
        self.expect_unlock_and_lock()

    def test_interruptions(self):
        desk, watch = self.desk, self.watch
        watch.set_fact("cloud-paired", "no")
        enabling = desk.spawn("unlock", "auto", "enable")
        enabling.type(PASSCODE + "\n")
        desk.wait_for_log("Waiting for cloud pairing")
        self.expect_code(117, "attempt")  # somebody's attempt does not take the enabling's client away
        enabling.send_signal(signal.SIGINT)
        self.assertEqual(enabling.finish(), 128 + signal.SIGINT)
        self.assertIn("(118)", enabling.output())
        watch.set_fact("cloud-paired", "yes")
        self.assertEqual(self.auto("enable"), ON)
        change_lock(desk, "lock")

        self.air("cut", "Desk", "Watch", "--only", "ranging")
        attempt = desk.spawn("unlock", "auto", "attempt")
        desk.wait_for_log("Received SDUnlockSessionAuthToken")
        watch.signal(CONVEYD, signal.SIGKILL)
        self.assertEqual(attempt.finish(), 1, attempt.output())
        self.assertEqual(desk.tool("lock-state"), "locked")
        self.air("join")
        self.expect_unlock_and_lock()

        self.air("cut", "Watch")
        desk.set_preference("allowAutoUnlock", False, "com.velmar.apprestrictions", managed=True)
        self.expect_refusal(111)
        self.assertEqual(self.auto("disable", "Watch"), (0, "Off. Watch does not unlock this computer.\n"))
        desk.set_preference("allowAutoUnlock", True, "com.velmar.apprestrictions", managed=True)
        self.expect_refusal(117)
        self.assertTrue(secret(watch, desk, "rangingkeys") and secret(watch, desk, "localkeys"))
        self.air("join")
        wait_for(lambda: not secret(watch, desk, "rangingkeys") and not secret(watch, desk, "localkeys"), "the secrets to go")


if __name__ == "__main__":
    unittest.main()
