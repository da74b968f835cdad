"""Stand-ins for the DNS services, for services_test.py. Each checks signatures in its own way, and
refuses as the service does: some repeat what was signed. `answer` gives a status and a body."""
import hashlib
import hmac
import itertools
import json
import time
from collections import namedtuple
from urllib.parse import parse_qsl, urlencode, urlsplit
from xml.etree import ElementTree
from xml.sax.saxutils import escape

import botocore.auth
import botocore.awsrequest
import botocore.credentials

KEY_ID, SECRET = "key-id", "s3cr3t/+" * 30
ZONES = ["a-zone-with-a-long-name.example", "child.example.com", "example.com", "myexample.com"]
Record = namedtuple("Record", "zone name value ttl")


def id_of(name):
    return hashlib.md5(name.encode()).hexdigest()


ZONE_IDS = {id_of(zone): zone for zone in ZONES}


class Request:
    def __init__(self, method, target, fields, body):
        self.method, self.target, self.fields, self.body = method, target, fields, body
        self.path, self.query = urlsplit(target).path, dict(parse_qsl(urlsplit(target).query))
        self.steps = self.path.strip("/").split("/")

    def canonical_hash(self, path, names, case=str):
        fields = "".join(f"{name}:{case(self.fields[name])}\n" for name in names)
        lines = [self.method, path, urlencode(sorted(self.query.items())), fields, ";".join(names),
                 hashlib.sha256(self.body).hexdigest()]
        return hashlib.sha256("\n".join(lines).encode()).hexdigest()


def mac(key, text):
    return hmac.digest(key, text.encode(), "sha256")


class Service:
    def __init__(self):
        self.records, self.numbers = {}, itertools.count(2**40)
        self.answers_until_trouble = None

    def answer(self, request):
        if not self.is_signed(request):
            return self.UNSIGNED
        if self.answers_until_trouble is not None:
            self.answers_until_trouble -= 1
            if self.answers_until_trouble == -1:
                return self.TROUBLE
        return self.serve(request)

    def add(self, zone, name, value, ttl=60):
        assert name.endswith("." + zone)
        number = next(self.numbers)
        self.records[number] = Record(zone, name, value, ttl)
        return number


class SetService(Service):
    """Shows the records as sets of quoted values under absolute names."""

    def sets(self, zone):
        sets = {}
        for record in self.records.values():
            if record.zone == zone:
                _, values = sets.setdefault(record.name + ".", (record.ttl, []))
                values.append(json.dumps(record.value))
        return sets

    def replace(self, zone, name, ttl, values):
        assert name.endswith(".") and len(set(values)) == len(values)
        self.records = {number: record for number, record in self.records.items()
                        if (record.zone, record.name) != (zone, name[:-1])}
        for value in values:
            self.add(zone, name[:-1], json.loads(value), ttl)


class Cloudflare(Service):
    @staticmethod
    def error(status, code, message="?"):
        errors = [{"code": code, "message": message}]
        return status, {"success": False, "errors": errors, "result": None}

    UNSIGNED, TROUBLE = error(403, 9109, "Invalid access token"), error(429, 971)

    def is_signed(self, request):
        return request.fields["Authorization"] == f"Bearer {SECRET}"

    def serve(self, request):
        match request.method, request.steps:
            case "GET", ["client", "v4", "zones"]:
                return 200, {"result": [{"id": id, "name": zone} for id, zone in ZONE_IDS.items()
                                        if zone.endswith(request.query["name"])][::-1]}
            case "POST", ["client", "v4", "zones", zone, "dns_records"]:
                new = json.loads(request.body)
                assert new["type"] == "TXT"
                number = self.add(ZONE_IDS[zone], new["name"], new["content"], new["ttl"])
                return 200, {"result": {"id": f"{number:032x}"}}
            case "DELETE", ["client", "v4", "zones", zone, "dns_records", id]:
                if zone in ZONE_IDS and self.records.pop(int(id, 16), None):
                    return 200, {"result": {"id": id}}
                return self.error(404, 81044)


