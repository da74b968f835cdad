"""Many clients, rude clients, and stopping in the middle of it all."""
import re
import resource
import signal
import socket
import threading
import time
import unittest
from pathlib import Path

from harness import PLAIN, PROJECT, ServerTest, eventually, post, request

PROBE = str(PROJECT / "tests/probe.c")


class Load(ServerTest):
    def test_a_stop_finishes_what_is_under_way_and_gives_up_on_who_never_reads(self):
        limit = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
        resource.setrlimit(resource.RLIMIT_NOFILE, (limit, limit))
        self.write("www/big", bytes(10_000_000))  # More than the system takes at once.
        self.write("www/small", "small")
        server = self.start(devfile=PROBE, backlog=4096)
        idle = [
            self.enterContext(socket.create_connection(("127.0.0.1", self.port)))
            for _ in range(min(10_000, limit - 200))
        ]
        deaf = [
            server.connect(receive_buffer=4096).send(request(target) * 200)
            for target in ["/big", "/large"]
        ]
        halfway = server.connect().send(post("/all", bytes(1000))[:-1])
        reader = server.connect(receive_buffer=4096).send(request("/big"))
        reader.read(with_body=False)

        answered, wrong = threading.Semaphore(0), []

        def hammer():
            client = server.connect()
            try:
                while client.send(request("/small")).input.peek(1):
                    if (body := client.read().body) != b"small":
                        wrong.append(body)
                    answered.release()
            except ConnectionError:
                pass

        threads = [threading.Thread(target=hammer) for _ in range(4)]
        for thread in threads:
            thread.start()
        for _ in range(1000):
            self.assertTrue(answered.acquire(timeout=30))

        sleeper = server.connect().send(request("/sleep"))
        server.wait_for("sleeping").process.send_signal(signal.SIGTERM)
        asked = time.monotonic()
        self.assertEqual(sleeper.read().body, b"awake")
        self.assertEqual(len(reader.rest()), 10_000_000)
        self.assertEqual((halfway.rest(), idle[-1].recv(1)), (b"", b""))
        self.assertEqual(server.wait(), 0, server.output)
        self.assertGreater(time.monotonic() - asked, 9, f"{len(deaf)} clients were given no time")
        self.assertEqual(wrong, [])

    def test_a_script_that_hangs_keeps_nobody_out_and_does_not_outlive_a_stop(self):
        self.write("www/small", "small")
        server = self.start(devfile=PROBE)
        # A worker that is still busy with its start would pass the client on.
        threads = Path(f"/proc/{server.process.pid}/task")
        eventually(lambda: all("(sleeping)" in (each / "status").read_text()
                               for each in threads.iterdir()))
        hanging = server.connect().send(request("/hang"))
        server.wait_for("hanging")
        time.sleep(0.1)  # Clients who come with it may have been given to the same worker.
        for _ in range(20):
            self.assertEqual(server.get("/small").body, b"small")
        # The first client's worker is not the one that runs the timers.
        self.assertEqual(server.connect().send(request("/stream")).rest(), b"first second")
        uploads = [server.connect().send(post("/all", bytes(1_000_000))[:-1]) for _ in range(150)]
        self.assertEqual({each.send(b"\0").read().body for each in uploads}, {b"0 1000000"})
        server.wait_for(f"[cvn] RequestProc of {PROBE} hasn't returned for ")
        if PLAIN:  # The system gets the memory of the uploads back.
            status = Path(f"/proc/{server.process.pid}/status")
            resident = re.compile(r"RssAnon:\s+(\d+) kB")
            eventually(lambda: int(resident.search(status.read_text())[1]) < 100_000)
        asked = time.monotonic()
        server.process.terminate()
        self.assertEqual((server.wait(), hanging.rest()), (1, b""))
        self.assertGreater(time.monotonic() - asked, 9, "the script was given no time")
        said = "[cvn] a script doesn't return: ending without it\n[cvn] it is in "
        self.assertIn(said, server.output)
        place = server.output.split(said)[1]
        line = re.match(rf"{PROBE}:(\d+)\(RequestProc\)", place)[1]
        self.assertIn("zrtSleep(1000)", Path(PROBE).read_text().splitlines()[int(line) - 1])

    def test_many_calls_in_a_row_are_not_taken_for_one_that_hangs(self):
        server = self.start(devfile=PROBE, workers=1)
        clients = [server.connect() for _ in range(7)]
        for client in clients:
            client.get("/host")
        clients[0].send(request("/sleep"))
        eventually(lambda: server.output.count("sleeping") == 1)
        for client in clients[1:]:
            client.send(request("/sleep"))
        eventually(lambda: server.output.count("sleeping") == 2)  # The worker has read them all.
        server.process.terminate()
        self.assertEqual({client.read().body for client in clients}, {b"awake"})
        self.assertEqual(server.wait(), 0, server.output)

    def test_the_console_tells_when_nobody_gets_in(self):
        self.write("www/small", "small")
        allowed = (100, 100)
        server = self.launch(
            self.configure(),
            preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_NOFILE, allowed),
        ).wait_for("[cvn] running")
        clients = [server.connect() for _ in range(100)]
        server.wait_for("[cvn] a client can't get in: TCP accept failed (Too many open files)\n")
        for client in clients:
            client.close()
        self.assertEqual(server.get("/small").body, b"small")

    def test_a_second_signal_ends_the_process_at_once(self):
        # Under nohup, the server would go on ignoring it.
        self.addCleanup(signal.signal, signal.SIGHUP, signal.signal(signal.SIGHUP, signal.SIG_DFL))
        self.write("www/big", bytes(30_000_000))
        server = self.start()
        deaf = server.connect(receive_buffer=4096).send(request("/big"))
        deaf.read(with_body=False)
        server.process.send_signal(signal.SIGHUP)
        server.wait_for("[cvn] stopping")
        time.sleep(1.1)  # Any sooner, it would be the same request.
        server.process.send_signal(signal.SIGINT)
        self.assertEqual(server.wait(), -signal.SIGINT)


unittest.main()
