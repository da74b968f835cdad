"""Compares the JSON reader and writer with Python's over generated and damaged documents."""
import json
import math
import os
import random
import struct
import subprocess
import sys

DOCUMENTS = 500_000 if os.environ.get("CVN_LONG_TESTS") else 20_000
rng = random.Random(1)

PIECES = [
    "a",
    "key",
    " ",
    "/",
    "é",
    "€",
    "😀",
    "\x7f",
    "x" * 9,
    r"\n",
    r"\"",
    r"\\",
    r"\/",
    r"\b",
    r"\f",
    r"\r",
    r"\t",
    r"\u0000",
    r"\u00e9",
    r"\uFFFF",
    r"\ud83d\uDE00",
]
DAMAGE = [
    bytes([byte]) for byte in b'{}[]",:\\ \t\n\x0c0019-+.eEu\0\x1f\x80\xc0\xe0\xed\xf4\xff'
] + [b"", b"\\ud800", b"\\udc00", b"\xed\xa0\x80", b"null", b"NaN", b"Infinity", b"/**/", b"e999"]


def digits(most):
    return str(rng.randrange(10 ** rng.randint(1, most)))


def number():
    return (
        rng.choice(["", "-"])
        + rng.choice(
            [
                lambda: digits(20),
                lambda: str(2 ** rng.choice([53, 63, 64]) + rng.randint(-2, 2)),
                lambda: digits(12) + "." + "0" * rng.randrange(8) + digits(12),
                lambda: f"{rng.randrange(2 ** 52, 2 ** 53)}.{rng.choice([5, 499, 500, 501])}",  # ties
                lambda: digits(25) + rng.choice(["e", "E+", "e-"]) + str(rng.randrange(340)),
                lambda: repr(abs(struct.unpack("d", rng.randbytes(8))[0])),
            ]
        )()
    )


def string():
    return '"' + "".join(rng.choices(PIECES, k=rng.randrange(6))) + '"'


def value(depth):
    def blank():
        return rng.choice(["", "", "", " ", "\r\n\t"])

    kind = rng.randrange(5 if depth else 3)
    count = range(rng.choice([0, 1, 2, 3, 20 if depth == 1 else 4]))
    if kind == 3:
        text = "[" + ",".join(value(depth - 1) for _ in count) + blank() + "]"
    elif kind == 4:
        text = "{" + ",".join(f"{string()}{blank()}:{value(depth - 1)}" for _ in count) + "}"
    else:
        text = [number, string, lambda: rng.choice(["true", "false", "null"])][kind]()
    return blank() + text + blank()


def document():
    text = value(rng.randrange(4)).encode()
    for _ in range(rng.choice([0, 0, 1, 1, 2])):
        at = rng.randint(0, len(text))
        text = text[:at] + rng.choice(DAMAGE) + text[at + rng.randrange(2) :]
    return text


def require(condition, result):
    if not condition:
        raise ValueError
    return result


def meaning(text):
    """The content in one canonical form, or None if RFC 8259 or our own rules refuse the text."""
    try:
        content = json.loads(
            text.decode(),
            parse_constant=lambda _: require(False, None),
            parse_int=lambda raw: require(-(2**63) <= int(raw) < 2**64, int(raw)),
            parse_float=lambda raw: require(math.isfinite(float(raw)), float(raw)),
            object_pairs_hook=lambda pairs: require(len(dict(pairs)) == len(pairs), dict(pairs)),
        )
        return json.dumps(content, ensure_ascii=False).encode()  # Refuses lone surrogates.
    except ValueError:
        return None


documents = [document() for _ in range(DOCUMENTS)]
echoes = subprocess.run(
    [sys.argv[1] + "/json_echo_probe"],
    stdout=subprocess.PIPE,
    check=True,
    input=b"".join(b"%d\n%s" % (len(text), text) for text in documents),
)
accepted = 0
for text, echo in zip(documents, echoes.stdout.split(b"\n")[:-1], strict=True):
    expected = meaning(text)
    assert (echo == b"!") == (expected is None) and meaning(echo) == expected, (text, echo)
    accepted += expected is not None
print(f"{accepted} of {DOCUMENTS} accepted")
assert DOCUMENTS / 5 < accepted < DOCUMENTS * 4 / 5
