"""A script logs a user in through a provider on this machine. The test plays the browser."""
import base64
import contextlib
import hashlib
import http.server
import json
import secrets
import socket
import ssl
import sys
import threading
import time
import unittest
import urllib.request
from urllib.parse import parse_qsl, urlsplit

import jwt
from cryptography.hazmat.primitives.asymmetric import rsa

from harness import PROJECT, ServerTest

sys.path.append(str(PROJECT / "lib/acme"))
from acme_testing import make_identity

KEY = rsa.generate_private_key(65537, 2048)
CREDENTIALS = "Basic " + base64.b64encode(b"our%20site:p%3Ass%2Bword").decode()
OK = b"HTTP/1.1 200 OK\r\n"
RAW_ANSWERS = {
    "many-fields": OK + b"X: y\r\n" * 60 + b"Content-Length: 2\r\n\r\nok",
    "nothing": b"",
    "nonsense": b"SSH-2.0\r\n\r\n",
    "half": OK + b"Content-Length: 9\r\n\r\nhalf",
    "huge": OK + b"\r\n" + b"x" * (2 << 20),
}


class Provider(http.server.BaseHTTPRequestHandler):
    """Its server holds the codes and tokens that are good, each for one use."""

    def log_message(self, *_):
        pass

    def reply(self, status, **members):
        body = json.dumps(members).encode()
        self.send_response(status)
        self.send_header("Content-Length", len(body))
        self.end_headers()
        self.wfile.write(body)

    def issue(self, kind, login):
        secret = secrets.token_hex(8)
        self.server.grants[kind, secret] = login
        return secret

    def do_GET(self):
        url = urlsplit(self.path)
        if url.path == "/authorize":
            login = dict(parse_qsl(url.query))
            assert (login["realm"], login["code_challenge_method"]) == ("staff", "S256")
            self.reply(200, back=f"/back?code={self.issue('code', login)}&state={login['state']}")
        elif url.path == "/keys":
            key = json.loads(jwt.algorithms.RSAAlgorithm.to_jwk(KEY.public_key()))
            self.reply(200, keys=[{**key, "kid": "1"}])
        elif url.path == "/user":
            self.server.grants.pop(tuple(self.headers["Authorization"].split()))
            self.reply(200, email="ada@example.org")
        elif url.path == "/fields":
            self.reply(200, **self.headers)
        else:
            with contextlib.suppress(ConnectionError):
                self.wfile.write(RAW_ANSWERS[url.path[1:]])

    def do_POST(self):
        assert self.headers["Content-Type"] == "application/x-www-form-urlencoded"
        assert self.headers["Authorization"] == CREDENTIALS
        form = dict(parse_qsl(self.rfile.read(int(self.headers["Content-Length"])).decode()))
        kind = {"authorization_code": "code", "refresh_token": "refresh_token"}[form["grant_type"]]
        login = self.server.grants.pop((kind, form[kind]))
        if kind == "code":
            assert form["redirect_uri"] == login["redirect_uri"]
            digest = hashlib.sha256(form["code_verifier"].encode()).digest()
            if jwt.utils.base64url_encode(digest).decode() != login["code_challenge"]:
                return self.reply(400, error="invalid_grant")
        claims = {"iss": self.server.url, "aud": login["client_id"], "nonce": login["nonce"],
                  "exp": int(time.time()) + 3600}
        self.reply(200, access_token=self.issue("Bearer", login), token_type="Bearer",
                   refresh_token=self.issue("refresh_token", login), expires_in=3600,
                   id_token=jwt.encode(claims, KEY, "RS256", {"kid": "1"}))


class Login(ServerTest):
    def setUp(self):
        super().setUp()
        identity = make_identity(self.folder)
        self.root = identity.root
        tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        tls.load_cert_chain(identity.certificate, identity.key)
        self.provider = self.serve("https://localhost", tls=tls)
        self.write("site.c", f'#define PROVIDER "{self.provider}"\n'
                   f"#define CA_PEM {json.dumps(self.root.read_text())}\n"
                   + (PROJECT / "tests/login.c").read_text())
        self.site = self.start(devfile="site.c", workers=1)

    def serve(self, origin, address="127.0.0.1", tls=None):
        class Server(http.server.ThreadingHTTPServer):
            address_family = socket.AF_INET6 if ":" in address else socket.AF_INET

        server = self.enterContext(Server((address, 0), Provider))
        if tls:
            server.socket = tls.wrap_socket(server.socket, server_side=True)
        server.grants, server.url = {}, f"{origin}:{server.server_port}"
        threading.Thread(target=server.serve_forever, args=[0.01]).start()
        self.addCleanup(server.shutdown)
        return server.url

    def visit(self, target):
        return self.site.get(target).body.decode()

    def authorize(self, url):
        """Returns where the provider sends the browser."""
        trust = urllib.request.HTTPSHandler(context=ssl.create_default_context(cafile=self.root))
        browser = urllib.request.build_opener(trust, urllib.request.ProxyHandler({}))
        with browser.open(url) as answer:
            return json.load(answer)["back"]

    def test_the_whole_flow(self):
        back = self.authorize(self.visit("/login"))
        self.assertEqual(self.visit(back + "x"), "state mismatch (possible CSRF)")
        self.assertEqual(self.visit(back), "ada@example.org")
        self.assertEqual(self.visit(back), "state mismatch (possible CSRF)")

        for name, expected in [("code_challenge", "provider returned error"),
                               ("nonce", "nonce mismatch (possible replay)"),
                               ("client_id", "audience mismatch")]:
            tampered = self.visit("/login").replace(f"&{name}=", f"&{name}=x")
            self.assertEqual(self.visit(self.authorize(tampered)), expected)

    def test_the_transport(self):
        plain = self.serve("http://127.0.0.1")
        self.assertEqual(self.visit(f"/get/60000/{plain}/many-fields"), "ok")
        silent = self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]
        for target, expected in [
            (f"/get/60000/{plain}/nothing", "response head truncated"),
            (f"/get/60000/{plain}/nonsense", "response head invalid"),
            (f"/get/60000/{plain}/half", "response body truncated"),
            (f"/get/60000/{plain}/huge", "response body invalid"),
            (f"/get/60000/{self.provider}/keys", "connect failed"),  # It isn't trusted.
            (f"/get/60000/http://127.0.0.1:{self.reserve_port()}", "connect failed"),
            # On a busy machine the time may run out a step earlier.
            (f"/get/200/http://127.0.0.1:{silent}", "response head timeout|connect|send"),
            ("/get/60000/http://user@127.0.0.1/", "url is not"),
            (f"/inject/{plain}/fields", "send failed"),
        ]:
            self.assertRegex(self.visit(target), f"^http transport ({expected})", target)

    def test_the_fields_of_a_request_over_ipv6(self):
        try:
            url = self.serve("http://[::1]", "::1")
        except OSError:
            self.skipTest("no IPv6")
        self.assertEqual(json.loads(self.visit(f"/get/60000/{url}/fields")),
                         {"Host": urlsplit(url).netloc, "User-Agent": "zoauth2",
                          "Accept": "application/json", "Connection": "close"})


if __name__ == "__main__":
    unittest.main()
