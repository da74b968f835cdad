"""What ACME is tested against, all of it on this machine: the CA pebble with its DNS server, a
stand-in for Alibaba Cloud DNS, and the program acme_probe, which calls the library."""
import hashlib
import hmac
import http.client
import http.server
import json
import os
import socket
import ssl
import subprocess
import threading
import time
from collections import namedtuple
from urllib.parse import parse_qsl, quote, urlsplit

PATIENCE = 60
EAB_KID, EAB_HMAC = "customer-1", "zWNDZM6eQGHWpSRTPal5eIUYFTu7EajVIoguysqZ9wG44nMEtx3MUAsUDkMTQ12W"
DNS_ID, DNS_SECRET = "dns-id", "dns-secret-that-must-not-show"

Identity = namedtuple("Identity", "certificate key root")


def openssl(*arguments, text=""):
    options = {"input": text, "text": True, "check": True, "capture_output": True}
    return subprocess.run(["openssl", *arguments], **options).stdout


def make_identity(folder):
    """The certificate and key of all the services here, and the root to trust for them."""
    identity = Identity(folder / "service.crt", folder / "service.key", folder / "root.crt")
    new = "req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256".split()
    openssl(*new, "-subj", "/CN=root", "-keyout", folder / "root.key", "-out", identity.root,
            "-addext", "keyUsage=keyCertSign")  # Python's clients insist on it since 3.13.
    openssl(*new, "-subj", "/CN=services", "-keyout", identity.key, "-out", identity.certificate,
            "-CA", identity.root, "-CAkey", folder / "root.key",
            "-addext", "basicConstraints=CA:FALSE",
            "-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1,DNS:alidns.aliyuncs.com")
    return identity


def is_pair(chain, key):
    return openssl("x509", "-pubkey", "-noout", text=chain) == openssl("pkey", "-pubout", text=key)


def reserve_port(stack):
    """Bound but not listening: a server may take the port, and nobody else is given it."""
    placeholder = stack.enter_context(socket.socket())
    placeholder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    placeholder.bind(("127.0.0.1", 0))
    return placeholder.getsockname()[1]


