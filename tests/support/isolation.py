"""Keeps a scenario with real sockets and service discovery away from every real network.

    if __name__ == "__main__":
        enter_own_network()
        unittest.main()
"""

import fcntl
import os
import socket
import struct
import subprocess
import sys

_MARK = "VUVIDIR_OWN_NETWORK"
_SIOCSIFFLAGS, _IFF_UP, _IFF_MULTICAST = 0x8914, 0x1, 0x1000


def enter_own_network(mounts_disks=False):
    """Starts the script anew in namespaces of its own, and returns there: it has only the loopback interface, every
    port is free, and it may mount what it likes; disks, too, if root asks for that. Call it before anything else. Where
    the machine refuses that, as many containers do, the script ends, and counts as skipped."""
    if os.environ.pop(_MARK, None) is None:
        users = [] if mounts_disks else ["--map-root-user"]
        apart = ["unshare", *users, "--net", "--mount"]
        if subprocess.run([*apart, "true"]).returncode != 0:
            print("... skipped 'this machine gives no network namespace'")
            sys.exit()
        os.execvpe("unshare", [*apart, *sys.orig_argv], {**os.environ, _MARK: "1"})
    with socket.socket() as control:
        fcntl.ioctl(control, _SIOCSIFFLAGS, struct.pack("16sH22x", b"lo", _IFF_UP | _IFF_MULTICAST))
    for name in [name for name in os.environ if name.lower().endswith("_proxy")]:
        del os.environ[name]
