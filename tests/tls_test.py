"""The TLS endpoints of servers, and their certificates."""
import contextlib
import os
import re
import socket
import ssl
import time
import unittest

from harness import PROJECT, Client, frame, post, request, upgrade
from reloading import ReloadTest, secure, trusting

VERSIONS = [ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_3]


class Packer(Client):
    """Speaks TLS too, but what it has to send is held back until flush()."""

    def __init__(self, port, version=None):
        super().__init__(port)
        self.incoming, self.outgoing = ssl.MemoryBIO(), ssl.MemoryBIO()
        self.session = trusting(version).wrap_bio(self.incoming, self.outgoing)
        self.complete(self.session.do_handshake)

    def flush(self):
        return self.send(self.outgoing.read())

    def complete(self, step):
        while True:
            try:
                return step()
            except ssl.SSLWantReadError:
                received = self.flush().input.read1()
                assert received, "closed"
                self.incoming.write(received)


class Tls(ReloadTest):
    def start_tls(self, host=None, **settings):
        self.tls_port = self.reserve_port()
        return self.start_services(self.service(**self.with_tls(self.tls_port, host), **settings))

    def connect(self, name=None, version=None, **options):
        return Client(self.tls_port, secure=secure(name, version), **options)

    def certificate(self, name):
        return ssl.PEM_cert_to_DER_cert((self.folder / f"{name}.crt").read_text())

    def presented(self, name=None):
        client = self.connect(name)
        return client.socket.getpeercert(binary_form=True)

    def test_requests_and_files_of_any_size_arrive_whole(self):
        files = {"small": os.urandom(1000), "big": os.urandom(8_000_000)}
        for name, content in files.items():
            self.write(f"www/{name}", content)
        server = self.start_tls()
        self.assertIn(
            f"'web' http+https bound on 127.0.0.1:{self.port} and 127.0.0.1:{self.tls_port}\n",
            server.output,
        )
        for version in VERSIONS:
            client = self.connect(version=version, receive_buffer=8192)
            for size in [20_000, 300_000, 1 << 20]:
                body = os.urandom(size)
                self.assertEqual(int(client.send(post("/sum", body)).read().body), sum(body))
            closing = request("/big", fields="Host: test\r\nConnection: close\r\n")
            client.send(request("/big") + request("/small") + request("/version") + closing)
            bodies = [client.read().body for _ in range(4)]
            self.assertTrue(bodies == [files["big"], files["small"], b"1", files["big"]])
            self.assertEqual(client.rest(), b"")

    def test_a_client_may_pause_in_the_last_response(self):
        self.write("www/big", bytes(10_000_000))
        self.start_tls()
        client = self.connect(receive_buffer=8192).send(request("/big", version="1.0"))
        time.sleep(6)  # With all of it, and owing only a goodbye, it would be dropped by now.
        self.assertEqual(len(client.read().body), 10_000_000)

    def test_the_receive_limit_holds(self):
        self.start_tls(recv_limit=1000, header_limit=1000)
        chunked = request("/", "PUT", "Host: test\r\nTransfer-Encoding: chunked\r\n")
        for wire, status in [
            (post("/sum", bytes(1000)), 200),
            (post("/sum", bytes(1001)), 413),
            (chunked + b"1\r\nx\r\n" * 5000, 413),
            (b"GET /" + b"x" * 20_000, 431),
        ]:
            self.assertEqual(self.connect().send(wire).read().status, status)

    def test_each_host_presents_its_own_certificate(self):
        rsa = self.make_identity("rsa", "rsa:2048")
        p384 = self.make_identity("p384", "ec -pkeyopt ec_paramgen_curve:P-384")
        self.openssl("rsa -traditional -in rsa.key -out rsa.key")
        self.openssl("ec -in p384.key -out p384.key")
        self.write("bundle", (self.folder / "p384.crt").read_text() * 180)
        hosts = [
            {"name": "off", "host": "off", "enabled": False, "tls_cert": "absent"},
            {"name": "a", "host": "a.test", "path": "www", **rsa, "tls_ca": "bundle"},
            {"name": "b", "host": "x.test; B.test", "path": "www", **p384},
        ]
        self.start_tls(host={"host": "plain.test"}, hosts=hosts)
        for name, owner in [(None, "rsa"), ("plain.test", "rsa"), ("b.TEST", "p384")]:
            self.assertEqual(self.presented(name), self.certificate(owner), name)
        shown = self.openssl(f"s_client -showcerts -connect 127.0.0.1:{self.tls_port}")
        self.assertEqual(shown.count(b"BEGIN CERTIFICATE"), 181)

    def test_certificates_change_by_a_refresh_and_by_a_reload(self):
        self.start_tls()
        old = self.connect()
        for change in [lambda: self.assertEqual(old.get("/refresh?web").body, b"1"), self.reload]:
            before = self.certificate("own")
            self.make_identity("own")
            self.assertEqual(self.presented(), before)
            change()
            self.assertEqual(self.presented(), self.certificate("own"))

        self.make_identity("new")
        renew = f'system("cd {self.folder} && mv new.crt own.crt && mv new.key own.key")'
        self.write_script(2, f'{renew}; cvnTlsRefresh("web", NULL, 0)')
        self.reload()  # It has read the old certificate before.
        self.assertEqual(self.presented(), self.certificate("own"))
        self.assertEqual(old.get("/ancestors").body, b"2")

        self.write("own.key", "")
        for name, message in [
            ("web", b"0tls private key expects exactly one supported PEM block; found 0"),
            ("who", b"0tls refresh: server 'who' not found"),
            ("", b"0tls refresh: server name required"),
        ]:
            self.assertIn(message, old.get(f"/refresh?{name}").body)
        self.assertEqual(self.presented(), self.certificate("own"))

    def test_a_certificate_that_browsers_refuse_is_named(self):
        names = "-addext subjectAltName=DNS:a.test,DNS:*.a.test"
        own = self.make_identity("own", f"ec -pkeyopt ec_paramgen_curve:P-256 {names}")
        self.openssl("x509 -in own.crt -signkey own.key -days 0 -out old.crt")
        hosts = [
            {"name": "fine", "host": "A.test; www.a.test; localhost; 10.0.0.1; [::1]", **own},
            {"name": "late", "host": "late.a.test", **own, "tls_cert": "old.crt"},
            {"name": "swapped", "host": "b.a.test; b.test; c.test", **own},
        ]
        for host in hosts:
            host["path"] = "www"
        server = self.start_tls({"host": "x.test", **self.make_identity("x.test")}, hosts=hosts)
        self.reload()
        self.assertEqual(
            re.findall(r"warning: (.*?)(?: \d+-\d\d-\d\d)?\n", server.output),
            [
                f"host 'late': the certificate in {self.folder}/old.crt expired on",
                f"host 'swapped': the certificate in {self.folder}/own.crt isn't for 'b.test'",
            ] * 2,
        )

    def test_service_init_may_still_make_the_certificate(self):
        self.tls_port = self.reserve_port()
        settings = self.with_tls(self.tls_port)
        key, hidden = self.folder / "own.key", self.folder / "hidden"
        key.rename(hidden)
        move = f'void ServiceInit(void* host) {{ rename("{hidden}", "{key}"); }}'
        self.write("site.c", "#include <stdio.h>\n" + move)
        self.start(devfile="site.c", **settings)
        self.assertEqual(self.presented(), self.certificate("own"))

    def test_a_handshake_that_straddles_a_reload_goes_to_the_new_script(self):
        self.start_tls()
        client = Packer(self.tls_port)
        self.write_script(2)
        self.reload()
        self.wait_until_finalized(1)
        client.session.write(request("/version"))
        self.assertTrue(client.complete(client.session.read).endswith(b"\r\n2"))

    def test_whoever_says_goodbye_with_the_request_is_answered(self):
        self.write("www/file", "content")
        ports = [self.reserve_port() for _ in range(4)]
        streams = str(PROJECT / "examples/streams/streams.c")
        settings = [{}, {"devfile": streams}, {"class": "tcp"}, {"class": "ws"}]
        services = [
            self.service(f"s{port}", port=port, **self.with_tls(self.reserve_port()), **kind)
            for port, kind in zip(ports, settings)
        ]
        self.start_services(self.service(), *services)
        for service, question, answer in [
            (services[0], request("/file"), b"content"),
            (services[0], request("/version") * 2, b"\r\n1"),
            (services[1], request("/numbers"), b"\n1000000\n"),  # By another thread.
            (services[2], b"line\n" * 100, b"1line\n" * 100),
            (services[3], upgrade() + frame(0x81, b"?"), b"\x81\x011"),
        ]:
            plain = Client(service["port"]).send(question)
            plain.socket.shutdown(socket.SHUT_WR)
            self.assertTrue(plain.rest().endswith(answer), question)
            for version in VERSIONS:
                client = Packer(service["port_tls"], version)
                if service["class"] == "tcp":
                    self.assertEqual(client.complete(client.session.read), b"hello\n")
                client.session.write(question)
                with contextlib.suppress(ssl.SSLWantReadError):
                    client.session.unwrap()
                client.incoming.write(client.flush().rest())
                received = b""
                with contextlib.suppress(ssl.SSLZeroReturnError):  # The answering close_notify.
                    while True:
                        received += client.session.read(1 << 20)
                self.assertTrue(received.endswith(answer), (version, question))

    def test_silent_and_confused_clients_trouble_nobody(self):
        server = self.start_tls(backlog=1000)
        address = ("127.0.0.1", self.tls_port)
        for _ in range(300):
            self.enterContext(socket.create_connection(address))
        for _ in range(20):
            Client(self.tls_port).send(request("/")).rest()
        self.assertEqual(self.connect().get("/version").body, b"1")
        self.assertIn(server.stop().count("[cvn] tls handshake failed: "), range(8, 20))

    def test_an_oversized_hello_is_refused_by_its_header(self):
        self.start_tls()
        header = b"\x16\x03\x01\x00\x04\x01" + (131_397).to_bytes(3, "big")
        alert = b"\x15\x03\x03\x00\x02\x02\x50"
        self.assertEqual(Client(self.tls_port).send(header).rest(), alert)

    def test_a_failed_handshake_names_the_client_and_its_alert(self):
        server = self.start_tls()
        distrustful = ssl.create_default_context()
        for version in [ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_3]:
            distrustful.maximum_version = version
            with socket.create_connection(("127.0.0.1", self.tls_port)) as client:
                port = client.getsockname()[1]
                with self.assertRaises(ssl.SSLError):
                    distrustful.wrap_socket(client, server_hostname="own")
            server.wait_for(f"fatal alert (peer=127.0.0.1:{port};alert=unknown_ca)\n")
        plain = Client(self.tls_port).send(request("/"))
        port = plain.socket.getsockname()[1]
        server.wait_for(f"unknown content type (offset=0;peer=127.0.0.1:{port})\n")

    def test_a_tcp_script_serves_both_endpoints(self):
        self.tls_port = self.reserve_port()
        raw = self.service("raw", port=self.reserve_port(), **self.with_tls(self.tls_port))
        server = self.start_services(self.service(), {**raw, "class": "tcp"})
        self.assertIn("'raw' tcp+tcps bound on", server.output)
        Client(self.tls_port).send(b"no handshake\n").rest()
        client, line = self.connect(), b"x" * 50_000 + b"\n"
        self.assertEqual(client.send(line).input.read(7 + len(line)), b"hello\n1" + line)
        client.send(b"unfinished").socket.unwrap()
        server.wait_for("> close")
        hasty = self.connect().send(b"\n" * 5000)
        hasty.socket.shutdown(socket.SHUT_WR)  # Without a close_notify, as many do.
        server.wait_for("> close failed")
        said = ["open", "left unfinished", "close ok", "open", "close failed"]
        self.assertEqual(self.said()[2:], said)

    def test_what_is_wrong_with_a_certificate_is_said(self):
        own, other = self.make_identity("own"), self.make_identity("other")
        rsa = self.make_identity("rsa", "rsa:1024")
        p384 = self.make_identity("p384", "ec -pkeyopt ec_paramgen_curve:P-384")
        key = (self.folder / "own.key").read_text()
        self.write("twice.key", key * 2)
        self.write("cut.key", key[:-30])
        self.write("bad.key", key.replace("\n", "\n!", 1))
        self.write("locked.key", key.replace("PRIVATE", "ENCRYPTED PRIVATE"))
        self.write("cut.crt", (self.folder / "own.crt").read_text()[:-30])
        self.write("own.der", self.certificate("own"))
        self.write_script(1)
        taken = self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]
        for host, text in [
            ({"tls_ca": "own.crt"}, "requires tls_cert/tls_key before tls_ca (no 'tls_cert')"),
            ({"tls_cert": "own.crt"}, "tls host 'default' requires tls_cert/tls_key before"),
            (
                {**own, "tls_key": "absent"},
                f"tls cert file read failed: {self.folder}/own.crt"
                f" (its key {self.folder}/absent: No such file or directory)",
            ),
            ({**own, "tls_cert": "own.key"}, "own.key (it holds a private key, and no certificate)"),
            ({**own, "tls_cert": "cut.crt"}, "cut.crt (a certificate in it is damaged)"),
            ({**own, "tls_ca": "."}, f"tls ca file read failed: {self.folder} (Is a directory)"),
            ({**own, "tls_ca": "own.der"}, "own.der (it holds no certificate in PEM form)"),
            (self.make_identity("ed", "ed25519"), "leaf certificate key is unsupported: Ed25519"),
            (
                {**own, "tls_key": "twice.key"},
                "one supported PEM block; found 2"
                f" (first certificate in {self.folder}/own.crt, key {self.folder}/twice.key) (server 'web')",
            ),
            ({**own, "tls_key": "locked.key"}, "/locked.key, which is encrypted: "),
            ({**own, "tls_key": "cut.key"}, "PEM block is incomplete: PRIVATE KEY"),
            ({**own, "tls_key": "bad.key"}, "tls private key PEM decode failed: "),
            ({**rsa, "tls_key": "own.key"}, "uses RSA but private key uses EC P-256"),
            ({**own, "tls_key": "rsa.key"}, "uses EC P-256 but private key uses RSA"),
            ({**p384, "tls_key": "own.key"}, "uses EC P-384 but private key uses EC P-256"),
            ({**other, "tls_key": "own.key"}, "identity build failed for EC P-256 certificate: "),
            (own, f"https server 'web' listen failed (port {taken}): "),
        ]:
            with self.subTest(text):
                service = self.service(**self.with_tls(taken, host))
                server = self.launch(self.write_services(service))
                self.assertEqual(server.wait(), 1)
                self.assertIn(text, server.output)


unittest.main()
