"""Whatever a crowd of receivers answers, conveyd's other clients do not wait for it."""

import contextlib
import struct
import time
import unittest

import kondu
from crowd import crowd
from device import Device, wait_for
from isolation import enter_own_network


def unfolding_to(count):
    """A property list whose array names one object so often."""
    objects = [b"\xd1\x01\x02", b"\x51a", b"\xaf\x12" + struct.pack(">I", count) + b"\x03" * count, b"\x09"]
    data, offsets = b"bplist00", []
    for each in objects:
        offsets.append(len(data))
        data += each
    table = b"".join(struct.pack(">I", offset) for offset in offsets)
    return data + table + struct.pack(">6xBBQQQ", 4, 1, len(offsets), 0, len(data))


def longest_wait(device, seconds):
    """For any answer of conveyd."""
    end, longest = time.monotonic() + seconds, 0
    with kondu.connect(device.folder, "com.velmar.SharingServices") as connection:
        while (begun := time.monotonic()) < end:
            with contextlib.suppress(kondu.Failure):
                connection.call("statusInfo")
            longest = max(longest, time.monotonic() - begun)
    return longest


class Crowd(unittest.TestCase):
    def test_forged_answers_of_almost_a_million_values(self):
        with Device("Desk") as desk, crowd(desk.scratch, 100, unfolding_to(980_000)) as server:
            desk.spawn("beam", "list")
            wait_for(lambda: server.requests > 50, "the probes")
            self.assertLess(longest_wait(desk, 5), 5)


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
