"""Files, and the files that must never be served."""
import os
import random
import re
import resource
import shutil
import socket
import subprocess
import threading
import time
import unittest

from harness import BUILD, ServerTest, request


class Static(ServerTest):
    def test_files_arrive_whole_and_typed(self):
        server = self.start()
        client = server.connect()
        for name, size, kind in [
            ("empty", 0, "application/octet-stream"),
            ("a b.HTML", 16384, "text/html; charset=utf-8"),
            ("x.tar.png", 16385, "image/png"),
            ("x.mjs", 1, "text/javascript; charset=utf-8"),
            ("x.wasm", 1, "application/wasm"),
            ("d.js/large", 5_000_000, "application/octet-stream"),
        ]:
            content = self.write("www/" + name, os.urandom(size)).read_bytes()
            target = "/" + name.replace(" ", "%20") + "?query"
            client.send(request(target, "HEAD") + request(target) * 2)
            head = f"HTTP/1.1 200 OK\r\nContent-Length: {size}\r\nContent-Type: {kind}\r\n\r\n"
            self.assertEqual(client.read(with_body=False).head.decode(), head)
            self.assertTrue(client.read().body == client.read().body == content)

        client.send(request("/d.js/large") * 2).socket.shutdown(socket.SHUT_WR)
        self.assertTrue(client.read().body == client.read().body == content)
        self.assertEqual(client.rest(), b"")

    def test_a_small_file_is_served_as_it_is_now(self):
        """Whatever was done to it since the request before."""
        page = self.write("www/page", "first")
        inside, outside = self.write("www/inside", "linked"), self.write("outside", "hidden")
        self.write("other/page", "another host's")
        client = self.start(hosts=[{"name": "b", "host": "b", "path": "other"}]).connect()
        self.assertEqual(client.get("/page", "b").body, b"another host's")

        def link_to(target):
            page.unlink()
            page.symlink_to(target)

        for change, answer in [
            (lambda: None, (200, b"first")),
            (lambda: page.write_text("longer than before"), (200, b"longer than before")),
            (lambda: self.write("new", "renamed").rename(page), (200, b"renamed")),
            (lambda: link_to(inside.name), (200, b"linked")),
            (lambda: link_to(outside), (404, None)),
            (lambda: page.unlink(), (404, None)),
        ]:
            change()
            for _ in range(2):
                response = client.get("/page")
                self.assertEqual((response.status, answer[1] and response.body), answer)

    def test_files_that_are_kept_open_leave_room_for_connections(self):
        for number in range(200):
            self.write(f"www/{number}", "x")
        allowed = (100, 100)
        server = self.launch(
            self.configure(workers=4),
            preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_NOFILE, allowed),
        ).wait_for("[cvn] running")
        clients = [server.connect() for _ in range(40)]
        for client in clients[:4] * 200:
            self.assertEqual(client.get(f"/{random.randrange(200)}").status, 200)
        self.assertEqual({client.get("/0").status for client in clients}, {200})

    def test_paths_that_lead_nowhere_or_out(self):
        self.write("outside", "x")
        self.write("www/.hidden", "x")
        self.write("www/docs/index.html", "x")
        (self.folder / "www/empty").mkdir()
        (self.folder / "www/out").symlink_to("../outside")
        (self.folder / "www/in").symlink_to("docs")
        os.mkfifo(self.folder / "www/pipe")
        client = self.start(path_limit=40).connect()
        for target, status in {
            "/docs": 200,
            "/docs/": 200,
            "/in/index.html": 200,
            "/": 404,
            "/empty": 404,
            "/docs/index.html/": 404,
            "/out": 404,
            "/pipe": 404,
            "/.hidden": 403,
            "/../outside": 403,
            "/docs/%2e%2e/%2E%2E/outside": 403,
            "/%2Fetc/passwd": 403,
            "/a%5Cb": 403,
            "/docs/index.html%00.png": 400,
            "/" + "a" * 40: 414,
        }.items():
            head = client.send(request(target, "HEAD")).read(with_body=False)
            self.assertEqual((head.status, client.get(target).status), (status, status), target)
        self.assertEqual(client.send(request("/docs", "DELETE")).read().status, 405)

    def test_a_file_that_the_server_may_not_read_is_named_now_and_then(self):
        shutil.copy(BUILD / "cvn", self.folder)
        self.folder.chmod(0o755)
        self.write("www/private", "").chmod(0)
        server = self.launch(
            self.configure(), program=self.folder / "cvn", user=os.getuid() or 65534
        )
        client = server.wait_for("[cvn] running").connect()
        for path in ["absent"] + ["private"] * 100:
            self.assertEqual(client.get(f"/{path}").status, 404)
        self.assertNotIn("absent", server.output)
        lines = server.output.count(f"the server may not read {self.folder}/www/private\n")
        self.assertIn(lines, range(1, 50))

    def test_no_file_is_served_for_want_of_a_path_if_the_executable_lies_in_the_root_folder(self):
        """As in many containers, where that would be all files."""
        if subprocess.run(["unshare", "-rm", "true"]).returncode:
            self.skipTest("namespaces are not allowed here")
        libraries = subprocess.run(["ldd", BUILD / "cvn"], capture_output=True, text=True).stdout
        for file in [BUILD / "cvn", *re.findall(r"/\S+", libraries)]:
            copy = self.folder / ("cvn" if file == BUILD / "cvn" else file[1:])
            copy.parent.mkdir(parents=True, exist_ok=True)
            shutil.copy(file, copy)
        self.write("secret", "secret")
        (self.folder / "proc").mkdir()
        self.configure(path="")
        inside = "mount --rbind /proc $0/proc && exec chroot $0 /cvn"
        server = self.launch("-rm", "sh", "-c", inside, self.folder, program="unshare")
        server.wait_for("[cvn] running")
        self.assertEqual(server.get("/secret").status, 404)

    def test_settings(self):
        for name in [".well-known/a", "index.html", "second.txt", "errors/missing"]:
            self.write("www/" + name, name)
        server = self.start(
            host_default={
                "static": {
                    "deny_dotfiles": False,
                    "index": ["first.txt", "second.txt"],
                    "headers": {"X-Frame": "no"},
                    "error_pages": {"404": "errors/missing", "403": "absent.html"},
                }
            },
            hosts=[{"name": "b", "host": "b", "path": "www"}],
        )
        self.assertEqual(server.get("/.well-known/a").body, b".well-known/a")
        self.assertEqual(server.get("/.well-known/a", "b").status, 403)
        self.assertEqual(server.get("/").body, b"second.txt")
        missing = server.get("/nothing")
        self.assertEqual(
            (missing.status, missing.body, *map(missing.fields.get, ["X-Frame", "Content-Type"])),
            (404, b"errors/missing", "no", "text/html; charset=utf-8"),
        )
        self.assertEqual(
            server.get("/errors/..").body,
            b"<!DOCTYPE html><html><head><title>403</title></head><body><h1>403</h1><hr>cvn</body></html>",
        )

    def test_secrets_stay_in_however_they_are_reached_or_replaced(self):
        secrets = [
            "site.c", "keys/site.key", "b.c", "keys/b.key", "dns.txt", "account.key", "id", "mac",
            "issued/key.pem", "issued/b/key.pem", "acme-store/ca/account", "both.pem", "ca.pem",
            "second.c", "keys/second.key",
        ]
        for name in secrets:
            self.write(name, "/*-----BEGIN PRIVATE KEY-----*/")
        public = ["public.txt", "issued/fullchain.pem", "site.crt"]
        for name in public:
            self.write(name, "-----BEGIN CERTIFICATE-----")
        self.write("crash_1_20260101_000000.txt", "").chmod(0o600)
        self.write("issued/.zrt-write-1.tmp", "")  # As a crash leaves it, perhaps with the key.
        acme = {
            "directories": [{"url": "https://a", "eab_kid_file": "id", "eab_hmac_file": "mac"}],
            "dns_key_file": "dns.txt",
            "account_key_file": "account.key",
            "certs": [
                {"name": "a", "out_dir": "issued", "domains": ["a.test"]},
                {"name": "b", "out_dir": "issued/b", "domains": ["b.test"]},
            ],
        }
        host = {
            "tls_cert": "site.crt", "tls_key": "keys/site.key", "static": {"deny_dotfiles": False}
        }
        other = {
            "name": "b", "host": "b", "path": ".", "devfile": "b.c",
            "tls_cert": "both.pem", "tls_key": "keys/b.key", "tls_ca": "ca.pem",
        }
        second = {"class": "custom", "name": "second", "devfile": "second.c",
                  "host_default": {"tls_key": "keys/second.key"}}
        self.configure({"acme": acme}, others=[second], path=".", devfile="site.c",
                       host_default=host, hosts=[other])
        os.link(self.folder / "site.c", self.folder / "hard")
        (self.folder / "soft").symlink_to("site.c")
        server = self.launch(program=shutil.copy(BUILD / "cvn", self.folder)).wait_for(
            "[cvn] running"
        )
        time.sleep(0.1)  # Until the files are old enough for the server to rely on its list.

        def served(*names):
            return [name for name in names if server.get("/" + name).status != 404]

        self.assertEqual(
            served(
                *public, "cvn", "cvn.json", "cvn.log", "hard", "soft",
                "crash_1_20260101_000000.txt", "issued/.zrt-write-1.tmp", *secrets,
            ),
            public,
        )
        self.write("saved", "/* edited */").rename(self.folder / "site.c")
        self.assertEqual(served("soft", "site.c"), [])

    def test_no_secret_shows_while_files_and_folders_are_replaced(self):
        for number in range(300):  # So that it takes the server a moment to look at all secrets.
            self.write(f"acme-store/{number}", "")
        for name in ["site.c", "status"]:
            self.write("one/" + name, "/**/")
            self.write("two/" + name, "/**/")
        site = self.folder / "site"
        site.symlink_to("one")
        (self.folder / "one/link").symlink_to("site.c")
        self.configure(path="site", devfile="site/site.c")
        program = shutil.copy(BUILD / "cvn", self.folder)
        server = self.launch(program=program).wait_for("[cvn] running")
        done = threading.Event()

        def save():
            while not done.is_set():
                for name in ["site.c", "status"]:
                    self.write("saved", "/**/").rename(site / name)
                time.sleep(0.005)  # Or a slow server would never find a file that stays.

        client = server.connect()
        saving = threading.Thread(target=save)
        saving.start()
        try:
            statuses = {
                (name, client.get("/" + name).status)
                for name in ["site.c", "link", "status"] * 100
            }
        finally:
            done.set()
            saving.join()
        self.assertEqual(statuses, {("site.c", 404), ("link", 404), ("status", 200)})

        # Until a reload, the server serves the folder that had the name before.
        (self.folder / "new").symlink_to("two")
        (self.folder / "new").rename(site)
        self.assertEqual([client.get(name).status for name in ["/site.c", "/status"]], [404, 200])

    def test_a_packed_site_is_served_without_its_secrets(self):
        config = self.configure(
            path=".", devfile="src\\site.c", host_default={"tls_key": "keys/../site.key"},
            hosts=[{"name": "b", "host": "b", "path": "sites\\b"}],
        )
        public = {
            "large": os.urandom(100_000),
            "empty": b"",
            "www/index.html": b"index",
            "sites/b/a": b"a",
        }
        secret = {
            "cvn.json": config.read_bytes(),
            "src/site.c": b"/**/",
            "site.key": b"",
            "acme-store/a": b"",
        }
        config.unlink()
        self.write("shadowed", "on disk")
        for name, content in (public | secret | {"shadowed": b""}).items():
            self.write("packed/" + name, content)
        program = self.folder / "cvn"
        subprocess.run(
            [BUILD / "cvn", "pack", self.folder / "packed", "-o", program],
            check=True, capture_output=True,
        )
        server = self.launch(program=program).wait_for("[cvn] running")
        client = server.connect()
        for name, content in (public | {"www/": b"index", "shadowed": b"on disk"}).items():
            client.send(request("/" + name, "HEAD")).read(with_body=False)
            self.assertTrue(client.get("/" + name).body == content, name)
        self.assertEqual(server.get("/a", "b").body, b"a")
        for name in [*secret, "src//site.c", "cvn.json/", "cvn"]:
            self.assertEqual(server.get("/" + name).status, 404, name)

    def test_a_file_that_shrinks_ends_only_its_own_connection(self):
        path = self.write("www/big", bytes(50_000_000))
        server = self.start()
        client = server.connect(receive_buffer=4096).send(request("/big"))
        client.read(with_body=False)
        os.truncate(path, 5)
        with self.assertRaises(ConnectionResetError):
            client.rest()
        self.assertEqual(server.get("/big").body, bytes(5))


unittest.main()
