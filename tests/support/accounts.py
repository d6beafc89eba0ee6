"""A real account server on loopback, for scenarios.

    with AccountServer() as server, Device(programs=["com.velmar.conveyd", "com.velmar.device"]) as phone:
        server.add("ann@example.com", phones=["+15550100001"])
        server.sign_in(phone, "ann@example.com")

sign_in() returns when the device has its identity and its validation record, after some seconds. The device needs those
two manifests, which it has by default. For one in a network namespace give the server that namespace's `prefix`.
"""

import json
import os
import re
import shutil
import subprocess
import tempfile
from pathlib import Path

from device import BIN_DIR, LIMIT, SANITIZER_MARKS, SANITIZER_OPTIONS, Process, wait_for

PASSWORD = "open sesame"


class AccountServer:
    def __init__(self, prefix=()):
        self.scratch = Path(tempfile.mkdtemp(prefix="vuvidir-"))
        self.folder = self.scratch / "accounts"
        self.anchor = self.folder / "anchor.pem"
        self.prefix = list(prefix)
        self.port = 0

    def __enter__(self):
        try:
            self.start()
        except BaseException:
            self.__exit__()
            raise
        return self

    def __exit__(self, *_):
        try:
            self.stop()
        finally:
            shutil.rmtree(self.scratch, ignore_errors=True)

    def start(self):
        command = [BIN_DIR / "account-server", "serve", self.folder, "--interface", "lo", "--port", str(self.port)]
        self._process = Process([*self.prefix, *command], self.scratch / "output", stdin=subprocess.DEVNULL,
                                env={**os.environ, "ASAN_OPTIONS": SANITIZER_OPTIONS})
        self._process.wait_for_output("Serving on port")
        self.port = int(re.search(r"Serving on port (\d+)", self._process.output())[1])
        self.url = f"https://127.0.0.1:{self.port}"

    def stop(self):
        self._process.kill()
        self._process.wait()
        assert not any(mark in self._process.output() for mark in SANITIZER_MARKS), self._process.output()

    def tool(self, command, *arguments):
        subprocess.run([BIN_DIR / "account-server", command, self.folder, *map(str, arguments)], input=PASSWORD,
                       text=True, check=True, timeout=LIMIT)

    def add(self, name, emails=(), phones=()):
        """A name that is an address is the account's first one."""
        self.tool("add", name, *(word for email in emails for word in ("--email", email)),
                  *(word for phone in phones for word in ("--phone", phone)))

    def script(self, request, status=200, fields=None, wait_milliseconds=0):
        self.tool("script", request, "--status", status, "--fields", json.dumps(fields or {}),
                  "--wait", wait_milliseconds)

    def requests(self):
        """Those since its start, as dictionaries with "time", "request", "status" and perhaps "csr"."""
        return [json.loads(line) for line in self._process.output().split("\n")[:-1] if line.startswith("{")]

    def sign_in(self, device, name, wait=True):
        device.run("device", "account", "sign-in", name, *(["--now"] if wait else []), "--server", self.url, "--anchor",
                   self.anchor, input=PASSWORD)
        if wait:
            wait_until_all_good(device, name)


def account_of(device):
    """What `device account show` prints, by label without its colon."""
    lines = device.run("device", "account", "show", check=False).stdout.splitlines()
    return {label: value.strip() for label, _, value in (line.partition(":") for line in lines)}


def wait_until_all_good(device, name):
    wanted = {"Velmar ID": name, "Account state": "All Good", "Validation Record (VR) Available": "yes"}
    wait_for(lambda: wanted.items() <= account_of(device).items(), f"the identity of {name}")
