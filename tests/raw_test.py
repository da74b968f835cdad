"""Servers of the classes "tcp" and "udp"."""
import socket
import unittest

from harness import PATIENCE, Client, eventually
from reloading import ReloadTest


class Raw(ReloadTest):
    def start_raw(self, kind, **settings):
        self.raw_port = self.reserve_port()
        raw = self.service("raw", port=self.raw_port, **{"class": kind}, **settings)
        return self.start_services(self.service(), raw)

    def greeted(self):
        client = Client(self.raw_port)
        self.assertEqual(client.input.readline(), b"hello\n")
        return client

    def events(self):
        return [line for line in self.said() if line.startswith(("open", "close"))]

    def test_a_connection_is_opened_and_closed_once_whatever_the_client_does(self):
        server = self.start_raw("tcp")
        self.assertIn(f"server 'raw' tcp bound on 127.0.0.1:{self.raw_port}\n", server.output)
        long = b"x" * 50_000
        polite = Client(self.raw_port).send(b"one\n" + long + b"\nunfinished")
        polite.socket.shutdown(socket.SHUT_WR)
        self.assertEqual(polite.rest(), b"hello\n1one\n1" + long + b"\n")
        eventually(lambda: len(self.events()) == 2)
        self.assertIn("left unfinished", self.said())
        self.greeted().reset()
        eventually(lambda: len(self.events()) == 4)
        lingering = self.greeted()
        server.stop()
        self.assertEqual(lingering.rest(), b"")
        self.assertEqual(self.events()[::2], ["open"] * 3)
        self.assertEqual(self.events()[1::2], ["close ok", "close failed", "close ok"])

    def test_a_connection_stays_with_its_script(self):
        server = self.start_raw("tcp")
        old = self.greeted()
        self.write_script(2)
        self.reload()
        answers = [each.send(b"a\n").input.readline() for each in (old, self.greeted())]
        self.assertEqual(answers, [b"1a\n", b"2a\n"])
        self.assertNotIn("unit raw 1", self.said())
        old.close()
        server.wait_for("> unit raw 1")

    def test_a_silent_connection_times_out(self):
        self.assertIn("(idle protected)\n", self.start_raw("tcp", idle_timeout=50).output)
        self.assertEqual(self.greeted().rest(), b"")

    def test_a_message_that_can_not_become_whole_is_told_of(self):
        server = self.start_raw("tcp", recv_limit=1000)
        client = self.greeted().send(b"x" * 2000)
        server.wait_for("site.c has left 1000 bytes")
        client.close()

    def test_datagrams_go_to_the_newest_script(self):
        server = self.start_raw("udp", recv_limit=8)
        client = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        client.settimeout(PATIENCE)

        def ask(question):
            client.sendto(question, ("127.0.0.1", self.raw_port))
            return client.recv(100)

        self.assertEqual([ask(b""), ask(b"0123456789")], [b"1", b"101234567"])
        self.write_script(2)
        self.reload()
        self.assertEqual(ask(b"close"), b"2close")
        self.assertIn("server 'raw' udp prepared", server.output)
        eventually(lambda: self.outcome(self.submit()).message == "active")
        self.assertEqual(ask(b"again"), b"2again")
        self.assertEqual(server.output.count("server 'raw' udp bound"), 2)

    def test_what_cannot_start_says_why(self):
        self.write("empty.c", "")
        self.write_script(1)
        taken = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        taken.bind(("127.0.0.1", 0))
        port = taken.getsockname()[1]
        for kind, settings, text in [
            ("tcp", {"devfile": "empty.c"}, "requires script exporting EventData"),
            ("udp", {"devfile": "empty.c"}, "requires script exporting EventDgram"),
            ("udp", {"port": port}, f"bind failed (port {port})"),
        ]:
            server = self.launch(self.write_services(self.service(**{"class": kind}, **settings)))
            self.assertEqual(server.wait(), 1)
            self.assertIn(f"[cvn] {kind} server 'web' {text}", server.output)


unittest.main()
