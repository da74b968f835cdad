"""Random expressions and texts, against Python's own."""
import os
import random
import re
import subprocess
import sys

random.seed(1)
ROUNDS = 200_000 if os.environ.get("CVN_LONG_TESTS") else 5_000


def atom(depth):
    if depth and random.random() < 0.3:
        return random.choice(["(%s)", "(?:%s)"]) % expression(depth - 1)
    return random.choice(["a", "b", ".", "[ab]", "[^a]", r"\w", r"\s"])


def expression(depth):
    """Nothing that can be empty is repeated: the two engines leave such a loop differently."""

    def piece():
        if random.random() < 0.1:
            return random.choice(["^", "$", r"\b"])
        inner = atom(depth)
        if re.match(inner.replace(r"\b", ""), ""):
            return inner
        return inner + random.choice(["", "", "*", "+", "?", "*?", "+?", "{1,2}"])

    branches = range(random.choice([1, 1, 2]))
    return "|".join("".join(piece() for _ in range(random.randint(1, 3))) for _ in branches)


def expected(pattern, text):
    compiled, spans, replaced, fields = re.compile(pattern), "", "", ""
    start = end = 0
    while start <= len(text) and (match := compiled.search(text, start)):
        spans += "".join("," if span[0] < 0 else "%d-%d," % span for span in match.regs)
        replaced += f"{text[end:match.start()]}<{match[0]}>"
        fields += text[end : match.start()] + ","
        end = match.end()
        start = end + (not match[0])
    whole = int(bool(compiled.fullmatch(text)))
    return f"{spans};{whole};{replaced}{text[end:]};{fields}{text[end:]},"


cases = [
    (expression(2), "".join(random.choices("aab c", k=random.randint(0, 8)))) for _ in range(ROUNDS)
]
answers = subprocess.check_output(
    [f"{sys.argv[1]}/regex_oracle_probe"], input="".join("%s %s\n" % c for c in cases), text=True
).splitlines()
for case, answer in zip(cases, answers, strict=True):
    assert answer == expected(*case), (case, answer, expected(*case))
