"""Reloading on SIGHUP, beside nginx, which `nginx -s reload` sends the same signal.

    bench/run reload [ROUNDS [SECONDS]]

First the time from the signal to the first answer of the new version, for the example site. Then
the requests a second while a reload comes ten times a second, over those without any. Each server
has one worker and two processors."""
import os
import shutil
import signal
import sys
import threading
import time
from statistics import median
from urllib.request import urlopen

from serving import PROJECT, SCRIPT, corvane, measure, nginx, running, site_folder

ROUNDS, SECONDS = [int(word) for word in sys.argv[1:]] + [5, 3][len(sys.argv) - 1 :]
RELOADER = {"class": "custom", "name": "reloader",
            "devfile": str(PROJECT / "examples/reload/on_hangup.c")}
# The example, with its database in the benchmark's folder and /hello answered in front of it.
EXAMPLE = (
    (PROJECT / "examples/site/site.c").read_text()
    .replace("RequestProc", "exampleProc")
    .replace("  reloadWhenSaved(host);", "")
    .replace('#include "', f'#include "{PROJECT}/examples/site/')
)


def edit_corvane(folder, answer):
    script = SCRIPT.replace('\\nhello"', f'\\n{answer}"')
    script = script.replace("CVN_FALLBACK", "exampleProc(request)")
    shutil.copy(PROJECT / "examples/site/page.html", folder)
    (folder / "site.c").write_text(EXAMPLE.replace("cvnAppPath()", f'"{folder}"') + script)


def edit_nginx(folder, answer):
    head, tail = (folder / "nginx.conf").read_text().split("return 200 ")
    (folder / "nginx.conf").write_text(f"{head}return 200 {answer}{tail[len(answer):]}")


def milliseconds_to_switch(server, answer):
    start = time.perf_counter()
    os.kill(server.pid, signal.SIGHUP)
    while urlopen(f"http://127.0.0.1:{server.port}/hello").read().decode() != answer:
        time.sleep(0.0005)
    return (time.perf_counter() - start) * 1000


def load(server, reloading):
    done = threading.Event()

    def reload():
        while reloading and not done.wait(0.1):
            os.kill(server.pid, signal.SIGHUP)

    threading.Thread(target=reload).start()
    try:
        return measure(server, "http://127.0.0.1:{}/hello", SECONDS, 2)
    finally:
        done.set()


print(f"{'':8} {'ms to switch':>12} {'quiet':>9} {'reloading':>9} {'ratio':>6} {'failed':>7}")
for name, kind, edit, settings in [
    ("Corvane", corvane, edit_corvane, {"beside": [RELOADER]}),
    ("nginx", nginx, edit_nginx, {}),
]:
    with site_folder() as site, running(kind, site, 1, processors=2, **settings) as server:
        delays = []
        for version in range(20):
            edit(site, f"{version:05}")
            delays.append(milliseconds_to_switch(server, f"{version:05}"))
            time.sleep(0.2)
        quiet, busy = zip(*[(load(server, False), load(server, True)) for _ in range(ROUNDS)])
        calm, rate = (median(each.rate for each in loads) for loads in (quiet, busy))
        failed = sum(each.failures for each in busy)
        delay = median(delays)
        print(f"{name:8} {delay:12.1f} {calm:9.0f} {rate:9.0f} {rate / calm:6.2f} {failed:7}")
