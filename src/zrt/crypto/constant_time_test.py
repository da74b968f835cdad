"""Runs each constant-time probe under valgrind; constant_time_testing.h says what that shows."""
import os
import subprocess
import sys
from pathlib import Path

# What counts is the code that ships, and the sanitizers don't run under valgrind.
if os.environ.get("CVN_VARIANT", "plain") == "plain":
    probes = [
        subprocess.Popen(["valgrind", "-q", "--error-exitcode=1", Path(sys.argv[1], source.stem)])
        for source in Path(__file__).parent.glob("*_constant_time_probe.cpp")
    ]
    sys.exit(any([probe.wait() for probe in probes]))
