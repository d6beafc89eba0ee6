#!/usr/bin/python3
"""What an idle device with launcher and notewaved costs. Needs a release build and strace:

    scripts/build release device notewaved noteutil && BIN_DIR=build/bin tests/bench/idle/idle.py

Ends with status 1 unless both together stay under 10 MiB resident, without OpenSSL and without a system call in 10 s.
"""

import re
import statistics
import subprocess
import sys
import time
from pathlib import Path

sys.dont_write_bytecode = True
sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "support"))
from device import Device

DAEMON = "com.velmar.notewaved"
RUNS = 5
RESIDENT_MAX_KIB = 10 << 10
SETTLING_SECONDS = 5  # surplus threads end after 3
WATCHED_SECONDS = 10


def resident_kib(process):
    return int(re.search(r"VmRSS:\s*(\d+)", Path(f"/proc/{process}/status").read_text())[1])


def system_calls(processes, scratch):
    """Attaching and detaching wake the threads, so a second at each end of the trace is left out."""
    trace = scratch / "trace"
    attach = [word for process in processes for word in ("-p", str(process))]
    began = time.time() + 1
    command = ["timeout", "-s", "INT", str(WATCHED_SECONDS + 2), "strace", "-f", "-ttt", "-o", trace, *attach]
    done = subprocess.run(command, capture_output=True, text=True)
    assert done.stderr.count("attached") >= len(processes), done.stderr
    return [row for row in trace.read_text().splitlines() if 0 <= float(row.split()[1]) - began <= WATCHED_SECONDS]


def measure():
    with Device(programs=[DAEMON], environment={"QUOLM_LOG_LEVEL": "30"}) as phone:
        phone.run("noteutil", "post", "com.example.idle")
        processes = [phone.launcher_process(), phone.wait_for_process(DAEMON)]
        time.sleep(SETTLING_SECONDS)
        for process in processes:
            assert not re.search("libssl|libcrypto", Path(f"/proc/{process}/maps").read_text()), "OpenSSL is linked"
        resident = [resident_kib(process) for process in processes]
        calls = system_calls(processes, phone.scratch)
    print(f"launcher {resident[0]} KiB, notewaved {resident[1]} KiB, {len(calls)} system calls", *calls, sep="\n    ")
    return sum(resident), len(calls)


def main():
    resident, calls = (statistics.median(column) for column in zip(*(measure() for _ in range(RUNS))))
    print(f"median: {resident / 1024:.1f} MiB together, {calls} system calls in {WATCHED_SECONDS} s")
    return 0 if resident < RESIDENT_MAX_KIB and calls == 0 else 1


if __name__ == "__main__":
    sys.exit(main())
