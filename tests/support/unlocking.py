"""A phone and its watch as real processes, for the scenarios and benchmarks of unlocking.

    with contextlib.ExitStack() as stack:
        pair = Pair(stack)
        pair.enable()
        pair.cycle()
        wait_for(pair.watch_is_open)
"""

import plistlib
import tempfile
from pathlib import Path

from device import Device

CONVEYD = "com.velmar.conveyd"
PROGRAMS = [CONVEYD, "com.velmar.courierd", "com.velmar.device", "com.velmar.notewaved", "com.velmar.unlock",
            "com.velmar.wardend"]
TOPIC = "com.velmar.private.ferrix.kinvale.auth"
ON = "On. Unlocking the phone now unlocks this watch.\n"


class Pair:
    """Both run, with a passcode each, in a neighbourhood of their own. They are not paired yet."""

    def __init__(self, stack, environment=None, **options):
        self.stack = stack
        self.ether = Path(stack.enter_context(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True)))
        self.options = {"programs": PROGRAMS, "environment": {"QUOLM_ETHER": str(self.ether), **(environment or {})},
                        **options}
        self.phone, self.watch = self.add("Phone", "phone"), self.add("Watch", "watch")

    def add(self, name, device_class):
        device = self.stack.enter_context(Device(name, device_class=device_class, **self.options))
        set_passcode(device, f"sesame-of-{name}")
        return device

    def pair(self):
        self.phone.tool("pair", self.phone.folder, self.watch.folder)

    def enable(self):
        assert unlock(self.watch, "enable", typed=self.watch.passcode) == (0, ON)

    def cycle(self):
        """Locks both and unlocks the phone, each step once conveyd has heard of the one before. Needs the log."""
        if not lock_facts(self.watch)[0]:
            heard = "Lock device is locked" if unlock(self.watch, "state")[1] == "On.\n" else None
            count = self.phone.log().count(heard or "")
            change_lock(self.watch, "lock")
            if heard:
                self.phone.wait_for_log(heard, count + 1)
        change_lock(self.phone, "lock")
        change_lock(self.phone, "unlock")

    def watch_is_open(self):
        return lock_facts(self.watch) == (0, False)


def unlock(device, *arguments, typed=""):
    """The status of `unlock ARGUMENTS`, and what it prints."""
    done = device.run("unlock", *arguments, input=typed + "\n", check=False)
    return done.returncode, done.stdout + done.stderr


def set_passcode(device, passcode):
    device.passcode = passcode
    device.run("device", "passcode", input=passcode + "\n")


def lock_facts(device):
    """The key bag's state, 0 when it is unlocked, and whether the lock screen is up. Cheaper than asking `device`."""
    facts = plistlib.loads((device.folder / "urgent-facts.plist").read_bytes())
    return facts.get("lock-state", 0), facts.get("ui-locked", False)


def change_lock(device, command):
    """`device lock` or `device unlock`. Returns when conveyd has heard of it, since quick changes merge."""
    line = f"Key bag state changed: {int(command == 'lock')}"
    count, before = device.log().count(line), lock_facts(device)[0]
    device.run("device", command, input=device.passcode + "\n")
    if lock_facts(device)[0] != before:
        device.wait_for_log(line, count + 1)


def key_file(device):
    return max(device.folder.rglob("com.velmar.sharing/ltk.plist"), key=lambda file: file.stat().st_mtime)


def escrow_records(device):
    bag = plistlib.loads((device.folder / "Library/KeyStore/bag.plist").read_bytes())
    return [key for key in bag if key.startswith("Escrow-")]


def fields(payload):
    """Of a protocol-buffer message with numbers and bytes."""

    def number():
        nonlocal payload
        length = next(index for index, byte in enumerate(payload) if byte < 128) + 1
        value, payload = sum((byte & 127) << 7 * index for index, byte in enumerate(payload[:length])), payload[length:]
        return value

    found = {}
    while payload:
        key, value = number(), number()
        if key & 7 == 2:
            value, payload = payload[:value], payload[value:]
        found[key >> 3] = value
    return found
