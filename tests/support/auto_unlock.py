"""Auto-unlock between real devices: a household, the keys in its keychains, and a peer that the test speaks for."""

import contextlib
import plistlib
import tempfile
import uuid
from pathlib import Path

import ether
from device import Device, wait_for

TOPIC = "com.velmar.private.ferrix.kinvale.unlock"
KEYS_SESSION = uuid.UUID("A70C5EAF-F24F-48A7-B834-F5297000C7A2").bytes
CONVEYD, PASSCODE = "com.velmar.conveyd", "pässword"
LEGACY, MODERN = VIEWS = "KinvaleUnlock", "AutoUnlock"
WITHOUT_CONVEYD = ["com.velmar.courierd", "com.velmar.device", "com.velmar.wardend"]


class Household(contextlib.ExitStack):
    """The devices of one user. `with` ends them all."""

    def __init__(self, environment=None):
        super().__init__()
        self.folder = Path(self.enter_context(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True)))
        self.environment = {"QUOLM_ETHER": str(self.folder), **(environment or {})}

    def add(self, name, device_class, programs=(CONVEYD,), manifests=()):
        """Unlocked, and with PASSCODE."""
        device = self.enter_context(Device(name, [*WITHOUT_CONVEYD, *programs], manifests, {"account": "kim@example.com"},
                                           environment=self.environment, device_class=device_class))
        device.id = device.tool("get", "device-id")
        device.run("device", "passcode", input=PASSCODE + "\n")
        return device

    def line(self):
        wait_for((self.folder / "socket").exists, "etherd")
        return self.enter_context(ether.Line(self.folder))


def pair(phone, watch):
    phone.tool("pair", phone.folder, watch.folder, "--configure", 0)


def unlock(device):
    device.run("device", "unlock", input=PASSCODE + "\n")


def key_item(owner_id, view):
    """The arguments that name a long-term key to `device keychain`."""
    return ["--group", "com.velmar.kinvale.unlock", "--account", "com.velmar.kinvale.auto-unlock.sync",
            "--service", owner_id, "--sync", view]


def key_record(holder, owner_id, view=LEGACY):
    """The encoded record of a long-term key in the holder's keychain, else None."""
    done = holder.run("device", "keychain", "read", "--hex", *key_item(owner_id, view), check=False)
    return bytes.fromhex(done.stdout) if done.returncode == 0 else None


def signed_list_file(device):
    return device.folder / "Library/Vuvidir/AutoUnlock/ltk.plist"


def signed_list(device):
    with contextlib.suppress(FileNotFoundError, plistlib.InvalidFileException):
        return plistlib.loads(signed_list_file(device).read_bytes())["Remote LTKs"]
    return {}


def exchange_keys(desk, phone, watch):
    """Pairs the watch, and returns when it and the computer have signed each other's key."""
    wait_for(lambda: key_record(phone, desk.id, MODERN) and key_record(phone, desk.id), "the computer's key on the phone")
    pair(phone, watch)
    wait_for(lambda: all(key_record(desk, watch.id, view) for view in VIEWS), "the watch's key on the computer")
    desk.tool("lock")
    desk.wait_for_log("Key bag state changed: 1")
    unlock(desk)
    wait_for(lambda: watch.id in signed_list(desk) and desk.id in signed_list(watch), "both signed lists")


class ScriptedPeer:
    """Speaks for a device that runs no conveyd, and hears what is sent to it on auto-unlock's topic."""

    def __init__(self, household, name, device_class):
        self.device = household.add(name, device_class, programs=())
        self.id = self.device.id
        self._mouth, self._ears = household.line(), household.line()
        self._ears.send(ether.TAP, 1, {"payloads": True})
        self._ears.expect(ether.TAP, 2)

    def send(self, to, message_type, envelope):
        self._mouth.send(ether.MESSAGES, 15,
                         {"from": self.id, "to": to.id, "topic": TOPIC, "type": message_type, "payload": envelope})
        refusal = self._mouth.expect(ether.MESSAGES, 16).get("refusal")
        assert not refusal, refusal

    def receive(self):
        """The type and the envelope of the next message. A phone's question for its watch's state is passed over."""
        while True:
            carried = self._ears.expect(ether.TAP, 3)
            if (carried["to"], carried["topic"]) == (self.id, TOPIC) and carried["type"].isdigit() and carried["type"] != "302":
                return int(carried["type"]), carried["payload"]


def trio(household):
    """A computer, a phone and its watch, each with `unlock`. The computer lists the watch."""
    programs = [CONVEYD, "com.velmar.notewaved", "com.velmar.unlock"]
    desk, phone, watch = (household.add(name, device_class, programs)
                          for name, device_class in (("Desk", "computer"), ("Phone", "phone"), ("Watch", "watch")))
    pair(phone, watch)
    wait_for(lambda: watch.id in desk.run("unlock", "auto", "list").stdout, "the watch in the computer's list")
    return desk, phone, watch
