"""A USB stick as computers format it: "Anna" and "anna" are one name there, and so are two spellings of "é"; some
characters are in no name, and there are no links. Played through FUSE, so the script needs namespaces of its own.

    with mounted_stick(folder) as stick:
        (stick / "Anna").write_text("one file")
"""

import contextlib
import ctypes
import errno
import os
import subprocess
import sys
import unicodedata
from ctypes import CFUNCTYPE, c_char_p, c_int, c_long, c_size_t, c_uint, c_void_p
from ctypes.util import find_library
from pathlib import Path

from device import wait_for
from volumes import is_mounted, unmount

IN_NO_NAME = set('<>:"\\|?*')
RENAME_NOREPLACE = 1
AT_FDCWD = -100


@contextlib.contextmanager
def mounted_stick(folder):
    chip, stick = folder / "chip", folder / "stick"
    for made in chip, stick:
        made.mkdir(parents=True)
    player = subprocess.Popen([sys.executable, "-B", __file__, chip, stick])
    try:
        wait_for(lambda: is_mounted(stick), "the stick")
        yield stick
    finally:
        unmount(stick)
        player.kill()
        player.wait()


class Stick:
    """What FUSE asks for, by the names in its table; each takes the path as bytes first."""

    def __init__(self, chip):
        self.chip = chip
        self.libc = ctypes.CDLL(None, use_errno=True)

    def place(self, path):
        place = self.chip
        for name in Path(os.fsdecode(path)).parts[1:]:
            same = [entry for entry in place.iterdir() if folded(entry.name) == folded(name)] if place.is_dir() else []
            place = same[0] if same else place / name
        return place

    def new_place(self, path):
        if IN_NO_NAME.intersection(os.path.basename(os.fsdecode(path))):
            raise OSError(errno.EINVAL, "no name for a stick")
        return self.place(path)

    def check(self, answer):
        if answer < 0:
            raise OSError(ctypes.get_errno(), "")

    def getattr(self, path, status, _):
        self.check(self.libc.lstat(bytes(self.place(path)), c_void_p(status)))

    def statfs(self, _, status):
        self.check(self.libc.statvfs(bytes(self.chip), c_void_p(status)))

    def utimens(self, path, times, _):
        self.check(self.libc.utimensat(AT_FDCWD, bytes(self.place(path)), c_void_p(times), 0))

    def mkdir(self, path, mode):
        self.new_place(path).mkdir(mode | 0o700)

    def create(self, path, mode, _):
        self.new_place(path).touch(mode | 0o600)

    def unlink(self, path):
        self.place(path).unlink()

    def rmdir(self, path):
        self.place(path).rmdir()

    def rename(self, path, target, flags):
        new = self.new_place(target)
        if flags & RENAME_NOREPLACE and new.exists():
            raise OSError(errno.EEXIST, "")
        self.place(path).rename(new)

    def truncate(self, path, size, _):
        os.truncate(self.place(path), size)

    def read(self, path, buffer, size, offset, _):
        with open(self.place(path), "rb") as file:
            data = os.pread(file.fileno(), size, offset)
        ctypes.memmove(buffer, data, len(data))
        return len(data)

    def write(self, path, buffer, size, offset, _):
        with open(self.place(path), "r+b") as file:
            return os.pwrite(file.fileno(), ctypes.string_at(buffer, size), offset)

    def readdir(self, path, buffer, add, *_):
        for entry in self.place(path).iterdir():
            ADD_ENTRY(add)(buffer, bytes(entry.relative_to(entry.parent)), None, 0, 0)

    def ignore(self, *_):
        pass


ADD_ENTRY = CFUNCTYPE(c_int, c_void_p, c_char_p, c_void_p, c_long, c_int)
PATH, POINTER = c_char_p, c_void_p
# The table of libfuse 3, in its order. What is absent here, such as links, is "not implemented", or needs nothing to be
# done.
TABLE = [("getattr", PATH, POINTER, POINTER), None, None, ("mkdir", PATH, c_uint), ("unlink", PATH), ("rmdir", PATH),
         None, ("rename", PATH, PATH, c_uint), None, ("ignore", PATH, c_uint, POINTER),
         ("ignore", PATH, c_uint, c_uint, POINTER), ("truncate", PATH, c_long, POINTER), None,
         ("read", PATH, POINTER, c_size_t, c_long, POINTER), ("write", PATH, POINTER, c_size_t, c_long, POINTER),
         ("statfs", PATH, POINTER), *[None] * 8, ("readdir", PATH, POINTER, POINTER, c_long, POINTER, c_int),
         *[None] * 5, ("create", PATH, c_uint, POINTER), None, ("utimens", PATH, POINTER, POINTER)]


def folded(name):
    return unicodedata.normalize("NFC", name).casefold()


def answering(function):
    def answer(*arguments):
        try:
            return function(*arguments) or 0
        except OSError as problem:
            return -problem.errno
    return answer


def play(chip, mount_point):
    stick = Stick(Path(chip))
    functions = [row and CFUNCTYPE(c_int, *row[1:])(answering(getattr(stick, row[0]))) for row in TABLE]
    table = (c_void_p * len(TABLE))(*(function and ctypes.cast(function, c_void_p) for function in functions))
    words = b"stick", mount_point.encode(), b"-f", b"-s", b"-oentry_timeout=0,attr_timeout=0,negative_timeout=0"
    libfuse = ctypes.CDLL(find_library("fuse3"))
    libfuse.fuse_main_real(len(words), (c_char_p * len(words))(*words), table, c_size_t(ctypes.sizeof(table)), None)


if __name__ == "__main__":
    play(*sys.argv[1:])
