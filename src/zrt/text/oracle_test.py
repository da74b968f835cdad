"""Compares number text, Unicode decoding and the codecs with Python's, through a probe."""

import base64
import decimal
import itertools
import json
import math
import os
import random
import re
import struct
import subprocess
import sys
import urllib.parse

LONG = bool(os.environ.get("CVN_LONG_TESTS"))
ROUNDS = 1_000_000 if LONG else 5_000
ENCODINGS = {1: "utf-8", 2: "utf-16-le", 3: "utf-16-be", 4: "utf-32-le", 5: "utf-32-be"}
# The bytes at which the rules of UTF-8 change.
EDGES = bytes.fromhex("00 41 7f 80 8f 90 9f a0 bf c0 c1 c2 df e0 e1 ec ed ee ef f0 f1 f3 f4 f5 ff")

rng = random.Random(1)
decimal.getcontext().prec = 2000


def bits(value):
    return struct.unpack("<Q", struct.pack("<d", value))[0]


def some_double():
    value = rng.choice(
        (
            struct.unpack("<d", rng.randbytes(8))[0],
            rng.uniform(-1, 1) * 10.0 ** rng.randint(-9, 24),
            rng.randint(-99999, 99999) / 10 ** rng.randint(0, 8),
            rng.randint(0, 999) / 2 ** rng.randint(0, 10),  # Ties when rounded.
            math.nextafter(10.0 ** rng.randint(-8, 23), rng.choice((0, math.inf))),
            2.0 ** rng.randint(-1074, 1023),
        )
    )
    return value if math.isfinite(value) else 0.0


def some_format(groups):
    """Without zero padding of groups, which counts its separators differently in Python."""
    padding = rng.choice(("", "12", "012", "30"))
    group = "" if padding.startswith("0") else rng.choice(groups)
    return rng.choice(("", "+", "-")) + rng.choice(("", "#")) + padding + group


# Each of these yields cases: an operation, a number, a text and the answer, None for a refusal.


def shortest_text():
    for _ in range(ROUNDS):
        value = some_double()
        digits = decimal.Decimal(repr(value)).normalize()
        text = format(digits, "f" if -7 < digits.adjusted() < 21 else "e")
        yield "shortest", bits(value), "", text if "." in text or "e" in text else text + ".0"


def parsing():
    for _ in range(ROUNDS):
        soup = "".join(rng.choices("00123456789_.eE+-", k=rng.randint(1, 9)))
        text = rng.choice((repr(some_double()), "%.25e" % some_double(), soup))
        try:
            value = float(text)
        except ValueError:
            value = math.inf
        yield "parse", 0, text, struct.pack("<d", value) if math.isfinite(value) else None


def formats():
    for _ in range(ROUNDS):
        value, kind = some_double(), rng.choice("fFeEgG%")
        precision = rng.choice(("", ".0", ".1", ".2", ".5", ".17", ".%d" % rng.randint(0, 1000)))
        if kind == "%":  # Python multiplies floats by 100, which rounds once too often.
            text = format(decimal.Decimal(value), (precision or ".6") + kind)
            yield "double", bits(value), precision + kind, text
        else:
            form = some_format(("", ",", "_")) + precision + kind
            yield "double", bits(value), form, format(value, form)

        value, kind = rng.randint(-(2**63), 2**63 - 1) >> rng.randint(0, 63), rng.choice(
            "dxXob"
        )
        form = some_format(("", "_", "," if kind == "d" else "")) + kind
        yield "integer", value % 2**64, form, format(value, form)


def utf8():
    short = (
        bytes(each)
        for size in range(1, 5 if LONG else 4)
        for each in itertools.product(EDGES, repeat=size)
    )
    pieces = [bytes([edge]) for edge in EDGES] + [text.encode() for text in "é€😀"] * 20
    pieces += [b"1234567"] * 20
    longer = (b"".join(rng.choices(pieces, k=rng.randint(0, 8))) for _ in range(ROUNDS))
    for data in itertools.chain(short, longer):
        try:
            data.decode()
            yield "invalid", 0, data, ""
        except UnicodeDecodeError as error:
            yield "invalid", 0, data, str(error.start)
        target = rng.choice(list(ENCODINGS))
        yield "transcode", 10 + target, data, data.decode(errors="replace").encode(
            ENCODINGS[target]
        )


def wide_encodings():
    for _ in range(ROUNDS // 5):
        source = rng.randint(2, 5)
        text = "".join(rng.choices("a\0é\ud7ff\ud800\udbff\udc00\udfff\ue000😀\U0010ffff", k=5))
        data = text.encode(ENCODINGS[source], "surrogatepass")
        yield "transcode", source * 10 + 1, data, data.decode(ENCODINGS[source], "replace")


def codecs():
    for _ in range(ROUNDS // 5):
        data = rng.randbytes(rng.randint(0, 20))
        for name, encode in (
            ("base64", base64.b64encode),
            ("percent", lambda data: urllib.parse.quote(data, safe="")),
        ):
            yield name, 0, data, encode(data)
            yield "un" + name, 0, encode(data), data

        alphabet = '\0\1\b\t\n\f\r\x1f !"#/[\\]é€😀' + "abcdefghijklmnopqrstuvwxyz" * 3
        text, ascii_only = "".join(rng.choices(alphabet, k=rng.randint(0, 30))), rng.random() < 0.5
        quoted = re.sub(
            r"\\(?:u(....)|.)",
            lambda m: "\\u" + m[1].upper() if m[1] else m[0],
            json.dumps(text, ensure_ascii=ascii_only),
        )
        yield "json", 8 * ascii_only, text, quoted


def as_hex(value):
    return "!" if value is None else (value.encode() if isinstance(value, str) else value).hex()


def check(cases):
    probe = os.path.join(sys.argv[1], "text_oracle_probe")
    count = 0
    while batch := list(itertools.islice(cases, 100_000)):
        lines = "".join(f"{name} {number} {as_hex(text)}\n" for name, number, text, _ in batch)
        run = subprocess.run([probe], input=lines, stdout=subprocess.PIPE, text=True, check=True)
        for case, answer in zip(batch, run.stdout.splitlines(), strict=True):
            assert answer == as_hex(case[3]), (case, answer == "!" or bytes.fromhex(answer))
        count += len(batch)
    return count


for subject in (shortest_text, parsing, formats, utf8, wide_encodings, codecs):
    print(subject.__name__, check(subject()), "cases agree")
