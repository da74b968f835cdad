"""Generated and mutated requests, read by us and by h11. Whatever both accept must mean the same,
and end at the same byte: a difference there is how a request is smuggled."""
import os
import random
import struct
import subprocess
import sys

import h11

random.seed(1)
FIELDS = [b"Accept: */*", b"X-Empty:", b"Cookie: a=b; c=\xff", b"Connection: keep-alive"]
MUTATIONS = [b"", b" ", b"\t", b"\r", b"\n", b"\r\n", b"\0", b",", b";", b":", b"0", b"1", b"f",
             b"-", b"\r\n ", b"Content-Length: 3\r\n", b"Transfer-Encoding: chunked\r\n"]


def generate():
    fields = [b"Host: a"] + random.sample(FIELDS, random.randrange(3))
    pieces = [random.randbytes(random.randint(1, 20)) for _ in range(random.randrange(3))]
    if random.randrange(2):
        body = b"".join(pieces)
        fields.append(b"Content-Length: %d" % len(body))
    else:
        extension = random.choice([b"", b";a", b';a="b c"'])
        body = b"".join(b"%x%s\r\n%s\r\n" % (len(each), extension, each) for each in pieces)
        body += random.choice([b"0\r\n\r\n", b"00\r\nX-Sum: 1\r\n\r\n"])
        fields.append(b"Transfer-Encoding: chunked")
    random.shuffle(fields)
    return b"\r\n".join([b"POST /a?b HTTP/1.1", *fields, b"", body]) + b"GET / HTTP/1.1\r\n\r\n"


def mutate(wire):
    for _ in range(random.randint(1, 3)):
        at = random.randrange(len(wire))
        wire = wire[:at] + random.choice(MUTATIONS) + wire[at + random.randrange(2):]
    return wire


def read_with_h11(wire):
    connection = h11.Connection(h11.SERVER)
    connection.receive_data(wire)
    try:
        request, body = connection.next_event(), b""
        while isinstance(event := connection.next_event(), h11.Data):
            body += event.data
    except h11.RemoteProtocolError:
        return None
    if not isinstance(event, h11.EndOfMessage):
        return None
    length = len(wire) - len(connection.trailing_data[0])
    return b"%s %s %s %d" % (request.method, request.target, body, length)


count = 200_000 if os.environ.get("CVN_LONG_TESTS") else 3000
valid = [generate() for _ in range(count // 4)]
wires = valid + [mutate(generate()) for _ in range(count)]
answers = subprocess.run([sys.argv[1] + "/http1_probe"], check=True, capture_output=True,
                         input=b"".join(struct.pack("I", len(each)) + each for each in wires))
both = 0
for index, (wire, line) in enumerate(zip(wires, answers.stdout.split(), strict=True)):
    ours, theirs = None if line == b"-" else bytes.fromhex(line.decode()), read_with_h11(wire)
    if index < len(valid) or (ours and theirs):
        assert ours and ours == theirs, (wire, ours, theirs)
        both += 1
print(f"{both} of {len(wires)} accepted by both, and alike")
