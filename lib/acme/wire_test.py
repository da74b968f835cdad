"""What the library sends and takes over HTTP, and its DNS queries."""
import os
import socket
import ssl
import struct
import sys
import tempfile
import unittest
from concurrent.futures import ThreadPoolExecutor
from contextlib import ExitStack
from pathlib import Path

from acme_testing import PATIENCE, Failure, Probe, make_identity, serve

BUILD = Path(sys.argv.pop(1))
OK = b"HTTP/1.1 200 OK\r\n"
CHUNKED = OK + b"Transfer-Encoding: chunked\r\n\r\n"


def outcome(probe, *command):
    try:
        return probe(*command)
    except Failure as failure:
        return str(failure)


class WireTest(unittest.TestCase):
    def setUp(self):
        self.stack = self.enterContext(ExitStack())
        self.pool = self.enterContext(ThreadPoolExecutor())
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.identity = make_identity(self.folder)
        self.probe = Probe(self.stack, BUILD, SSL_CERT_FILE=str(self.identity.root))


class Http(WireTest):
    def setUp(self):
        super().setUp()
        self.listener = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        self.listener.settimeout(PATIENCE)
        self.host = "127.0.0.1:%d" % self.listener.getsockname()[1]

    def exchange(self, *answers, method="GET"):
        """Each answer is for one connection, which ends behind it."""
        result = self.pool.submit(outcome, self.probe, "request", method, f"http://{self.host}/p?q")
        for answer in answers:
            with self.listener.accept()[0] as peer, peer.makefile("rb") as lines:
                self.request = b"".join(iter(lines.readline, b"\r\n")).decode()
                peer.sendall(answer)
        return result.result()

    def test_responses(self):
        many = b"".join(b"X-%d: y\r\n" % n for n in range(90))
        problem = "acme http response "
        for answer, expected in [
            (OK + b"\r\n" + b"x" * 100_000, ["200", "", "x" * 100_000]),
            (CHUNKED + b"2\r\nab\r\n1\r\nc\r\n0\r\nT: 1\r\n\r\n", ["200", "", "abc"]),
            (b"HTTP/1.1 103 Hints\r\n\r\nHTTP/1.1 204 None\r\n\r\n", ["204", "", ""]),
            (OK + b"Link: <a>\r\n" + many + b"link: <b>\r\n\r\n", ["200", "<a>, <b>", ""]),
            (b"SSH-2.0\r\n\r\n", problem + "head invalid"),
            (CHUNKED + b"zz\r\n", problem + "body invalid"),
        ]:
            self.assertEqual(self.exchange(answer), expected)

    def test_a_request_is_repeated_when_the_answer_does_not_come_whole(self):
        self.assertEqual(self.exchange(b"", OK + b"\r\n", method="POST"), ["200", "", ""])
        self.assertEqual(self.request.splitlines(), [
            "POST /p?q HTTP/1.1", f"Host: {self.host}", "User-Agent: zacme", "Accept: */*",
            "Connection: close", "Content-Length: 0"])
        cut = CHUNKED + b"2\r\nab\r\n"
        self.assertEqual(self.exchange(OK, cut, cut), "acme http response body truncated")
        self.assertEqual(self.exchange(OK + b"Content-Length: 5\r\n\r\nabc", OK, OK),
                         "acme http response head truncated")
        # The kernel takes the connections, and nobody answers.
        self.probe.set(timeout=50_000)
        self.assertRegex(self.exchange(), "^acme http (response head|connect) timeout$")

    def test_urls_that_are_refused(self):
        for url in ["ftp://localhost/", "http://", "http://me@localhost/", "http://localhost:0/",
                    "http://localhost:70000/", "http://localhost:1x/", "http://[::1]:1/"]:
            self.assertIn("url is not http(s)", outcome(self.probe, "request", "GET", url))

    def test_tls_carries_a_large_body_and_checks_the_peer(self):
        port = serve(self.stack, lambda _, body: (200, len(body), {}), self.identity)
        command = "request", "POST", f"https://127.0.0.1:{port}/", "x" * 3_000_000
        self.assertEqual(self.probe(*command), ["200", "", "3000000"])
        self.probe.set(roots=make_identity(self.folder).root.read_text())
        self.assertEqual(outcome(self.probe, *command), "acme http connect failed")

    def test_a_damaged_tls_record_is_not_the_end_of_a_body(self):
        identity = make_identity(self.folder)
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(identity.certificate, identity.key)
        self.probe.set(roots=identity.root.read_text())
        result = self.pool.submit(outcome, self.probe, "request", "GET", f"https://{self.host}/")
        for _ in range(3):
            with context.wrap_socket(self.listener.accept()[0], server_side=True) as peer:
                peer.recv(4096)
                peer.sendall(OK + b"\r\nthe first half")
                os.write(peer.fileno(), b"\x17\3\3\0\x20" + bytes(32))
        self.assertEqual(result.result(), "acme http response body truncated")


class Txt(WireTest):
    def test_answers(self):
        resolver = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        resolver.bind(("127.0.0.1", 0))
        resolver.settimeout(PATIENCE)
        port = resolver.getsockname()[1]

        def message(*records, flags=0x8180, cut=None):
            def build(query):
                head = query[:2] + struct.pack(">HHHHH", flags, 1, len(records), 0, 0) + query[12:]
                return (head + b"".join(b"\xc0\x0c" + struct.pack(">HHIH", kind, 1, 60, len(data))
                                        + data for kind, data in records))[:cut]
            return build

        def stray(query):
            return bytes([query[0] ^ 1]) + message((16, b"\5wrong"))(query)[1:]

        malformed = "acme dns txt response malformed"
        for replies, expected in [
            ([message((5, b"\1x\0"), (16, b"\2ab\2cd"), (16, b"\1e"), (16, b"\1f"))],
             ["abcd", "e"]),
            ([stray, message((16, b"\5right"))], ["right"]),
            ([stray, stray], "acme dns txt response id mismatch"),
            ([message(flags=0x8183)], [""]),
            ([message((16, b"\3ab"))], malformed),
            ([message((16, b"\2ab"), cut=-1)], malformed),
            ([message((16, b"\xff" + b"x" * 255 + b"\1y"))], malformed),
        ]:
            result = self.pool.submit(outcome, self.probe, "txt", port, "_a.test.")
            query, sender = resolver.recvfrom(512)
            self.assertEqual(query[2:], b"\1\0\0\1" + bytes(6) + b"\2_a\4test\0\0\x10\0\1")
            for reply in replies:
                resolver.sendto(reply(query), sender)
            self.assertEqual(result.result(), expected)

        result = self.pool.submit(outcome, self.probe, "txt", port, "_a.test.")
        query, sender = resolver.recvfrom(512)
        resolver.sendto(message((16, b"\3old"), flags=0x8380)(query), sender)
        query, sender = resolver.recvfrom(512)
        self.assertEqual(query[10:12] + query[25:], b"\0\1" + b"\0\0\x29\4\xd0" + bytes(6))
        resolver.sendto(message((16, b"\3new"))(query[:25]), sender)
        self.assertEqual(result.result(), ["new"])
        for name in "a..test", ".test", "x" * 64:
            self.assertIn("fqdn invalid", outcome(self.probe, "txt", port, name))


unittest.main()
