"""A receiver that shares no code with conveyd: Python's HTTP server, published through the system's Avahi daemon."""

import contextlib
import dataclasses
import http.server
import plistlib
import ssl
import struct
import subprocess
import threading
import zlib
from pathlib import Path

from device import Process, wait_for

BUS_CONFIGURATION = """<busconfig><listen>unix:path=/run/dbus/system_bus_socket</listen><auth>EXTERNAL</auth>
<policy context="default"><allow user="*"/><allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/>
</policy></busconfig>"""
AVAHI_CONFIGURATION = "[server]\nhost-name=tester\n[publish]\npublish-workstation=no\n"


@contextlib.contextmanager
def running(command, folder):
    process = Process(command, folder / f"{Path(command[0]).name}.out", stdin=subprocess.DEVNULL)
    try:
        yield process
    finally:
        process.terminate()
        process.finish()


@contextlib.contextmanager
def avahi_daemon(folder):
    """Only for a script in namespaces of its own: it hides /run and the list of users, and adds a link."""
    # The daemon hands its folder to the user "avahi", and the only user that exists here is root.
    for name, text in {"passwd": "root:x:0:0::/:/bin/sh\navahi:x:0:0::/:/bin/sh\n", "group": "root:x:0:\navahi:x:0:\n",
                       "bus.conf": BUS_CONFIGURATION, "avahi.conf": AVAHI_CONFIGURATION}.items():
        (folder / name).write_text(text)
    subprocess.run(f"""mount -t tmpfs none /run && mkdir /run/dbus
                       mount --bind passwd /etc/passwd && mount --bind group /etc/group
                       ip link add lan0 type veth peer name lan1 && ip address add 192.0.2.1/24 dev lan0
                       ip link set lan0 up && ip link set lan1 up""", shell=True, check=True, cwd=folder)
    with running(["dbus-daemon", "--nofork", f"--config-file={folder}/bus.conf"], folder):
        wait_for(Path("/run/dbus/system_bus_socket").exists, "the bus")
        with running(["/usr/sbin/avahi-daemon", "--no-drop-root", "--no-chroot", "--no-rlimits", "-f",
                      folder / "avahi.conf"], folder) as daemon:
            daemon.wait_for_output("Server startup complete")
            yield


def blockzip_blocks(body):
    """Each block's bytes, and whether it travelled stored."""
    position = 0
    while position < len(body):
        (word,) = struct.unpack_from(">I", body, position)
        stored, size = bool(word >> 31), word & 0x7FFFFFFF
        data = body[position + 4:position + 4 + size]
        yield (data if stored else zlib.decompress(data)), stored
        position += 4 + size


@dataclasses.dataclass
class Request:
    path: str
    headers: dict
    client_port: int
    body: bytes


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def read_body(self):
        if self.headers["Transfer-Encoding"] != "chunked":
            return self.rfile.read(int(self.headers["Content-Length"]))
        chunks = []
        while size := int(self.rfile.readline(), 16):
            chunks.append(self.rfile.read(size))
            self.rfile.readline()
        self.rfile.readline()
        return b"".join(chunks)

    def do_POST(self):
        receiver = self.server
        if self.path == "/Upload" and receiver.upload_bytes_max is not None:
            self.rfile.read(receiver.upload_bytes_max)
            self.close_connection = True
            return
        receiver.requests.append(Request(self.path, dict(self.headers), self.client_address[1], self.read_body()))
        status = receiver.ask_status if self.path == "/Ask" else 200
        if status is None:
            self.rfile.read()
            receiver.hang_ups += 1
            return
        names = {"ReceiverComputerName": receiver.name}
        body = plistlib.dumps(names, fmt=plistlib.FMT_BINARY) if status == 200 and self.path != "/Upload" else b""
        self.send_response(status)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def log_message(self, *arguments):
        pass


class Receiver(http.server.ThreadingHTTPServer):
    def __init__(self, name):
        super().__init__(("", 0), Handler)
        self.name = name
        self.reset()

    def reset(self):
        self.requests = []
        self.ask_status = 200  # None: no answer
        self.upload_bytes_max = None  # hangs up after that many
        self.hang_ups = 0  # of senders that got no answer

    def received(self, path):
        return [request for request in self.requests if request.path == path]

    def handle_error(self, request, client_address):
        """A sender that is refused just hangs up."""


@contextlib.contextmanager
def published_receiver(folder, name, identifier, flags):
    folder = folder / identifier
    folder.mkdir(exist_ok=True)
    subprocess.run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=tester "
                   "-keyout key.pem -out certificate.pem".split(), cwd=folder, check=True, capture_output=True)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(folder / "certificate.pem", folder / "key.pem")
    with Receiver(name) as receiver:
        receiver.socket = context.wrap_socket(receiver.socket, server_side=True, do_handshake_on_connect=False)
        threading.Thread(target=receiver.serve_forever, args=[0.05], daemon=True).start()
        try:
            with running(["avahi-publish", "-s", identifier, "_flicket._tcp", str(receiver.server_port),
                          f"flags={flags}"], folder):
                yield receiver
        finally:
            receiver.shutdown()
