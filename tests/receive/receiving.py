"""A device that receives, and a sender made of curl or of Python's own TLS."""

import contextlib
import os
import plistlib
import socket
import ssl
import stat
import subprocess
from pathlib import Path

from device import LIMIT, Device, wait_for

CONVEYD = "com.velmar.conveyd"
PORT = 8770
URL = f"https://127.0.0.1:{PORT}"
CURL = ["-sk", "--http1.1", "--tls-max", "1.2", "--max-time", "600"]
CPIO, ZIP, BLOCKZIP = "application/x-cpio", "application/zip", "application/x-blockzip"
MIB = 1 << 20


class Receiver(Device):
    """A device named Sofa with `beam receive` running in `self.beam`."""

    def __init__(self, *arguments, facts=None, **options):
        super().__init__(facts={"name": "Sofa", **(facts or {})}, **options)
        self.arguments = arguments
        self.downloads = Path((facts or {}).get("downloads", self.folder / "Downloads"))

    def start(self):
        super().start()
        self.start_beam()

    def start_beam(self):
        self.beam = self.spawn("beam", "receive", *self.arguments)
        self.beam.wait_for_output("Press Ctrl-C to end.")
        wait_for(is_listening, "the receiving server")

    def kept(self):
        """All that lies in Downloads, but the empty folder for transfers."""
        return {name: content for name, content in read_tree(self.downloads).items() if name != "com.velmar.Flicket"}

    def wait_until_kept(self, wanted):
        try:
            wait_for(lambda: self.kept() == wanted)
        except AssertionError:
            raise AssertionError(f"Downloads holds {sorted(self.kept())[:20]}, not {sorted(wanted)[:20]}\n"
                                 f"{self.beam.output()[-1000:]}") from None

    def curl(self, ask, archive, content_type=CPIO, headers=("Expect: 100-continue",)):
        """Posts "Ask" and "Upload" on one connection; the archive is a file or bytes. Answers the two statuses."""
        done = subprocess.run(self.curl_command(ask, archive, content_type, headers), capture_output=True, text=True)
        return [int(status) for status in done.stdout.split()]

    def curl_command(self, ask, archive, content_type, headers):
        (self.scratch / "ask").write_bytes(ask)
        if isinstance(archive, bytes):
            (self.scratch / "up").write_bytes(archive)
            archive = self.scratch / "up"
        each = [*CURL, "-o", os.devnull, "-w", "%{http_code} "]
        fields = [word for field in [f"Content-Type: {content_type}", *headers] for word in ("-H", field)]
        return ["curl", *each, "--data-binary", f"@{self.scratch / 'ask'}", f"{URL}/Ask",
                "--next", *each, "-X", "POST", "-T", archive, *fields, f"{URL}/Upload"]


class Sender:
    """One connection, written by hand."""

    def __init__(self, source="127.0.0.1"):
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
        context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
        context.maximum_version = ssl.TLSVersion.TLSv1_2
        self.socket = context.wrap_socket(socket.create_connection(("127.0.0.1", PORT), LIMIT, (source, 0)))

    def __enter__(self):
        return self

    def __exit__(self, *exception):
        self.socket.close()

    def post(self, name, body, content_type=CPIO, headers=(), only=None):
        """With `only`, no more than that many bytes of the body are sent. The receiver may have ended before."""
        head = [f"POST /{name} HTTP/1.1", "Host: sofa", f"Content-Type: {content_type}",
                f"Content-Length: {len(body)}", *headers, "", ""]
        with contextlib.suppress(ConnectionError, ssl.SSLError):
            self.socket.sendall("\r\n".join(head).encode() + body[:only])

    def hears_nothing(self, seconds):
        self.socket.settimeout(seconds)
        try:
            self.socket.recv(1)
            return False
        except TimeoutError:
            return True
        finally:
            self.socket.settimeout(LIMIT)

    def statuses(self):
        """Of all answers up to the end of the stream."""
        statuses = []
        with self.socket.makefile("rb") as stream:
            while line := stream.readline():
                statuses.append(int(line.split()[1]))
                fields = dict(field.strip().split(b": ") for field in iter(stream.readline, b"\r\n"))
                stream.read(int(fields.get(b"Content-Length", 0)))
        return statuses


def is_listening(port=PORT):
    """Looks without connecting."""
    rows = [row.split() for name in ("tcp", "tcp6") for row in Path("/proc/net", name).read_text().splitlines()]
    return any(row[1].endswith(f":{port:04X}") and row[3] == "0A" for row in rows)


def ask_body(*names, paths=None):
    """A name that ends in a slash is a folder's."""
    files = [{"FileName": name.rstrip("/"), "FileIsDirectory": name.endswith("/"),
              "FileType": "base.folder" if name.endswith("/") else "base.data",
              "FileQuelbPath": (paths or {}).get(name, "./" + name.rstrip("/"))} for name in names]
    return plistlib.dumps({"SenderID": "abcdef012345", "SenderComputerName": "Tester", "Items": [], "Files": files},
                          fmt=plistlib.FMT_BINARY)


def cpio_header(name, size=0, mode=stat.S_IFREG | 0o644, links=1):
    name = name.encode() + b"\0"
    form = b"070707" + b"%06o" * 7 + b"%011o%06o%011o"
    return form % (1, 1, mode, 0, 0, links, 0, 10**9, len(name), size) + name


def cpio_entry(name, body=b"", **options):
    return cpio_header(name, len(body), **options) + body


CPIO_END = cpio_entry("TRAILER!!!")


def cpio(files):
    return b"".join(cpio_entry("./" + name, body) for name, body in files.items()) + CPIO_END


def read_tree(folder):
    """Path to content: None for a folder, the target for a symbolic link. What vanishes meanwhile is left out."""
    tree = {}
    for parent, folders, files in os.walk(folder):
        for path in (Path(parent, name) for name in folders + files):
            with contextlib.suppress(FileNotFoundError):
                content = os.readlink(path) if path.is_symlink() else None if path.is_dir() else path.read_bytes()
                tree[str(path.relative_to(folder))] = content
    return tree
