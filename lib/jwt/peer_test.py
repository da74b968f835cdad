"""Tokens pass both ways between this library and PyJWT, with keys in every form."""
import json
import subprocess
import sys
import unittest
from pathlib import Path

import jwt
from cryptography.hazmat.primitives.asymmetric import ec, rsa
from cryptography.hazmat.primitives.serialization import (Encoding, NoEncryption, PrivateFormat,
                                                          PublicFormat)

PROBE = Path(sys.argv.pop(1)) / "jwt_probe"
CLAIMS = {"sub": "Zoë", "aud": "api", "roles": ["a", {"b": None}]}
SECRET = "longer than any block " * 7
RSA, OTHER_RSA = (rsa.generate_private_key(65537, bits) for bits in (2048, 2048))
EC, OTHER_EC = (ec.generate_private_key(ec.SECP256R1()) for _ in range(2))
PAIRS = {"RS256": RSA, "RS384": RSA, "RS512": RSA, "ES256": EC}


def probe(*words):
    return subprocess.run([PROBE, *words], stdout=subprocess.PIPE, text=True, check=True).stdout


def private_pem(key, form=PrivateFormat.PKCS8):
    return key.private_bytes(Encoding.PEM, form, NoEncryption())


def public_pem(key, form=PublicFormat.SubjectPublicKeyInfo):
    return key.public_key().public_bytes(Encoding.PEM, form)


def key_set(**keys):
    def members(key):
        def encoded(number, size):
            return jwt.utils.base64url_encode(number.to_bytes(size, "big")).decode()

        numbers = key.public_key().public_numbers()
        if isinstance(key, rsa.RSAPrivateKey):  # With the leading zeros that some providers write.
            return {"kty": "RSA", "n": encoded(numbers.n, 257), "e": encoded(numbers.e, 4)}
        return {"kty": "EC", "crv": "P-256", "x": encoded(numbers.x, 32),
                "y": encoded(numbers.y, 32)}

    return json.dumps({"keys": [{"kid": name, **members(key)} for name, key in keys.items()]})


def ways_to_verify(key):
    yield from (("text", public_pem(key)), ("key", public_pem(key)))
    yield "set", key_set(first=OTHER_RSA, ours=key)
    if isinstance(key, rsa.RSAPrivateKey):
        yield "key", public_pem(key, PublicFormat.PKCS1)


class Peer(unittest.TestCase):
    def check_ours(self, algorithm, private, public):
        token = probe("sign", algorithm, private, json.dumps(CLAIMS))
        claims = jwt.decode(token, public, [algorithm], audience="api", leeway=60)
        self.assertEqual(claims.pop("exp") - claims.pop("iat"), 3600)
        self.assertEqual(claims, CLAIMS)

    def test_secrets(self):
        for algorithm in ("HS256", "HS384", "HS512"):
            self.check_ours(algorithm, SECRET, SECRET)
            token = jwt.encode(CLAIMS, SECRET, algorithm)
            self.assertEqual(json.loads(probe("text", SECRET, token, "api")), CLAIMS)

    def test_key_pairs(self):
        for algorithm, key in PAIRS.items():
            for form in (PrivateFormat.PKCS8, PrivateFormat.TraditionalOpenSSL):
                self.check_ours(algorithm, private_pem(key, form), key.public_key())
            token = jwt.encode(CLAIMS, key, algorithm, {"kid": "ours"})
            for way in ways_to_verify(key):
                self.assertEqual(json.loads(probe(*way, token, "api")), CLAIMS)

    def test_refusals(self):
        for algorithm, key, other in (("RS256", RSA, OTHER_RSA), ("ES256", EC, OTHER_EC)):
            for claims, signer, name, expected in (
                (CLAIMS, other, algorithm, "signature mismatch"),
                (CLAIMS, None, "none", "unknown alg in header"),
                ({**CLAIMS, "exp": 1700000000}, key, algorithm, "token expired"),
                ({**CLAIMS, "aud": "another"}, key, algorithm, "audience mismatch"),
            ):
                token = jwt.encode(claims, signer, name, {"kid": "ours"})
                for way in ways_to_verify(key):
                    self.assertIn(expected, probe(*way, token, "api"))

    def test_a_public_key_is_no_secret(self):
        token = probe("sign", "HS256", public_pem(RSA), json.dumps(CLAIMS))
        self.assertEqual(jwt.get_unverified_header(token)["alg"], "HS256")
        for way in ways_to_verify(RSA):
            self.assertRegex(probe(*way, token, "api"), "alg confusion|alg family|only accepts")

    def test_a_key_of_another_kind_signs_nothing(self):
        koblitz = ec.generate_private_key(ec.SECP256K1())
        for algorithm, key, kind in (("ES256", koblitz, "EC"), ("ES256", RSA, "EC"),
                                     ("RS256", EC, "RSA")):
            self.assertEqual(probe("sign", algorithm, private_pem(key), "{}"),
                             f"{kind} private key DER parse failed")


unittest.main()
