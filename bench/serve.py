"""Corvane beside nginx: the same files, the same number of workers, wrk on the same machine.

    bench/run serve [ROUNDS [SECONDS]]

The servers take turns, and each figure is the median of the rounds. With several workers wrk is the
limit, so the processor time that a request costs the server says more there than the rate."""
import json
import os
import re
import socket
import subprocess
import sys
import tempfile
import time
from contextlib import contextmanager
from pathlib import Path
from statistics import median

ROUNDS, SECONDS = [int(word) for word in sys.argv[1:]] + [5, 3][len(sys.argv) - 1 :]
CASES = {"1 KB file": "/small.html", "100 KB file": "/large.html", "script": "/hello"}
PROCESSORS = sorted(os.sched_getaffinity(0))

SCRIPT = r"""
#include <cvnbase.h>
CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  static const char answer[] =
      "HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Type: text/plain\r\n\r\nhello";
  if (!zrtStrEqual(request->head->Target, (zstrview){"/hello", 6})) return CVN_FALLBACK;
  zrtNetStreamSend(request->tcp, answer, sizeof answer - 1);
  return CVN_OK;
}
"""

# Debian's defaults for speed, without the access log, which Corvane doesn't keep either.
NGINX = """
daemon off; worker_processes {workers}; pid nginx.pid; error_log stderr;
events {{ worker_connections 1024; }}
http {{
  access_log off; sendfile on; tcp_nopush on; keepalive_requests 1000000000;
  client_body_temp_path temp; proxy_temp_path temp; fastcgi_temp_path temp;
  uwsgi_temp_path temp; scgi_temp_path temp;
  server {{
    listen 127.0.0.1:{port} reuseport; root www;
    location = /hello {{ return 200 hello; }}
  }}
}}
"""


def corvane(folder, workers, port):
    service = {
        "class": "http",
        "name": "bench",
        "ip": "127.0.0.1",
        "port": port,
        "path": "www",
        "devfile": "site.c",
    }
    (folder / "site.c").write_text(SCRIPT)
    (folder / "cvn.json").write_text(
        json.dumps({"engine": {"workers": workers}, "services": [service]})
    )
    return ["build/cvn", folder / "cvn.json"]


def nginx(folder, workers, port):
    (folder / "nginx.conf").write_text(NGINX.format(workers=workers, port=port))
    return ["/usr/sbin/nginx", "-p", folder, "-c", "nginx.conf", "-e", "stderr"]


def on_processors(processors):
    return ["taskset", "-c", ",".join(map(str, processors or PROCESSORS))]


@contextmanager
def running(server, folder, workers):
    with socket.create_server(("127.0.0.1", 0)) as free:
        port = free.getsockname()[1]
    command = on_processors(PROCESSORS[:workers]) + server(folder, workers, port)
    with subprocess.Popen(command, stdout=subprocess.DEVNULL) as process:
        try:
            time.sleep(0.5)
            yield process.pid, port
        finally:
            process.terminate()


def processor_seconds(pid):
    children = Path(f"/proc/{pid}/task/{pid}/children").read_text().split()
    fields = Path(f"/proc/{pid}/stat").read_text().rpartition(")")[2].split()
    own = (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")
    return own + sum(map(processor_seconds, children))


def measure(pid, port, target, workers):
    """Requests a second, and microseconds of the server's processor time for each."""
    before = processor_seconds(pid)
    report = subprocess.run(
        on_processors(PROCESSORS[max(workers, 2) :])
        + ["wrk", "-t4", "-c64", f"-d{SECONDS}s", f"http://127.0.0.1:{port}{target}"],
        check=True,
        capture_output=True,
        text=True,
    ).stdout
    assert "Non-2xx" not in report and "Socket errors" not in report, report
    requests = int(re.search(r"(\d+) requests in", report)[1])
    rate = float(re.search(r"Requests/sec:\s*(\S+)", report)[1])
    return rate, (processor_seconds(pid) - before) * 1e6 / requests


def compare(folder, workers):
    with running(corvane, folder, workers) as ours, running(nginx, folder, workers) as theirs:
        for name, target in CASES.items():
            rounds = [
                measure(*ours, target, workers) + measure(*theirs, target, workers)
                for _ in range(ROUNDS)
            ]
            rate, cost, peer_rate, peer_cost = map(median, zip(*rounds))
            print(
                f"{workers:7} {name:12} {rate:9.0f} {peer_rate:9.0f} {rate / peer_rate:6.2f}"
                f" {cost:9.2f} {peer_cost:9.2f} {peer_cost / cost:6.2f}",
                flush=True,
            )


with tempfile.TemporaryDirectory() as name:
    site = Path(name)
    site.chmod(0o755)  # Started as root, nginx serves as nobody.
    (site / "www").mkdir()
    (site / "www/small.html").write_bytes(os.urandom(1024))
    (site / "www/large.html").write_bytes(os.urandom(100 * 1024))
    time.sleep(2)  # Files that have only just changed are checked more closely.
    print(f"{'':21}{'requests a second':^26} {'processor microseconds':^26}")
    print(f"workers {'':12}" + f" {'Corvane':>9} {'nginx':>9} {'ratio':>6}" * 2)
    for count in (1, 4):
        compare(site, count)
