"""Network volumes whose server never answers, for a script in namespaces of its own."""

import contextlib
import os
import subprocess
from pathlib import Path


def is_mounted(folder):
    return any(line.split()[4] == str(folder) for line in Path("/proc/self/mountinfo").read_text().splitlines())


def can_mount():
    return os.access("/dev/fuse", os.R_OK | os.W_OK)


@contextlib.contextmanager
def mounted(folder, source, kind="fuse"):
    """Whoever touches a FUSE volume made here waits until the end of the `with`."""
    folder.mkdir(exist_ok=True)
    with contextlib.ExitStack() as stack:
        options, descriptors = [], []
        if kind == "fuse":
            descriptors = [stack.enter_context(open("/dev/fuse", "r+b", buffering=0)).fileno()]
            options = ["-o", f"fd={descriptors[0]},rootmode=40000,user_id=0,group_id=0,subtype=sshfs"]
        subprocess.run(["mount", "-i", "-t", kind, *options, source, folder], pass_fds=descriptors, check=True)
        stack.callback(unmount, folder)
        yield folder


def unmount(folder):
    if is_mounted(folder):
        subprocess.run(["umount", "-i", "--no-canonicalize", "--lazy", folder], check=True)
