"""Certificates that come and renew by themselves.

The daemon talks to the DNS service's real host name and to public resolvers. So this runs in
namespaces of its own, with no way out, where that name and the first resolver's address are ours.
"""
import json
import os
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import unittest
import unittest.mock
from concurrent.futures import ThreadPoolExecutor
from contextlib import ExitStack
from pathlib import Path

ISOLATED = ["unshare", "--map-root-user", "--net", "--mount"]
if "CVN_ISOLATED" not in os.environ:
    if subprocess.run([*ISOLATED, "mount", "--bind", "/etc/hosts", "/etc/hosts"]).returncode:
        print("skipped: namespaces are not allowed here")
        sys.exit()
    os.environ["CVN_ISOLATED"] = "1"
    os.execvp("unshare", [*ISOLATED, sys.executable, "-B", *sys.argv])

from harness import BUILD, PROJECT, Client, Server, eventually
from reloading import ReloadTest, secure

sys.path.append(str(PROJECT / "lib/acme"))
from acme_testing import (DNS_ID, DNS_SECRET, EAB_HMAC, EAB_KID, Alibaba, Dns, Pebble, is_pair,
                          make_identity)

RESOLVER = "1.1.1.1"
RENAMES = "rename,renameat,renameat2"
REFRESHED = "tls refresh 'web' ok"
CRASHED = "so the next one waits. A restart orders at once\n"


def files_in(out_dir, certificate="fullchain.pem"):
    return {"tls_cert": f"{out_dir}/{certificate}", "tls_key": f"{out_dir}/key.pem"}


