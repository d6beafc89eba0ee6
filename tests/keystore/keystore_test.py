"""The key stores of two devices, each in a real process, with nothing between them but the messages."""

import ctypes
import unittest

from device import Device

CREATE_ESCROW, UNLOCK_WITH_SECRET, UNLOCK_WITH_TOKEN, AUTHORIZATION, ORIGINATOR = 4, 5, 2, 7, 0x80
WRONG_PASSCODE, RECORD_UNAVAILABLE, KEY_UNKNOWN, NOT_FOUND = 0xE00002CE, 0xE007C008, 0xE007C013, -7
PASSCODE = "1234"


class Side:
    """A device's key-holder, and the long-term keys that its daemon would have stored."""

    def __init__(self, device):
        self.device = device
        self.holder = device.spawn("key-holder")
        self.local = self.ask("create-key")
        self.remote = None

    def restart(self):
        self.holder.kill()
        self.holder = self.device.spawn("key-holder")

    def ask(self, command, *arguments, status=0):
        answered = self.holder.output().count("\n")
        self.holder.type(" ".join([command, *(argument.hex() for argument in arguments)]) + "\n")
        self.holder.wait_for_output("\n", answered + 1)
        got, output = self.holder.output().splitlines()[answered].split(" ")
        assert int(got) == ctypes.c_int32(status).value, f"{command} has answered {int(got) & 0xFFFFFFFF:#x}"
        return bytes.fromhex(output)

    def open(self, flags, secret=b"", status=0):
        self.ask("open", bytes([flags]), self.local, self.remote, secret, status=status)


class TwoKeyStores(unittest.TestCase):
    def setUp(self):
        self.phone, self.watch = (Side(self.enterContext(Device(name, programs=[]))) for name in ("phone", "watch"))
        self.phone.remote = self.phone.ask("sign", self.phone.local, self.watch.local)
        self.watch.remote = self.watch.ask("sign", self.watch.local, self.phone.local)
        for side in (self.phone, self.watch):
            side.device.run("device", "passcode", input=PASSCODE + "\n")

        self.exchange(CREATE_ESCROW)
        self.secret = self.phone.ask("confirm")
        self.watch.ask("setup", b"4321", status=WRONG_PASSCODE)
        self.watch.ask("setup", PASSCODE.encode())

    def exchange(self, kind, phone_secret=b"", watch_secret=b""):
        self.phone.open(kind | ORIGINATOR, phone_secret)
        self.watch.open(kind, watch_secret)
        message = b""
        for side in (self.phone, self.watch, self.phone, self.watch):
            message = side.ask("step", message)
        self.assertEqual(message, b"")
        token = self.phone.ask("token")
        self.assertEqual(len(token), 32)
        self.assertEqual(self.watch.ask("token"), token)

    def unlock(self, kind, secret=b""):
        self.watch.device.tool("lock-state", "locked")
        self.exchange(kind, secret)
        self.phone.ask("confirm")
        self.assertEqual(self.watch.device.tool("lock-state"), "unlocked")

    def test_keys_and_the_escrow_record_outlive_their_programs_and_tokens_do_not(self):
        for side in (self.phone, self.watch):
            side.restart()
            side.ask("validate", side.local)
        self.phone.ask("validate", self.watch.local, status=KEY_UNKNOWN)
        self.unlock(UNLOCK_WITH_SECRET, self.secret)
        self.unlock(UNLOCK_WITH_TOKEN)
        self.watch.restart()
        self.watch.open(UNLOCK_WITH_TOKEN, status=RECORD_UNAVAILABLE)

    def test_an_authorization_outlives_its_program_but_not_a_restart_of_the_device(self):
        form = self.watch.ask("create-context")
        self.watch.ask("is-authorized", status=NOT_FOUND)
        self.watch.device.tool("lock-state", "locked")
        self.exchange(AUTHORIZATION, self.secret, form)
        self.watch.ask("is-authorized")

        self.watch.restart()
        self.watch.ask("rebuild-context", form)
        self.watch.ask("is-authorized")

        self.watch.device.stop()
        self.watch.device.start()
        self.watch.restart()
        self.watch.ask("rebuild-context", form, status=NOT_FOUND)
        self.watch.open(UNLOCK_WITH_SECRET, status=RECORD_UNAVAILABLE)


if __name__ == "__main__":
    unittest.main()
