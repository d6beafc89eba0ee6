"""A client of the messaging daemon, as docs/inside/messaging-client.md describes it.

    with Listener(phone.folder, "python", capabilities=1) as app:
        app.request("requestPendingMessages")
"""

import os
import re
import sys
from collections import namedtuple
from pathlib import Path

import kondu

SERVICE = "com.velmar.parleyd.grant"
ALL_CAPABILITIES = 0x7FFFF
SERVED, REFUSED, MALFORMED = "served", "refused", "malformed"

Request = namedtuple("Request", "name kinds needs")


def manifest(identifier, entitlement=None):
    """For Device(manifests=...): this very interpreter, with that entitlement."""
    return {"Identifier": identifier, "Program": os.path.realpath(sys.executable),
            "Entitlements": {entitlement: True} if entitlement else {}}


def documented_requests():
    page = (Path(__file__).resolve().parents[2] / "docs/inside/messaging-client.md").read_text()
    table = page.partition("| Request | Arguments | Needs |")[2].partition("\n\n")[0]
    return [Request(name, kinds, int(needs or "0", 16))
            for name, kinds, needs in re.findall(r"^\| `(\S+)` \| ?(\w*) \| ?(\w*) \|$", table, re.MULTILINE)]


class Listener:
    """`identifier` names its manifest. `information` is the set-up information, or None when it was refused."""

    def __init__(self, device_folder, identifier, name="python", plug_in=False, **setup):
        self.connection = kondu.connect(device_folder, SERVICE, identifier)
        self.information = self.register(name, plug_in, **setup)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.connection.close()

    def register(self, name, plug_in=False, **setup):
        message = {"setup-request": True, "portName": name, "setupInfo": setup, "plugin-request": plug_in}
        return self.connection.request(message).get("response")

    def request(self, name, *arguments):
        """Answers SERVED, REFUSED or MALFORMED."""
        try:
            self.connection.call(name, *arguments)
            return SERVED
        except kondu.Failure as failure:
            return {3: REFUSED, 4: MALFORMED}[failure.args[0]["code"]]
