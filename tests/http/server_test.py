"""Our server, as curl, openssl and Python's sockets see it, friendly or not."""

import os
import re
import socket
import ssl
import time
import unittest
from pathlib import Path

from device import LIMIT, Process, wait_for
from peers import HTTP_PEER, PeerTest, run


def read_to_end(connection):
    return b"".join(iter(lambda: connection.recv(65536), b""))


class ServerTest(PeerTest):
    def setUp(self):
        self.saved = self.folder / "saved"
        self.server = Process([HTTP_PEER, "serve", f"--identity={self.folder}/server.pem", f"--file={self.saved}"],
                              self.folder / "output")
        self.enterContext(self.server)
        self.addCleanup(self.server.kill)
        self.server.wait_for_output("\n")
        self.port = int(self.server.output().split()[1])
        self.url = f"https://127.0.0.1:{self.port}"
        self.tls = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
        self.tls.check_hostname = False
        self.tls.load_verify_locations(self.folder / "root.crt")

    def tearDown(self):
        self.assertIsNone(self.server.poll(), self.server.output())

    def curl(self, *requests):
        """Prints each answer's body, its status, and how many connections it took."""
        usual = ["--next", "-sSk", "--noproxy", "*", "--http1.1", "-w", "%{http_code} %{num_connects}\n"]
        result = run("curl", *[word for request in requests for word in [*usual, *request]][1:], text=True)
        self.assertEqual(result.stderr, "")
        return result.stdout

    def connect(self):
        return socket.create_connection(("127.0.0.1", self.port), LIMIT)

    def connect_with_tls(self):
        return self.tls.wrap_socket(self.connect())

    def test_uploads_follow_a_request_on_its_connection(self):
        for expect in ["Expect:", "Expect: 100-continue"]:
            for coding in ["Transfer-Encoding:", "Transfer-Encoding: chunked"]:
                with self.subTest(expect=expect, coding=coding):
                    self.saved.unlink(missing_ok=True)
                    upload = ["-T", self.upload, "-H", expect, "-H", coding, "--expect100-timeout", str(2 * LIMIT)]
                    answers = self.curl(["-d", "ask", f"{self.url}/Ask"], [*upload, f"{self.url}/--save"])
                    self.assertEqual(answers, "3 bytes\n200 1\n5000000 bytes\n200 0\n")
                    self.assertTrue(self.saved.read_bytes() == self.upload.read_bytes())

    def test_pipelined_answers_keep_their_order(self):
        with self.connect_with_tls() as connection:
            connection.sendall(b"POST /--delay=300 HTTP/1.1\r\nContent-Length: 1\r\n\r\na"
                               b"POST /second HTTP/1.1\r\nContent-Length: 2\r\nConnection: close\r\n\r\nbb")
            self.assertEqual(re.findall(rb"\d bytes", read_to_end(connection)), [b"1 bytes", b"2 bytes"])

    def test_refusals_reach_a_client_that_still_uploads(self):
        for _ in range(5):
            for status, body in [(417, "\0"), (507, "")]:
                answer = self.curl(["-T", self.endless, "-H", "Expect:", f"{self.url}/--refuse/--delay=20/--status={status}"])
                self.assertEqual(answer, f"{body}{status} 1\n")

    def test_the_handshake_shows_the_chain_and_asks_for_one(self):
        shown = run("openssl", "s_client", "-tls1_2", "-showcerts", "-connect", f"127.0.0.1:{self.port}", text=True)
        self.assertEqual(shown.returncode, 0)
        self.assertEqual(re.findall(r"\d s:CN ?= ?(\w+)", shown.stdout), ["server", "issuer"])
        self.assertIn("Client Certificate Types", shown.stdout)
        self.assertNotIn("session ticket", shown.stdout)
        for version in ["1.2", "1.3"]:
            answer = self.curl(["--tls-max", version, "--cert", self.folder / "client.pem", self.url])
            self.assertEqual(answer, "0 bytes, client, issuer\n200 1\n")

    def test_heads_above_their_bounds_are_refused(self):
        for head in [b"GET /" + b"a" * 20000 + b" HTTP/1.1\r\n",
                     b"GET / HTTP/1.1\r\nName: " + b"a" * 20000 + b"\r\n",
                     b"GET / HTTP/1.1\r\n" + b"Name: value\r\n" * 101]:
            with self.connect_with_tls() as connection:
                connection.sendall(head + b"\r\n")
                self.assertRegex(read_to_end(connection), b"^HTTP/1.1 400 ")

    def test_unfriendly_peers_neither_keep_others_out_nor_leave_anything_behind(self):
        process = Path(f"/proc/{self.server.pid}")
        descriptors = len(os.listdir(process / "fd"))
        kinds = [(self.connect, b""),
                 (self.connect, b"\x16"),
                 (self.connect, b"these bytes are no TLS"),
                 (self.connect_with_tls, b"POST /half HTT"),
                 (self.connect_with_tls, b"POST /short HTTP/1.1\r\nContent-Length: 10\r\n\r\nabc")]
        unfriendly = []
        for number in range(300):
            connect, bytes_sent = kinds[number % len(kinds)]
            unfriendly.append(self.enterContext(connect()))
            unfriendly[-1].sendall(bytes_sent)
            if number % 100 == 99:
                began = time.monotonic()
                self.assertEqual(self.curl([self.url]), "0 bytes\n200 1\n")
                self.assertLess(time.monotonic() - began, 15, "it was served only when the watchdog had made room")
        self.assertLess(len(os.listdir(process / "fd")), descriptors + 200)

        for connection in unfriendly:
            connection.close()
        wait_for(lambda: len(os.listdir(process / "fd")) == descriptors, "the descriptors to be closed", limit=15)


if __name__ == "__main__":
    unittest.main()
