"""Reload after reload, good and bad, while clients of every kind keep asking."""
import os
import re
import signal
import socket
import subprocess
import threading
import time
import unittest
from collections import Counter
from pathlib import Path

from harness import PATIENCE, PLAIN, Client, eventually, request
from reloading import FAILED, ReloadTest, secure

LONG = "CVN_LONG_TESTS" in os.environ
RELOADS = 1500 if LONG else 18  # Every third is to fail.


class Endurance(ReloadTest):
    def setUp(self):
        super().setUp()
        protocols = ["https", "tcp", "tcps", "udp", "ws", "wss"]
        self.ports = {name: self.reserve_port() for name in protocols}
        self.services = [
            self.service(**self.with_tls(self.ports["https"]), idle_timeout=600_000),
            self.service("tcp", port=self.ports["tcp"], **self.with_tls(self.ports["tcps"])),
            self.service("ws", port=self.ports["ws"], **self.with_tls(self.ports["wss"])),
            self.service("udp", port=self.ports["udp"]),
        ]
        for each in self.services[1:]:
            each["class"] = each["name"]
        self.taken = self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]
        self.write("www/file", "content")
        self.write("broken.c", "#include <cvnbase.h>\nint main( {")

    def questions(self):
        """Each asks once, and says whether the answer was right."""
        datagrams = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        datagrams.settimeout(PATIENCE)
        datagrams.connect(("127.0.0.1", self.ports["udp"]))

        def https():
            return Client(self.ports["https"], secure=secure())

        def kept(client, target, answers):
            return lambda: client.get(target).body in answers

        def line(client):
            client.input.readline()
            return lambda: client.send(b"a\n").input.readline() == b"1a\n"

        def websocket(client):
            fields = (
                "Host: test\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                f"Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: {'A' * 22}==\r\n"
            )
            client.send(request("/", fields=fields)).read()
            return lambda: client.send(b"\x81\x80mask").input.read(3) == b"\x81\x011"

        return {
            "ws": websocket(Client(self.ports["ws"])),
            "wss": websocket(Client(self.ports["wss"], secure=secure())),
            "http": kept(self.server.connect(), "/version", b"123456789"),
            "https": kept(https(), "/file", [b"content"]),
            "refresh": kept(https(), "/refresh?web", [b"1"]),
            "another refresh": kept(self.server.connect(), "/refresh?web", [b"1"]),
            "new http": lambda: self.server.get("/file").body == b"content",
            "new https": lambda: https().get("/version").status == 200,
            "tcp": line(Client(self.ports["tcp"])),
            "tcps": line(Client(self.ports["tcps"], secure=secure())),
            "udp": lambda: datagrams.send(b"a") and datagrams.recv(10).endswith(b"a"),
        }

    def reload_many(self, count):
        mistakes = [{"devfile": "broken.c"}, {"class": "none"}, {"port": self.taken}]
        for turn in range(count):
            self.write_script(turn % 9 + 1)
            if turn % 3 == 1:
                mistaken = self.service("more", **mistakes[turn // 3 % 3])
                self.write_services(*self.services, mistaken)
                self.assertEqual(self.outcome(self.submit()).state, FAILED)
            else:
                self.write_services(*self.services)
                self.reload("/all" if turn % 3 else "/server?web")
                self.assertEqual(int(self.control.get("/version").body), turn % 9 + 1)

    def under_load(self, questions, count):
        done, answers = threading.Event(), {name: Counter() for name in questions}

        def keep_asking(name):
            while not done.is_set() or not answers[name]:
                try:
                    answers[name][bool(questions[name]())] += 1
                except Exception as error:
                    answers[name][repr(error)] += 1
                time.sleep(0.001)

        threads = [threading.Thread(target=keep_asking, args=[name]) for name in questions]
        for thread in threads:
            thread.start()
        try:
            self.reload_many(count)
        finally:
            done.set()
            for thread in threads:
                thread.join()
        self.assertTrue(all(set(each) == {True} for each in answers.values()), answers)

    def usage(self):
        """Once no old generation is left but the first of "tcp" and "ws", which have clients."""

        def living():
            count = self.server.output.count
            begun = count("script loaded") + count("script compile failed:")
            return begun - count("generation finalized")

        eventually(lambda: living() == len(self.services) + 2)
        process = Path(f"/proc/{self.server.process.pid}")
        code = re.findall(r"^(\w+)-(\w+) rwxp", (process / "maps").read_text(), re.M)
        return {
            "descriptors": len(os.listdir(process / "fd")),
            "code": sum(int(end, 16) - int(start, 16) for start, end in code),
            "blocks": int(self.control.get("/blocks").body),
            "resident": int(re.search(r"RssAnon:\s*(\d+)", (process / "status").read_text())[1]),
        }

    def start_wrk(self):
        origins = [f"http://127.0.0.1:{self.port}", f"https://127.0.0.1:{self.ports['https']}"]
        return [
            subprocess.Popen(
                ["wrk", "-t1", "-c8", "-d1h", "--timeout=60s", *options, f"{origin}/version"],
                stdout=subprocess.PIPE,
                text=True,
            )
            for origin in origins
            for options in [[], ["-H", "Connection: close"]]
        ]

    def test_nothing_is_lost_and_nothing_is_left_behind(self):
        self.start_services(*self.services)
        questions = self.questions()
        self.under_load(questions, 9)
        before = self.usage()
        loads = self.start_wrk() if LONG else []
        for each in loads:
            self.addCleanup(each.kill)
        self.under_load(questions, RELOADS)
        for each in loads:
            each.send_signal(signal.SIGINT)
            report = each.communicate()[0]
            print(re.search(r"\d+ requests in \S+", report)[0])
            self.assertNotRegex(report, "Socket errors|Non-2xx")

        # The caches of the heap and of the workers fill up, closed sockets linger for a moment, and a
        # script is unloaded just after its last line. Each of the two workers may keep a file open.
        most = {"descriptors": before["descriptors"] + 2, "code": before["code"]}
        eventually(lambda: all(self.usage()[name] <= limit for name, limit in most.items()))
        after = self.usage()
        print(before, after)
        self.assertLess(after["blocks"], before["blocks"] + 500)
        if PLAIN:
            self.assertLess(after["resident"], before["resident"] + 20_000)
        output = self.server.stop()
        self.assertEqual(output.count("> init"), output.count("> unit"))


unittest.main()
