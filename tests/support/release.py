"""The release build that benchmarks measure, with what only they and the tests use."""

import subprocess
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]


def build_release(*targets):
    subprocess.run(["cmake", "--preset", "release", "-DWITH_TESTS=ON", "--log-level=WARNING"], cwd=ROOT, check=True,
                   stdout=subprocess.DEVNULL)
    subprocess.run([ROOT / "scripts/build", "release", *targets], check=True)
