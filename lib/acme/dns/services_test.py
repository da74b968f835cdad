"""The built-in providers, each against a stand-in for its service on this machine."""
import os
import subprocess
import sys
import tempfile
import unittest
from contextlib import ExitStack
from pathlib import Path

import stand_ins
from stand_ins import KEY_ID, SECRET, ZONES, Record

sys.path.append(str(Path(__file__).resolve().parents[1]))
from acme_testing import DNS_ID, DNS_SECRET, Alibaba, make_identity, serve

PROBE = Path(sys.argv.pop(1)).resolve() / "services_probe"
NAME = "_acme-challenge.example.com"


def setUpModule():
    global IDENTITY
    IDENTITY = make_identity(Path(unittest.enterModuleContext(tempfile.TemporaryDirectory())))
    os.environ["SSL_CERT_FILE"] = str(IDENTITY.root)


class ProviderTest(unittest.TestCase):
    ID = None

    def start(self, *credentials):
        command = [PROBE, self.ID, self.endpoint, *credentials]
        probe = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.addCleanup(lambda: self.assertEqual((probe.communicate()[0], probe.wait()), ("", 0)))
        self.probe = probe

    def ask(self, verb, name, value, expected="ok"):
        """Gives the reason if it fails."""
        print(verb, name, value, file=self.probe.stdin, flush=True)
        outcome, _, reason = self.probe.stdout.readline()[:-1].partition(" ")
        self.assertEqual((outcome, not reason), (expected, expected == "ok"), reason)
        return reason


class Contract:
    """What holds for every provider."""
    SERVICE = NEEDS = WRONG_SECRET = None
    NO_ZONE = "the account shows no zone for it"

    def setUp(self):
        self.service = self.SERVICE()
        port = serve(self.enterContext(ExitStack()), self.answer, IDENTITY)
        self.endpoint = f"localhost:{port}"
        self.start(KEY_ID, SECRET)

    def answer(self, handler, body):
        request = stand_ins.Request(handler.command, handler.path, handler.headers, body)
        status, content = self.service.answer(request)
        return status, content.encode() if isinstance(content, str) else content, {}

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
        others = {Record("example.com", NAME, 'a "b" <c> & \'d\'\\', 300),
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
        self.assertIn(self.NO_ZONE, self.ask("add", "_acme-challenge.example.org", "v", "failed"))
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
        self.ask("add", name, "first", "failed")  # And the parent zone isn't taken.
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
        self.start(KEY_ID, "wrong")
        self.assertEqual(self.ask("add", NAME, "v", "failed"),
                         f"acme dns_{self.ID} can't set {NAME}: {self.WRONG_SECRET}")
        self.start(KEY_ID, "")
        refusal = self.probe.stdout.readline()
        self.assertEqual(refusal, f"acme dns_{self.ID} requires {self.NEEDS}\n")


class CloudflareDns(Contract, ProviderTest):
    ID, SERVICE, NEEDS = "cf", stand_ins.Cloudflare, "api token"
    WRONG_SECRET = "9109: Invalid access token"


class HuaweiDns(Contract, ProviderTest):
    ID, SERVICE, NEEDS = "huawei", stand_ins.Huawei, "access key and secret"
    WRONG_SECRET = ("APIGW.0301: Incorrect IAM authentication information: verify aksk signature "
                    "fail, ... (wrong secret)")


class Route53(Contract, ProviderTest):
    ID, SERVICE, NEEDS = "aws", stand_ins.Route53, "access key id and secret"
    WRONG_SECRET = 'SignatureDoesNotMatch: Check your "Secret Access Key".'


class TencentDns(Contract, ProviderTest):
    ID, SERVICE, NEEDS = "tencent", stand_ins.Tencent, "secret id and key"
    NO_ZONE = "InvalidParameterValue.DomainNotExists"
    WRONG_SECRET = ("AuthFailure.SignatureFailure: The provided credentials could not be "
                    "validated. Please check your signature is correct. (wrong secret)")


class AlibabaDns(ProviderTest):
    ID = "ali"

    def setUp(self):
        zones = ["a.test", "child.a.test"]
        self.service = Alibaba(self.enterContext(ExitStack()), IDENTITY, zones)
        self.endpoint = self.service.endpoint
        self.start(DNS_ID, DNS_SECRET)

    def held(self):
        return sorted(self.service.records.values())

    def test_each_value_goes_into_its_zone_and_is_removed_alone(self):
        others = {f"other{n}": ("a.test", "_c", f"{n}") for n in range(20)}
        others["below"] = "a.test", "_c.x", "one"
        self.service.records.update(others, stale=("a.test", "_c", "one"))
        laid = [("_c.a.test", "one"), ("_c.a.test", "t+w&o"), ("_c.www.child.a.test", "one")]
        laid += [("_c.a.test", f"more{n}") for n in range(8)]
        for record in laid:
            self.ask("add", *record)
        for record in laid[3:] + laid[:1] * 2:
            self.ask("remove", *record)
        self.assertEqual(self.held(), sorted([("a.test", "_c", "t+w&o"), *others.values(),
                                              ("child.a.test", "_c.www", "one")]))

    def test_refusals(self):
        self.ask("add", "_c.www.b.test", "v", "failed")
        self.assertEqual([zone for _, zone in self.service.calls], ["www.b.test", "b.test"])
        # A service in trouble is no reason to write into the parent zone.
        for trouble in [(503, "ServiceUnavailable", "?"), (400, "Throttling.User", "?"),
                        (400, "SignatureNonceUsed", "?")]:
            self.service.refusals = [trouble]
            self.ask("add", "_c.child.a.test", "v", "failed")

        self.ask("add", "_c.a.test", "v")
        self.service.refusals = [(400, "Throttling.User", "?")]
        self.ask("remove", "_c.a.test", "v", "failed")
        self.service.records.clear()
        self.ask("remove", "_c.a.test", "v")
        self.assertEqual(self.held(), [])

    def test_each_mistake_is_named(self):
        forbidden = 403, "Forbidden.RAM", "User not authorized to operate on the resource."
        expired = 400, "InvalidTimeStamp.Expired", "Specified time stamp or date value is expired."
        for name, credentials, refusal, reason in [
            ("a", ["x", "x"], None,
             "InvalidAccessKeyId.NotFound: Specified access key is not found."),
            ("a", [DNS_ID, "x"], None,
             "SignatureDoesNotMatch: Specified signature does not match our calculation. "
             "(wrong secret)"),
            ("b", [DNS_ID, DNS_SECRET], None,
             "InvalidDomainName.NoExist: The specified domain name does not exist. "
             "(not in this account)"),
            ("a", [DNS_ID, DNS_SECRET], forbidden, ": ".join(forbidden[1:])),
            ("a", [DNS_ID, DNS_SECRET], expired, ": ".join(expired[1:]) + " (wrong clock)"),
        ]:
            self.start(*credentials)
            self.service.refusals = [refusal] * 3 if refusal else []
            self.assertEqual(self.ask("add", f"_c.{name}.test", "v", "failed"),
                             f"acme dns_ali can't set _c.{name}.test: {reason}")


unittest.main()
