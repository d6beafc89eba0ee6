"""One neighbourhood over two network namespaces, which share only a forwarded socket."""

import contextlib
import os
import re
import signal
import subprocess
import unittest
from pathlib import Path

from device import Device, wait_for
from isolation import enter_own_network
from keychain import SECRET, attempt, check_locking, check_sync, read
from messages import LISTENER, PROGRAMS, check_waiting, listed


class Tunnel:
    """Plays `ssh -L`."""

    def __init__(self, near_end, far_end):
        self.command = ["socat", f"UNIX-LISTEN:{far_end},fork,unlink-early", f"UNIX-CONNECT:{near_end}"]
        self.open()
        wait_for(far_end.exists, "the forwarded socket")

    def open(self):
        self.process = subprocess.Popen(self.command, process_group=0, stderr=subprocess.DEVNULL)

    def close(self):
        with contextlib.suppress(ProcessLookupError):
            os.killpg(self.process.pid, signal.SIGKILL)
        self.process.wait()


class TwoMachines(unittest.TestCase):
    def test_messages_and_keychain_items_cross_and_outlast_the_tunnel(self):
        desk = self.enterContext(Device("Desk", PROGRAMS, facts={"name": "Desk", "account": "kim@example.com"}))
        serve = desk.spawn("air", "serve")
        serve.wait_for_output("any of your devices")
        forwarded = desk.scratch / "forwarded"
        tunnel = Tunnel(re.search(r'-L "\$QUOLM_ETHER_SOCKET":(\S+) ', serve.output())[1], forwarded)
        self.addCleanup(tunnel.close)

        def far_device(name, account):
            return self.enterContext(Device(name, PROGRAMS, [LISTENER], {"name": name, "account": account},
                                            environment={"QUOLM_ETHER_SOCKET": str(forwarded)},
                                            prefix=["unshare", "--net"]))

        far, stranger = far_device("Far", "kim@example.com"), far_device("Stranger", "lee@example.com")
        wait_for(lambda: "Stranger" in far.run("air", "list").stdout, "the stranger in the neighbourhood")
        check_waiting(self, desk, far)
        self.assertNotIn("Stranger", listed(desk))
        self.assertEqual(stranger.output(), "")
        check_sync(self, desk, far)
        check_locking(self, desk, far)

        tunnel.close()
        wait_for(lambda: "connected" not in listed(far), "the loss of the neighbourhood")
        self.assertIn("Desk", listed(far))
        self.assertIn("cannot reach", far.run("air", "list", check=False).stderr)
        attempt(far, "keychain", "add", "--service", "late", "--sync", typed=SECRET)
        tunnel.open()
        wait_for(lambda: read(desk, "late") == SECRET, "the item that has waited for the tunnel")
        self.assertFalse(Path(far.environment["QUOLM_ETHER"]).exists())


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
