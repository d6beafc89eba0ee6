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

from avahi import running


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
    tls: str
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
        receiver.requests.append(Request(self.path, dict(self.headers), self.client_address[1],
                                         self.connection.version(), self.read_body()))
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


def certified(folder):
    """A server's TLS context with a certificate of nobody's."""
    subprocess.run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=tester "
                   "-keyout key.pem -out certificate.pem".split(), cwd=folder, check=True, capture_output=True)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(folder / "certificate.pem", folder / "key.pem")
    return context


@contextlib.contextmanager
def published_receiver(folder, name, identifier, flags):
    folder = folder / identifier
    folder.mkdir(exist_ok=True)
    context = certified(folder)
    with Receiver(name) as receiver:
        receiver.socket = context.wrap_socket(receiver.socket, server_side=True, do_handshake_on_connect=False)
        threading.Thread(target=receiver.serve_forever, args=[0.05], daemon=True).start()
        try:
            with running(["avahi-publish", "-s", identifier, "_flicket._tcp", str(receiver.server_port),
                          f"flags={flags}"], folder):
                yield receiver
        finally:
            receiver.shutdown()
