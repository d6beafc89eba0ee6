"""A client of the neighbourhood, as docs/inside/ether.md describes it.

    with Line(folder, {"id": "A", "name": "Python"}) as line:
        line.send(DIRECTORY, 3)
        line.expect(DIRECTORY, 8)["layout"]
"""

import contextlib
import socket
import struct
from pathlib import Path

import kondu
from device import wait_for

LINE, DIRECTORY, TAP, AIR, LINK, MESSAGES, PUSH, AFFINOR = range(8)
HELLO, WELCOME = 1, 2


def frame(service, number, fields=None, channel=1):
    content = struct.pack("<BBI", service, number, channel) + (kondu.encode(fields) if fields else b"")
    return struct.pack("<I", len(content)) + content


def process(folder):
    """The number of the etherd of that folder."""

    def found():
        for entry in Path("/proc").glob("[0-9]*"):
            with contextlib.suppress(OSError):
                if (entry / "cmdline").read_bytes().endswith(bytes(folder / "state") + b"\0" + bytes(folder) + b"\0"):
                    return int(entry.name)

    return wait_for(found, "etherd")


def connect(folder):
    """etherd must be running: a signed-in device keeps it up."""
    connection = socket.socket(socket.AF_UNIX)
    connection.settimeout(kondu.LIMIT)
    connection.connect(str(Path(folder) / "socket"))
    return connection


class Line:
    def __init__(self, folder, device=None):
        self.socket = connect(folder)
        self._input = self.socket.makefile("rb")
        self.send(LINE, HELLO, {"version": 1, "device": device or {}}, channel=0)
        self.expect(LINE, WELCOME)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self._input.close()
        self.socket.close()

    def send(self, service, number, fields=None, channel=1):
        self.socket.sendall(frame(service, number, fields, channel))

    def expect(self, service, number):
        """The fields of the next such frame; others are passed over."""
        while head := self._input.read(4):
            content = self._input.read(*struct.unpack("<I", head))
            if tuple(content[:2]) == (service, number):
                return kondu.decode_all(content[6:])[0] if content[6:] else {}
        raise ConnectionError("etherd has closed the line")
