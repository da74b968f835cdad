"""What the tests of the whole server share: a site in a temporary folder, the server running on it,
and a client that speaks HTTP over a plain socket, so that it can also speak it badly."""
import json
import os
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest
from collections import namedtuple
from pathlib import Path

BUILD = Path(sys.argv.pop(1)).resolve()
PROJECT = Path(__file__).resolve().parents[1]
PLAIN = os.environ.get("CVN_VARIANT", "plain") == "plain"
PATIENCE = 60
# No test is to open a window on the desktop of whoever runs it.
os.environ.update(DISPLAY="", WAYLAND_DISPLAY="")
# For a script that leaks on purpose.
MAY_LEAK = {**os.environ, "ASAN_OPTIONS": "detect_leaks=0"}

Response = namedtuple("Response", "status fields body head")


def eventually(condition):
    deadline = time.monotonic() + PATIENCE
    while not (result := condition()):
        assert time.monotonic() < deadline, "waited in vain"
        time.sleep(0.005)
    return result


def request(target, method="GET", fields="Host: test\r\n", version="1.1"):
    return f"{method} {target} HTTP/{version}\r\n{fields}\r\n".encode()


def post(target, body):
    return request(target, "POST", f"Host: test\r\nContent-Length: {len(body)}\r\n") + body


UPGRADE = (
    "Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
)


def upgrade(more="", host="test", target="/"):
    return request(target, fields=f"Host: {host}\r\n{UPGRADE}{more}")


def frame(first, payload):
    """Masked with zeros, and no longer than 65535 bytes."""
    size = len(payload)
    length = bytes([0x80 | size]) if size < 126 else b"\xfe" + size.to_bytes(2)
    return bytes([first]) + length + bytes(4) + payload


class Client:
    def __init__(self, port, receive_buffer=None, secure=None):
        """`secure` turns the connected socket into one that speaks TLS."""
        self.socket = socket.socket()
        self.socket.settimeout(PATIENCE)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        if receive_buffer:
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, receive_buffer)
        self.socket.connect(("127.0.0.1", port))
        if secure:
            self.socket = secure(self.socket)
        self.input = self.socket.makefile("rb")

    def __del__(self):
        self.close()

    def close(self):
        self.input.close()
        self.socket.close()

    def reset(self):
        """Hangs up without a goodbye, which the other side notices at once."""
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self.close()

    def send(self, data):
        self.socket.sendall(data)
        return self

    def read(self, with_body=True):
        head = b""
        while not head.endswith(b"\r\n\r\n"):
            line = self.input.readline()
            assert line, f"the connection ended after {head!r}"
            head += line
        start, *lines = head.decode().split("\r\n")[:-2]
        fields = dict(line.split(": ", 1) for line in lines)
        body = self.input.read(int(fields.get("Content-Length", 0)) if with_body else 0)
        return Response(int(start.split()[1]), fields, body, head)

    def get(self, target, host="test"):
        return self.send(request(target, fields=f"Host: {host}\r\n")).read()

    def rest(self):
        """All that comes until the server closes the connection."""
        return self.input.read()


class Server:
    def __init__(self, command, log, port, **options):
        self.log, self.port = log, port
        with open(log, "w") as output:
            self.process = subprocess.Popen(command, stdout=output, stderr=output, **options)

    @property
    def output(self):
        return self.log.read_text(errors="replace")

    def wait_for(self, text):
        eventually(lambda: text in self.output or self.process.poll() is not None)
        assert text in self.output, self.output
        return self

    def connect(self, **options):
        return Client(self.port, **options)

    def get(self, target, host="test"):
        return self.connect().get(target, host)

    def wait(self):
        return self.process.wait(PATIENCE)

    def stop(self):
        """A sanitizer's finding shows in the exit status."""
        self.process.send_signal(signal.SIGTERM)
        assert self.wait() == 0 and "[cvn] bye\n" in self.output, self.output
        return self.output


class ServerTest(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.port = self.reserve_port()

    def reserve_port(self):
        """Bound but not listening: the server may take the port, and nobody else is given it."""
        placeholder = self.enterContext(socket.socket())
        placeholder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        placeholder.bind(("127.0.0.1", 0))
        return placeholder.getsockname()[1]

    def write(self, name, content):
        path = self.folder / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(content.encode() if isinstance(content, str) else content)
        return path

    def configure(self, root=None, workers=2, others=(), **settings):
        """Writes cvn.json with an HTTP server on www, and returns its path."""
        (self.folder / "www").mkdir(exist_ok=True)
        service = {"class": "http", "name": "web", "ip": "127.0.0.1", "port": self.port,
                   "path": "www", **settings}
        config = {"engine": {"workers": workers}, "services": [service, *others], **(root or {})}
        return self.write("cvn.json", json.dumps(config))

    def launch(self, *arguments, program=BUILD / "cvn", **options):
        """Unless the test has ended it, the server has to stop cleanly after the test."""
        server = Server([program, *arguments], self.folder / "cvn.log", self.port, **options)
        self.addCleanup(server.process.kill)
        self.addCleanup(lambda: server.process.returncode is None and server.stop())
        return server

    def start(self, **settings):
        return self.launch(self.configure(**settings)).wait_for("[cvn] running")
