"""What the HTTP scenarios share: certificates that the openssl command makes, and files to upload."""

import os
import subprocess
import tempfile
import unittest
from pathlib import Path

from device import BIN_DIR, LIMIT

HTTP_PEER = BIN_DIR / "http-peer"


def run(*command, **options):
    return subprocess.run(command, capture_output=True, timeout=LIMIT, stdin=subprocess.DEVNULL, **options)


class PeerTest(unittest.TestCase):
    """Has `folder` with root.crt, and server.pem and client.pem: each a key, its certificate and the intermediate."""

    @classmethod
    def setUpClass(cls):
        scratch = tempfile.TemporaryDirectory(prefix="http-")
        cls.addClassCleanup(scratch.cleanup)
        cls.folder = Path(scratch.name)
        for name, issuer in [("root", None), ("issuer", "root"), ("server", "issuer"), ("client", "issuer")]:
            signed_by = ["-CA", f"{issuer}.crt", "-CAkey", f"{issuer}.key"] if issuer else []
            run("openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-noenc", "-subj",
                f"/CN={name}", "-keyout", f"{name}.key", "-out", f"{name}.crt", *signed_by, cwd=cls.folder, check=True)
        for name in ["server", "client"]:
            parts = [(cls.folder / part).read_text() for part in [f"{name}.key", f"{name}.crt", "issuer.crt"]]
            (cls.folder / f"{name}.pem").write_text("".join(parts))

        cls.upload = cls.folder / "upload"
        cls.upload.write_bytes(os.urandom(5_000_000))
        cls.endless = cls.folder / "endless"  # more than could be sent within the limit; it takes no room
        with open(cls.endless, "wb") as file:
            file.truncate(1 << 40)
