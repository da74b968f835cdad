"""The client against GnuTLS's server, which also asks it for a certificate."""
import contextlib
import os
import socket
import subprocess
import sys
import tempfile
import time
import unittest

PROBE = os.path.join(sys.argv.pop(1), "tls_client_probe")

TLS13_SUITES = [0x1301, 0x1302, 0x1303]
ECDSA_SUITES = [0xC02B, 0xC02C, 0xCCA9]
RSA_SUITES = [0xC02F, 0xC030, 0xCCA8]
GROUPS = {"X25519": 29, "X448": 30, "SECP256R1": 23, "SECP384R1": 24}
KEYS = {
    "ec -pkeyopt ec_paramgen_curve:P-256": ECDSA_SUITES,
    "ec -pkeyopt ec_paramgen_curve:P-384": ECDSA_SUITES,
    "ed25519": ECDSA_SUITES,
    "rsa:2048": RSA_SUITES,
    "rsa-pss -pkeyopt rsa_keygen_bits:2048": RSA_SUITES,
}

# gnutls-serv has no option for its address. It listens wherever a lookup of no host tells it to.
ONLY_LOOPBACK = """
#define _GNU_SOURCE
#include <dlfcn.h>
int getaddrinfo(const char* host, const char* port, const void* hints, void* found) {
  __typeof__(getaddrinfo)* lookUp = dlsym(RTLD_NEXT, "getaddrinfo");
  return lookUp("127.0.0.1", port, hints, found);
}
"""


def connect(port):
    for _ in range(3000):
        with contextlib.suppress(ConnectionRefusedError):
            return socket.create_connection(("127.0.0.1", port))
        time.sleep(0.02)
    raise TimeoutError("gnutls-serv did not start")


class GnuTlsServer(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        library = cls.enterClassContext(tempfile.TemporaryDirectory()) + "/loopback.so"
        subprocess.run(["gcc", "-shared", "-fPIC", "-xc", "-", "-o", library], input=ONLY_LOOPBACK,
                       text=True, check=True)
        cls.environment = {**os.environ, "LD_PRELOAD": library}

    @contextlib.contextmanager
    def serving(self, key, priority="NORMAL"):
        with tempfile.TemporaryDirectory() as folder, socket.socket() as reservation:
            self.root = f"{folder}/root.pem"
            for request in (
                "ed25519 -subj /CN=Root -out root.pem -keyout root.key",
                f"{key} -subj /CN=Server -out server.pem -keyout server.key -CA root.pem"
                " -CAkey root.key -addext subjectAltName=DNS:example.test",
            ):
                subprocess.run(f"openssl req -x509 -nodes -newkey {request}".split(), cwd=folder,
                               check=True, capture_output=True)
            # Bound but not listening, so that the server may have the port and nobody else gets it.
            reservation.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            reservation.bind(("127.0.0.1", 0))
            self.port = reservation.getsockname()[1]
            with subprocess.Popen(
                    ["gnutls-serv", "--echo", "--quiet", "--port", str(self.port), "--priority",
                     priority, "--x509certfile", "server.pem", "--x509keyfile", "server.key"],
                    cwd=folder, env=self.environment, stdout=subprocess.DEVNULL,
                    stderr=subprocess.DEVNULL) as server:
                try:
                    yield
                finally:
                    server.kill()

    def expect_conversations(self, suite):
        with connect(self.port) as first, connect(self.port) as second:
            with self.assertRaises(ConnectionRefusedError):
                socket.create_connection(("127.0.0.2", self.port))
            probe = subprocess.run(
                [PROBE, self.root, *map(str, [suite, *GROUPS.values()])],
                stdin=first, stdout=second, stderr=subprocess.PIPE, text=True, timeout=120)
        self.assertEqual(probe.stderr, "full\nresumed\n" if suite in TLS13_SUITES else "full\n" * 2)

    def test_every_kind_of_key_with_every_suite(self):
        for key, suites in KEYS.items():
            with self.serving(key):
                for suite in TLS13_SUITES + suites:
                    with self.subTest(key=key, suite=hex(suite)):
                        self.expect_conversations(suite)

    def test_every_group_which_but_for_the_first_takes_a_retry(self):
        for group in GROUPS:
            with self.serving("ed25519", f"NORMAL:-GROUP-ALL:+GROUP-{group}"):
                for suite in TLS13_SUITES[0], ECDSA_SUITES[0]:
                    with self.subTest(group=group, suite=hex(suite)):
                        self.expect_conversations(suite)


if __name__ == "__main__":
    unittest.main()