def start(stack, command, ports, **environment):
    process = subprocess.Popen(command, env={**os.environ, **environment},
                               stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    stack.callback(process.wait)
    stack.callback(process.kill)
    deadline = time.monotonic() + PATIENCE
    for address in ports:
        while True:
            with socket.socket() as knock:
                if knock.connect_ex(address) == 0:
                    break
            assert process.poll() is None and time.monotonic() < deadline, command
            time.sleep(0.02)


class Dns:
    """pebble-challtestsrv, and the TXT values that it has."""

    def __init__(self, stack, address=None):
        self.address = "%s:%d" % (address or ("127.0.0.1", reserve_port(stack)))
        self.control, self.values, self.lock = reserve_port(stack), [], threading.Lock()
        command = ["pebble-challtestsrv", "-http01=", "-https01=", "-tlsalpn01=",
                   f"-dns01={self.address}", f"-management=127.0.0.1:{self.control}"]
        host, port = self.address.split(":")
        start(stack, command, [("127.0.0.1", self.control), (host, int(port))])

    def tell(self, path, name, **members):
        connection = http.client.HTTPConnection("127.0.0.1", self.control)
        connection.request("POST", path, json.dumps({"host": name + ".", **members}))
        assert connection.getresponse().status == 200
        connection.close()

    def add(self, name, value):
        with self.lock:
            self.values.append((name, value))
            self.tell("/set-txt", name, value=value)

    def remove(self, name, value):
        with self.lock:
            self.values.remove((name, value))
            self.tell("/clear-txt", name)
            for kept in (kept for owner, kept in self.values if owner == name):
                self.tell("/set-txt", name, value=kept)


class Pebble:
    """It wants an external account binding, and has two chains for each certificate."""

    def __init__(self, stack, identity, dns, rejected_nonces=0, reused_proofs=0):
        port, self.control = reserve_port(stack), reserve_port(stack)
        self.url, self.roots = f"https://localhost:{port}/dir", identity.root
        self.port, self.identity = port, identity
        config = identity.root.with_name(f"pebble-{port}.json")
        config.write_text(json.dumps({"pebble": {
            "listenAddress": f"127.0.0.1:{port}",
            "managementListenAddress": f"127.0.0.1:{self.control}",
            "certificate": str(identity.certificate), "privateKey": str(identity.key),
            "certificateValidityPeriod": 60 * 86400,
            "externalAccountBindingRequired": True,
            "externalAccountMACKeys": {EAB_KID: EAB_HMAC}}}))
        start(stack, ["pebble", "-strict", "-config", config, "-dnsserver", dns.address],
              [("127.0.0.1", port), ("127.0.0.1", self.control)],
              PEBBLE_VA_NOSLEEP="1", PEBBLE_ALTERNATE_ROOTS="1", PEBBLE_AUTHZREUSE=str(reused_proofs),
              PEBBLE_WFE_NONCEREJECT=str(rejected_nonces))

    def ask(self, method, path, body=None, headers={}, port=None):
        """Gives what `serve` wants of an answer."""
        context = ssl.create_default_context(cafile=self.roots)
        connection = http.client.HTTPSConnection("127.0.0.1", port or self.port, context=context)
        connection.request(method, path, body, headers)
        response = connection.getresponse()
        fields = {name: text for name, text in response.getheaders() if name != "Transfer-Encoding"}
        answer = response.status, response.read(), fields
        connection.close()
        return answer

    def get(self, path):
        return self.ask("GET", path, port=self.control)[1].decode()


def serve(stack, answer, identity=None, port=0):
    """Runs `answer(handler, body)`, which gives (status, JSON or bytes, fields). Gives the port."""

    class Handler(http.server.BaseHTTPRequestHandler):
        def do_POST(self):
            body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
            status, content, fields = answer(self, body)
            self.send_response(status)
            for field in fields.items():
                self.send_header(*field)
            self.end_headers()
            self.wfile.write(content if type(content) is bytes else json.dumps(content).encode())

        do_GET = do_PUT = do_DELETE = do_POST

        def log_message(self, *_):
            pass

    server = http.server.ThreadingHTTPServer(("127.0.0.1", port), Handler, False)
    server.request_queue_size, server.handle_error = 64, lambda *_: None
    server.server_bind()
    server.server_activate()
    if identity:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(identity.certificate, identity.key)
        server.socket = context.wrap_socket(server.socket, True, False)
    threading.Thread(target=server.serve_forever, args=[0.02], daemon=True).start()
    stack.callback(server.server_close)
    stack.callback(server.shutdown)
    return server.server_port


class Alibaba:
    """Checks each signature from what arrived, and mirrors its records into `dns`, if given. Each
    of the `refusals` is a status, a code and a message."""

    def __init__(self, stack, identity, zones, dns=None, port=0):
        self.zones, self.dns, self.records, self.calls, self.refusals = zones, dns, {}, [], []
        self.nonces = {None}
        self.lock = threading.Lock()
        self.endpoint = f"localhost:{serve(stack, self.answer, identity, port)}"

    @staticmethod
    def find_fault(request, query, body):
        names = sorted(name.lower() for name in request.headers
                       if name.lower().startswith(("x-acs-", "host", "content-type")))
        canonical = "\n".join([
            request.command, "/",
            "&".join(f"{name}={quote(value, safe='')}" for name, value in sorted(query.items())),
            *(f"{name}:{request.headers[name]}" for name in names), "",
            ";".join(names), hashlib.sha256(body).hexdigest()])
        text = "ACS3-HMAC-SHA256\n" + hashlib.sha256(canonical.encode()).hexdigest()
        signature = hmac.new(DNS_SECRET.encode(), text.encode(), "sha256").hexdigest()
        time.strptime(request.headers["x-acs-date"], "%Y-%m-%dT%H:%M:%SZ")
        sent = request.headers["Authorization"].replace(", ", ",")
        if not sent.startswith(f"ACS3-HMAC-SHA256 Credential={DNS_ID},"):
            return 404, "InvalidAccessKeyId.NotFound", "Specified access key is not found."
        if not sent.endswith(f",SignedHeaders={';'.join(names)},Signature={signature}"):
            return 400, "SignatureDoesNotMatch", ("Specified signature does not match our "
                                                  f"calculation. server string to sign is:{text}")

    def answer(self, request, body):
        query = dict(parse_qsl(urlsplit(request.path).query))
        with self.lock:
            nonce, fault = request.headers["x-acs-signature-nonce"], None
            self.calls.append((request.headers["x-acs-action"], query.get("DomainName")))
            if nonce in self.nonces:
                fault = 400, "SignatureNonceUsed", "?"
            elif self.refusals:
                fault = self.refusals.pop()
            elif "DomainName" in query and query["DomainName"] not in self.zones:
                fault = (400, "InvalidDomainName.NoExist",
                         "The specified domain name does not exist.")
            self.nonces.add(nonce)
            if fault := self.find_fault(request, query, body) or fault:
                return fault[0], {"Code": fault[1], "Message": fault[2]}, {}
            result = getattr(self, request.headers["x-acs-action"])(**query)
        return 400 if "Code" in result else 200, result, {}

    def DescribeDomainRecords(self, DomainName, RRKeyWord, ValueKeyWord=""):
        found = [{"RecordId": number, "RR": name, "Type": "TXT", "Value": value}
                 for number, (zone, name, value) in self.records.items()
                 if zone == DomainName and RRKeyWord in name and ValueKeyWord in value]
        return {"DomainRecords": {"Record": found[:20]}}

    def AddDomainRecord(self, DomainName, RR, Type, Value):
        if (DomainName, RR, Value) in self.records.values():
            return {"Code": "DomainRecordDuplicate"}
        self.records[str(len(self.calls))] = DomainName, RR, Value
        if self.dns:
            self.dns.add(f"{RR}.{DomainName}", Value)
        return {"RecordId": str(len(self.calls))}

    def DeleteDomainRecord(self, RecordId):
        if RecordId not in self.records:
            return {"Code": "DomainRecordNotBelongToUser"}
        zone, name, value = self.records.pop(RecordId)
        if self.dns:
            self.dns.remove(f"{name}.{zone}", value)
        return {"RecordId": RecordId}


class Failure(Exception):
    """With the message of the library's error."""


class Probe:
    """`probe("obtain", "a.test")` gives the words of the answer. `add` and `remove` are its DNS
    provider, and may return False to refuse, or "cancel" to have the issuance cancelled soon."""

    def __init__(self, stack, build, add=None, remove=None, **environment):
        self.provider = {"add": add, "remove": remove}
        self.process = subprocess.Popen([build / "acme_probe"], env={**os.environ, **environment},
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        stack.callback(self.finish)

    def finish(self):
        self.process.communicate(timeout=PATIENCE)
        assert self.process.returncode == 0

    def say(self, *words):
        line = "\t".join(map(str, words)).replace("\n", "\f")
        print(line, file=self.process.stdin, flush=True)

    def __call__(self, *command):
        self.say(*command)
        while True:
            verb, *words = self.process.stdout.readline()[:-1].replace("\f", "\n").split("\t")
            if verb == "failed":
                raise Failure(*words)
            if verb == "ok":
                return words
            reply = self.provider[verb](*words)
            self.say("no" if reply is False else reply or "yes")

    def set(self, **settings):
        for setting in settings.items():
            self("set", *setting)
        return self
