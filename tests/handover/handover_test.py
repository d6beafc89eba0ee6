"""Hand-over and the hotspot, with real devices and their tools."""

import hashlib
import plistlib
import re
import signal
import subprocess
import time
import unittest

from device import wait_for
from own_devices import CONVEYD, KIM, PROGRAMS, SOURCE, device_near, wait_until_acquainted

PRIVATE = {"QUOLM_LOG_PRIVATE": "1"}
GROUP = ["--group", "com.velmar.kinvale.encryption", "--service", "com.velmar.kinvale.encryption"]
KEY_REQUEST = "Requesting Encryption key via"


def aes(key, block):
    command = ["openssl", "enc", "-aes-256-ecb", "-nopad", "-K", key.hex()]
    return int.from_bytes(subprocess.run(command, input=block.to_bytes(16), capture_output=True, check=True).stdout)


def ghash(factor, *pieces):
    """Of the authenticated data and the text, which have at most one block each."""
    lengths = b"".join((8 * len(piece)).to_bytes(8) for piece in pieces)
    digest = 0
    for block in [*filter(None, pieces), lengths]:
        bits, shifted, digest = digest ^ int.from_bytes(block.ljust(16, b"\0")), factor, 0
        for place in range(127, -1, -1):
            digest ^= shifted * (bits >> place & 1)
            shifted = shifted >> 1 ^ (0xE1 << 120) * (shifted & 1)
    return digest


def open_advertisement(key, data):
    """The ten bytes in the clear, by GCM from single blocks: libraries refuse so short a nonce."""
    factor = aes(key, 0)
    first = ghash(factor, b"", data[1:3])
    assert (ghash(factor, data[:1], data[4:]) ^ aes(key, first)) >> 120 == data[3], "the tag does not match"
    stream = aes(key, first >> 32 << 32 | (first + 1) & 0xFFFFFFFF).to_bytes(16)
    return bytes(a ^ b for a, b in zip(data[4:], stream))


def files_with(device, secret):
    return [file for file in device.folder.rglob("*") if file.is_file() and secret in file.read_bytes()]


class Case(unittest.TestCase):
    def refusal(self, device, *command, **options):
        done = device.run(*command, check=False, **options)
        self.assertEqual(done.returncode, 1, done.stdout)
        return done.stderr