class Tencent(Service):
    @staticmethod
    def error(code, message="?"):
        return 200, {"Response": {"Error": {"Code": code, "Message": message}, "RequestId": "1"}}

    UNSIGNED = error("AuthFailure.SignatureFailure", "The provided credentials could not be "
                     "validated. Please check your signature is correct.")
    TROUBLE = error("RequestLimitExceeded")

    def is_signed(self, request):
        stamp, names = request.fields["X-TC-Timestamp"], ["content-type", "host", "x-tc-action"]
        assert abs(int(stamp) - time.time()) < 300
        assert request.fields["X-TC-Version"] == "2021-03-23"
        date = time.strftime("%Y-%m-%d", time.gmtime(int(stamp)))
        scope = f"{date}/dnspod/tc3_request"
        key = mac(mac(mac(f"TC3{SECRET}".encode(), date), "dnspod"), "tc3_request")
        digest = request.canonical_hash("/", names, str.lower)
        signature = mac(key, f"TC3-HMAC-SHA256\n{stamp}\n{scope}\n{digest}")
        return request.fields["Authorization"] == (
            f"TC3-HMAC-SHA256 Credential={KEY_ID}/{scope}, SignedHeaders={';'.join(names)}, "
            f"Signature={signature.hex()}")

    def serve(self, request):
        asked = json.loads(request.body)
        zone = asked["Domain"]
        if zone not in ZONES:
            return self.error("InvalidParameterValue.DomainNotExists")
        match request.fields["X-TC-Action"]:
            case "DescribeRecordList":
                if not self.records:
                    return self.error("ResourceNotFound.NoDataOfRecord")
                return 200, {"Response": {"RecordList": []}}
            case "CreateRecord":
                assert (asked["RecordType"], asked["RecordLine"]) == ("TXT", "默认")
                number = self.add(zone, f"{asked['SubDomain']}.{zone}", asked["Value"])
                return 200, {"Response": {"RecordId": number}}
            case "DeleteRecord":
                if self.records.pop(asked["RecordId"], None):
                    return 200, {"Response": {}}
                return self.error("InvalidParameter.RecordIdInvalid")


class Huawei(SetService):
    UNSIGNED = 401, {"error_code": "APIGW.0301", "error_msg": "Incorrect IAM authentication "
                     "information: verify aksk signature fail, " + "0f" * 32}
    TROUBLE = 429, {"error_code": "APIGW.0308", "error_msg": "The throttling threshold is reached"}

    def is_signed(self, request):
        names = ["content-type", "host", "x-sdk-date"]
        time.strptime(date := request.fields["X-Sdk-Date"], "%Y%m%dT%H%M%SZ")
        digest = request.canonical_hash(request.path + "/", names)
        signature = mac(SECRET.encode(), f"SDK-HMAC-SHA256\n{date}\n{digest}")
        return request.fields["Authorization"] == (
            f"SDK-HMAC-SHA256 Access={KEY_ID}, SignedHeaders={';'.join(names)}, "
            f"Signature={signature.hex()}")

    def serve(self, request):
        def page(items):
            """The filter is fuzzy, and the exact match comes last."""
            found = [item for item in items if request.query["name"] in item["name"]]
            return sorted(found, key=lambda item: -len(item["name"]))[:int(request.query["limit"])]

        if request.steps == ["v2", "zones"]:
            return 200, {"zones": page({"id": id, "name": z + "."} for id, z in ZONE_IDS.items())}
        zone, new = ZONE_IDS[request.steps[2]], json.loads(request.body or "{}")
        sets = {id_of(name): {"name": name, "ttl": ttl, "records": values}
                for name, (ttl, values) in self.sets(zone).items()}
        match request.method, request.steps[3:]:
            case "GET", ["recordsets"]:
                return 200, {"recordsets": page({"id": id, **item} for id, item in sets.items())}
            case "POST", ["recordsets"] if new["name"] in self.sets(zone):
                return 400, {"code": "DNS.0312", "message": "The record set name exists."}
            case _, ["recordsets", id] if id not in sets:
                return 404, {"code": "DNS.0313", "message": "This record set does not exist."}
            case "DELETE", ["recordsets", id]:
                self.replace(zone, sets[id]["name"], 0, [])
            case ("POST", ["recordsets"]) | ("PUT", ["recordsets", _]):
                assert new["records"] and new["type"] == "TXT"
                self.replace(zone, new["name"], new["ttl"], new["records"])
        return 202, {}


