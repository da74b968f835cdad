"""Requests, good and bad, on their way to a script."""
import os
import select
import shutil
import signal
import socket
import time
import unittest
from contextlib import contextmanager

from harness import BUILD, PATIENCE, PROJECT, ServerTest, eventually, post, request

PROBE = str(PROJECT / "tests/probe.c")
CHUNKED = "Host: test\r\nTransfer-Encoding: chunked\r\n"


def chunks(body, size):
    pieces = [body[at : at + size] for at in range(0, len(body), size)]
    return b"".join(b"%x\r\n%s\r\n" % (len(each), each) for each in pieces) + b"0\r\nA: 1\r\n\r\n"


def digest(body):
    return b"%d %d" % (sum(body), len(body))


class Http(ServerTest):
    def test_what_a_script_leaves_of_a_body_does_not_reach_the_next_request(self):
        body = b"GET /nonsense HTTP/1.1\r\n\r\n" + os.urandom(50_000)
        exchanges = [
            (post("/all", body), digest(body)),
            (post("/some", body), digest(body[:7])),
            (post("/none", body), digest(b"")),
            (post("/consume", body), b""),
            (request("/all", "PUT", CHUNKED) + chunks(body, 777), digest(body)),
            (request("/some", "PUT", CHUNKED) + chunks(body, 777), digest(body[:2])),
            (request("/host"), b"default"),
        ]
        client = self.start(devfile=PROBE).connect().send(b"".join(wire for wire, _ in exchanges))
        self.assertEqual([client.read().body for _ in exchanges], [body for _, body in exchanges])

    def test_addresses_are_taken_as_browsers_send_them(self):
        self.write("www/index.html", "index")
        self.write("www/[a|b]^", "odd")
        client = self.start().connect()
        for target in ["/?a[]=1", "/?q=a|b", "/?100%", '/?{"a":`<\\>^`}', "http://test/?[%zz]"]:
            self.assertEqual(client.get(target).body, b"index", target)
        self.assertEqual(client.get("/[a|b]^").body, b"odd")

    def test_a_trickled_request_is_the_same_request(self):
        client = self.start(devfile=PROBE).connect()
        for byte in request("/all", "PUT", CHUNKED) + chunks(b"hello", 2) + post("/all", b"again"):
            client.send(bytes([byte]))
            time.sleep(0.001)
        self.assertEqual(
            [client.read().body, client.read().body], [digest(b"hello"), digest(b"again")]
        )

    def test_pipelined_large_answers_all_fit_the_send_queue(self):
        client = self.start(devfile=PROBE).connect().send(request("/large") * 30)
        time.sleep(0.2)
        self.assertEqual([len(client.read().body) for _ in range(30)], [1_000_000] * 30)

    @contextmanager
    def stopped(self, server):
        server.process.send_signal(signal.SIGSTOP)
        os.waitpid(server.process.pid, os.WUNTRACED)
        yield
        server.process.send_signal(signal.SIGCONT)

    def test_a_long_pipeline_does_not_keep_its_worker_to_itself(self):
        server = self.start(devfile=PROBE, workers=1)
        clients = [server.connect(), server.connect()]
        for client in clients:
            client.get("/host")
        with self.stopped(server):  # So that both start together.
            for client in clients:
                client.send(request("/turn") * 1000)
        for client in clients:
            turns = [int(client.read().body) for _ in range(1000)]
            self.assertLess(max(later - earlier for earlier, later in zip(turns, turns[1:])), 200)

    def test_refusals_arrive_and_end_the_connection(self):
        server = self.start(devfile=PROBE, header_limit=1000, recv_limit=100_000)
        host = "Host: test\r\n"
        for wire, status in [
            (b"GET / HTTP/1.1\n", 400),
            (request("/", fields=""), 400),
            (request("/", fields=host * 2), 400),
            (request("/", fields="Host: a b\r\n"), 400),
            (request("/%zz"), 400),
            (request("/a{b}"), 400),
            (request("/", fields=CHUNKED + "Content-Length: 1\r\n"), 400),
            (request("/", fields=CHUNKED) + b"5\r\nhelloXX", 400),
            (request("/", fields=host + "Transfer-Encoding: gzip, chunked\r\n"), 501),
            (request("/", fields=host + "A: 1\r\n" * 48), 431),
            (request("/" + "a" * 5000), 431),
            (post("/all", bytes(100_001)), 413),
            (post("/all", bytes(5_000_000)), 413),  # Still being sent when the answer leaves.
            (request("/", fields=CHUNKED) + b"186a1\r\n", 413),
            (request("/", fields=CHUNKED) + chunks(bytes(50_000), 1), 413),
        ]:
            with self.subTest(wire[:80]):
                client = server.connect().send(wire)
                answer = client.read()
                self.assertEqual((answer.status, answer.fields["Connection"]), (status, "close"))
                self.assertEqual(client.rest(), b"")
        self.assertEqual(
            server.connect().send(post("/all", bytes(100_000))).read().body, b"0 100000"
        )

    def test_a_client_that_expects_to_continue_is_told_to(self):
        client = self.start(devfile=PROBE).connect()
        body = os.urandom(300_000)  # Enough to reuse the memory in which the head arrived.
        fields = f"Host: test\r\nContent-Length: {len(body)}\r\nExpect: 100-continue\r\n"
        for target, answer in [("/all", digest(body)), ("/last_field", b"100-continue")]:
            self.assertEqual(client.send(request(target, "PUT", fields)).read().status, 100)
            self.assertEqual(client.send(body).read().body, answer)

    def test_which_connections_are_kept(self):
        server = self.start(devfile=PROBE)
        keep = "Connection: keep-alive\r\n"
        for wire, answers in [
            (request("/host"), 2),
            (request("/missing", "POST"), 2),
            (request("/host", fields="Host: a\r\nConnection: close\r\n"), 1),
            (request("/host", fields="", version="1.0"), 1),
            (request("/host", fields=keep, version="1.0"), 1),
            (request("/missing", fields=keep, version="1.0"), 1),
            (request("/missing", fields="Host: a\r\nConnection: close\r\n"), 1),
            (request("/nonsense"), 0),
        ]:
            with self.subTest(wire):
                client = server.connect().send(wire * 2 + b"GET /unfinished")
                client.socket.shutdown(socket.SHUT_WR)
                output = client.rest()
                self.assertEqual(output.count(b"Content-Length"), answers)
                announced = b"/missing" in wire and answers == 1  # By the server's own answers.
                self.assertEqual(b"Connection: close" in output, announced)

    def test_hosts_are_told_apart_by_name(self):
        hosts = [
            {"name": "shop", "host": "Shop.example ; [::1]", "devfile": PROBE},
            {"name": "off", "host": "off.example", "enabled": False},
        ]
        server = self.start(devfile=PROBE, hosts=hosts)
        for target, host, name in [
            ("/host", "SHOP.example:81", b"shop"),
            ("/host", "[::1]", b"shop"),
            ("/host", "off.example", b"default"),
        ]:
            self.assertEqual(server.get(target, host).body, name)
        server.stop()

    def test_a_script_that_guards_nothing_is_named(self):
        self.write("typo.c", "static int RequestProc(void* request) { return 0; }")
        hosts = [{"name": "shop", "host": "shop.example", "devfile": "typo.c"}]
        said = f"static-only mode for host 'shop': {self.folder}/typo.c answers no requests, as"
        self.assertIn(said, self.start(devfile=PROBE, hosts=hosts).output)

    def test_only_a_lone_host_has_the_executables_folder_for_want_of_a_path(self):
        program = shutil.copy(BUILD / "cvn", self.folder)
        self.write("shop/index.html", "for sale")
        self.write("database", "secrets")
        shop = {"name": "shop", "host": "shop.example", "path": "shop"}
        for settings, found, said in [
            ({"hosts": [shop]}, False, "path= devfile=- disabled"),
            ({"hosts": [shop], "devfile": PROBE}, False, "path= devfile"),
            ({"hosts": [shop], "host_default": {}}, False, "path= devfile"),
            ({"hosts": [shop], "path": "."}, True, f"path={self.folder}"),
            ({}, True, f"so it serves the folder '{self.folder}'"),
        ]:
            with self.subTest(settings):
                config = self.configure(**{"path": "", **settings})
                server = self.launch(config, program=program).wait_for("[cvn] running")
                self.assertIn(said, server.output)
                self.assertEqual(server.get("/database", "10.0.0.1").status, 200 if found else 404)
                if "devfile" in settings:
                    self.assertEqual(server.get("/host", "10.0.0.1").body, b"default")
                if "hosts" in settings:
                    self.assertEqual(server.get("http://shop.example", "a").body, b"for sale")
                server.stop()

    def test_a_script_can_keep_a_connection_and_give_it_events_of_its_own(self):
        server = self.start(devfile=PROBE)
        client = server.connect().send(request("/echo"))
        self.assertEqual(client.input.read(5), b"ready")
        self.assertEqual(client.send(b"GET ").input.read(4), b"GET ")
        self.assertIn("generation finalized", server.stop())
        self.assertEqual(client.rest(), b"")

    def test_only_idle_connections_time_out(self):
        self.write("www/big", bytes(20_000_000))
        server = self.start(devfile=PROBE, idle_timeout=1000, workers=1)
        with self.stopped(server):  # It accepts all three at once, and then sleeps.
            silent, waiting = server.connect(), server.connect()
            sleeper = server.connect().send(request("/sleep"))
        server.wait_for("sleeping")
        self.assertEqual(waiting.get("/host").status, 200)  # Asked in time, though read late.
        self.assertEqual(sleeper.read().body, b"awake")

        slow = server.connect(receive_buffer=4096).send(request("/big"))
        self.assertEqual(server.connect().send(request("/stream")).rest(), b"first second")
        self.assertEqual(len(slow.read().body), 20_000_000)
        self.assertEqual((silent.rest(), sleeper.rest()), (b"", b""))

    def test_who_takes_nothing_of_a_response_is_cut_off(self):
        self.write("www/big", bytes(20_000_000))
        server = self.start(devfile=str(PROJECT / "examples/streams/streams.c"), idle_timeout=100)
        for deaf in [
            server.connect(receive_buffer=4096).send(request(target))
            for target in ["/big", "/numbers"]  # From a file, and from a script.
        ]:
            resets = select.poll()
            resets.register(deaf.socket, 0)
            self.assertTrue(resets.poll(PATIENCE * 1000))

    def test_who_still_reads_is_not_idle(self):
        self.write("www/big", bytes(10_000_000))
        server = self.start(idle_timeout=500)

        def reads_slowly_and_gets_the_next_answer():
            client = server.connect(receive_buffer=4096).send(request("/big") * 2)
            for _ in range(40):
                client.input.read(10_000)
                time.sleep(0.05)
            return len(client.rest()) > 10_000_000

        eventually(reads_slowly_and_gets_the_next_answer)  # Unless the client itself was held up.


unittest.main()
