"""The examples, used as their comments say."""
import base64
import contextlib
import hmac
import json
import os
import re
import shutil
import signal
import socket
import sqlite3
import ssl
import subprocess
import threading
import time
import unittest

from harness import (BUILD, MAY_LEAK, PATIENCE, PLAIN, PROJECT, Client, eventually, frame, post,
                     request, upgrade)
from reloading import ReloadTest, secure

P256 = "ec -pkeyopt ec_paramgen_curve:P-256"


class Page(Client):
    """A WebSocket for short texts. Once its ping is answered, the script has it."""

    def __init__(self, port, target="/", **options):
        super().__init__(port, **options)
        assert self.send(upgrade(target=target)).read().status == 101
        assert self.send(frame(0x89, b"")).receive() == ""

    def receive(self):
        return self.input.read(self.input.read(2)[1]).decode()


class Accepted(Client):
    """The far end of a connection that the server has made."""

    def __init__(self, listener):
        self.socket = listener.accept()[0]
        self.socket.settimeout(PATIENCE)
        self.input = self.socket.makefile("rb")


class Examples(ReloadTest):
    def make_identity(self, name):
        """With whole paths, since a copy stands in a folder of its own."""
        files = super().make_identity(name).items()
        return {setting: str(self.folder / file) for setting, file in files}

    def copy(self, name, which=0, **settings):
        """The server stands beside the copy, and takes free ports for those from 8080 on. The settings
        are for the service at that place in cvn.json."""
        databases = shutil.ignore_patterns(".*.db*")  # of whoever has tried the example
        shutil.copytree(PROJECT / "examples", self.folder / "examples", ignore=databases)
        self.site = self.folder / "examples" / name
        self.program = shutil.copy(BUILD / "cvn", self.site)
        self.ports = [self.port] + [self.reserve_port() for _ in range(5)]
        config = json.loads((self.site / "cvn.json").read_text())
        for service in config["services"]:
            service["port"] = self.ports[max(service.get("port", 0) - 8080, 0)]
        config["services"][which].update(settings, ip="127.0.0.1")
        config["engine"] = {"workers": 2}
        (self.site / "cvn.json").write_text(json.dumps(config))
        return self

    def serve(self, **options):
        return self.launch(program=self.program, **options).wait_for("[cvn] running")

    def test_the_guestbook_keeps_its_notes_and_pushes_them(self):
        port = self.reserve_port()
        other = {"name": "other", "host": "b.test", "path": "www", "devfile": "site.c",
                 "database": ".other.db"}
        server = self.copy("site", hosts=[other], **self.with_tls(port)).serve()
        with contextlib.closing(sqlite3.connect(self.site / ".guestbook.db")) as database:
            database.execute("CREATE TRIGGER refuse BEFORE INSERT ON notes "
                             "WHEN new.text = 'unsaved' BEGIN SELECT RAISE(ABORT, ''); END")
        pages = [Page(self.port, "/live") for _ in range(3)] + [Page(port, "/live", secure=secure())]
        for origin, status in [("https://TEST", 101), ("https://other", 403), ("null", 403)]:
            stranger = server.connect().send(upgrade(f"Origin: {origin}\r\n", target="/live"))
            self.assertEqual(stranger.read().status, status)
        long = json.dumps({"text": "é" * 500}).encode()
        for note, status in [
            (post("/api/notes", '{"text": "<café> au lait"}'.encode()), 201),
            (post("/api/notes", b"["), 400),
            (post("/api/notes", b'{"text": "%s"}' % (b"x" * 501)), 400),
            (post("/api/notes", b'{"text": "unsaved"}'), 500),
            (post("/api/notes", bytes(4097)), 413),
            (request("/api/notes", "POST", "Host: test\r\nTransfer-Encoding: chunked\r\n")
             + b"".join(b"1\r\n%c\r\n" % byte for byte in long) + b"0\r\n\r\n", 201),
        ]:
            self.assertEqual(server.connect().send(note).read().status, status)
        for page in pages:
            self.assertEqual(json.loads(page.receive())[0]["text"], "<café> au lait")
        self.assertEqual(server.get("/api/notes", "b.test").body, b"[]")
        server.stop()

        packed = self.folder / "packed/guestbook"
        packed.parent.mkdir()
        os.remove(self.program)
        subprocess.run([BUILD / "cvn", "pack", self.site, "-o", packed], check=True)
        (self.site / ".guestbook.db").rename(packed.with_name(".guestbook.db"))
        server = self.launch(program=packed).wait_for("[cvn] running")
        client = server.connect()
        self.assertEqual(client.send(request("/", "HEAD")).read(with_body=False).status, 200)
        self.assertIn("<li>&lt;café&gt; au lait".encode(), client.get("/?x=1").body)
        for target in ["/api/notes/1", "/api/notes?a=b&search=%C3%A9%3E+au"]:
            notes = json.loads(client.get(target).body)
            self.assertEqual([note["text"] for note in notes], ["<café> au lait"])
        self.assertEqual(client.get("/style.css").status, 200)

        page = Page(self.port, "/live")
        with contextlib.closing(sqlite3.connect(packed.with_name(".guestbook.db"))) as database:
            database.execute("BEGIN IMMEDIATE")
            visitors = [server.connect().send(post("/api/notes", b'{"text": "x"}')) for _ in range(20)]
            self.assertEqual(server.get("/").status, 200)  # Who writes holds up nobody who reads.
        self.assertEqual({each.read().status for each in visitors}, {201})
        pushed = {json.loads(page.receive())[0]["id"] for _ in visitors}
        self.assertEqual(len(pushed), len(visitors))

    def test_the_guestbook_follows_its_script(self):
        server = self.copy("site").serve()
        script = (self.site / "site.c").read_text()
        client, page = server.connect(), Page(self.port, "/live")
        self.assertIn(b"counts 1 visit.", client.get("/").body)
        self.write("next.c", script + "mistake").rename(self.site / "site.c")
        server.wait_for("site.c:")
        self.assertIn(b"counts 2 visits.", client.get("/").body)
        start = "void ServiceInit(CVN_HostInfo* host) {"
        slow = script.replace(start, start + "zrtSleep(500);")
        self.write("next.c", slow).rename(self.site / "site.c")
        restart = b"\x88\2" + (1012).to_bytes(2)
        self.assertEqual(page.input.read(4), restart)

        page = Page(self.port, "/live")
        html = (self.site / "page.html").read_text()
        self.write("next.html", "\n{:" + html).rename(self.site / "page.html")
        server.wait_for("page.html:2: ")
        self.assertIn(b"is running", client.get("/").body)
        html = html.replace("is running", "has changed")
        self.write("next.html", html).rename(self.site / "page.html")
        self.assertEqual(page.input.read(4), restart)
        body = client.get("/").body
        self.assertIn(b"has changed", body, "the page was told before the new version served")
        self.assertNotIn(b"counts 1 visit.", body)

    def test_streams(self):
        port = self.reserve_port()
        server = self.copy("streams", **self.with_tls(port)).serve()
        all_numbers = b"".join(b"%d\n" % n for n in range(1, 1_000_001))
        for port, protection in [(self.port, None), (port, secure())]:
            events, numbers, quitter = [
                Client(port, 8192, protection).send(request(target))
                for target in ["/events", "/numbers", "/numbers"]
            ]
            self.assertEqual(events.read().fields["Content-Type"], "text/event-stream")
            for _ in range(2):
                event = events.input.readline() + events.input.readline()
                self.assertRegex(event, rb"^data: .*Z\n\n$")
            quitter.read(with_body=False)
            quitter.close()
            if protection:
                server.process.send_signal(signal.SIGTERM)
            self.assertTrue(numbers.read().body + numbers.rest() == all_numbers)
        self.assertEqual(server.wait(), 0, server.output)

    def test_sockets(self):
        self.copy("sockets").serve()
        _, lines, datagrams, chat, clock, _ = self.ports
        client = Client(lines).send(b"one\ntw")
        self.assertEqual(client.input.readline(), b"one\n")
        self.assertEqual(client.send(b"o\n").input.readline(), b"two\n")
        self.assertEqual(Client(lines).send(bytes(100_000)).rest(), b"")
        udp = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        udp.settimeout(PATIENCE)
        udp.sendto(b"three", ("127.0.0.1", datagrams))
        self.assertEqual(udp.recv(100), b"three")
        members = [Page(chat) for _ in range(4)]
        for member, name in zip(members, "abcd"):
            member.send(frame(0x81, name.encode()))
        members.pop().close()
        members[1].send(frame(0x81, "né".encode()))
        self.assertEqual([member.receive() for member in members], ["b: né"] * 3)
        burst = range(10_000)
        members[0].send(b"".join(frame(0x81, b"%d" % number) for number in burst))
        for member in members:
            self.assertEqual([member.receive() for _ in burst], [f"a: {number}" for number in burst])
        callers = [Client(clock) for _ in range(4)]  # They are still there when the server stops.
        for _ in range(2):
            for caller in callers:
                self.assertRegex(caller.input.readline(), rb"^\d{4}-.*Z\n$")
                caller.send(b"?")

    def test_the_forwarder_waits_for_whoever_is_slow(self):
        port, data = self.reserve_port(), os.urandom(10_000_000)
        service = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        service.settimeout(PATIENCE)
        self.copy("sockets", -1, forward_to=service.getsockname()[1], **self.with_tls(port)).serve()

        def send_all(sender):
            sender.send(data).socket.shutdown(socket.SHUT_WR)

        for port, protection in [(self.ports[5], None), (port, secure())]:
            for is_upload in [False, True]:
                client = Client(port, secure=protection)
                far = Accepted(service)
                sender, receiver = (client, far) if is_upload else (far, client)
                sending = threading.Thread(target=send_all, args=[sender])
                sending.start()
                time.sleep(0.1)  # By now there is no more room on the way.
                self.assertTrue(receiver.rest() == data)
                sending.join()
                if not protection:
                    receiver.send(b"late")
                    self.assertEqual(sender.input.read(4), b"late")
                    receiver.reset()
                    with self.assertRaises(ConnectionResetError):
                        sender.rest()

    def serve_with_web_h(self, procedure, **settings):
        """`procedure` is the inside of RequestProc."""
        self.write("site.c", f'''#include <stdlib.h>
            #include "{PROJECT}/examples/site/web.h"
            CVN_RequestResult RequestProc(CVN_HttpReq* request) {{ {procedure} }}''')
        return self.start(devfile="site.c", **settings)

    def test_cookies_forms_and_numbers_are_read(self):
        client = self.serve_with_web_h("""
            bool isOpen = secretIs(request->target->Query, "sesame");
            if (pathIsIn(request, "/shut/") && !isOpen) return refuse(request, 403, "");
            zstrbuf form = {0};
            if (pathIs(request, "/double/")) {
              double number = 0;
              zvalue* body = readJson(request);
              numberOf(zrtValueObjectGet(body, TEXT("n")), &number);
              zrtValueRelease(body);
              zrtStrBufAppendFormat(&form, "%g", 2 * number);
              reply(request, 200, NULL, zrtStrBufView(&form));
            } else {
              char* name = readBody(request, &form) ? fieldOf(zrtStrBufView(&form), "name") : NULL;
              char* both = zrtStrConcat(cookieOf(request, "session"), TEXT(name));
              reply(request, 200, "text/plain", TEXT(both));
              zrtFree(both);
              zrtFree(name);
            }
            zrtStrBufFree(&form);
            return CVN_OK;""").connect()
        cookies = 'Host: test\r\nCookie: a={"b": 1}; xsession=2; session=c==; d\r\n'
        self.assertEqual(client.send(request("/", fields=cookies)).read().body, b"c==")
        client.send(post("/", b"names=b&name=J%26J+%2B+1&name=2"))
        self.assertEqual(client.read().body, b"J&J + 1")
        for number in [b"11", b"11.0", b"1.1e1"]:
            client.send(post("/double", b'{"n": %s}' % number))
            self.assertEqual(client.read().body, b"22")
        for target, status in [("/shut", 403), ("/shut/x", 403), ("/shutter", 200),
                               ("/shut?s", 403), ("/shut?sesame", 200)]:
            self.assertEqual(client.get(target).status, status, target)

    def test_members_files_stay_shut_however_they_are_asked_for(self):
        self.copy("login", host_default={"static": {"deny_dotfiles": False}})
        client = self.serve().connect()
        for target in ["/members/index.html", "/members", "/members/", "/%6dembers/index.html",
                       "/members//index.html", "/members%2Findex.html", "/./members/index.html",
                       "/%2e/members/index.html", "http://test/members/index.html", "/members?/../",
                       "/%2fmembers/index.html", "/x/../members/index.html", "/members/%00"]:
            answer = client.get(target)
            self.assertEqual((answer.status, answer.fields["Location"]), (303, "/"), target)

    def ask_login(self, target, body=b"", fields=""):
        fields = f"Host: a.test\r\nContent-Length: {len(body)}\r\n{fields}"
        return Client(self.port).send(request(target, "POST", fields) + body).read()

    def open_members(self):
        return contextlib.closing(sqlite3.connect(self.site / ".www.db", isolation_level=None))

    def test_members_who_are_removed_are_many_or_cannot_be_stored(self):
        self.copy("login").serve()
        ada, bob = b"name=Ada&password=0123456789", b"name=Bob&password=0123456789"
        first = f"Cookie: {self.ask_login('/register', ada).fields['Set-Cookie']}\r\n"
        with self.open_members() as database:
            database.execute("DELETE FROM members")
            self.assertEqual(self.ask_login("/members/list", fields=first).status, 303)
            second = f"Cookie: {self.ask_login('/register', bob).fields['Set-Cookie']}\r\n"
            self.assertEqual(self.ask_login("/members/list", fields=first).status, 303)

            names = [("\1" * 155 + f"{number:05}",) for number in range(3000)]
            database.execute("BEGIN")
            database.executemany("INSERT INTO members (name) VALUES (?)", names)
            database.execute("COMMIT")
            listed = json.loads(self.ask_login("/members/list", fields=second).body)
            self.assertEqual(listed[-1]["name"], names[-1][0])

            for event in ["DELETE ON sessions", "UPDATE ON members"]:
                database.execute(f"CREATE TRIGGER '{event}' BEFORE {event} "
                                 "BEGIN SELECT RAISE(ABORT, ''); END")
            self.assertEqual(self.ask_login("/logout", fields=second).status, 500)
            self.assertEqual(self.ask_login("/login", bob).status, 500)

    def test_members_register_log_in_and_show_a_picture(self):
        other = {"name": "other", "host": "b.test", "path": "other", "devfile": "login.c"}
        server = self.copy("login", hosts=[other]).serve()
        send = self.ask_login
        ada = b"name=Ad%C3%A0&password=open+%26+shut"
        self.assertEqual(send("/login", ada, "Origin: http://b.test\r\n").status, 403)
        send("/register", b"name=Abe&password=0123456789")
        first = send("/register", ada, "Origin: http://a.test\r\n").fields["Set-Cookie"]
        self.assertNotIn("Secure", first)
        for again in [ada, ada.replace(b"Ad", b"+ad").replace(b"&", b"+&")]:
            self.assertEqual(send("/register", again).fields["Location"], "/index.html#taken")
        self.assertEqual(send("/register", b"password=0123456789").status, 400)
        chunked = request("/login", "POST", "Host: a\r\nTransfer-Encoding: chunked\r\n") + b"0\r\n\r\n"
        for form in [post("/login", bytes(4097)), chunked]:
            self.assertEqual(server.connect().send(form).read().status, 413)
        self.assertEqual(send("/login", ada + b"!").fields["Location"], "/index.html#wrong")
        first, second = [f"Cookie: {cookie.split(';')[0]}\r\n"
                         for cookie in [first, send("/login", ada).fields["Set-Cookie"]]]
        send("/logout", fields=first)
        picture = b"\x89PNG" * 500_000
        self.assertEqual(send("/members/picture", picture, first).status, 303)
        self.assertEqual(send("/members/picture", picture, second).status, 204)
        member = server.connect()
        members = '[{"id":1,"name":"Abe"},{"id":2,"name":"Adà"}]'.encode()
        for target, expected in [("/members/list", members), ("/members/pictures/2.png", picture)]:
            member.send(request(target, fields=f"Host: a\r\n{second}"))
            answer = member.read()
            self.assertTrue(answer.body == expected, target)
            self.assertEqual(answer.fields["Cache-Control"], "no-store", target)
        # A member of one club is a stranger to another.
        for host, target, other in [("a", "/", "/members/"), ("b.test", "/members/list", "/")]:
            member.send(request(target, fields=f"Host: {host}\r\n{second}"))
            self.assertEqual(member.read().fields["Location"], other)

        with self.open_members() as database:
            stored = "".join(database.iterdump())
            self.assertEqual(database.execute("SELECT sum(tries) FROM members").fetchone(), (0,))
            database.execute("UPDATE members SET tries = 10, tried = unixepoch()")
            database.execute("UPDATE sessions SET started = started - 30 * 86400")
        self.assertNotIn(second[16:-2], stored)
        self.assertNotIn("shut", stored)
        self.assertEqual(send("/login", ada).fields["Location"], "/index.html#wrong")
        self.assertEqual(send("/members/list", fields=second).status, 303)

    def test_answers_of_up_to_a_megabyte_arrive_whole_and_in_order(self):
        port = self.reserve_port()
        server = self.serve_with_web_h("""
            if (!isFromOwnPage(request)) return refuse(request, 403, "");
            if (pathIs(request, "/fields")) return reply(request, 200, NULL, TEXT("")%s);
            char* size = parameterOf(request, "size");
            char* text = zrtStrRepeat(TEXT("x"), zrtStrView(size).Size ? atoi(size) : 0);
            char* field = parameterOf(request, "field");
            reply(request, 200, "text/plain", TEXT(text), "X-Field", field ? field : "-");
            zrtFree(field);
            zrtFree(text);
            zrtFree(size);
            return CVN_OK;""" % (', "X", ""' * 64), **self.with_tls(port))
        sizes = [5, 1_048_000, 10, 300_000, 0]
        for client, status in [(server.connect(), 200), (Client(port, secure=secure()), 403)]:
            client.send(request("/", fields="Host: test\r\nOrigin: http://test\r\n"))
            self.assertEqual(client.read().status, status)
            self.assertEqual(client.get("/fields").status, 500, "a field would be missing")
            client.send(b"".join(request(f"/?size={size}") for size in sizes))
            self.assertEqual([client.read().body for _ in sizes], [b"x" * size for size in sizes])
            self.assertEqual(client.get("/?size=1048576").status, 500)
            split = client.get("/?size=1&field=a%0D%0ASet-Cookie:+b")
            self.assertEqual((split.status, split.fields.get("Set-Cookie")), (500, None))

    def test_an_answer_that_is_being_made_outlives_a_stop(self):
        port = self.reserve_port()
        self.write("site.c", f'''#include "{PROJECT}/examples/site/web.h"
            static ztaskpool* pool;
            static CVN_RequestResult answerInTheStop(CVN_HttpReq* client) {{
              puts("working");
              CVN_ServerInfo* server;
              while ((server = cvnServerFind("web"))) cvnServerRelease(server), zrtSleep(1);
              zrtSleep(700);
              return reply(client, 200, NULL, TEXT("done"));
            }}
            CVN_RequestResult RequestProc(CVN_HttpReq* request) {{
              return answerLater(request, pathIs(request, "/busy") ? NULL : pool, answerInTheStop);
            }}
            void ServiceInit(CVN_HostInfo* host) {{ pool = zrtTaskPoolCreate(&(ztaskpoolconfig){{.Threads = 2}}); }}
            void ServiceUnit(CVN_HostInfo* host) {{ zrtTaskPoolDestroy(pool); }}''')
        server = self.start(devfile="site.c", workers=1, **self.with_tls(port))
        clients = [server.connect(), Client(port, secure=secure())]
        for client in clients:
            client.send(request("/"))
        eventually(lambda: server.output.count("working") == 2)
        # Two more have to wait, and are gone before their turn. Only the POST still counts.
        gone = [server.connect().send(request("/")), server.connect().send(post("/", b""))]
        self.assertEqual(server.get("/busy").status, 503)
        for client in gone:
            client.reset()
        self.assertEqual(server.get("/busy").status, 503)
        server.process.send_signal(signal.SIGTERM)
        self.assertEqual([client.read().body for client in clients], [b"done"] * 2)
        self.assertEqual(server.wait(), 0, server.output)
        self.assertEqual(server.output.count("working"), 3)

    def test_no_file_follows_what_a_script_has_answered(self):
        port = self.reserve_port()
        self.write("www/page", "secret")
        server = self.serve_with_web_h("""
            static char text[300000];
            if (pathIs(request, "/silent")) return CVN_OK;
            char* size = parameterOf(request, "size");
            if (size) reply(request, 403, "text/plain", (zstrview){text, atoi(size)});
            zrtFree(size);
            return CVN_FALLBACK;""", **self.with_tls(port))
        for connect in [server.connect, lambda: Client(port, secure=secure())]:
            for size in [1, 300_000]:
                client = connect()
                self.assertEqual(client.get("/page").body, b"secret")
                client.send(request(f"/page?size={size}") * 2)
                self.assertEqual((client.read().body, client.rest()), (bytes(size), b""))
        for _ in range(50):
            server.get("/page?size=1")
        client = server.connect().send(request("/silent"))
        said = f"[cvn] RequestProc of {self.folder}/site.c has "
        server.wait_for(said + "returned CVN_OK and not answered /silent\n")
        lines = server.output.count(said + "answered /page and returned CVN_FALLBACK\n")
        self.assertTrue(0 < lines < 50, "a stranger can flood the console")

    def test_the_desktop_app_serves_its_page(self):
        server = self.copy("desktop").serve()
        self.assertIn(b"<output", server.get("/").body)
        self.assertRegex(server.get("/load").body, rb"^\d+\.\d+ ")
        answer = server.connect().send(post("/quit", b"")).read()
        self.assertEqual((answer.body, server.wait()), (b"You can close this page now.", 0))

    def make_service(self):
        """A socket that listens, and a context for TLS that ca.crt vouches for."""
        self.openssl(f"req -x509 -nodes -subj /CN=root -newkey {P256} -keyout ca.key -out ca.crt")
        self.openssl(f"req -x509 -nodes -subj /CN=api -newkey {P256} -keyout api.key -out api.crt "
                     "-CA ca.crt -CAkey ca.key -addext subjectAltName=IP:127.0.0.1 "
                     "-addext basicConstraints=CA:false")
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(self.folder / "api.crt", self.folder / "api.key")
        service = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        service.settimeout(PATIENCE)
        return service, context

    @unittest.skipUnless(PLAIN, "a program would have to be linked with the sanitizer")
    def test_a_program_fetches_without_the_server(self):
        service, context = self.make_service()
        source = PROJECT / "examples/fetch/fetch.c"
        command = re.search(r"^ \*   (cc .*)$", source.read_text(), re.M)[1]
        command = command.replace("../../build", str(BUILD)).replace("fetch.c", str(source))
        subprocess.run(command, shell=True, check=True, cwd=self.folder)
        url = f"https://127.0.0.1:{service.getsockname()[1]}"
        program = subprocess.Popen(
            [self.folder / "fetch", f"{url}/a?b", f"{url}/cut", url], stdout=subprocess.PIPE, text=True,
            env=os.environ | {"SSL_CERT_FILE": str(self.folder / "ca.crt")})
        # All are asked before the first is answered.
        calls = [context.wrap_socket(service.accept()[0], server_side=True) for _ in range(3)]
        answers = {"/a?b": b"Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n0\r\n\r\n",
                   "/cut": b"Content-Length: 5\r\n\r\nhell", "/": b"Content-Length: 0\r\n\r\n"}
        for call in calls:
            call.sendall(b"HTTP/1.1 200 OK\r\n" + answers[call.recv(4096).decode().split()[1]])
            call.close()
        output = program.communicate(timeout=PATIENCE)[0]
        self.assertEqual(sorted(output.splitlines()), [
            "  TLS transport ended without close_notify", f"{url}/a?b: 200, 5 bytes",
            f"{url}/cut: failed", f"{url}: 200, 0 bytes"])
        self.assertEqual(program.returncode, 1)

    def test_the_client_calls_with_a_signed_token(self):
        service, context = self.make_service()
        port = self.reserve_port()
        self.copy("client", upstream=f"https://127.0.0.1:{service.getsockname()[1]}/",
                  **self.with_tls(port))
        environment = {"API_SECRET": "s" * 32, "SSL_CERT_FILE": str(self.folder / "ca.crt")}
        server = self.serve(env=os.environ | environment)
        for client in [server.connect(), Client(port, secure=secure())]:
            client.send(request("/relay"))
            with context.wrap_socket(service.accept()[0], server_side=True) as call:
                signed, signature = re.search(rb"Bearer (\S+)\.(\S+)", call.recv(4096)).groups()
                call.sendall(b"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello")
                answer = client.read()
                self.assertEqual((answer.body, answer.fields["Connection"]), (b"hello", "close"))
                self.assertEqual(client.rest(), b"")
        expected = hmac.digest(b"s" * 32, signed, "sha256")
        self.assertEqual(base64.urlsafe_b64decode(signature + b"="), expected)

    def test_the_client_checks_its_service_again_and_again(self):
        service, context = self.make_service()
        upstream = f"https://127.0.0.1:{service.getsockname()[1]}/"
        self.copy("client", upstream=upstream, check_every=1)
        server = self.serve(env=os.environ | {"API_SECRET": "s" * 32,
                                              "SSL_CERT_FILE": str(self.folder / "ca.crt")})
        for status in [404, 500]:
            with context.wrap_socket(service.accept()[0], server_side=True) as call:
                call.recv(4096)
                call.sendall(b"HTTP/1.1 %d No\r\nContent-Length: 0\r\n\r\n" % status)
            server.wait_for(f"{upstream} answers {status}\n")
        service.close()

    def test_production(self):
        port = self.reserve_port()
        self.copy("production", port_tls=port)
        config = json.loads((self.site / "cvn.json").read_text())
        config["acme"]["directory"] = f"https://127.0.0.1:{self.reserve_port()}/nobody"
        (self.site / "cvn.json").write_text(json.dumps(config))
        (self.site / "dns-key.json").write_text('{"access_key_id": "a", "access_key_secret": "b"}')
        server = self.serve().wait_for("(1 server(s))")
        client = Client(port, secure=secure())
        server.process.send_signal(signal.SIGHUP)
        server.wait_for("reload all: revision")
        self.assertIn("Strict-Transport-Security", client.get("/").fields)
        self.assertEqual(server.get("/a?b").fields["Location"], "https://test/a?b")

    def test_the_scripts_in_the_documents_compile(self):
        for document in [PROJECT / "README.md", *PROJECT.glob("docs/*.md")]:
            for script in re.findall(r"^```c\n(.*?)^```", document.read_text(), re.S | re.M):
                self.write("site.c", script)
                config = self.configure(devfile="site.c", dev_inc=str(PROJECT / "examples/site"))
                server = self.launch(config, cwd=self.folder, env=MAY_LEAK).wait_for("[cvn] running")
                server.stop()
        # With the headers that one of them has saved.
        self.check_scripts("examples/[cs]*/*.c", self.folder)

    def test_the_recipe_for_leaks_finds_one(self):
        recipe = (PROJECT / "docs/scripting.md").read_text().split("**Leaks")[1]
        script, command = re.search(r"```c\n(.*?)```.*^(grep .*?)$", recipe, re.S | re.M).groups()
        self.write("site.c", f'''#include "{PROJECT}/examples/site/web.h"
            {script}
            CVN_RequestResult RequestProc(CVN_HttpReq* request) {{
              pathOf(request);
              return refuse(request, 404, "");
            }}''')
        config = self.configure(devfile="site.c")
        server = self.launch(config, env=MAY_LEAK).wait_for("[cvn] running")
        client = server.connect()
        for _ in range(100):
            client.get("/")
        server.stop()
        command = command.replace(" log ", f" {server.log} ")
        found = subprocess.run(command, shell=True, check=True, capture_output=True, text=True)
        self.assertRegex(found.stdout, r"10\d site=.*/path_build.cpp.*\n$")

    def test_a_compiler_on_the_machine_finds_no_fault_in_the_examples(self):
        self.check_scripts("examples/*/*.c", PROJECT / "include", PROJECT / "sdk")

    def check_scripts(self, names, *folders):
        options = ["-Wall", "-Werror", "-fsyntax-only", *(f"-I{folder}" for folder in folders)]
        subprocess.run(["gcc", *options, *PROJECT.glob(names)], check=True)


if __name__ == "__main__":
    unittest.main()
