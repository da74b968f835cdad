"""The pack tool, against a reader of the format that shares nothing with it, and packed sites."""
import contextlib
import lzma
import json
import os
import random
import re
import resource
import sqlite3
import struct
import subprocess
import unittest
import zlib
from collections import namedtuple

from harness import BUILD, PATIENCE, ServerTest

CVN = BUILD / "cvn"
HEADER, FIELDS, TRAILER = map(struct.Struct, ["<8sHHIQQQI20x", "<BxQIQI", "<8sQI4x"])

Entry = namedtuple("Entry", "name method stored content")

SCRIPT = r"""
#include <cvnbase.h>
#include "inc/answer.h"

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (!zrtStrEqual(request->head->Target, (zstrview){"/api", 4})) return CVN_FALLBACK;
  zrtNetStreamSend(request->tcp, ANSWER, sizeof ANSWER - 1);
  return CVN_OK;
}
"""


def frame(base, data, index, count, extra_size=0):
    header = HEADER.pack(
        b"CVNFHDR", 1, 64, count, 64, 64 + len(data), 88 + len(data) + len(index) + extra_size,
        zlib.crc32(index),
    )
    check = zlib.crc32(struct.pack("<8sQ", b"CVNPACK", len(base)) + header)
    return base + header + data + index + TRAILER.pack(b"CVNPACK", len(base), check)


def assemble(base, entries, **options):
    data = index = b""
    for name, method, stored, content in entries:
        index += struct.pack("<H", len(name.encode())) + name.encode()
        index += FIELDS.pack(method, 64 + len(data), len(stored), len(content), zlib.crc32(content))
        data += stored
    return frame(base, data, index, len(entries), **options)


def take_apart(file):
    start = TRAILER.unpack(file[-24:])[1]
    count, _, at = HEADER.unpack_from(file, start)[3:6]
    pack, entries = file[start:], []
    for _ in range(count):
        end = at + 2 + struct.unpack_from("<H", pack, at)[0]
        method, offset, stored_size, size, _ = FIELDS.unpack_from(pack, end)
        content = stored = pack[offset : offset + stored_size]
        if method:
            content = lzma.decompress(
                stored[:5] + struct.pack("<Q", size) + stored[5:], lzma.FORMAT_ALONE
            )
        entries.append(Entry(pack[at + 2 : end].decode(), method, stored, content))
        at = end + FIELDS.size
    assert assemble(file[:start], entries) == file, "every other field follows from the entries"
    return file[:start], entries


def plain(name, content=b"new"):
    return Entry(name, 0, content, content)


