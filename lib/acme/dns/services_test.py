"""The built-in providers, each against a stand-in for its service on this machine."""
import os
import subprocess
import sys
import tempfile
import unittest
from contextlib import ExitStack
from pathlib import Path

import stand_ins
from stand_ins import SECRET, ZONES, Record

sys.path.append(str(Path(__file__).resolve().parents[1]))
from acme_testing import make_identity, serve

PROBE = Path(sys.argv.pop()).resolve() / "services_probe"
NAME = "_acme-challenge.example.com"


def setUpModule():
    global IDENTITY
    IDENTITY = make_identity(Path(unittest.enterModuleContext(tempfile.TemporaryDirectory())))
    os.environ["SSL_CERT_FILE"] = str(IDENTITY.root)


class Contract:
    """What holds for every provider."""
    ID = SERVICE = NEEDS = None
    LOOKUP_FAILS = "failed"

    def setUp(self):
        self.service = self.SERVICE()
        self.port = serve(self.enterContext(ExitStack()), self.answer, IDENTITY)
        self.start(SECRET)

    def answer(self, handler, body):
        request = stand_ins.Request(handler.command, handler.path, handler.headers, body)
        status, content = self.service.answer(request)
        return status, content.encode() if isinstance(content, str) else content, {}

    def start(self, secret):
        command = [PROBE, self.ID, f"localhost:{self.port}", secret]
        probe = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.addCleanup(lambda: self.assertEqual((probe.communicate()[0], probe.wait()), ("", 0)))
        self.probe = probe

    def ask(self, verb, name, value, expected="ok"):
        print(verb, name, value, file=self.probe.stdin, flush=True)
        self.assertEqual(self.probe.stdout.readline().strip(), expected)

    def values(self):
        return sorted(record.value for record in self.service.records.values())

    def test_two_values_under_one_name(self):
        self.ask("add", NAME, "apex")
        self.ask("add", NAME, "wildcard")
        self.assertEqual(set(self.service.records.values()),
                         {Record("example.com", NAME, value, 60) for value in ("apex", "wildcard")})
        self.ask("remove", NAME, "apex")
        self.assertEqual(self.values(), ["wildcard"])
        self.ask("remove", NAME, "wildcard")
        self.ask("remove", NAME, "wildcard")
        self.assertEqual(self.values(), [])

    def test_the_records_of_others_stay_as_they_are(self):
        others = {Record("example.com", NAME, 'a "b" <c> & d\\', 300),
                  Record("example.com", f"x.{NAME}", "ours", 60)}
        for record in others:
            self.service.add(*record)
        for name in (NAME, "_acme-challenge.www.example.com"):
            self.ask("add", name, "ours")
            self.ask("add", name, '<&">')
            self.assertEqual(self.values(), sorted([r.value for r in others] + ["ours", '<&">']))
            self.ask("remove", name, "ours")
            self.ask("remove", name, '<&">')
            self.assertEqual(set(self.service.records.values()), others)

    def test_each_name_goes_into_the_closest_zone(self):
        names = {f"_acme-challenge.{'x' * 63}.{'y' * 63}.{zone}": zone for zone in ZONES[::-1]}
        for name in names:
            self.ask("add", name, "v")
        self.ask("add", "_acme-challenge.example.org", "v", "failed")
        self.assertEqual({r.name: r.zone for r in self.service.records.values()}, names)
        for name in names:
            self.ask("remove", name, "v")
        self.assertEqual(self.values(), [])

    def test_a_record_that_is_gone_counts_as_removed(self):
        self.ask("add", NAME, "v")
        self.service.records.clear()
        self.ask("remove", NAME, "v")

    def test_a_refusal_of_any_request_is_a_failure_that_can_be_retried(self):
        name = "_acme-challenge.child.example.com"
        self.service.answers_until_trouble = 0
        self.ask("add", name, "first", self.LOOKUP_FAILS)  # And the parent zone isn't taken.
        self.ask("add", name, "first")
        requests = 2 if isinstance(self.service, stand_ins.SetService) else 1
        for verb, value in [("add", "second"), ("remove", "first"), ("remove", "second")]:
            before = self.values()
            for self.service.answers_until_trouble in range(requests):
                self.ask(verb, name, value, "failed")
                self.assertEqual(self.values(), before)
            self.ask(verb, name, value)
        self.assertEqual(self.values(), [])

    def test_credentials(self):
        self.start("wrong")
        self.ask("add", NAME, "v", self.LOOKUP_FAILS)
        self.start("")
        refusal = self.probe.stdout.readline()
        self.assertEqual(refusal, f"acme dns_{self.ID} requires {self.NEEDS}\n")


class Cloudflare(Contract, unittest.TestCase):
    ID, SERVICE, NEEDS = "cf", stand_ins.Cloudflare, "api token"
    LOOKUP_FAILS = "failed acme dns_cf zones response invalid"


class Huawei(Contract, unittest.TestCase):
    ID, SERVICE, NEEDS = "huawei", stand_ins.Huawei, "access key and secret"
    LOOKUP_FAILS = "failed acme dns_huawei zones response invalid"


class Route53(Contract, unittest.TestCase):
    ID, SERVICE, NEEDS = "aws", stand_ins.Route53, "access key id and secret"


class Tencent(Contract, unittest.TestCase):
    ID, SERVICE, NEEDS = "tencent", stand_ins.Tencent, "secret id and key"


unittest.main()
