"""What the benchmarks of the whole server share: Corvane and nginx on the same folder with the same
number of workers, and wrk on the same machine."""
import json
import os
import re
import socket
import subprocess
import tempfile
import time
from collections import namedtuple
from contextlib import contextmanager
from pathlib import Path

PROJECT = Path(__file__).resolve().parents[1]
PROCESSORS = sorted(os.sched_getaffinity(0))

Running = namedtuple("Running", "pid port")
Load = namedtuple("Load", "rate cost failures")  # The cost is in microseconds of processor time.

SCRIPT = r"""
#include <cvnbase.h>
CVN_RequestResult RequestProc(CVN_HttpReq* request) {
#define REST "Content-Length: 5\r\nContent-Type: text/plain\r\n\r\nhello"
  static const char more[] = "HTTP/1.1 200 OK\r\n" REST;
  static const char last[] = "HTTP/1.1 200 OK\r\nConnection: close\r\n" REST;
  if (!zrtStrEqual(request->head->Target, (zstrview){"/hello", 6})) return CVN_FALLBACK;
  bool keep = request->head->Flags & ZHTTP1_KEEP_ALIVE;
  size_t size = (keep ? sizeof more : sizeof last) - 1;
  if (request->tcp) zrtNetStreamSend(request->tcp, keep ? more : last, size);
  if (request->tls) zrtTlsStreamSend(request->tls, keep ? more : last, size, &size);
  return CVN_OK;
}
"""

# Debian's defaults for speed, without the access log, which Corvane doesn't keep either.
NGINX = """
daemon off; worker_processes {workers}; pid nginx.pid; error_log stderr;
worker_rlimit_nofile 20000;
events {{ worker_connections 16000; }}
http {{
  access_log off; sendfile on; tcp_nopush on; keepalive_requests 1000000000;
  client_body_temp_path temp; proxy_temp_path temp; fastcgi_temp_path temp;
  uwsgi_temp_path temp; scgi_temp_path temp;
  server {{
    listen 127.0.0.1:{port} reuseport {tls}; root www;
    location = /hello {{ return 200 hello; }}
  }}
}}
"""
# What Corvane chooses with the same client, and no resumption.
NGINX_TLS = """ssl; ssl_certificate {key}.crt; ssl_certificate_key {key}.key; ssl_protocols TLSv1.3;
    ssl_conf_command Ciphersuites TLS_AES_128_GCM_SHA256; ssl_session_tickets off"""


def free_port():
    with socket.create_server(("127.0.0.1", 0)) as free:
        return free.getsockname()[1]


def listens(port):
    with socket.socket() as probe:
        return probe.connect_ex(("127.0.0.1", port)) == 0


def corvane(folder, workers, port, key=None, beside=()):
    """Writes the configuration and returns the command. With a key, the port is for HTTPS."""
    service = {"class": "http", "name": "bench", "ip": "127.0.0.1", "port": port, "path": "www",
               "devfile": "site.c"}
    if key:
        host = {"tls_cert": f"{key}.crt", "tls_key": f"{key}.key"}
        service.update(port=free_port(), tls=True, port_tls=port, host_default=host)
    (folder / "site.c").write_text(SCRIPT)
    (folder / "cvn.json").write_text(
        json.dumps({"engine": {"workers": workers}, "services": [service, *beside]})
    )
    return [PROJECT / "build/cvn", folder / "cvn.json"]


def nginx(folder, workers, port, key=None):
    tls = NGINX_TLS.format(key=key) if key else ""
    (folder / "nginx.conf").write_text(NGINX.format(workers=workers, port=port, tls=tls))
    return ["/usr/sbin/nginx", "-p", folder, "-c", "nginx.conf", "-e", "stderr"]


@contextmanager
def site_folder():
    with tempfile.TemporaryDirectory() as name:
        folder = Path(name)
        folder.chmod(0o755)  # Started as root, nginx serves as nobody.
        (folder / "www").mkdir()
        yield folder


def on_processors(processors):
    return ["taskset", "-c", ",".join(map(str, processors or PROCESSORS))]


@contextmanager
def running(server, folder, workers, processors=None, **settings):
    port = free_port()
    command = server(folder, workers, port, **settings)
    pinned = on_processors(PROCESSORS[: processors or workers]) + command
    with subprocess.Popen(pinned, stdout=subprocess.DEVNULL) as process:
        try:
            while not listens(port):
                assert process.poll() is None, "the server has not started"
                time.sleep(0.05)
            time.sleep(1)
            yield Running(process.pid, port)
        finally:
            process.terminate()


def family(pid):
    children = Path(f"/proc/{pid}/task/{pid}/children").read_text().split()
    return [pid, *children]


def processor_seconds(pid):
    ticks = 0
    for each in family(pid):
        try:
            fields = Path(f"/proc/{each}/stat").read_text().rpartition(")")[2].split()
            ticks += sum(map(int, fields[11:15]))  # Its own, and that of children that have ended.
        except OSError:
            pass
    return ticks / os.sysconf("SC_CLK_TCK")


def measure(server, address, seconds, processors, options=()):
    """Runs wrk beside a server that has the first `processors`. `address` has {} for the port."""
    before = processor_seconds(server.pid)
    report = subprocess.run(
        on_processors(PROCESSORS[max(processors, 2) :])
        + ["wrk", "-t4", "-c64", f"-d{seconds}s", *options, address.format(server.port)],
        check=True,
        capture_output=True,
        text=True,
    ).stdout
    requests = int(re.search(r"(\d+) requests in", report)[1])
    complaints = "".join(re.findall(r"(?:Socket errors|responses):(.*)", report))
    return Load(
        float(re.search(r"Requests/sec:\s*(\S+)", report)[1]),
        (processor_seconds(server.pid) - before) * 1e6 / requests,
        sum(map(int, re.findall(r"\d+", complaints))),
    )