class Activities(Case):
    def start(self, preferences=None):
        self.phone = self.enterContext(device_near(None, "Phone", KIM, environment=PRIVATE, preferences=preferences))
        self.desk = self.enterContext(device_near(self.phone, "Desk", KIM, environment=PRIVATE, preferences=preferences))
        wait_until_acquainted(self.phone, self.desk)

    def take(self):
        return self.desk.run("handover", "take").stdout

    def test_a_whole_hand_over(self):
        self.start()
        phone, desk = self.phone, self.desk
        tap = phone.spawn("air", "tap", "--payloads")
        tap.wait_for_output("Listening")
        offer = phone.spawn("handover", "offer", "-")
        offer.type("first\n")
        self.assertEqual(self.take(), "first")
        self.assertEqual(self.take(), "first")
        offer.wait_for_output("Desk has taken it.", 2)
        self.assertIn("offering something already", self.refusal(phone, "handover", "offer", "more"))

        def on_air():
            return [bytes.fromhex(data) for data in re.findall(r"Phone .* air .* 14  (\w{28})$", tap.output(), re.MULTILINE)]

        stored = phone.tool("keychain", "read", *GROUP, "--account", "kinhop-own-encryption-key", "--hex")
        key = plistlib.loads(bytes.fromhex(stored))["keyData"]
        opened = open_advertisement(key, wait_for(on_air)[0])
        self.assertNotEqual(opened[1:], hashlib.sha256(b"first").digest()[:9])  # by which a former device could guess
        for device in phone, desk:
            self.assertEqual(files_with(device, key) + files_with(device, key.hex().encode()), [])

        desk.wait_for_process(CONVEYD, desk.signal(CONVEYD, signal.SIGKILL))
        listing = desk.spawn("handover", "list")
        listing.wait_for_output("Phone has something open")
        phone.signal(CONVEYD, signal.SIGKILL)
        wait_for(lambda: int.from_bytes(on_air()[-1][1:3], "little") > 100, "a higher counter")
        self.assertEqual(open_advertisement(key, on_air()[-1]), opened)
        self.assertEqual(self.take(), "first")
        self.assertEqual(desk.log().count(KEY_REQUEST), 1)

        phone.signal(CONVEYD, signal.SIGUSR1)
        phone.wait_for_log("Successfully deleted encryption key:YES")
        offer.type("second\n")
        listing.wait_for_output("Phone has something open", 2)
        self.assertEqual(self.take(), "second")
        self.assertEqual(desk.log().count(KEY_REQUEST), 2)

        phone.run("air", "cut", "Phone", "Desk")
        self.assertRegex(self.refusal(desk, "handover", "take"), "could not be fetched|No device nearby")
        phone.run("air", "join")
        self.assertEqual(self.take(), "second")

        gone, released = listing.output().count("has gone"), phone.log().count("Releasing power assertion")
        offer.kill()
        killed = time.monotonic()
        phone.wait_for_log("Releasing power assertion", released + 1)
        taking = desk.spawn("handover", "take")  # is told of the activity, for which nobody answers any more
        listing.wait_for_output("Phone has gone", gone + 1)
        self.assertGreater(time.monotonic() - killed, 8)
        phone.spawn("handover", "offer", "second")
        self.assertEqual((taking.finish(), taking.output()), (0, "second"))

    def test_over_qdn_with_a_wrapping_key_and_by_push(self):
        self.start({"DisableKinvaleAffinorPayloads": True})
        wrapping = [*GROUP, "--account", "kinhop-wrapping-key", "--label", "kinhop-wrapping-key", "--sync"]
        self.phone.run("device", "keychain", "add", *wrapping, "--description", "Kinhop Wrapping Key", "--hex", input="07" * 32)
        wait_for(lambda: "kinhop-wrapping-key" in self.desk.tool("keychain", "list"), "the synced key")
        offer = self.phone.spawn("handover", "offer", "-")
        offer.type("over QDN\n")
        self.assertEqual(self.take(), "over QDN")
        self.assertIn("Received Kinhop payload reply from \"Phone\" via QDN", self.desk.log())
        self.assertIn("Converting wrapped key to key", self.desk.log())

        self.phone.set_preference("AlwaysSendPayload", True)
        offer.type("pushed\n")
        self.desk.wait_for_log("is final:YES")
        self.assertEqual(self.take(), "pushed")
        self.assertIn("Found activity payload in cache", self.desk.log())
        offer.send_signal(signal.SIGINT)
        self.assertEqual(offer.finish(), 0)

    def test_the_tools_say_why_nothing_can_work(self):
        alone = self.enterContext(device_near(None, "Alone", {}))
        self.assertIn("no account", self.refusal(alone, "handover", "take"))
        alone.set_fact("account", KIM["account"])
        self.assertIn("no other device", self.refusal(alone, "handover", "offer", "text"))
        wait_until_acquainted(alone, self.enterContext(device_near(alone, "Desk", KIM)))
        self.assertIn('called "Sofa"', self.refusal(alone, "handover", "take", "Sofa"))
        self.assertIn("has a SIM", self.refusal(alone, "hotspot", "join"))
        alone.set_fact("lock-state", 1)
        alone.set_fact("unlocked-since-boot", False)
        self.assertIn("not been unlocked", self.refusal(alone, "handover", "take"))
        alone.set_fact("bluetooth", False)
        self.assertIn("Bluetooth is off", self.refusal(alone, "handover", "list"))
        alone.set_preference("DisableKinvale", True)
        self.assertIn("DisableKinvale", self.refusal(alone, "handover", "list"))
        alone.set_fact("handover-allowed", False)
        self.assertIn("Managed configuration", self.refusal(alone, "handover", "list"))


