"""The server session against GnuTLS and Python's ssl, through tls_server_probe."""

import os
import socket
import ssl
import subprocess
import sys
import tempfile
import unittest

BUILD = sys.argv.pop(1)
PATIENCE = 120

KEYS = {
    "p256": "ec -pkeyopt ec_paramgen_curve:P-256",
    "p384": "ec -pkeyopt ec_paramgen_curve:P-384",
    "ed25519": "ed25519",
    "rsa": "rsa:2048",
}
# GnuTLS's name and IANA's.
CIPHERS = {
    "AES-128-GCM": "AES_128_GCM_SHA256",
    "AES-256-GCM": "AES_256_GCM_SHA384",
    "CHACHA20-POLY1305": "CHACHA20_POLY1305_SHA256",
}


class Peers(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = cls.enterClassContext(tempfile.TemporaryDirectory())
        for kind, key in KEYS.items():
            for command in (
                f"req -x509 -nodes -newkey {key} -subj /CN=test -out {kind}.pem -keyout key.pem"
                " -addext subjectAltName=DNS:example.test,IP:127.0.0.1",
                f"x509 -in {kind}.pem -outform DER -out {kind}.der",
                f"pkcs8 -topk8 -nocrypt -in key.pem -outform DER -out {kind}.key",
            ):
                subprocess.run(["openssl", *command.split()], cwd=cls.folder, check=True,
                               capture_output=True)

    def serve(self, connection, kind):
        with connection:
            probe = os.path.abspath(f"{BUILD}/tls_server_probe")
            return subprocess.Popen([probe, kind, f"{kind}.der", f"{kind}.key", "ticket"],
                                    cwd=self.folder, stdin=connection, stdout=subprocess.PIPE)

    def ending(self, probe):
        printed = probe.communicate(timeout=PATIENCE)[0].decode()
        self.assertEqual(probe.returncode, 0)
        return printed

    def gnutls(self, kind, priority, *options, lines=("hello",), connections=1):
        """Has each line echoed, and returns how the server's sessions have ended."""
        with socket.create_server(("127.0.0.1", 0)) as listener:
            listener.settimeout(PATIENCE)
            with subprocess.Popen(
                ["gnutls-cli", "127.0.0.1", "--port", str(listener.getsockname()[1]),
                 "--x509cafile", f"{kind}.pem", "--priority", f"NORMAL:{priority}", *options],
                cwd=self.folder, text=True, bufsize=1,
                stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
            ) as client:
                probes = [self.serve(listener.accept()[0], kind) for _ in range(connections)]
                for line in lines:
                    print(line, file=client.stdin)
                    if not line.startswith("^"):
                        self.assertIn(line + "\n", client.stdout)
                client.stdin.close()
                client.stdout.read()
        return [self.ending(probe) for probe in probes]

    def test_gnutls_with_every_key_and_suite(self):
        for kind in KEYS:
            family = "ECDHE_RSA_WITH_" if kind == "rsa" else "ECDHE_ECDSA_WITH_"
            for version, prefix in (("1.3", "TLS_"), ("1.2", "TLS_" + family)):
                for cipher, name in CIPHERS.items():
                    priority = f"-VERS-ALL:+VERS-TLS{version}:-CIPHER-ALL:+{cipher}"
                    with self.subTest(kind=kind, priority=priority):
                        self.assertEqual(self.gnutls(kind, priority), [prefix + name])

    def test_gnutls_with_every_group(self):
        for group in ("X25519", "X448", "SECP256R1", "SECP384R1"):
            for version, first in (("1.2", ""), ("1.3", ""), ("1.3", "+GROUP-SECP521R1:")):
                priority = f"-VERS-ALL:+VERS-TLS{version}:-GROUP-ALL:{first}+GROUP-{group}"
                with self.subTest(priority=priority):
                    ending, = self.gnutls("ed25519", priority, "--single-key-share")
                    self.assertRegex(ending, "^TLS_")

    def test_gnutls_resumes_after_a_retry_and_updates_its_keys(self):
        endings = self.gnutls("p256", "-GROUP-ALL:+GROUP-SECP521R1:+GROUP-X25519", "--resume",
                              "--waitresumption", "--single-key-share", "--inline-commands",
                              lines=("before", "^rekey^", "after"), connections=2)
        self.assertEqual(endings, ["TLS_AES_128_GCM_SHA256", "TLS_AES_128_GCM_SHA256 resumed"])

    def test_gnutls_cannot_renegotiate(self):
        self.assertEqual(self.gnutls("p256", "-VERS-TLS1.3", "--rehandshake", lines=()),
                         ["TLS 1.2 does not permit post-handshake messages"])

    def test_python_echoes_and_closes(self):
        data = os.urandom(50000)
        for version in (ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_3):
            context = ssl.create_default_context(cafile=f"{self.folder}/rsa.pem")
            context.maximum_version = version
            ours, theirs = socket.socketpair()
            probe = self.serve(theirs, "rsa")
            with context.wrap_socket(ours, server_hostname="example.test") as client:
                client.sendall(data)
                with client.makefile("rb") as answer:
                    self.assertEqual(answer.read(len(data)), data)
                client.unwrap()
            self.assertRegex(self.ending(probe), "^TLS_.*AES_128_GCM_SHA256$")


if __name__ == "__main__":
    unittest.main()
