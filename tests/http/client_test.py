"""Our client against Python's http.server."""

import hashlib
import http.server
import socket
import ssl
import struct
import threading
import unittest

from peers import HTTP_PEER, PeerTest, run


class Handler(http.server.BaseHTTPRequestHandler):
    """Does what the path names."""

    protocol_version = "HTTP/1.1"

    def log_message(self, *_):
        pass

    def handle_expect_100(self):
        return True if self.path == "/refuse" else super().handle_expect_100()

    def do_POST(self):
        self.server.seen.append((self.client_address, self.connection.version(), self.connection.getpeercert()))
        getattr(self, self.path[1:])()

    def body(self):
        if self.headers["Transfer-Encoding"] != "chunked":
            return self.rfile.read(int(self.headers["Content-Length"]))
        chunks = []
        while size := int(self.rfile.readline(), 16):
            chunks.append(self.rfile.read(size + 2)[:-2])
        self.rfile.readline()
        return b"".join(chunks)

    def answer(self, status, body=b"", connection="keep-alive"):
        self.send_response(status)
        self.send_header("Content-Length", len(body))
        self.send_header("Connection", connection)
        self.end_headers()
        self.wfile.write(body)

    def drain(self):
        self.close_connection = True
        while self.rfile.read1():
            pass

    def say_and_close(self, text):
        self.body()
        self.wfile.write(text)
        self.close_connection = True

    def digest(self):
        self.answer(200, digest_line(self.body()).encode())

    def refuse(self):
        self.answer(507)
        self.drain()

    def last(self):
        self.body()
        self.rfile.read(1 << 20)  # of the upload behind it
        self.answer(200, connection="close")
        self.drain()

    def unframed(self):
        self.say_and_close(b"HTTP/1.0 200 OK\r\n\r\nup to the end\n")

    def nothing(self):
        self.say_and_close(b"")

    def short(self):
        self.say_and_close(b"HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n")

    def nonsense(self):
        self.say_and_close(b"nonsense\r\n\r\n")

    def badchunk(self):
        self.say_and_close(b"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nnonsense\r\n")

    def reset(self):
        self.say_and_close(b"")
        with socket.socket(fileno=self.connection.detach()) as raw:
            raw.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))


class Server(http.server.ThreadingHTTPServer):
    def handle_error(self, *_):
        """Connections are cut on purpose here."""


def digest_line(data):
    return hashlib.sha256(data).hexdigest() + "\n"


class ClientTest(PeerTest):
    def setUp(self):
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(self.folder / "server.pem")
        tls.load_verify_locations(self.folder / "root.crt")
        tls.verify_mode = ssl.CERT_OPTIONAL
        self.server = self.enterContext(Server(("127.0.0.1", 0), Handler))
        self.server.socket = tls.wrap_socket(self.server.socket, server_side=True)
        self.server.seen = []
        threading.Thread(target=self.server.serve_forever, args=[0.02]).start()
        self.addCleanup(self.server.shutdown)
        self.url = f"https://localhost:{self.server.server_port}"

    def send(self, *arguments):
        result = run(HTTP_PEER, "send", *arguments, text=True)
        self.assertEqual(result.stderr, "")
        return result.stdout

    def test_a_streamed_upload_follows_a_request_on_its_connection(self):
        for manner in ["--expect", "--pipeline"]:
            with self.subTest(manner):
                self.server.seen.clear()
                printed = self.send(manner, f"--anchor={self.folder}/root.crt", f"--identity={self.folder}/client.pem",
                                    f"{self.url}/digest", "ask", f"{self.url}/digest", f"@{self.upload}")
                self.assertEqual(printed, f"status 200\n{digest_line(b'ask')}"
                                          f"status 200\n{digest_line(self.upload.read_bytes())}")
                first, second = self.server.seen
                self.assertEqual(first, second)
                self.assertEqual((first[1], first[2]["subject"]), ("TLSv1.2", ((("commonName", "client"),),)))

    def test_an_early_answer_ends_the_upload(self):
        for manner in [[], ["--expect"]]:
            self.assertEqual(self.send(*manner, f"{self.url}/refuse", f"@{self.endless}"), "status 507\n")

    def test_each_ending_has_its_code(self):
        unused = self.enterContext(socket.socket())
        unused.bind(("127.0.0.1", 0))
        for arguments, printed in [
            ([f"{self.url}/unframed", ""], "status 200\nup to the end\n"),
            ([f"https://127.0.0.1:{unused.getsockname()[1]}/", ""], "error URLLoading -1004\n"),
            ([f"{self.url}/nothing", ""], "error URLLoading -1005\n"),
            ([f"{self.url}/short", ""], "status 200\nerror URLLoading -1005\n"),
            ([f"{self.url}/nonsense", ""], "error Networking -1017\n"),
            ([f"{self.url}/badchunk", ""], "status 200\nerror Networking 303\n"),
            ([f"{self.url}/reset", ""], "error POSIX 54\n"),
            (["--timeout=1", f"{self.url}/drain", ""], "error URLLoading -1001\n"),
            (["--pipeline", f"{self.url}/last", "", f"{self.url}/digest", f"@{self.endless}"],
             "status 200\nerror URLLoading -1021\n"),
        ]:
            with self.subTest(arguments):
                self.assertEqual(self.send(*arguments), printed)

    def test_an_untrusted_server_gets_no_request(self):
        printed = self.send(f"--anchor={self.folder}/client.crt", f"{self.url}/digest", "secret")
        self.assertEqual((printed, self.server.seen), ("error URLLoading -1202\n", []))


if __name__ == "__main__":
    unittest.main()
