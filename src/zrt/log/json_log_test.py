"""Python reads every line of a JSON log, and finds the texts repaired as it would repair them."""
import json
import pathlib
import random
import subprocess
import sys
import tempfile

PIECES = [bytes([byte]) for byte in b'a"\\/\0\n\x1f\x7f\x80\xa0\xbf\xc0\xc2\xe0\xed\xf0\xf4\xff']
PIECES += [text.encode() for text in ("é", "€", "😀", "\u2028", "plain text")]

rng = random.Random(1)
texts = [b"".join(rng.choices(PIECES, k=rng.randrange(12))) for _ in range(4000)]

with tempfile.TemporaryDirectory() as folder:
    subprocess.run(
        [f"{sys.argv[1]}/json_log_probe", f"{folder}/log"],
        input="".join(text.hex() + "\n" for text in texts).encode(),
        check=True,
    )
    files = [path.read_bytes() for path in pathlib.Path(folder).iterdir()]

assert len(files) > 1, "the log was not rotated"
records = [json.loads(line.decode()) for content in files for line in content.splitlines()]
records.sort(key=lambda record: record["source"]["line"])
for record, text in zip(records, texts, strict=True):
    repaired = text.decode(errors="replace")
    assert (record["message"], record["fields"]) == (repaired, {repaired: repaired}), text
