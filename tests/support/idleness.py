"""For benchmarks: what a process costs while it has nothing to do."""

import re
from pathlib import Path


def resident_mib(process):
    return int(re.search(r"VmRSS:\s*(\d+)", Path(f"/proc/{process}/status").read_text())[1]) / 1024


def switches(process):
    """How often each thread has given up the processor, or lost it."""
    return {thread.name: sum(map(int, re.findall(r"ctxt_switches:\s*(\d+)", (thread / "status").read_text())))
            for thread in Path(f"/proc/{process}/task").iterdir()}


def wake_ups(before, after):
    """A thread that has ended counts as one."""
    return sum(count - before.get(thread, 0) for thread, count in after.items()) + len(before.keys() - after.keys())


def report(what, figure, aim, reached):
    print(f"{what}: {figure} (aim: {aim}){'' if reached else '  MISSED'}", flush=True)
    return reached
