#!/usr/bin/python3
"""How long conveyd takes to start, against an empty program on the same launcher; and what it costs from then on.

    cmake --preset release -DWITH_TESTS=ON && scripts/build release conveyd device empty-program probe+
    BIN_DIR=build/bin tests/bench/start/start.py

A start lasts from the making of the process to its log line "Started".
"""

import os
import statistics
import sys
import time
from itertools import pairwise
from pathlib import Path

sys.dont_write_bytecode = True
sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "support"))
from device import LIMIT, Device, built_manifests

CONVEYD, EMPTY = "com.velmar.conveyd", "com.velmar.empty"
ROUNDS = 30
RATIO_MAX = 3
IDLE_SECONDS = 10


def time_start(phone, program):
    with open(phone.folder / "device.log") as log:
        log.seek(0, os.SEEK_END)
        begun, text = time.perf_counter(), ""
        process = phone.spawn(program)
        while "[daemon] Started" not in text:
            assert process.poll() is None and time.perf_counter() < begun + LIMIT, process.output()
            text += log.read()
        seconds = time.perf_counter() - begun
    process.terminate()
    process.finish()
    time.sleep(0.05)  # for the launcher to see it go
    return seconds


def status_field(file, name):
    return sum(int(line.split()[1]) for line in Path(file).read_text().splitlines() if name in line)


def wake_ups(process):
    return sum(status_field(file, "ctxt_switches") for file in Path(f"/proc/{process}/task").glob("*/status"))


def measure_start():
    manifests = [{**built_manifests()[CONVEYD], "KeepAlive": False}, {"Identifier": EMPTY, "Program": "empty-program"}]
    with Device(programs=[], manifests=manifests) as phone:
        rounds = [(time_start(phone, "empty-program"), time_start(phone, "conveyd")) for _ in range(ROUNDS)]
    empty, conveyd = (statistics.median(times) for times in zip(*rounds))
    print(f"start, median of {ROUNDS}: empty program {empty * 1000:.1f} ms, conveyd {conveyd * 1000:.1f} ms, "
          f"ratio {conveyd / empty:.2f} (at most {RATIO_MAX})")


def measure_running():
    with Device(programs=[CONVEYD, "com.velmar.probe.entitled"]) as phone:
        daemon = phone.wait_for_process(CONVEYD)
        for before, clients in pairwise([0, 50, 500, 5000]):
            phone.run("probe+", "churn", clients - before)
            status = f"/proc/{daemon}/status"
            print(f"after {clients} clients: {status_field(status, 'VmRSS')} kB resident, "
                  f"{status_field(status, 'RssAnon')} kB of it its own, {status_field(status, 'Threads')} threads")
        time.sleep(IDLE_SECONDS)  # surplus threads end
        before = wake_ups(daemon)
        time.sleep(IDLE_SECONDS)
        print(f"wake-ups in {IDLE_SECONDS} s of idleness: {wake_ups(daemon) - before}")


if __name__ == "__main__":
    measure_start()
    measure_running()
