"""A real phone with real cards, among simulated things."""

import base64
import hashlib
import re

from device import wait_for
from things import AmongThings

CARDSTAGE = "com.velmar.Cardstage"
PROGRAMS = [CARDSTAGE, "com.velmar.conveyd", "com.velmar.courierd", "com.velmar.device", "com.velmar.facelith",
            "com.velmar.notewaved", "com.velmar.plinthos", "com.velmar.wardend"]


def key_of(network, password):
    return hashlib.pbkdf2_hmac("sha1", password.encode(), network.encode(), 4096, 32).hex()


class CardTest(AmongThings):
    programs = PROGRAMS

    def ui(self, *arguments):
        return self.phone.tool("ui", *arguments)

    def wait_until_shown(self, text):
        """As `device ui look` prints it: a page is "page NAME"."""
        try:
            wait_for(lambda: text in self.ui("look"), f"{text!r} on the screen")
        except AssertionError as error:
            raise AssertionError(f"{error}\n{self.ui('look')}") from None

    def wait_until_no_card(self):
        wait_for(lambda: self.ui("alerts", "--json").strip() == "[]", "the card's end")

    def tap(self, text):
        """Waits until it can be tapped."""
        wait_for(lambda: self.phone.run("device", "ui", "tap", text, check=False).returncode == 0, f"the button {text!r}")

    def assert_nowhere(self, secret, *texts):
        """Not in the phone's logs and metrics, nor in these texts. A number counts only where it stands as a word
        and is no process or time."""
        data = secret.encode()
        number = rb'(?<!process)(?<!pid)(?<!pid:)(?<!uptime)(?<! in)[ "=]' + data + rb'[\s",.;}]'
        files = [file for file in self.phone.folder.rglob("*") if file.is_file() and (".log" in file.name or "Metrics" in file.parts)]
        for where, content in [(file, file.read_bytes()) for file in files] + [("a text", text.encode()) for text in texts]:
            if secret.isdigit():
                self.assertIsNone(re.search(number, content), where)
                continue
            for spelling in (data, data.hex().encode(), base64.b64encode(data)[:-4]):
                self.assertNotIn(spelling, content, where)