class Acme(ReloadTest):
    @classmethod
    def setUpClass(cls):
        assert not Path("/proc/net/route").read_text().splitlines()[1:], "there is a way out"
        stack = cls.enterClassContext(ExitStack())
        cls.shared = Path(stack.enter_context(tempfile.TemporaryDirectory()))
        (cls.shared / "hosts").write_text("127.0.0.1 localhost alidns.aliyuncs.com\n")
        subprocess.run(f"PATH=$PATH:/usr/sbin; mount --bind {cls.shared}/hosts /etc/hosts && "
                       f"ip link set lo up && ip address add {RESOLVER}/32 dev lo",
                       shell=True, check=True)
        identity = make_identity(cls.shared)
        dns = Dns(stack, (RESOLVER, 53))
        # Each new proof costs the time that its record is given to show.
        cls.ca = Pebble(stack, identity, dns, reused_proofs=100)
        cls.alibaba = Alibaba(stack, identity, ["site.test"], dns, 443)
        (cls.shared / "root").write_text(cls.ca.get("/roots/0"))
        os.environ.update(SSL_CERT_FILE=str(identity.root), ZACME_DEBUG="1")
        # The store lies beside the executable, so each site has a link to this copy.
        shutil.copy(BUILD / "cvn", cls.shared)

    def deploy(self, folder, port, groups, hosts=(), others=(), **acme):
        """The first group is the default host's. Returns the command that starts the server."""
        (folder / "www").mkdir(parents=True, exist_ok=True)
        (folder / "www/index.html").write_text("hello")
        key = {"access_key_id": DNS_ID, "access_key_secret": DNS_SECRET}
        for name, text in {"dns.json": json.dumps(key), "kid": f"{EAB_KID}\n",
                           "hmac": f" {EAB_HMAC}\n"}.items():
            (folder / name).write_text(text)
        acme = {"enabled": True, "dns_key_file": "dns.json", "directories": [self.directory()],
                "certs": [{"name": name, "out_dir": f"./{name}/", "domains": domains}
                          for name, domains in groups.items()], **acme}
        service = self.service(**self.with_tls(port, files_in(next(iter(groups)))), hosts=hosts)
        if folder != self.folder:
            service.update(port=self.reserve_port(), devfile="")
        (folder / "cvn.json").write_text(json.dumps(
            {"engine": {"workers": 1}, "services": [*others, service], "acme": acme}))
        if not (folder / "cvn").exists():
            os.link(self.shared / "cvn", folder / "cvn")
        return [folder / "cvn"]

    def directory(self):
        return {"name": "pebble", "url": self.ca.url, "ca_file": str(self.ca.roots),
                "eab_kid_file": "kid", "eab_hmac_file": "hmac"}

    def start_site(self, groups, **acme):
        self.tls_port = self.reserve_port()
        self.write_script(1)
        self.deploy(self.folder, self.tls_port, groups, **acme)
        self.server = self.launch(program=self.folder / "cvn").wait_for("[cvn] running")
        self.control = self.server.connect()

    def curl(self, name, port):
        command = ["curl", "-sS", "--noproxy", "*", "--cacert", self.shared / "root",
                   "--resolve", f"{name}:{port}:127.0.0.1", f"https://{name}:{port}/index.html"]
        return subprocess.run(command, text=True, capture_output=True).stdout

    def presented(self):
        client = Client(self.tls_port, secure=secure())
        self.assertEqual(client.get("/version").body, b"1")
        return client.socket.getpeercert(binary_form=True)

    def test_a_first_certificate_and_its_renewal_cost_no_request(self):
        groups = {"main": ["site.test", "*.site.test"], "later": ["later.site.test"]}
        broken = {"url": self.ca.url + "/nothing"}
        plain = self.service("plain", port=self.reserve_port(), devfile="")
        twin = self.service("twin", port=self.reserve_port(),
                            **self.with_tls(self.reserve_port(), files_in("main")))
        # Every check renews, since the CA's certificates last 60 days.
        settings = {"others": [plain, twin], "renew_before_days": 61,
                    "directories": [broken, self.directory()]}
        seen, done = [], threading.Event()

        def keep_asking():
            while not done.wait(0.01):
                seen.append(self.presented())

        with self.alibaba.lock:  # No certificate comes before we have seen the stand-in.
            self.start_site(groups, **settings)
            seen.append(self.presented())
            self.assertEqual(self.curl("www.site.test", self.tls_port), "")
        with ThreadPoolExecutor() as pool, ExitStack() as stack:
            asking = pool.submit(keep_asking)
            stack.callback(done.set)
            self.server.wait_for("'later': out_dir not referenced by any tls host, skip")
            for port in self.tls_port, twin["port_tls"]:
                self.assertEqual(self.curl("www.site.test", port), "hello")
            seen.append(self.presented())

            # A host that a reload brings gets a stand-in too, and with that comes a check.
            host = {"name": "later", "host": "later.site.test", "path": "www",
                    **files_in("later", "cert.pem")}
            self.deploy(self.folder, self.tls_port, groups, [host], **settings)
            self.write_script(1, "zrtSleep(1000)")  # A check would still find no such host.
            self.reload()
            self.server.wait_for("'later': tls refresh 'web' ok")
        asking.result()
        self.assertEqual(len({*seen, self.presented()}), 3)
        self.assertEqual(self.curl("site.test", self.tls_port), "hello")
        self.assertEqual(self.alibaba.records, {})

        out = self.folder / "main"
        key = (out / "key.pem").read_text()
        self.assertEqual((out / "key.pem").stat().st_mode & 0o777, 0o600)
        self.assertEqual((out / "cert.pem").read_text() + (out / "ca.pem").read_text(),
                         (out / "fullchain.pem").read_text())
        # A real certificate never gives way to a stand-in.
        (out / "key.pem").unlink()
        self.assertIn("tls cert file read failed", self.outcome(self.submit()).message)

        output = self.server.stop()
        self.assertEqual(output.count("self-signed stand-in"), 2)
        for line in ["[1]: 'pebble' -> " + self.ca.url + " (eab) (custom trust)\n",
                     "failed: acme client directory response invalid, falling back to next ca\n",
                     "check every 12h, first check now)\n", "[cvn] acme: daemon stopped\n"]:
            self.assertIn(line, output)
        for secret in DNS_SECRET, EAB_HMAC, key.splitlines()[1], "PRIVATE KEY":
            self.assertNotIn(secret, output)

    def test_a_server_that_could_not_take_up_its_certificate_is_asked_again(self):
        host = {"name": "own", "host": "own.test", "path": "www"}
        first = self.service("first", port=self.reserve_port(),
                             hosts=[{**host, **self.make_identity("own")}],
                             **self.with_tls(self.reserve_port(), files_in("main")))
        groups, key = {"main": ["again.site.test"]}, self.folder / "own.key"
        waiting = {**host, **files_in("main", "never.pem")}
        with self.alibaba.lock:
            self.start_site(groups, hosts=[waiting], others=[first])
            key.rename(self.folder / "away")
        self.server.wait_for("tls refresh 'first' failed: tls cert file read failed")
        self.server.wait_for(REFRESHED)  # The server behind it gets the certificate all the same.
        (self.folder / "away").rename(key)

        # A host whose file never comes has the daemon check at once, also when it comes back.
        for hosts in [], [waiting]:
            self.deploy(self.folder, self.tls_port, groups, hosts, [first])
            self.reload("/server?web")
        eventually(lambda: self.curl("again.site.test", first["port_tls"]) == "hello")

    def test_the_next_start_mends_a_save_that_was_killed_at_any_step(self):
        def run(folder, port, name, until, *tracer, renew_before_days=30):
            # A file that never comes has the daemon check at once.
            host = {"name": "waiting", "host": "waiting.test", **files_in("out", "never.pem")}
            command = self.deploy(folder, port, {"out": [name]}, [host],
                                  renew_before_days=renew_before_days)
            server = Server([*tracer, *command], folder / "log", port)
            self.addCleanup(server.process.kill)
            eventually(lambda: server.process.poll() is not None
                       or any(text in server.output for text in until))
            return server

        def kill_at(step):
            folder, port, name = self.folder / str(step), self.reserve_port(), f"k{step}.site.test"
            run(folder, port, name, [REFRESHED]).stop()
            killer = ["strace", "-f", "-qq", "-o", "/dev/null", f"--trace={RENAMES}",
                      f"--inject={RENAMES}:signal=KILL:when={step}"]
            killed = run(folder, port, name, [REFRESHED], *killer, renew_before_days=61)
            self.assertEqual(killed.wait(), -signal.SIGKILL, killed.output)
            for path in folder.rglob("*"):
                if path.is_file() and path.name != "cvn" and b"PRIVATE KEY" in path.read_bytes():
                    self.assertEqual(path.stat().st_mode & 0o777, 0o600, path)

            if step <= 3:  # It has died during the order, so the next one waits.
                run(folder, port, name, [CRASHED]).stop()
            # The old chain is still fresh, and seems to do.
            server = run(folder, port, name, [REFRESHED, "no renew needed"])
            self.assertEqual(list(folder.glob("out/.*")), [])
            self.assertEqual(self.curl(name, port), "hello", server.output)
            server.stop()
            for kept, chains in [("out", ["cert.pem", "fullchain.pem"]),
                                 (f"acme-store/certs/{name}", ["fullchain.pem"])]:
                for chain in chains:
                    key = (folder / kept / "key.pem").read_text()
                    self.assertTrue(is_pair((folder / kept / chain).read_text(), key), step)

        # A file changes only by a rename: three in the store, and four in out_dir.
        with ThreadPoolExecutor(7) as pool:
            list(pool.map(kill_at, range(1, 8)))

    def test_a_certificate_counts_if_its_authority_is_still_configured(self):
        staging = {**self.directory(), "name": "staging",
                   "url": self.ca.url.replace("localhost", "127.0.0.1")}
        (self.folder / "main").mkdir()
        for name in "fullchain.pem", "key.pem":  # A deployment's own links give way.
            (self.folder / "main" / name).symlink_to(f"../linked-{name}")
        hosts = [{"name": "waiting", "host": "waiting.test", **files_in("main", "never.pem")}]
        account = self.make_identity("account")["tls_key"]
        for directories, line in [
            ([staging], "renewed via staging, refreshing 1 server(s)"),
            ([self.directory(), staging], "certificate valid (via staging), no renew needed"),
            ([self.directory()], "renewed via pebble"),
        ]:
            self.start_site({"main": ["moved.site.test"]}, hosts=hosts, directories=directories,
                            account_key_file=account)
            self.server.wait_for(line)
            self.server.wait_for("host 'waiting' still has its self-signed stand-in, though fullchain"
                                 ".pem and key.pem are there: tls cert file read failed: "
                                 f"{self.folder}/main/never.pem (No such file or directory)\n")
            self.server.stop()
        self.assertEqual(list(self.folder.glob("linked*")), [])

    def test_the_first_check_comes_at_once_if_a_domain_was_added(self):
        (self.folder / "main").mkdir()
        self.openssl("req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=old "
                     "-addext subjectAltName=DNS:old.test -keyout main/key.pem -out main/fullchain.pem")
        for domains, first_check in [(["old.test"], "in 5min"), (["new.test", "old.test"], "now")]:
            # The other group has no host, as its folder is the first one's.
            self.start_site({"main": domains, "./main": ["twin.test"]})
            self.assertIn(f", first check {first_check})\n", self.server.stop())

    def test_nothing_is_ordered_for_a_store_without_room(self):
        store, calls = self.folder / "acme-store", len(self.alibaba.calls)
        store.mkdir()
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=8k", "none", store], check=True)
        self.addCleanup(subprocess.run, ["umount", store], check=True)
        self.start_site({"main": ["site.test"]})
        self.server.wait_for("acme store has no room for a certificate")
        self.server.stop()
        self.assertEqual(len(self.alibaba.calls), calls)

    def test_a_stop_does_not_wait_for_a_silent_authority(self):
        silent = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        url = "http://127.0.0.1:%d/" % silent.getsockname()[1]
        self.start_site({"main": ["site.test"]}, directories=[{"url": url}])
        with silent.accept()[0]:
            self.assertIn("[cvn] acme: daemon stopped\n", self.server.stop())

    def test_a_stop_during_an_issuance_leaves_no_record(self):
        dns, self.alibaba.dns = self.alibaba.dns, None  # The record never shows.
        try:
            self.start_site({"main": ["site.test", "*.site.test"]})
            eventually(lambda: self.alibaba.records)
            output = self.server.stop()
            self.assertEqual(self.alibaba.records, {})
        finally:
            self.alibaba.dns = dns
        self.assertIn("[cvn] acme: daemon stopped\n", output)
        # Who restarts doesn't wait for the certificate.
        self.launch(program=self.folder / "cvn").wait_for(", first check now)\n")

    def test_a_failure_comes_with_its_reason(self):
        key = {"access_key_id": DNS_ID, "access_key_secret": "an-old-secret"}
        self.write("old.json", json.dumps(key))
        trusted = os.environ["SSL_CERT_FILE"]
        for roots, email, reason in [
            (trusted, "nobody", 'because: status=400 contact email "nobody" is invalid\n'),
            (trusted, "", "can't set _acme-challenge.site.test: SignatureDoesNot"
             "Match: Specified signature does not match our calculation. (wrong secret)\n"),
            ("/none", "", "the system has no root certificates: no file /none"),
        ]:
            with unittest.mock.patch.dict(os.environ, SSL_CERT_FILE=roots):
                self.start_site({"main": ["site.test"], "unused": ["b.test"]},
                                dns_key_file="old.json", email=email)
            self.server.wait_for(reason)
            # Though the last group needs none.
            self.server.wait_for("next check in 10 minutes with the settings of the start\n")
            self.assertNotIn("an-old-secret", self.server.stop())

        # A crash has the next order wait, but after a restart a mended key is tried at once.
        self.start_site({"main": ["site.test"]}, directories=[{"url": "http://127.0.0.1:1/"}],
                        dns_key_file="old.json")
        self.server.wait_for("next check").process.kill()
        self.server.wait()
        output = self.launch(program=self.folder / "cvn").wait_for(CRASHED).stop()
        self.assertIn(", first check in 9min)\n", output)
        self.write("old.json", json.dumps({**key, "access_key_secret": DNS_SECRET}))
        self.launch(program=self.folder / "cvn").wait_for(", first check now)\n")

    def test_what_an_operator_has_to_mend_is_named(self):
        def forbid_removal(request, *_):
            if request.headers["x-acs-action"] == "DeleteDomainRecord":
                return 403, "Forbidden.RAM", "not authorized"

        with unittest.mock.patch.object(self.alibaba, "find_fault", forbid_removal):
            self.start_site({"main": ["mend.site.test"], "./main": ["twin.site.test"]})
            self.server.wait_for("acme './main': out_dir is that of 'main', skip")
        output = self.server.stop()
        self.assertIn("warning: acme './main' gets no certificate, as 'main' has the same out_dir\n",
                      output)
        self.assertRegex(output, r'TXT record _acme-challenge\.mend\.site\.test ".{43}" '
                         "stays in the zone, as it can't be removed: Forbidden.RAM: not authorized\n")
        for number in [*self.alibaba.records]:
            self.alibaba.DeleteDomainRecord(number)

    def test_a_start_from_another_folder_says_where_out_dir_leads(self):
        self.write_script(1)
        self.deploy(self.folder, self.reserve_port(), {"main": ["site.test"]})
        server = self.launch(self.folder / "cvn.json", program=self.shared / "cvn")
        self.assertEqual(server.wait(), 1)
        self.assertIn(f"acme 'main' writes to {self.shared}/main, as its out_dir starts at the "
                      f"executable's folder: write \"out_dir\": \"{self.folder}/main\"",
                      server.output)

    def test_the_servers_run_without_a_daemon_that_cannot_start(self):
        self.start_site({"main": ["site.test"]}, dns_key_file="kid")
        self.assertIn("[cvn] acme dns_key_file expect json object; no certificate is renewed until a "
                      "restart\n", self.server.output)
        self.presented()

        # To mend the settings takes a restart.
        host = {"name": "new", "host": "new.test", "path": "www", **files_in("new")}
        start = {"dns_key_file": "kid"}
        group = {"name": "main", "domains": ["site.test"]}
        for settings, hosts, outcome, remarks in [
            ({}, [], "active", 1),
            ({}, [], "active", 1),
            (start, [], "active", 1),
            ({**start, "directories": [{**self.directory(), "url": "other"}]}, [], "active", 2),
            ({**start, "certs": [{**group, "out_dir": "other"}]}, [], "active", 3),
            ({}, [host], f"tls cert file read failed: {self.folder}/new/fullchain.pem "
                         "(No such file or directory)", 4),
        ]:
            self.deploy(self.folder, self.tls_port, {"main": ["site.test"]}, hosts, **settings)
            self.assertEqual(self.outcome(self.submit()).message, outcome)
            self.assertEqual(self.server.output.count(
                "[cvn] acme: settings changed; restart required to apply\n"), remarks)


unittest.main()
