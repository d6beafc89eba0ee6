"""The system's own Avahi daemon: a scenario publishes services through it as another computer would, and its machines run
one as they usually do."""

import contextlib
import subprocess
from pathlib import Path

from device import Process, wait_for

BUS_CONFIGURATION = """<busconfig><listen>unix:path=/run/dbus/system_bus_socket</listen><auth>EXTERNAL</auth>
<policy context="default"><allow user="*"/><allow own="*"/><allow send_destination="*"/><allow receive_sender="*"/>
</policy></busconfig>"""
AVAHI_CONFIGURATION = "[server]\nhost-name=tester\n[publish]\npublish-workstation=no\n"
DAEMON = ["/usr/sbin/avahi-daemon", "--no-drop-root", "--no-chroot", "--no-rlimits", "-f"]
# The daemon hands its folder to the user "avahi", and the only user that exists here is root.
USERS = {"passwd": "root:x:0:0::/:/bin/sh\navahi:x:0:0::/:/bin/sh\n", "group": "root:x:0:\navahi:x:0:\n"}
HIDE_SYSTEM = "mount -t tmpfs none /run && mount --bind passwd /etc/passwd && mount --bind group /etc/group"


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
    for name, text in {**USERS, "bus.conf": BUS_CONFIGURATION, "avahi.conf": AVAHI_CONFIGURATION}.items():
        (folder / name).write_text(text)
    subprocess.run(f"""{HIDE_SYSTEM} && mkdir /run/dbus
                       ip link add lan0 type veth peer name lan1 && ip address add 192.0.2.1/24 dev lan0
                       ip link set lan0 up && ip link set lan1 up""", shell=True, check=True, cwd=folder)
    with running(["dbus-daemon", "--nofork", f"--config-file={folder}/bus.conf"], folder):
        wait_for(Path("/run/dbus/system_bus_socket").exists, "the bus")
        with running([*DAEMON, folder / "avahi.conf"], folder) as daemon:
            daemon.wait_for_output("Server startup complete")
            yield


def avahi_daemon_of(machine, folder):
    """That of a machine (tests/two-devices/machines.py), without a bus and under the machine's host name."""
    for name, text in {**USERS, "avahi.conf": "[server]\nenable-dbus=no\n"}.items():
        (folder / name).write_text(text)
    script = f'cd "$0" && {HIDE_SYSTEM} && exec "$@" avahi.conf'
    return running([*machine.prefix, "unshare", "--mount", "sh", "-c", script, folder, *DAEMON], folder)
