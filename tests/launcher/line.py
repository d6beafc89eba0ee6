"""As much of the launcher's protocol as a foreign program needs to ask for a connection.

Run by the launcher as `line.py SERVICE`, it asks once from a forked child and once itself, on its inherited line.
"""

import os
import socket
import struct
import sys

TEXT, DICTIONARY = b"\x06", b"\x0b"
INHERITED_LINE = 3


def encode(**texts):
    def counted(text):
        return struct.pack("<I", len(text)) + text.encode()

    entries = (counted(key) + TEXT + counted(value) for key, value in sorted(texts.items()))
    return DICTIONARY + struct.pack("<I", len(texts)) + b"".join(entries)


def open_line(folder):
    line = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
    opened = os.open(folder, os.O_PATH)
    line.connect(f"/proc/self/fd/{opened}/launcher.sock")
    os.close(opened)
    line.settimeout(60)
    return line


def connect(line, service, **claims):
    own, other = socket.socketpair()
    with other:
        own.sendall(b"?")
        socket.send_fds(line, [encode(op="connect", service=service, **claims)], [other.fileno()])
    own.settimeout(60)
    return own


def answer(connection):
    with connection:
        try:
            return connection.recv(100).decode() or "lost"
        except ConnectionResetError:
            return "lost"


if __name__ == "__main__":
    inherited = socket.socket(fileno=INHERITED_LINE)
    if os.fork() == 0:
        print("child:", answer(connect(inherited, sys.argv[1])), flush=True)
        os._exit(0)
    os.wait()
    print("parent:", answer(connect(inherited, sys.argv[1])), flush=True)
