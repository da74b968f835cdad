"""Replacing scripts and servers while they run."""
import fcntl
import os
import pty
import re
import resource
import shutil
import signal
import socket
import subprocess
import termios
import time
import unittest
from contextlib import suppress
from unittest.mock import ANY

from harness import BUILD, PATIENCE, PLAIN, PROJECT, Client, eventually, request
from reloading import FAILED, PREPARING, SUCCEEDED, SUPERSEDED, ReloadTest

SLOW_TO_CLOSE = """
static znetstream* stream;
static void opened(znetstream* stream, ptr data) {
  static char zeros[1000000];
  zrtNetSocketSet(zrtNetStreamSocket(stream), ZNET_OPTION_SEND_BUFFER, 4096);
  zrtNetStreamSend(stream, zeros, sizeof zeros);
  puts("> ready");
}
static void closed(znetstream* stream, znetresult result, const zerror* error, ptr data) {
  zrtNetStreamDestroy(stream);
  puts("> closed");
}
void ServiceInit(CVN_HostInfo* host) {
  znetstreamevents events = {.Open = opened, .Close = closed};
  znetaddr peer;
  zrtNetAddrParse(&peer, "127.0.0.1", PORT);
  stream = zrtNetStreamConnect(host->Server->Engine, &peer, 0, NULL, &events, NULL);
}
void ServiceUnit(CVN_HostInfo* host) { zrtNetStreamClose(stream); }
"""

LEFT_OPEN = """
static void hearUdp(znetudp* udp, const znetudpmessage* message, ptr data) {
  puts("> heard udp");
  zrtNetUdpClose(udp);
  zrtNetUdpDestroy(udp);
}
static bool hearTcp(znetlistener* listener, znetstream* stream, ptr data) {
  puts("> heard tcp");
  zrtNetListenerClose(listener);
  zrtNetListenerDestroy(listener);
  return false;
}
static bool refuse(ptr data, const ztlsserverrequest* request, ztlsserverchoice* choice) {
  return false;
}
static void hearTls(ztlslistener* listener, const zerror* error, ptr data) {
  puts("> heard tls");
  zrtTlsListenerClose(listener);
  zrtTlsListenerDestroy(listener);
}
static bool hearServer(znetserver* server, size_t endpoint, znetstream* stream, ptr data) {
  puts("> heard server");
  zrtNetServerClose(server);
  zrtNetServerDestroy(server);
  return false;
}
void ServiceInit(CVN_HostInfo* host) {
  znetengine* engine = host->Server->Engine;
  znetaddr any, udp, tcp, tls, server;
  ztlslistenerconfig config;
  znetserverconfig serverConfig;
  zrtTlsListenerConfigInit(&config);
  zrtNetServerConfigInit(&serverConfig);
  zrtNetAddrLoopback(&any, ZNET_FAMILY_IPV4, 0);
  serverConfig.Listen.Address = config.Listen.Address = any;
  config.Tls.Select = refuse;
  znetudpevents udpEvents = {.Receive = hearUdp};
  znetlistenerevents tcpEvents = {.Accept = hearTcp};
  ztlslistenerevents tlsEvents = {.HandshakeError = hearTls};
  znetserverevents serverEvents = {.Accept = hearServer};
  zrtNetUdpLocal(zrtNetUdpBind(engine, &any, 0, NULL, &udpEvents, NULL), &udp);
  zrtNetListenerLocal(zrtNetListen(engine, &config.Listen, &tcpEvents, NULL, NULL), &tcp);
  zrtTlsListenerLocal(zrtTlsListenerStart(engine, &config, &tlsEvents, NULL, NULL), &tls);
  zrtNetServerLocal(zrtNetServerStart(engine, &serverConfig, &serverEvents, NULL, NULL), 0, &server);
  printf("> ready on %d %d %d %d\\n", udp.Port, tcp.Port, tls.Port, server.Port);
}
"""

