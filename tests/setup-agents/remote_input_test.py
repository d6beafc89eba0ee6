"""A real phone pairs with a TV box, gives it a password and types on it. Nothing that is typed can be found afterwards."""

import base64
import hashlib
import json
import re
import shutil
import signal
import tempfile
import unittest
import uuid
from pathlib import Path

import ether
from device import Device, wait_for
from messages import PROGRAMS, wait_until_listed

CONVEYD, KIM = "com.velmar.conveyd", "kim@example.com"
PICKER = "PasswordPickerMainController"


def listed(device, what):
    return json.loads(device.tool("ui", what, "--json"))


def spellings(secret):
    """As it is, in hexadecimal, and in base64 at each of the three offsets."""
    data = secret.encode()
    hexes = [data.hex().encode(), data.hex().upper().encode(), "".join(f"\\x{byte:02x}" for byte in data).encode()]
    return [data, *hexes, *(base64.b64encode(bytes(offset) + data)[4:-4] for offset in range(3))]


class RemoteInput(unittest.TestCase):
    def setUp(self):
        self.ether = Path(self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True)))
        self.devices = []
        self.phone = self.add("Phone", {"account": KIM, "hold-cards": True})
        self.listeners = [self.phone.spawn("air", "tap", "--payloads")]
        self.listeners[0].wait_for_output("istening")
        if strace := shutil.which("strace"):
            self.listeners.append(self.phone.spawn(strace, "-f", "-xx", "-s", 1 << 20, "-e", "trace=read,recvmsg,recvfrom",
                                                   "-p", ether.process(self.ether)))

    def add(self, name, facts, **options):
        programs = [*PROGRAMS, CONVEYD, "com.velmar.plinthos", "com.velmar.probe.entitled"]
        environment = {"QUOLM_ETHER": str(self.ether), "QUOLM_LOG_PRIVATE": "1"}
        device = Device(name, programs, environment=environment, facts={"name": name, **facts}, **options)
        self.devices.append(self.enterContext(device))
        return device

    def assert_never_seen(self, secret):
        self.assertIn("com.velmar.sharing.frames", self.listeners[0].output())
        folders = [self.ether, *(device.folder for device in self.devices)]
        files = [file for folder in folders for file in folder.rglob("*") if file.is_file()]
        for file in [*files, *(listener.output_path for listener in self.listeners)]:
            content = Path(file).read_bytes()
            self.assertFalse(any(spelling in content for spelling in spellings(secret)), f"{secret} is in {file}")

    def simulate(self, *arguments):
        thing = self.phone.spawn("air", "simulate", *arguments, "--near", "Phone")
        thing.wait_for_output(": ")
        return thing

    def prompt(self):
        (prompt,) = wait_for(lambda: listed(self.phone, "notifications"), "a prompt")
        return prompt

    def wait_for_no_prompt(self):
        wait_for(lambda: not listed(self.phone, "notifications"), "the end of the prompt")

    def enter_pin(self, typist, box):
        typist.wait_for_output("prompt 0x0")
        box.wait_for_output("shows the PIN")
        pin = re.findall(r"shows the PIN (\d{4})\.", box.output())[-1]
        typist.type(f"{(int(pin) + 1) % 10000:04}\n")
        typist.wait_for_output("prompt 0x10000")
        typist.type(f"{pin}\n")
        self.assertEqual(typist.finish(), 0, typist.output())
        box.wait_for_output("hides the PIN")

    def test_a_password_for_a_tv_box(self):
        phone = self.phone

        def pick(box, password):
            (card,) = wait_for(lambda: listed(phone, "alerts"), "the picker")
            self.assertEqual((card["class"], card["userInfo"]["urlStr"]), (PICKER, "https://films.example"))
            phone.run("probe+", "pick", "ada", input=f"{password}\n")
            box.wait_for_output(f'got the user "ada" and the password "{password}"')
            phone.tool("ui", "dismiss")
            self.assert_never_seen(password)

        box = self.simulate("tv-box", "--ask-password", "https://films.example")
        phone.wait_for_log("No proximity devices, un-triggering TV device", 2)
        self.assertIsNone(phone.process("com.velmar.plinthos"))
        self.simulate("tv-remote")
        info = self.prompt()["userInfo"]
        self.assertIs(info["af"], True)
        second = self.simulate("tv-box", "--name", "Second", "--ask-password", "https://films.example")
        self.enter_pin(phone.spawn("probe+", "open-prompt", info["deviceIdentifier"]), box)
        pick(box, "first-planted-password")

        wait_for(lambda: self.prompt()["identifier"] != info["deviceIdentifier"], "the second box's prompt")
        self.assertEqual(self.prompt()["title"], "Second")
        self.assertNotIn("got", second.output())
        second.type("cancel\n")
        self.wait_for_no_prompt()

        # The pairing outlasts both sides, and what still asks is offered anew.
        box.kill()
        box = self.simulate("tv-box", "--ask-password", "https://films.example")
        before = self.prompt()["userInfo"]["sessionID"]
        phone.signal(CONVEYD, signal.SIGKILL)
        wait_for(lambda: self.prompt()["userInfo"]["sessionID"] != before, "a new prompt")
        self.assertEqual(phone.run("probe+", "open-prompt", info["deviceIdentifier"]).stdout, "paired\n")
        pick(box, "second-planted-password")
        self.assertNotIn("PIN", box.output())
        self.wait_for_no_prompt()

    def test_pairing_by_pin(self):
        box = self.simulate("tv-box", "--pair")
        peer = uuid.UUID(bytes=hashlib.sha256(b"TV Box").digest()[:16])
        self.enter_pin(self.phone.spawn("probe+", "pin-pair", peer), box)
        box.wait_for_output("is paired with Phone")

    def test_typing(self):
        phone = self.phone
        box = self.add("Box", {"account": KIM}, device_class="tv-box")
        wait_until_listed(phone, box)
        wait_until_listed(box, phone)
        field = box.spawn("device", "field", "--secure", "--keys", "--prompt", "Password", "--title", "Sign in")
        self.assertEqual(self.prompt()["title"], "Box")
        peer = self.prompt()["userInfo"]["deviceIdentifier"]

        stranger = self.add("Stranger", {}).spawn("probe+", "keyboard", peer)
        stranger.type("insert intruder\n")
        stranger.wait_for_output("error -6754")

        keyboard = phone.spawn("probe+", "keyboard", peer)
        keyboard.wait_for_output('began: prompt "Password", title "Sign in", keyboard 0, secure, text ""')
        wait_for(lambda: self.prompt()["body"] == "Password", "the field's prompt in the notification")
        secret = "typed-planted-secret" * 10
        texts = [secret[:length] for length in range(1, 201)]
        keyboard.type("".join(f"type {text}\n" for text in texts))
        keyboard.wait_for_output(f'text "{secret}"')
        self.assertEqual(re.findall(r'text "(.*)"', field.output()), texts)

        field.type("local\n")
        keyboard.wait_for_output('text "local"')
        keyboard.type("clear\ninsert Zoë\nbackspace\nset x\ncommit\n")
        self.assertEqual(field.finish(), 0)
        keys = field.output().partition('text "local"\n')[2]
        self.assertEqual([re.sub(r" at .*", "", line) for line in keys.splitlines() if " up " not in line][:10],
                         ["key 156 down", 'text ""', 'unicode "Zoë"', 'text "Zoë"', "key 42 down", 'text "Zo"',
                          "key 156 down", 'text ""', 'unicode "x"', 'text "x"'])
        self.assertIn("key 40 down", keys)
        cleared, typed = re.search(r'key 156 up at (\S+) ms\nunicode "x" at (\S+) ms', keys).groups()
        self.assertGreaterEqual(float(typed) - float(cleared), 9.9)  # both are rounded

        keyboard.wait_for_output("ended")
        self.wait_for_no_prompt()
        self.assert_never_seen(secret[:20])
        keyboard.kill()
        wait_for(lambda: re.search(r"Notifications: .*\nSessions: 0", phone.run("probe+", "state").stdout), "its end")


if __name__ == "__main__":
    unittest.main()
