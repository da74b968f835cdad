"""The client against a real CA, and against one that misbehaves."""
import base64
import hashlib
import json
import re
import socket
import sys
import tempfile
import threading
import time
import unittest
from concurrent.futures import ThreadPoolExecutor
from contextlib import ExitStack
from itertools import product
from pathlib import Path

from acme_testing import (EAB_HMAC, EAB_KID, PATIENCE, Dns, Failure, Pebble, Probe, is_pair,
                          make_identity, openssl, serve)

BUILD = Path(sys.argv.pop(1))
NEW_EC_KEY = "ecparam -genkey -name prime256v1".split()


def names_of(chain):
    text = openssl("x509", "-noout", "-ext", "subjectAltName", text=chain).lower()
    return sorted(re.findall(r"dns:([^,\s]+)", text))


class ClientTest(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.shared = cls.enterClassContext(ExitStack())
        cls.dns = Dns(cls.shared)

    def setUp(self):
        self.stack = self.enterContext(ExitStack())
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.store = self.folder / "store"
        self.probe = Probe(self.stack, BUILD, self.dns.add, self.dns.remove)
        # The records show at once, so there is no need to wait and to ask.
        self.probe.set(resolver=self.dns.address, store=self.store, patience=1)

    def tearDown(self):
        self.assertEqual(self.dns.values, [])

    def fails(self, pattern, *command):
        self.assertRaisesRegex(Failure, pattern, self.probe, *command)


class WithPebble(ClientTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        identity = make_identity(Path(cls.shared.enter_context(tempfile.TemporaryDirectory())))
        # So rarely that the retries never run out. The scripted CA is the one that insists.
        cls.ca = Pebble(cls.shared, identity, cls.dns, rejected_nonces=3)

    def setUp(self):
        super().setUp()
        self.probe.set(url=self.ca.url, roots=self.ca.roots.read_text(), kid=EAB_KID, hmac=EAB_HMAC)

    def verify(self, chain, root):
        (self.folder / "root").write_text(self.ca.get(f"/roots/{root}"))
        (self.folder / "chain").write_text(chain)
        openssl("verify", "-CAfile", self.folder / "root", "-untrusted", self.folder / "chain",
                text=chain)

    def test_the_life_of_an_account(self):
        self.probe.set(email="admin@a.test")
        renewed, chain, key = self.probe("obtain", "a.test", "*.a.test", "A.test")
        self.assertEqual((renewed, set(names_of(chain))), ("1", {"a.test", "*.a.test"}))
        self.verify(chain, 0)
        self.assertTrue(is_pair(chain, key))
        folder = hashlib.sha256(self.ca.url.encode()).hexdigest()[:16]
        account = self.store / "accounts" / folder / "account.pem"
        for secret in account, self.store / "certs/a.test/key.pem":
            self.assertEqual(secret.stat().st_mode & 0o777, 0o600)
            self.assertEqual(secret.parent.stat().st_mode & 0o777, 0o700)

        [kid] = self.probe.set(account=account.read_text(), hmac="", kid="")("create")
        self.probe("rollover", openssl(*NEW_EC_KEY))
        self.assertEqual(self.probe("obtain", "a.test", "*.A.test"), ["0", chain, key])
        renewed, second, _ = self.probe.set(days=61, kid="spent")("obtain", "a.test")
        self.assertTrue(renewed == "1" and second != chain)
        self.assertEqual(self.probe.set(account=account.read_text(), kid="")("create"), [kid])

        self.probe("revoke", chain, 4)
        self.probe("revoke", chain, -1)
        serial = openssl("x509", "-noout", "-serial", text=chain).strip().split("=")[1]
        status = json.loads(self.ca.get(f"/cert-status-by-serial/{serial}"))
        self.assertEqual((status["Status"], status["Reason"]), ("Revoked", 4))
        self.probe("deactivate")
        self.fails("new-order response invalid", "issue", "a.test")

    def test_an_rsa_key_and_the_alternate_chain(self):
        key = openssl("genrsa", "-traditional", "2048")
        self.probe.set(key=key)("create")
        _, chain, written = self.probe("alternate", "b.test")
        self.verify(chain, 1)
        self.assertTrue(is_pair(chain, key))
        self.assertEqual(written, openssl("pkey", text=key))

    def test_a_stored_certificate_that_will_not_do_is_replaced(self):
        self.probe("obtain", "c.test")
        renewed, chain, _ = self.probe("obtain", "c.test", "d.test")
        self.assertEqual((renewed, names_of(chain)), ("1", ["c.test", "d.test"]))
        for name, text in [("key.pem", openssl(*NEW_EC_KEY)), ("key.pem", "damaged"),
                           ("fullchain.pem", "damaged"), ("meta.txt", "directory=https://test/")]:
            (self.store / "certs/c.test" / name).write_text(text)
            renewed, *pair = self.probe("obtain", "c.test")
            self.assertTrue(renewed == "1" and is_pair(*pair), (name, text))
            self.assertEqual(self.probe("obtain", "c.test"), ["0", *pair])

        # So is an account that the CA has forgotten, for which it wants the binding again.
        [account] = self.store.glob("accounts/*/account.pem")
        account.write_text(openssl(*NEW_EC_KEY))
        self.assertEqual(self.probe("obtain", "d.test")[0], "1")
        # But an account key that can't be read is not.
        account.unlink()
        account.symlink_to(account)
        self.fails("", "obtain", "e.test")
        self.assertTrue(account.is_symlink())

    def test_a_failed_order_leaves_no_record(self):
        self.probe("create")
        attempts = []

        def add_only_one(name, value):
            attempts.append(name)
            return len(attempts) == 1 and self.dns.add(name, value)

        self.probe.provider["add"] = add_only_one
        self.fails("^acme issue no dns-01 challenge solved$", "issue", "e.test", "f.test")
        self.assertEqual((len(attempts), self.dns.values), (4, []))

        # The first record is taken away while the second is laid.
        def displace(name, value):
            for earlier in list(self.dns.values):
                self.dns.tell("/clear-txt", earlier[0])
            self.dns.add(name, value)

        self.probe.provider["add"] = displace
        self.fails("authorization status=invalid challenge=.+", "issue", "g.test", "h.test")

    def test_nothing_is_asked_before_all_records_had_time_to_show(self):
        resolver = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        resolver.bind(("127.0.0.1", 0))
        laid = []

        def add(name, value):
            self.dns.add(name, value)
            laid.append(time.monotonic())

        def await_question():
            question, sender = resolver.recvfrom(512)
            resolver.sendto(question, sender)  # Which is no answer.
            return len(laid), time.monotonic() - laid[-1]

        # Nobody sees the records, and the CA is asked all the same.
        address = "127.0.0.1:%d" % resolver.getsockname()[1]
        self.probe.set(resolver=address, patience=5500)("create")
        self.probe.provider["add"] = add
        names = [f"{n}.i.test" for n in range(6)]
        with ThreadPoolExecutor() as pool:
            question = pool.submit(await_question)
            self.assertEqual(names_of(self.probe("issue", *names)[1]), names)
        count, waited = question.result()
        self.assertEqual(count, 6)
        self.assertGreater(waited, 4)

    def test_one_failure_at_any_request_costs_no_certificate(self):
        def issue(failing, lost):
            """Gives the number of requests, of which that one is refused, or its answer lost."""
            count, lock = 0, threading.Lock()

            def pass_on(request, body):
                nonlocal count
                with lock:
                    count += 1
                    fails = count == failing
                if fails and not lost:
                    return 503, {"type": "about:blank"}, {"Retry-After": "1"}
                response = self.ca.ask(request.command, request.path, body, request.headers)
                assert not (fails and lost)  # Which ends the connection.
                return response

            with ExitStack() as stack, tempfile.TemporaryDirectory() as store:
                port = serve(stack, pass_on, self.ca.identity)
                probe = Probe(stack, BUILD, self.dns.add, self.dns.remove)
                probe.set(resolver=self.dns.address, store=store, patience=1, roots=self.ca.roots.read_text(),
                          kid=EAB_KID, hmac=EAB_HMAC, url=f"https://localhost:{port}/dir")
                try:
                    self.assertEqual(probe("obtain", f"n{failing}-{lost:d}.test")[0], "1")
                except Failure as failure:
                    return failing, lost, str(failure)
            return count

        requests = issue(0, False)
        self.assertIsInstance(requests, int, requests)
        with ThreadPoolExecutor(8) as pool:
            outcomes = pool.map(issue, *zip(*product(range(1, requests + 1), [False, True])))
            self.assertEqual([each for each in outcomes if type(each) is tuple], [])

    def test_what_a_client_is_refused_for(self):
        p384 = openssl("ecparam", "-genkey", "-name", "secp384r1")
        for name, wrong, right, message in [
            ("kid", "", EAB_KID, "acme new-account status=40"),
            ("hmac", "", EAB_HMAC, "eab kid without hmac"),
            ("hmac", "a+b/", EAB_HMAC, "eab hmac invalid base64url"),
            ("account", p384, "", "account pem invalid"),
            ("key", p384, "", "cert key pem invalid"),
            ("url", self.ca.url + "x", self.ca.url, "directory response invalid"),
        ]:
            self.probe("set", name, wrong)
            self.fails(message, "create")
            self.probe("set", name, right)


class WithScriptedCa(ClientTest):
    """Its one authorization stays pending for ever, unless it has a chain to give."""

    def setUp(self):
        super().setUp()
        self.bad_nonces, self.identifier, self.given, self.used = 0, "a.test", 0, []
        self.chain, self.ready, self.drips = None, 0, False
        self.is_awake = threading.Event()
        self.is_awake.set()
        self.base = f"http://127.0.0.1:{serve(self.stack, self.answer)}"
        self.probe.set(url=self.base + "/directory")

    def answer(self, request, body):
        self.is_awake.wait(PATIENCE / 4)  # Less than the client's.
        while self.drips:  # Until the client leaves.
            request.wfile.write(b"HTTP/1.1 200 OK\r\n\r\n")
            time.sleep(0.01)
        self.given += 1
        fields = {"Replay-Nonce": f"n{self.given}", "Location": self.base + "/it",
                  "Retry-After": "1"}
        if body:
            header = base64.urlsafe_b64decode(json.loads(body)["protected"] + "==")
            self.used.append(json.loads(header)["nonce"])
            if self.bad_nonces:
                self.bad_nonces -= 1
                return 400, b"urn:ietf:params:acme:error:badNonce\n\x1b[2J", fields
        url = self.base + "/any"
        everything = {"newNonce": url, "newAccount": url, "newOrder": url, "authorizations": [url],
                      "status": "pending", "identifier": {"value": self.identifier},
                      "challenges": [{"type": "dns-01", "url": url, "token": "t"}]}
        if request.path == "/chain":
            return 200 if time.monotonic() > self.ready else 404, self.chain.encode(), fields
        if self.chain:
            everything.update(status="valid", finalize=url, certificate=self.base + "/chain")
        return 201 if body else 200, everything, fields

    def test_three_refused_nonces_are_borne_and_none_is_used_twice(self):
        self.bad_nonces = 3
        self.probe("create")
        self.bad_nonces = 4
        # Without what a terminal would obey.
        self.fails(r"new-account status=400.*badNonce  \[2J$", "create")
        self.assertEqual((len(self.used), len(set(self.used))), (8, 8))

    def test_the_budget_ends_the_waiting(self):
        self.probe.set(budget=3_000_000)("create")
        self.fails("^acme issue authorization status=null challenge=$", "issue", "a.test")
        self.assertLess(self.given, 20)  # It has asked once a second, as it was told to.
        self.fails("requires directory revokeCert", "revoke", "x", 0)
        self.drips = True
        self.fails("^acme issue new-order post failed$", "issue", "a.test")

    def test_a_cancelled_issuance_waits_for_no_answer(self):
        def add(name, value):
            self.dns.add(name, value)
            self.is_awake.clear()
            return "cancel"

        self.probe.provider["add"] = add
        self.probe("create")
        self.fails("^acme issue challenge trigger failed$", "issue", "a.test")
        self.is_awake.set()
        self.fails("^acme issue new-order post failed$", "issue", "a.test")
        self.fails("^acme deactivate status=201", "deactivate")  # Sent all the same.

    def test_only_a_chain_for_the_key_and_the_names_is_taken(self):
        def certificate(key, name):
            return openssl("req", "-x509", "-key", "/dev/stdin", "-subj", "/CN=leaf",
                           "-addext", f"subjectAltName=DNS:{name}", text=key)

        ours, other = openssl(*NEW_EC_KEY), openssl(*NEW_EC_KEY)
        self.probe.set(key=ours)("create")
        for self.chain in "<html>", certificate(other, "a.test"), certificate(ours, "b.test"):
            self.fails("^acme issue certificate response invalid$", "issue", "a.test")
        self.chain, self.ready = certificate(ours, "a.test"), time.monotonic() + 1
        self.assertEqual(self.probe("issue", "a.test")[1], self.chain)

    def test_the_ca_cannot_choose_the_name_of_the_record(self):
        self.identifier = "victim.test"
        self.probe.provider["add"] = self.fail
        self.probe("create")
        self.fails("no dns-01 challenge solved", "issue", "*.a.test")
        self.fails("domain list invalid", "issue", *(f"{n}.test" for n in range(17)))


unittest.main()
