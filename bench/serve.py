"""Corvane beside nginx, over HTTP and over HTTPS.

    bench/run serve [http|https] [ROUNDS [SECONDS]]

The servers take turns, and each figure is the median of the rounds. With several workers, and with
handshakes, wrk is the limit, so the processor time that a request costs the server says more there
than the rate."""
import os
import re
import resource
import socket
import ssl
import subprocess
import sys
from pathlib import Path
from statistics import median

from serving import corvane, family, measure, nginx, running, site_folder

SCHEMES = [word for word in sys.argv[1:] if not word.isdigit()] or ["http", "https"]
NUMBERS = [int(word) for word in sys.argv[1:] if word.isdigit()]
ROUNDS, SECONDS = NUMBERS + [5, 3][len(NUMBERS) :]

FILES = {"small": 1024, "large": 100 * 1024, "huge": 1024 * 1024}
KEYS = {"p256": ["ec", "-pkeyopt", "ec_paramgen_curve:P-256"], "rsa": ["rsa:2048"]}
FRESH = ["-H", "Connection: close"]
# For each key, or None for plain HTTP: the name, the target and wrk's options.
CASES = {
    None: [("1 KB file", "small", []), ("100 KB file", "large", []), ("script", "hello", [])],
    "p256": [
        ("TLS 1 KB file", "small", []),
        ("TLS 1 MB file", "huge", []),
        ("TLS script", "hello", []),
        ("P-256 handshake", "hello", FRESH),
    ],
    "rsa": [("RSA handshake", "hello", FRESH)],
}


def compare(folder, workers, key):
    with running(corvane, folder, workers, key=key) as ours, \
         running(nginx, folder, workers, key=key) as theirs:
        for name, target, options in CASES[key]:
            address = f"{'https' if key else 'http'}://127.0.0.1:{{}}/{target}"
            rounds = [
                measure(ours, address, SECONDS, workers, options)
                + measure(theirs, address, SECONDS, workers, options)
                for _ in range(ROUNDS)
            ]
            assert not any(each[2] or each[5] for each in rounds), f"requests failed: {rounds}"
            rate, cost, _, peer_rate, peer_cost, _ = map(median, zip(*rounds))
            print(
                f"{workers:7} {name:16} {rate:9.0f} {peer_rate:9.0f} {rate / peer_rate:6.2f}"
                f" {cost:9.2f} {peer_cost:9.2f} {peer_cost / cost:6.2f}",
                flush=True,
            )


def idle_megabytes(kind, folder, count=10_000):
    """What a server takes with so many HTTPS connections that have each had one answer."""
    resource.setrlimit(resource.RLIMIT_NOFILE, (2 * count, 2 * count))
    context = ssl.create_default_context(cafile=folder / "p256.crt")
    context.check_hostname = False
    with running(kind, folder, 1, key="p256") as server:
        clients = []
        for _ in range(count):
            plain = socket.create_connection(("127.0.0.1", server.port))
            clients.append(context.wrap_socket(plain))
            clients[-1].sendall(b"GET /hello HTTP/1.1\r\nHost: bench\r\n\r\n")
            clients[-1].recv(1000)
        usage = "".join(Path(f"/proc/{pid}/smaps_rollup").read_text() for pid in family(server.pid))
        for client in clients:
            client.close()
        return sum(map(int, re.findall(r"^Pss: +(\d+)", usage, re.M))) / 1024


with site_folder() as site:
    for name, size in FILES.items():
        (site / "www" / name).write_bytes(os.urandom(size))
    for name, kind in KEYS.items():
        subprocess.run(
            ["openssl", "req", "-x509", "-nodes", "-subj", "/CN=bench", "-newkey", *kind,
             "-keyout", f"{name}.key", "-out", f"{name}.crt"],
            cwd=site, check=True, capture_output=True,
        )
    print(f"{'':25}{'requests a second':^26} {'processor microseconds':^26}")
    print(f"workers {'':16}" + f" {'Corvane':>9} {'nginx':>9} {'ratio':>6}" * 2)
    for count in (1, 4):
        for key in CASES:
            if ("https" if key else "http") in SCHEMES:
                compare(site, count, key)
    if "https" in SCHEMES:
        ours, theirs = idle_megabytes(corvane, site), idle_megabytes(nginx, site)
        print(f"10,000 idle HTTPS connections: {ours:.0f} MB, nginx {theirs:.0f} MB")