class Hotspot(Case):
    def test_a_watch_does_not_wait_for_the_hotspot_of_its_phone(self):
        phone = self.enterContext(device_near(None, "Phone", {**KIM, **SOURCE}, device_class="phone"))
        watch = self.enterContext(device_near(phone, "Watch", KIM, device_class="watch"))
        phone.tool("pair", phone.folder, watch.folder, "--configure", 0)
        wait_for(lambda: "Phone" in watch.tool("nearby"), "the phone")
        self.assertIn("each other's hotspot", self.refusal(watch, "hotspot", "join"))

    def test_joining_leaving_and_failing(self):
        facts = {**KIM, **SOURCE, "battery-level": 29}
        phone = self.enterContext(device_near(None, "Phone", facts, [*PROGRAMS, "com.velmar.beam"], PRIVATE))
        desk = self.enterContext(device_near(phone, "Desk", KIM, environment=PRIVATE))
        friend = self.enterContext(device_near(phone, "Friend", {}))
        wait_until_acquainted(phone, desk)

        def wait_for_status(device, piece):
            wait_for(lambda: piece in device.run("hotspot", "status").stdout, piece)

        desk.spawn("hotspot", "list").wait_for_output("Phone: LTE, signal 3, battery 29 %")
        self.assertIn('Joined "Phone".', desk.run("hotspot", "join").stdout)
        self.assertEqual(desk.tool("get", "wifi-network"), "Phone")
        password = phone.run("hotspot", "password", "--show").stdout.strip()
        self.assertRegex(password, "^(?=.*[a-z])(?=.*[0-9])[a-z0-9]{12}$")
        key = hashlib.pbkdf2_hmac("sha1", password.encode(), b"Phone", 4096, 32)
        for secret in password.encode(), password.encode().hex().encode(), key, key.hex().encode():
            self.assertEqual(files_with(phone, secret) + files_with(desk, secret), [])
        self.assertIn("not known", self.refusal(desk, "hotspot", "join", "--network", "Phone"))
        receiving = phone.spawn("beam", "receive")
        receiving.wait_for_output("hotspot")
        receiving.kill()

        self.assertIn("8 to 63", self.refusal(phone, "hotspot", "password", input="short\n"))
        phone.run("hotspot", "password", input="open sesame\n")
        friend.run("hotspot", "remember", "Phone", input="open barley\n")
        self.assertIn("another key", self.refusal(friend, "hotspot", "join", "--network", "Phone"))
        friend.run("hotspot", "remember", "Phone", "--private", input="open sesame\n")
        friend.run("hotspot", "join", "--network", "Phone")
        wait_for_status(phone, "2 devices have joined")

        phone.set_fact("hotspot-idle-seconds", 1)
        for device in desk, friend:
            device.run("hotspot", "leave")
        wait_for_status(phone, "The switch is off")
        friend.run("hotspot", "forget", "Phone")
        phone.run("hotspot", "on")
        phone.wait_for_log("The access point is down", 2)
        wait_for_status(phone, "The switch is on")
        phone.run("hotspot", "off")

        phone.set_fact("hotspot-fails", True)
        older = desk.spawn("hotspot", "join", "Phone")
        older.wait_for_output("Asking Phone")
        self.assertIn("could not bring its hotspot up (POSIX 50)", self.refusal(desk, "hotspot", "join", "Phone"))
        older.wait_for_output("A newer command has asked Phone too")
        desk.spawn("hotspot", "list").wait_for_output("Phone: LTE")
        phone.stop()
        self.assertIn("Phone has not answered (POSIX 60)", self.refusal(desk, "hotspot", "join"))


if __name__ == "__main__":
    unittest.main()
