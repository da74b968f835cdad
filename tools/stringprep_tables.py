"""Writes the tables that src/zrt/x509/stringprep_tables.h declares: stringprep_tables.py OUTPUT

RFC 4518 is tied to Unicode 3.2, whose data Python keeps beside the current version.
"""
import itertools
import stringprep
import sys
from unicodedata import ucd_3_2_0 as ucd

HANGUL_SYLLABLES = range(0xAC00, 0xD7A4)  # These decompose and compose by arithmetic.
UNUSABLE = ("Cn", "Co", "Cs")  # Unassigned, private, surrogate.


def scalars(ranges):
    """The members of "0009-000D 0085"."""
    bounds = ([int(bound, 16) for bound in item.split("-")] for item in ranges.split())
    return {scalar for bound in bounds for scalar in range(bound[0], bound[-1] + 1)}


# RFC 4518, 2.2.
DROPPED = scalars("0000-0008 000E-001F 007F-0084 0086-009F 00AD 034F 06DD 070F 1806 180B-180E "
                  "200B-200F 202A-202E 2060-2063 206A-206F FE00-FE0F FEFF FFF9-FFFC 1D173-1D17A "
                  "E0001 E0020-E007F")
SPACES = scalars("0009-000D 0085 00A0 1680 2000-200A 2028 2029 202F 205F 3000")

CATEGORIES = [ucd.category(chr(scalar)) for scalar in range(0x110000)]
USABLE = [chr(scalar) for scalar, category in enumerate(CATEGORIES) if category not in UNUSABLE]


def fold(char):
    """Capitals newer than 3.2 are folded too, which only some releases of Python do for us."""
    folded = stringprep.map_table_b2(char)
    return folded if folded != char else "".join(map(stringprep.map_table_b2, char.lower()))


def expand(char):
    if ord(char) in DROPPED:
        return ""
    if ord(char) in SPACES:
        return " "
    return ucd.normalize("NFKD", fold(char))


def expansions():
    """The rows, and the pool that they point into."""
    capitals = (char for char in map(chr, range(0x20000)) if char.lower() != char)
    rows, pool = [], []
    for char in sorted({*USABLE, *capitals}):
        expanded = expand(char)
        if expanded != char and ord(char) not in HANGUL_SYLLABLES:
            rows.append((ord(char), len(pool), len(expanded)))
            pool += map(ord, expanded)
    return rows, pool


def compositions():
    for char in USABLE:
        parts = ucd.decomposition(char).split()
        if len(parts) == 2 and parts[0][0] != "<" and ucd.normalize("NFC", char) == char:
            yield int(parts[0], 16), int(parts[1], 16), ord(char)


def ranges(members):
    """Of ascending numbers."""
    for _, run in itertools.groupby(enumerate(members), lambda pair: pair[1] - pair[0]):
        run = list(run)
        yield run[0][1], run[-1][1]


def prohibited():
    listed = {ord(char) for char in USABLE if stringprep.in_table_c8(char)} | {0xFFFD}
    return (scalar for scalar, category in enumerate(CATEGORIES)
            if category in UNUSABLE or scalar in listed)


def table(row_type, name, rows):
    body = ",\n".join(str(row).replace("(", "{").replace(")", "}") for row in rows)
    return (f"constexpr {row_type} {name}Rows[] = {{\n{body}}};\n"
            f"constinit const std::span<const {row_type}> {name} = {name}Rows;\n")


def main(output):
    rows, pool = expansions()
    classes = [(ord(char), ucd.combining(char)) for char in USABLE if ucd.combining(char)]
    marks = [ord(char) for char in USABLE if ucd.category(char).startswith("M")]
    with open(output, "w") as file:
        file.writelines([
            '#include "zrt/x509/stringprep_tables.h"\nnamespace zrt::x509 {\n',
            table("Expansion", "kExpansions", rows),
            table("uint32", "kExpansionPool", pool),
            table("CombiningClass", "kCombiningClasses", classes),
            table("Composition", "kCompositions", sorted(compositions())),
            table("ScalarRange", "kCombiningMarks", ranges(marks)),
            table("ScalarRange", "kProhibited", ranges(prohibited())),
            "}\n"])


if __name__ == "__main__":
    main(sys.argv[1])
