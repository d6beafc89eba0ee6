"""The long-term keys of auto-unlock, with real devices. protoc, plistlib and hashlib judge the bytes."""

import ast
import hashlib
import plistlib
import random
import signal
import subprocess
import unittest
import uuid
from pathlib import Path

from auto_unlock import (CONVEYD, KEYS_SESSION, LEGACY, MODERN, TOPIC, VIEWS, Household, ScriptedPeer, exchange_keys, key_record,
                         pair, signed_list, signed_list_file, unlock)
from device import wait_for


def protoc(option, data):
    return subprocess.run(["protoc", option, "unlock.proto"], cwd=Path(__file__).parent, input=data, capture_output=True,
                          check=True).stdout


def encode(message, **fields):
    def spelt(value):
        if isinstance(value, int):
            return str(value).lower()
        return '"' + "".join(f"\\{byte:03o}" for byte in (value.encode() if isinstance(value, str) else value)) + '"'

    return protoc(f"--encode={message}", " ".join(f"{name}: {spelt(value)}" for name, value in fields.items()).encode())


def decode(message, data):
    lines = (line.split(": ", 1) for line in protoc(f"--decode={message}", data).decode().splitlines())
    return {name: ast.literal_eval("b" + text if text[0] == '"' else text.title()) for name, text in lines}


def wrapped(payload):
    return encode("Envelope", version=1, sessionID=KEYS_SESSION, payload=payload)


def own_key(device):
    return decode("LTKInfo", wait_for(lambda: key_record(device, device.id), "a device's own key"))


class Keys(unittest.TestCase):
    def setUp(self):
        self.home = self.enterContext(Household())

    def check_signed(self, holder, owner):
        entry = wait_for(lambda: signed_list(holder).get(owner.id), "a signed key")
        self.assertEqual(entry["LTK Hash"], hashlib.sha256(own_key(owner)["ltk"]).digest())

    def test_keys_find_their_way_and_outlive_a_locked_restart(self):
        desk, phone, watch = self.home.add("Desk", "computer"), self.home.add("Phone", "phone"), self.home.add("Watch", "watch")
        tap = desk.spawn("air", "tap")
        tap.wait_for_output("Listening")
        exchange_keys(desk, phone, watch)
        self.check_signed(desk, watch)
        self.check_signed(watch, desk)
        tap.wait_for_output(f"{TOPIC}  202")
        self.assertRegex(tap.output(), f"Watch.*Phone.*{TOPIC}  201")

        before = own_key(desk), signed_list_file(desk).read_bytes()
        desk.tool("lock")
        desk.stop()
        desk.start()
        desk.wait_for_log("Not updating remote LTKs because device not first unlocked")
        desk.signal(CONVEYD, signal.SIGKILL)
        desk.wait_for_log("Not updating remote LTKs because device not first unlocked", 2)
        unlock(desk)
        desk.wait_for_log("Loaded remote LTKs")
        self.assertEqual((own_key(desk), signed_list_file(desk).read_bytes()), before)

        signed_list_file(desk).write_text("rubbish")
        desk.signal(CONVEYD, signal.SIGKILL)
        self.check_signed(desk, watch)
        self.assertEqual(desk.log().count("Generating local LTK"), 1)

    def test_a_phone_serves_a_scripted_watch(self):
        desk, laptop, phone = self.home.add("Desk", "computer"), self.home.add("Laptop", "computer"), self.home.add("Phone", "phone")
        keys = {computer.id: own_key(computer) for computer in (desk, laptop)}
        wait_for(lambda: all(key_record(phone, computer, view) for computer in keys for view in VIEWS), "the computers' keys")
        laptop.stop()
        phone.tool("keychain", "delete", "--service", laptop.id, "--sync", MODERN)
        watch = ScriptedPeer(self.home, "Watch", "watch")
        pair(phone, watch.device)
        process = phone.process(CONVEYD)

        for wrong in (encode("LTKRequest", version=2, localID=desk.id, ltk=b"stolen"),
                      encode("LTKRequest", version=2, localID=watch.id), random.Random(1).randbytes(200)):
            watch.send(phone, 201, wrapped(wrong))
        phone.wait_for_log("LTK request missing info", 2)
        self.assertIsNone(key_record(phone, watch.id))
        self.assertEqual(decode("LTKInfo", key_record(phone, desk.id)), keys[desk.id])

        def ask(version):
            watch.send(phone, 201, wrapped(encode("LTKRequest", version=version, localID=watch.id, ltk=b"key", ltkID=bytes(16))))
            message_type, data = watch.receive()
            envelope = decode("Envelope", data)
            response = decode("LTKResponse", envelope.pop("payload"))
            self.assertEqual((message_type, envelope), (202, {"version": 1, "sessionID": KEYS_SESSION}))
            self.assertEqual((response["version"], set(response)), (2, {"version", "ltkData"}))
            return plistlib.loads(response["ltkData"])

        entries = ask(2)
        self.assertEqual({computer: set(entry) for computer, entry in entries.items()},
                         {desk.id: {"LTK Data", "LTK Mod Date", "LTK ID", "Modern LTK Data", "Modern LTK Mod Date"},
                          laptop.id: {"LTK Data", "LTK Mod Date", "LTK ID"}})
        self.assertEqual(entries[desk.id]["Modern LTK Data"], keys[desk.id]["ltk"])
        self.assertEqual(uuid.UUID(entries[laptop.id]["LTK ID"]).bytes, keys[laptop.id]["ltkID"])
        self.assertEqual(ask(1), {computer: key["ltk"] for computer, key in keys.items()})

        record = wait_for(lambda: key_record(desk, watch.id, LEGACY), "the watch's key on the computer")
        self.assertEqual(decode("LTKInfo", record), {"version": 2, "ltk": b"key", "ltkID": bytes(16)})
        self.assertEqual((phone.log().count("Sending LTK Response"), phone.process(CONVEYD)), (2, process))

    def test_keys_and_transport_on_real_threads(self):
        watch = self.home.add("Watch", "watch", programs=())
        desk = self.home.add("Desk", "computer", programs=["com.velmar.keys-probe"])
        probe = desk.spawn("keys-probe", "stir", watch.id)
        probe.wait_for_output("stirring")
        for version in range(3, 9):
            watch.set_fact("system-version", f"{version}.0.0")
            probe.wait_for_output(f"version {version}")
        probe.stdin.close()
        self.assertEqual(probe.finish(), 0, probe.output())


if __name__ == "__main__":
    unittest.main()