# Goes from worker to worker, while its script waits to be unloaded.
FORGOTTEN_TIMER = """
static znetengine* engine;
static int left = 6;
static void tick(znetworker* worker, uint64 id, znetresult result, ptr data) {
  if (result == ZNET_RESULT_CLOSED) puts("> closed");
  else if (--left) zrtNetEngineAfter(engine, zrtNetWorkerIndex(worker) + 1, PERIOD, tick, data);
  else puts("> last tick");
}
void ServiceInit(CVN_HostInfo* host) {
  engine = host->Server->Engine;
  puts("> ready");
}
void ServiceUnit(CVN_HostInfo* host) { zrtNetEngineAfter(engine, 0, PERIOD, tick, host); }
"""

LAST_LEASE = """
static void late(znetworker* worker, uint64 id, znetresult result, ptr server) {
  cvnServerRelease(server);
  zrtSleep(100);
  puts("> returning");
}
void ServiceInit(CVN_HostInfo* host) { puts("> ready"); }
void ServiceUnit(CVN_HostInfo* host) {
  zrtNetEngineAfter(host->Server->Engine, 0, 200000, late, cvnServerRetain(host->Server));
}
"""

LAST_TASK = """
static void nap(znetworker* worker, ptr data) { zrtSleep(300); }
static void work(znetworker* worker, ptr data) { puts("> task"); }
bool ServiceSwap(CVN_HostInfo* host, zvalue** value) {
  zrtNetEnginePost(host->Server->Engine, 0, nap, NULL);
  zrtNetEnginePost(host->Server->Engine, 0, work, NULL);
  return true;
}
void ServiceInit(CVN_HostInfo* host) { puts("> ready"); }
void ServiceUnit(CVN_HostInfo* host) { puts("> unit"); }
"""

# Asks for another reload at once, and holds up the worker that is to close the old listener.
GOES_BACK = """
#include <cvnbase.h>
#include <stdio.h>
static volatile bool napping;
static void nap(znetworker* worker, ptr data) {
  napping = true;
  zrtSleep(600);
}
void ServiceInit(CVN_HostInfo* host) {
  if (rename("FOLDER/back.json", "FOLDER/cvn.json") != 0) return;
  zrtNetEnginePost(host->Server->Engine, 0, nap, NULL);
  while (!napping) zrtSleep(1);
  cvnReloadServer("b");
}
"""


def fingerprint(*pieces):
    value = 0xCBF29CE484222325
    for byte in b"".join(pieces):
        value = (value ^ byte) * 0x100000001B3 % 2**64
    return value