class Route53(SetService):
    NAMESPACE = {"": "https://route53.amazonaws.com/doc/2013-04-01/"}

    @staticmethod
    def error(status, code, message="?"):
        return status, (f"<ErrorResponse><Error><Code>{code}</Code><Message>{message}</Message>"
                        "</Error></ErrorResponse>")

    UNSIGNED = error(403, "SignatureDoesNotMatch", "Check your &quot;Secret Access Key&quot;.\n\n"
                     "The String-to-Sign should have been\n'AWS4-HMAC-SHA256")
    TROUBLE = error(400, "Throttling")

    def is_signed(self, request):
        fields = {name: request.fields[name] for name in ("x-amz-content-sha256", "x-amz-date")}
        assert fields["x-amz-content-sha256"] == hashlib.sha256(request.body).hexdigest()
        url = f"https://{request.fields['Host']}{request.target}"
        same = botocore.awsrequest.AWSRequest(request.method, url, fields, request.body)
        same.context["timestamp"] = fields["x-amz-date"]
        time.strptime(fields["x-amz-date"], botocore.auth.SIGV4_TIMESTAMP)
        credentials = botocore.credentials.Credentials(KEY_ID, SECRET)
        signer = botocore.auth.SigV4Auth(credentials, "route53", "us-east-1")
        text = signer.string_to_sign(same, signer.canonical_request(same))
        signature = signer.signature(text, same)
        return request.fields["Authorization"] == (
            f"AWS4-HMAC-SHA256 Credential={signer.scope(same)}, "
            f"SignedHeaders=host;x-amz-content-sha256;x-amz-date, Signature={signature}")

    def serve(self, request):
        """A listing that lacks the name asked for shows another."""
        match request.method, request.steps:
            case "GET", ["2013-04-01", "hostedzonesbyname"]:
                zone = max(ZONES, key=lambda zone: zone + "." == request.query["dnsname"])
                zones = "".join(f"<HostedZone><Id>/hostedzone/{id}</Id><Name>{zone}.</Name><Config>"
                                f"<PrivateZone>{private}</PrivateZone></Config></HostedZone>"
                                for id, private in [("private", "true"), (id_of(zone), "false")])
                return 200, f"<HostedZones>{zones}</HostedZones>"
            case "GET", ["2013-04-01", "hostedzone", id, "rrset"]:
                sets, listed = self.sets(ZONE_IDS[id]), ""
                for name in sorted(sets, key=lambda name: name != request.query["name"])[:1]:
                    ttl, values = sets[name]
                    references = {'"': "&quot;", "'": "&#x27;", "d": "&#100;"}
                    escaped = (escape(value, references) for value in values)
                    records = "".join(f"<ResourceRecord><Value>{value}</Value></ResourceRecord>"
                                      for value in escaped)
                    listed = (f"<ResourceRecordSet><Name>{name}</Name><Type>TXT</Type>"
                              f"<TTL>{ttl}</TTL><ResourceRecords>{records}</ResourceRecords>"
                              "</ResourceRecordSet>")
                return 200, f"<ResourceRecordSets>{listed}</ResourceRecordSets>"
            case "POST", ["2013-04-01", "hostedzone", id, "rrset"]:
                return self.change(ZONE_IDS[id], ElementTree.fromstring(request.body))

    def change(self, zone, document):
        def texts(path):
            found = document.findall(f"ChangeBatch/Changes/Change/{path}", self.NAMESPACE)
            return [element.text for element in found]

        [action], [name], [ttl] = map(texts, ["Action", "*/Name", "*/TTL"])
        values = texts("ResourceRecordSet/ResourceRecords/ResourceRecord/Value")
        if not values or action == "DELETE" and self.sets(zone).get(name) != (int(ttl), values):
            return self.error(400, "InvalidChangeBatch")
        self.replace(zone, name, int(ttl), {"UPSERT": values, "DELETE": []}[action])
        return 200, "<ChangeResourceRecordSetsResponse/>"
