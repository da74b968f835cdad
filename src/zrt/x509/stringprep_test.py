"""Random strings must equal what Python's Unicode 3.2 folds and normalises them to, and no other."""
import os
import random
import stringprep
import subprocess
import sys
from unicodedata import ucd_3_2_0 as ucd

# Letters, marks, jamo and compatibility forms; nothing that is mapped away or is a space.
BLOCKS = [(0x41, 0x7A), (0xC0, 0x17F), (0x300, 0x33F), (0x386, 0x3CE), (0x9BC, 0x9D7),
          (0xF71, 0xF84), (0x1100, 0x1112), (0x1161, 0x1175), (0x11A8, 0x11C2), (0x1E00, 0x1FBC),
          (0x3099, 0x309A), (0x3300, 0x3357), (0xAC00, 0xAC38), (0x2F800, 0x2FA1D)]


def der(tag, content):
    size = len(content)
    length = [size] if size < 128 else [0x81, size] if size < 256 else [0x82, *divmod(size, 256)]
    return bytes([tag, *length]) + content


def name(text):
    return der(0x30, der(0x31, der(0x30, der(6, b"\x55\x04\x03") + der(12, text.encode())))).hex()


def prepared(text):
    """Releases of Python differ in whether the table covers the case pairs newer than 3.2."""
    table = stringprep.map_table_b2
    lowered = "".join(char.lower() if table(char) == char else char for char in text)
    return ucd.normalize("NFKC", "".join(map(table, lowered)))


def cases(count):
    rng = random.Random(4518)
    for _ in range(count):
        blocks = rng.sample(BLOCKS, 2) + [(0x300, 0x33F)]
        chars = [chr(rng.randint(*rng.choice(blocks))) for _ in range(rng.randint(1, 6))]
        text = "".join(chars)
        rng.shuffle(chars)
        for other in prepared(text), "".join(chars):
            unassigned = any(map(stringprep.in_table_a1, prepared(text)))
            yield text, other, -1 if unassigned else int(prepared(text) == prepared(other))


def main(build):
    rows = list(cases(150000 if os.environ.get("CVN_LONG_TESTS") else 3000))
    lines = "".join(f"{name(left)} {name(right)}\n" for left, right, _ in rows)
    answers = subprocess.run(f"{build}/stringprep_probe", input=lines, text=True, check=True,
                             capture_output=True).stdout.split()
    wrong = [row for row, answer in zip(rows, answers, strict=True) if row[2] != int(answer)]
    assert not wrong, ascii(wrong[:5])


main(sys.argv[1])