class Pack(ServerTest):
    def pack(self, *arguments, status=0, program=CVN, **options):
        result = subprocess.run(
            [program, "pack", *arguments],
            cwd=self.folder, timeout=PATIENCE, capture_output=True, **options,
        )
        self.assertEqual((result.returncode, result.stderr), (status, b""), result.stdout)
        return result.stdout.decode()

    def refused(self, message, *arguments, **options):
        output = self.pack(*arguments, status=1, **options)
        self.assertTrue(output.endswith(f"[pack] {message}\n"), output)

    def files(self, directory):
        top = self.folder / directory
        return {
            str(path.relative_to(top)): path.read_bytes()
            for path in top.rglob("*")
            if path.is_file()
        }

    def test_a_site_is_packed_listed_extracted_and_stripped(self):
        site = {
            "cvn.json": b"{}",
            "empty": b"",
            "a/64": b"x" * 64,
            "a/65": b"x" * 65,
            "a.b": b"",
            "Z/noise": random.Random(1).randbytes(70_000),
            "é/deep/er/text": b"words " * 50_000,
            **{f"many/{i}": b"%d" % i for i in range(30)},
        }
        for name, content in {
            **site,
            ".DS_Store": "",
            "a/Thumbs.db": "",
            "../outside/key": "",
        }.items():
            self.write("site/" + name, content)
        for name, target in {"file": "../outside/key", "folder": "../outside", "loop": "."}.items():
            (self.folder / "site" / name).symlink_to(target)
        os.mkfifo(self.folder / "site/pipe")

        app = self.folder / "site/app"
        first = self.pack("site", "-o", app)
        file = app.read_bytes()
        base, entries = take_apart(file)
        self.assertTrue(base == CVN.read_bytes())
        self.assertTrue([(e.name, e.content) for e in entries] == sorted(site.items()))
        self.assertEqual([e.name for e in entries if e.method], ["a/65", "é/deep/er/text"])
        self.assertEqual(
            first,
            f"[pack] base {len(base)} bytes + 37 files, compressing...\n"
            "\r[pack] 32/37\r[pack] 37/37 compressed\n"
            f"[pack] {app}: 37 entries (lzma 2, store 35), archive {len(file) - len(base)} bytes\n",
        )

        # The program, which lies in the site, replaces itself with the same bytes.
        app.chmod(0o700)
        self.assertEqual(
            self.pack("site", "-o", app, program=app),
            "[pack] base already packed, stripping previous archive\n" + first,
        )
        self.assertTrue(app.read_bytes() == file and app.stat().st_mode & 0o777 == 0o700)

        self.assertEqual(
            self.pack("--list", app).splitlines(),
            [
                "method      crc32         orig         comp path",
                *(
                    f"{['store', 'lzma'][e.method]:6} {zlib.crc32(e.content):08x} {len(e.content):12} "
                    f"{len(e.stored):12} {e.name}"
                    for e in entries
                ),
                f"-- 37 entries (lzma 2, store 35), {sum(map(len, site.values()))} -> "
                f"{sum(len(e.stored) for e in entries)} bytes",
            ],
        )

        self.assertEqual(
            self.pack("--extract", "-d", "copy", app),
            "[pack] extracting 37 entries to copy\n[pack] extract ok\n",
        )
        self.assertTrue(self.files("copy") == site)

        bare = self.write("bare", "not executable")
        self.assertEqual(
            self.pack("--strip", app, "-o", "bare"),
            f"[pack] stripped {len(file) - len(base)} bytes -> bare\n",
        )
        self.assertTrue(bare.read_bytes() == base and os.access(bare, os.X_OK))

    def test_what_a_pack_should_not_hold_or_lacks_gives_a_warning(self):
        hosts = [{"name": path, "path": path} for path in ["way/", ".", "w\\ay", "../site", "link"]]
        unused = {"name": "b", "path": "unused", "enabled": False}
        self.write("site/cvn.json", json.dumps({"services": [
            {"class": "http", "name": "a", "path": "unused", "host_default": {"path": "absent"},
             "hosts": [*hosts, unused]}, {"class": "http", **unused}]}))
        self.write("site/w/ay/file", "")
        self.write("site/key", "text\n-----BEGIN EC PRIVATE KEY-----\n-----END EC PRIVATE KEY-----\n")
        self.write("site/note", "what begins with -----BEGIN PRIVATE KEY-----")
        for name in ["main.c", "way/in.c"]:
            self.write(f"site/{name}", '#include <stdio.h>\n#include "../web.h"\n')
        (self.folder / "site/link").symlink_to("way")
        usage = self.pack(status=2).encode()
        self.assertTrue(usage in CVN.read_bytes())
        self.write("site/server", b"\x7fELF" + usage)  # The whole one takes long to compress.
        with contextlib.closing(sqlite3.connect(self.folder / "site/data")) as data:
            data.execute("CREATE TABLE notes(text)")
        self.assertEqual(
            re.findall("warning: (.*)", self.pack("site", "-o", "app")),
            [
                "host 'default' of server 'a' has the path 'absent', which isn't packed",
                "host '../site' of server 'a' has the path '../site', which isn't packed",
                "host 'link' of server 'a' has the path 'link', which isn't packed",
                "data is a database, which all who get the pack can read",
                "key holds a private key, which all who get the pack can read",
                "main.c includes a file from outside, which the pack lacks",
                "server is the server itself, which the pack has anyway",
            ],
        )

    def test_a_packed_site_runs_from_an_empty_directory(self):
        self.configure(path=".", devfile="main.c")
        self.write("main.c", SCRIPT)
        self.write(
            "inc/answer.h", r'#define ANSWER "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n42"'
        )
        pages = {
            "index.html": b"<p>home",
            "docs/empty.txt": b"",
            "docs/large.bin": os.urandom(600_000).hex().encode(),
        }
        for name, content in pages.items():
            self.write(name, content)
        (self.folder / "deployed").mkdir()
        self.pack(".", "-o", "deployed/app")

        server = self.launch(program=self.folder / "deployed/app", cwd=self.folder / "deployed")
        client = server.wait_for("[cvn] running").connect()
        for name, content in {**pages, "": pages["index.html"], "api": b"42"}.items():
            response = client.get("/" + name)
            self.assertTrue((response.status, response.body) == (200, content), name)
        for name in ["cvn.json", "cvn.json/", "main.c", "app", "missing"]:
            self.assertEqual(client.get("/" + name).status, 404, name)

    def test_a_script_gets_the_same_headers_packed_or_not(self):
        service = {"class": "custom", "name": "own", "devfile": "b/s.c", "dev_inc": "inc"}
        self.write("site/cvn.json", json.dumps({"services": [service]}))
        self.write(
            "site/b/s.c",
            '#include <stdio.h>\n#include "config.h"\n#include "outer.h"\n'
            'void ServiceInit(void* host) { puts("> " CONFIG " " INNER " <"); }',
        )
        self.write("site/config.h", '#define CONFIG "top"')
        self.write("site/b/config.h", '#define CONFIG "beside"')
        self.write("site/inc/outer.h", '#include "../inner.h"')
        self.write("site/inner.h", '#define INNER "packed"')
        self.launch(self.folder / "site/cvn.json").wait_for("> beside packed <").stop()
        (self.folder / "run").mkdir()
        self.pack("site", "-o", "run/app")
        self.launch(program=self.folder / "run/app").wait_for("> beside packed <").stop()
        self.write("run/config.h", '#define CONFIG "top on disk"')
        self.write("run/inc/outer.h", '#define INNER "edited"')
        self.write("run/b/s.c", (self.folder / "site/b/s.c").read_bytes())
        server = self.launch(program=self.folder / "run/app").wait_for("> beside edited <")
        self.assertIn("gen 1) from disk, not from the pack\n", server.output)

    def test_a_failed_build_leaves_the_output_as_it_was(self):
        self.write("site/cvn.json", "{}")
        self.write("out/app", "old")
        build = ["site", "-o", "out/app"]

        def disk_holds(
            size,
        ):  # Python ignores the signal that comes with the limit, and so will the tool.
            return {
                "preexec_fn": lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (size, size)),
                "restore_signals": False,
            }

        base = CVN.stat().st_size
        for size, message in {
            1: "write data failed: cvn.json",
            base - 1: "write base failed",
            base + 65: "copy data failed",
            base + 125: "write trailer failed",
        }.items():
            self.refused(message, *build, **disk_holds(size))
        self.refused(
            "write failed: out/app",
            "--strip", self.write("packed", assemble(b"base", [plain("f")])), "-o", "out/app",
            **disk_holds(1),
        )

        os.truncate(self.write("site/huge", ""), 2**30 + 1)
        self.refused("file larger than 1 GiB: huge", *build)
        os.truncate((self.folder / "site/huge").rename(self.folder / "site/a\\b"), 0)
        self.refused("name not allowed in a pack: a\\b", *build)
        (self.folder / "site/a\\b").unlink()

        os.mkfifo(self.folder / "pipe")
        for output in ["pipe", "out", "missing/app"]:
            self.refused(f"cannot write: {output}", "site", "-o", output)
        self.refused("site directory must contain cvn.json: site", "site", "-o", "site/cvn.json")
        (self.folder / "linked").mkdir()
        (self.folder / "linked/cvn.json").symlink_to("../site/cvn.json")
        for site in ["linked", "missing"]:
            self.refused(f"site directory must contain cvn.json: {site}", site, "-o", "out/app")
        self.assertEqual(self.files("out"), {"app": b"old"})

    def test_damaged_packs_are_refused(self):
        good = assemble(b"base", [plain("f")])
        for file, message in [
            (good[:-1], "no app pack appended"),
            (assemble(b"base", [plain("f")], extra_size=1), "archive size mismatch (corrupt?)"),
            (frame(b"base", b"", b"index", 100_001), "index sanity failed"),
            (good[:-25] + b"?" + good[-24:], "index CRC mismatch"),
            (assemble(b"base", [plain("../f")]), "index malformed"),
            (assemble(b"base", [Entry("f", 1, b"four", b"x")]), "index malformed"),
            (good.replace(b"new", b"now"), "decode/CRC failed: f"),
        ]:
            self.refused(message, "--extract", self.write("app", file), "-d", "out")
        self.assertEqual(list(self.files(".")), ["app"])
        self.refused("cannot read: missing", "--list", "missing")

    def test_extraction_stays_in_its_directory(self):
        outside = self.write("outside/f", "old")
        out = self.write("out/private", "old").parent
        (out / "private").chmod(0o600)
        (out / "soft").symlink_to(outside)
        (out / "hard").hardlink_to(outside)
        (out / "way").symlink_to("../outside")
        os.mkfifo(out / "pipe")
        names = ["hard", "pipe", "private", "soft"]
        app = self.write("app", assemble(b"base", [*map(plain, names), plain("way/f")]))
        self.refused("write failed: out/way/f", "--extract", app, "-d", "out")
        self.assertEqual(self.files("outside"), {"f": b"old"})
        self.assertEqual(self.files("out"), dict.fromkeys(names, b"new"))
        self.assertEqual((out / "private").stat().st_mode & 0o777, 0o600)

    def test_misuse_prints_the_usage(self):
        wrong = [
            "", "--list", "site -o", "-o out site", "--what x", "--list a b", "a b -o x",
            "site -o a -o b", "site -o a -x",
        ]
        for words, missing in [
            *((words, "") for words in wrong),
            ("site", "[pack] missing: -o\n"),
            ("--extract a -o b", "[pack] missing: -d\n"),
            ("--strip a -d b", "[pack] missing: -o\n"),
        ]:
            with self.subTest(words):
                usage, mark, rest = self.pack(*words.split(), status=2).partition("[pack]")
                self.assertTrue(usage.startswith("usage:\n  cvn pack <"))
                self.assertEqual(mark + rest, missing)


unittest.main()