class Reload(ReloadTest):
    def begin_request(self, client):
        """The server has read its head, and waits for two bytes of body."""
        fields = "Host: test\r\nContent-Length: 2\r\nExpect: 100-continue\r\n"
        self.assertEqual(client.send(request("/version", "POST", fields)).read().status, 100)
        return client

    def test_the_new_script_takes_over_the_port_the_connections_and_a_value(self):
        server = self.start_services(self.service())
        idle = server.connect()
        self.assertEqual(idle.get("/version").body, b"1")
        added = {"name": "b", "host": "b", "devfile": "site.c"}  # It answers, so it needs no files.
        self.write_services(self.service(host_default={"name": "renamed"}, hosts=[added]))
        for version, what, target in [
            (2, "/all", "all"),
            (3, "/server?web", "server:web"),
            (4, "/host?renamed", "host:web/renamed"),
        ]:
            self.write_script(version)
            files = [self.folder / "cvn.json", self.folder / "site.c"]
            revision = fingerprint(*(bytes(each) + each.read_bytes() for each in files))
            self.assertEqual(self.reload(what), (SUCCEEDED, target, revision, "active"))
            self.wait_until_finalized(version - 1)  # The idle connection does not hold it.
        answers = [int(idle.get(each).body) for each in ["/version", "/ancestors", "/bound"]]
        self.assertEqual(answers, [4, 3, self.port])
        self.assertEqual(idle.get("/ancestors", "b").body, b"2")
        self.assertIn("http prepared on", server.output)
        self.assertIn("'web': candidate active on retained listener; old generation", server.stop())
        order = [
            "init 1", "init 2", "init 2", "unit 1", "init 3", "init 3", "unit 2", "unit 2",
            "init 4", "init 4", "unit 3", "unit 3", "unit 4", "unit 4",
        ]
        self.assertEqual([line.replace(" web", "") for line in self.said()], order)

    def test_whatever_can_still_reach_the_old_script_keeps_it(self):
        server = self.start_services(self.service())
        halfway = self.begin_request(server.connect())
        slow = server.connect(receive_buffer=4096).send(request("/lent"))
        slow.read(with_body=False)
        taken_over = server.connect()
        taken_over.get("/keep")
        lease = self.control.get("/lease?web").body.decode()
        self.write_script(2)
        self.reload()
        self.assertEqual(halfway.send(b"ab").read().body, b"1")
        self.assertEqual(halfway.get("/version").body, b"2")
        taken_over.reset()
        time.sleep(0.1)
        self.assertNotIn("unit web 1", self.said())
        self.assertEqual(slow.input.read(1_000_000), b"1" * 1_000_000)
        server.wait_for("> unit web 1")
        time.sleep(0.1)
        self.assertNotIn("finalized", server.output)
        self.assertEqual(self.control.get(f"/release?{lease}").body, b"default")
        self.wait_until_finalized(1)

    def start_another(self, terminal=None):
        def adopt_terminal():
            if terminal:
                os.setsid()
                fcntl.ioctl(terminal, termios.TIOCSCTTY, 0)

        command = [BUILD / "cvn", self.folder / "cvn.json"]
        process = self.enterContext(subprocess.Popen(
            command, stdin=terminal, stdout=subprocess.PIPE, text=True, preexec_fn=adopt_terminal))
        self.addCleanup(process.kill)
        return process

    def test_a_start_that_never_ends_is_named_and_does_not_outlive_a_stop(self):
        server = self.start_services(self.service())
        self.write_script(2, 'while (puts("> starting")) zrtSleep(1000);')
        self.submit()
        server.wait_for("> starting")
        line = f"[cvn] the next reload has to wait: ServiceInit of {self.folder}/site.c"
        eventually(lambda: self.submit() and line in server.output)

        window, terminal = pty.openpty()
        first = self.start_another(terminal)
        os.close(terminal)
        eventually(lambda: "> starting" in first.stdout.readline())
        os.mkfifo(self.folder / "endless.h")
        self.write("site.c", '#include "endless.h"')
        compiling = self.start_another()
        with open(self.folder / "endless.h", "w") as header:  # Waits until the compiler reads it.
            os.close(window)  # Which sends a SIGHUP.
            for process in [server.process, compiling]:
                process.terminate()
            print(file=header, flush=True)  # The thread sanitizer holds signals back during a read.
            ends = [server.wait(), first.wait(PATIENCE), compiling.wait(PATIENCE)]
        self.assertEqual(ends, [1, 1, 1])
        for output in [server.output, first.stdout.read()]:
            self.assertRegex(output, r"\[cvn\] it is in .*/site.c:\d+\(ServiceInit\)")

    def replace_script(self, source):
        """Runs this on a virtual host of a second server, which a reload then takes away."""
        self.write("last.c", f"#include <cvnbase.h>\n#include <stdio.h>\n{source}")
        host = {"name": "h", "host": "h", "path": "www", "devfile": "last.c"}
        other = self.service("b", port=self.reserve_port(), hosts=[host])
        self.start_services(self.service(), other).wait_for("> ready")
        self.write_services(self.service())
        self.reload()

    def test_a_stream_that_is_slow_to_close_keeps_its_script(self):
        listener = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        self.replace_script(SLOW_TO_CLOSE.replace("PORT", str(listener.getsockname()[1])))
        self.wait_until_finalized(1)
        time.sleep(0.1)
        with listener.accept()[0] as peer, peer.makefile("rb") as received:
            self.assertEqual(len(received.read()), 1_000_000)
        self.server.wait_for("> closed").wait_for("finalized: server 'b'")

    def test_each_socket_that_was_left_open_keeps_its_script(self):
        self.replace_script(LEFT_OPEN)
        self.wait_until_finalized(1)
        ports = re.search(r"> ready on (.*)", self.server.output)[1].split()
        for name, port in zip(["udp", "tcp", "tls", "server"], ports, strict=True):
            time.sleep(0.5)
            kind = socket.SOCK_DGRAM if name == "udp" else socket.SOCK_STREAM
            with socket.socket(type=kind) as client, suppress(ConnectionError):
                client.connect(("127.0.0.1", int(port)))
                client.send(b"still there?")
            self.server.wait_for(f"> heard {name}\n")
        self.server.wait_for("finalized: server 'b'")

    def test_a_timer_keeps_the_code_that_it_calls(self):
        self.replace_script(f"#define PERIOD 100000\n{FORGOTTEN_TIMER}")
        self.server.wait_for("> last tick").wait_for("finalized: server 'b'")

    def test_a_timer_that_the_process_ends_still_finds_its_code(self):
        self.replace_script(f"#define PERIOD 3600000000ull\n{FORGOTTEN_TIMER}")
        time.sleep(0.1)
        self.assertIn("> closed\n", self.server.stop())

    def test_a_callback_may_give_back_the_last_lease_on_its_own_code(self):
        self.replace_script(LAST_LEASE)
        self.server.wait_for("> returning").wait_for("finalized: server 'b'")

    def test_what_a_script_has_posted_to_a_worker_comes_before_its_end(self):
        self.write("last.c", f"#include <cvnbase.h>\n#include <stdio.h>\n{LAST_TASK}")
        other = self.service("b", port=self.reserve_port(), devfile="last.c")
        server = self.start_services(self.service(), other)
        self.reload("/server?b")
        server.wait_for("finalized: server 'b'")
        self.assertEqual([line for line in self.said() if " " not in line][-2:], ["task", "unit"])

    def test_connections_of_replaced_scripts_time_out_and_end_with_the_process(self):
        other = self.reserve_port()
        impatient = self.service("b", port=other, idle_timeout=300)
        server = self.start_services(self.service(), impatient)
        clients = [server.connect(), eventually(lambda: self.keep(other))]
        clients[0].get("/keep")
        self.reload()
        self.assertEqual(clients[1].rest(), b"")
        server.wait_for("> unit b 1").stop()
        self.assertEqual(clients[0].rest(), b"")

    def keep(self, port):
        """A connection that the script has taken over, unless it timed out before that."""
        client = Client(port).send(request("/keep"))
        return client.input.peek(1) and client.read() and client

    def test_servers_are_added_moved_and_removed(self):
        first, second = self.reserve_port(), self.reserve_port()
        self.start_services(self.service())
        self.write_services(self.service(), self.service("b", port=first))
        self.assertEqual(self.outcome(self.submit("/server?b")).message, "server not found")
        self.reload()
        idle, halfway = Client(first), Client(first)
        self.assertEqual([each.get("/ancestors").body for each in (idle, halfway)], [b"0", b"0"])
        self.begin_request(halfway)

        self.write_services(self.service(), self.service("b", port=second))
        self.reload("/server?b")
        self.assertEqual(idle.rest(), b"")
        self.assertEqual(halfway.send(b"ab" + request("/version")).read().body, b"1")
        self.assertEqual(halfway.rest(), b"")
        moved = Client(second)
        self.assertEqual(moved.get("/ancestors").body, b"1")

        self.write_services(self.service(), self.service("b", port=second, enabled=False))
        self.reload()
        self.assertEqual(moved.rest(), b"")
        self.write_services(self.service())
        self.assertIn("use reload-all", self.outcome(self.submit("/server?b")).message)
        self.reload()
        self.wait_until_finalized(6)
        for port in first, second:
            self.assertRaises(ConnectionError, socket.create_connection, ("127.0.0.1", port))

    def test_a_port_can_be_taken_again_by_the_very_next_reload(self):
        here = self.service("b", port=self.reserve_port(), devfile="back.c")
        self.write("back.c", GOES_BACK.replace("FOLDER", str(self.folder)))
        self.start_services(self.service(), here)
        self.write_services(self.service(), here).rename(self.folder / "back.json")
        self.write_services(self.service(), {**here, "port": self.reserve_port()})
        self.assertEqual(self.outcome(self.submit()).message, "active")
        self.assertEqual(self.outcome(2).message, "active")

    def test_an_app_keeps_the_port_that_it_was_given(self):
        app = {"class": "app", "name": "app", "path": "www", "devfile": "site.c"}
        server = self.start_services(self.service(), app)
        port = int(re.search(r"'app' http bound on 127.0.0.1:(\d+)", server.output)[1])
        client = Client(port)
        self.write_services(self.service(), {**app, "window": {"width": 1}})
        self.reload()
        self.assertEqual(int(client.get("/bound").body), port)
        self.assertIn("app 'app': window fields changed; restart required", server.output)

    def test_a_reload_that_fails_changes_nothing(self):
        self.write("broken.c", "int main( {")
        self.write("own.c", "")
        taken = self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]
        host = {"name": "h", "host": "h", "path": "www", "devfile": "site.c"}
        api = {"name": "api", "host": "api", "devfile": "site.c"}
        web = self.service(hosts=[host, api], **self.with_tls(self.reserve_port()))
        bare = {**web, "hosts": [{**host, "devlang": "C"}, api]}
        own = {"class": "custom", "name": "own", "devfile": "own.c", "setting": 1}
        spare = self.service("b", port=self.reserve_port())
        server = self.start_services(web, own)
        self.write_script(2)
        for what, services, message in [
            ("/all", [web, own, {}], "field 'class' must be"),
            ("/all", [web, own, {**spare, "devfile": "broken.c"}], "script compile failed"),
            ("/all", [bare, own, spare, {**spare, "name": "c", "port": taken}], "listen failed"),
            ("/all", [web, own, {**spare, "path": "absent"}], "cannot open static root"),
            ("/all", [web, own, {"class": "tcp", "name": "t", "port": 1}], "requires devfile"),
            ("/all", [{**web, "devfile": "own.c"}, own], f"{self.folder}/own.c exports none"),
            ("/all", [{**web, "hosts": [{**host, "devfile": "own.c"}]}, own], "'h' would lose its"),
            ("/all", [{**web, "hosts": [], "path": ""}, own], "would newly serve the folder"),
            ("/all", [{**web, "hosts": [{"name": "n", "host": "n"}]}, own], "'n' has no 'path'"),
            ("/all", [{**web, "hosts": [{**api, "devfile": ""}]}, own], "'api' has no 'path'"),
            ("/all", [{**web, "backlog": 7}, own], "immutable listener field 'backlog'"),
            ("/all", [{**web, "recv_limit": 70_000}, own], "immutable listener field 'recv_limit'"),
            ("/all", [{**web, "port_tls": taken}, own], "immutable listener field 'port_tls'"),
            ("/server?web", [{**web, "class": "app"}], "immutable listener field 'class'"),
            ("/all", [web, {**own, "setting": 2}], "custom server topology/config changed"),
            ("/all", [web, {**own, "devfile": "site.c"}], "topology/config changed"),
            ("/all", [web], "removing custom server requires restart"),
            ("/server?own", [web, own], "server class cannot reload online"),
            ("/server?web", [{**own, "name": "web"}], "custom server has no online"),
            ("/host?h", [self.service(), own], "target host no longer exists"),
        ]:
            with self.subTest(message):
                self.write_services(*services)
                result = self.outcome(self.submit(what))
                self.assertEqual(result.state, FAILED)
                self.assertIn(message, result.message)
        self.write_services(web, own, workers=3)
        self.assertIn("engine.workers changed", self.outcome(self.submit()).message)
        (self.folder / "cvn.json").unlink()
        self.assertIn("config snapshot read failed: can't", self.outcome(self.submit()).message)
        self.assertRegex(server.output, r"can't read \S+/cvn.json: .*\(No such file or directory\)")
        self.assertEqual((server.get("/version").body, self.said()), (b"1", ["init web 1"] * 3))

        # But a host may do without a script.
        self.write_services(bare, own, spare)
        for _ in range(2):
            self.reload()
        self.assertEqual(server.output.count("custom ready"), 1)
        self.assertEqual(re.findall("host '(.*)' of .* has lost its", server.output), ["h"])

    def test_a_new_script_that_cannot_serve_leaves_all_to_the_old_ones(self):
        other = self.service("b", port=self.reserve_port(), devfile="b.c")
        self.write_script(1, name="b.c")
        server = self.start_services(self.service(), other)
        self.write_script(2)
        self.write_script(2, 'cvnInitFail(host, "no %s", "ink")', "b.c")
        problem = "host 'default' ServiceInit failed: no ink"
        self.assertEqual(self.outcome(self.submit()), (FAILED, "all", ANY, problem))
        server.wait_for("> unit web 2").wait_for("> unit b 2")
        self.assertEqual(server.get("/version").body, b"1")
        self.write_script(3, name="b.c")
        self.reload()
        self.assertEqual(server.get("/ancestors").body, b"1")
        server.stop()
        self.assertCountEqual(self.said(), [
            f"{what} {script}" for what in ("init", "unit")
            for script in ("web 1", "b 1", "web 2", "b 2", "web 2", "b 3")
        ])

    def test_what_a_shortage_of_descriptors_hides_is_not_called_missing(self):
        self.write("www/file", "content")
        self.write("acme-store/account", "")  # Which the server lists, to know what is secret.
        program = shutil.copy(BUILD / "cvn", self.folder)
        server = self.start_services(self.service(), program=program)
        process = server.process.pid
        self.control.get("/version")  # It has been accepted.

        def leave(count):
            used = {int(name) for name in os.listdir(f"/proc/{process}/fd")}
            limit = [number for number in range(200) if number not in used][count]
            resource.prlimit(process, resource.RLIMIT_NOFILE, (limit, 200))

        leave(0)
        self.assertEqual(self.control.get("/file").status, 503)
        leave(1)
        self.assertEqual(self.control.get("/file").status, 503)
        self.assertEqual(self.outcome(self.submit()).state, FAILED)
        self.assertIn("[tcc] Too many open files\n", server.output)
        leave(50)
        self.assertEqual(self.control.get("/file").body, b"content")
        self.reload()

    def test_no_allocation_that_fails_does_harm(self):
        """ServiceInit runs on the reload thread, and so can doom an allocation of the next one."""
        spare = self.reserve_port()
        server = self.start_services(self.service())
        successes = 0
        for count in range(0, 10_000, 1 if PLAIN else 7):
            self.write_services(self.service())
            self.write_script(1, f"zrtMemDebugFailAfter({count})")
            self.reload()
            self.write_services(self.service(), self.service("b", port=spare, devfile=""))
            self.write_script(2, "zrtMemDebugFailClear()")
            before = len(server.output)
            succeeded = self.outcome(self.submit()).state == SUCCEEDED
            if not succeeded:
                self.assertRegex(server.output[before:], "reload.* (failed|rejected|refused)")
            self.assertEqual(server.get("/version").body, b"2" if succeeded else b"1")
            successes = successes + 1 if succeeded else 0
            if successes == 5:  # Single failures can be made up for.
                break
        self.assertGreater(count, 50)
        server.stop()
        said = self.said()
        self.assertEqual(said.count("init web 2"), said.count("unit web 2"))

    def hold_a_reload(self):
        """Starts one that waits for its configuration, and returns a way to let it go on."""
        config = self.folder / "cvn.json"
        text = config.read_text()
        config.unlink()
        os.mkfifo(config)
        number = self.submit("/server?web")
        pipe = config.open("w")
        self.write("next.json", text).rename(config)
        return number, lambda: (pipe.write(text), pipe.close())

    def test_newer_requests_replace_older_ones(self):
        self.start_services(self.service())
        running, release = self.hold_a_reload()
        self.assertEqual(self.query(running).state, PREPARING)
        others = [self.submit(f"/server?{n}") for n in range(64)]
        self.assertEqual(others, list(range(2, 66)))
        self.assertEqual((self.submit("/server?more"), self.submit("/server?0")), (0, 66))
        replaced = (SUPERSEDED, "server:0", 0, "superseded by newer desired state")
        self.assertEqual(self.query(2), replaced)
        last = self.submit()
        self.assertEqual({self.query(each).state for each in others}, {SUPERSEDED})
        release()
        self.assertEqual(self.outcome(running).message, "superseded before publication")
        self.assertEqual(self.outcome(last).state, SUCCEEDED)
        self.assertEqual(self.said().count("init web 1"), 2)
        self.assertEqual(self.query(last + 256).state, 0)
        dropped = re.findall(r"reload dropped \((.*)\): (.*)", self.server.output)
        self.assertEqual((dropped[0], dropped[-1], len(dropped)), (
            ("server:0", "superseded by newer desired state"),
            ("server:web", "superseded before publication"), 66))
        self.assertIn("reload refused: too many others wait", self.server.output)

    def test_a_client_that_comes_before_its_server_runs_waits(self):
        other = self.reserve_port()
        self.start_services(self.service())
        self.write_services(self.service(), self.service("b", port=other, devfile="slow.c"))
        gate = self.folder / "gate"
        self.write_script(2, f'while (!zrtFileExists("{gate}")) zrtSleep(5)', "slow.c")
        self.submit()
        self.server.wait_for("> init b 2")
        early = Client(other).send(request("/version"))
        time.sleep(0.05)
        gate.touch()
        self.assertEqual(early.read().body, b"2")

    def test_a_folder_is_deployed_by_swapping_a_link(self):
        for release in "ab":
            self.write(f"{release}/index.html", release)
            self.write_script(1, name=f"{release}/site.c")
        (self.folder / "current").symlink_to("a")
        server = self.start_services(self.service(path="current", devfile="current/site.c"))
        (self.folder / "link").symlink_to("b")
        (self.folder / "link").rename(self.folder / "current")
        self.reload()
        self.assertEqual((server.get("/").body, server.get("/site.c").status), (b"b", 404))

    def test_a_site_hides_the_scripts_that_run_and_those_to_come(self):
        other = self.service("b", port=self.reserve_port(), **{"class": "tcp"})
        server = self.start_services(self.service(path="."), other)
        self.write_script(2, name="new.c")
        self.assertEqual(server.get("/new.c").status, 200)
        self.write_services(
            self.service(path=".", devfile="new.c"), {**other, "devfile": "absent.c"}
        )
        self.assertEqual(self.outcome(self.submit()).state, FAILED)
        self.write_script(3)  # As an editor saves it.
        self.assertEqual(server.get("/site.c").status, 404)
        self.write_services(self.service(path="."), {**other, "devfile": "new.c"})
        self.reload("/server?b")
        self.assertEqual([server.get(each).status for each in ("/new.c", "/site.c")], [404, 404])

    def test_the_examples_reload_on_a_signal_and_on_a_change(self):
        for name in ["on_hangup", "on_change"]:
            script = str(PROJECT / f"examples/reload/{name}.c")
            server = self.start_services(
                self.service(), {"class": "custom", "name": "reloader", "devfile": script}
            )
            time.sleep(0.02)  # Files are stamped from a coarse clock.
            self.write_script(2)
            if name == "on_hangup":
                server.process.send_signal(signal.SIGHUP)
            eventually(lambda: self.control.get("/version").body == b"2")
            server.stop()

    def test_a_signal_to_reload_may_come_before_the_servers_run(self):
        self.write("early.c", "#include <cvnbase.h>\n#include <signal.h>\n#include <unistd.h>\n"
                   "void ServiceInit(CVN_HostInfo* host) { kill(getpid(), SIGHUP); }")
        scripts = {"early": "early.c", "reloader": str(PROJECT / "examples/reload/on_hangup.c")}
        custom = [{"class": "custom", "name": name, "devfile": script}
                  for name, script in scripts.items()]
        self.start_services(self.service(), *custom).wait_for("reload all: revision")

    def test_a_stop_may_come_at_any_moment(self):
        for delay in range(0, 12, 1 if PLAIN else 3):
            server = self.start_services(self.service())
            self.write_script(2, "cvnReloadAll()")
            self.submit()
            time.sleep(delay * 0.003)
            output = server.stop()
            self.assertEqual(output.count("> init"), output.count("> unit"))
            self.assertEqual(output.count("script loaded"), output.count("generation finalized"))


unittest.main()
