"""The rules of docs/architecture.md that a program can check."""
import re
import subprocess
import unittest
from pathlib import Path

PROJECT = Path(__file__).resolve().parents[1]
SOURCES = [
    path
    for folder in ["bench", "examples", "include", "lib", "sdk", "src", "tests"]
    for path in sorted((PROJECT / folder).rglob("*"))
    if path.suffix in (".h", ".c", ".cpp")
]
INCLUDE = re.compile(r'^#include "(.+)"', re.M)


def read_layers():
    """Each folder of the list, with its line. Folders that share a line may include each other."""
    listing = (PROJECT / "docs/architecture.md").read_text().split("```")[1]
    layers, parent = {}, ""
    for number, line in enumerate(listing.splitlines()):
        for folder in re.match(r" *((?:\S+/ ?)*)", line)[1].split():
            if line.startswith(" "):
                folder = parent + folder
            else:
                parent = folder
            layers[folder] = number
    return layers


def is_product(path):
    return not re.search(r"_(test|testing|probe|fuzz)$", path.stem) and "testing" not in path.parts


class Rules(unittest.TestCase):
    def test_sources_are_formatted(self):
        formatter, options = "/usr/bin/clang-format", {"capture_output": True, "text": True}
        if "version 14." not in subprocess.run([formatter, "--version"], **options).stdout:
            self.skipTest("each version formats differently, and Debian 12's counts")
        result = subprocess.run([formatter, "-n", *SOURCES], **options)
        self.assertEqual(set(re.findall(r"^(\S+?):\d+:\d+: warning", result.stderr, re.M)), set())

    def test_one_header_includes_all_of_the_runtime(self):
        included = INCLUDE.findall((PROJECT / "include/zrt.h").read_text())
        headers = sorted((PROJECT / "include/zrt").glob("*.h"))
        self.assertEqual(included, [f"zrt/{header.name}" for header in headers])

    def test_no_folder_includes_one_below_it(self):
        layers = read_layers()

        def layer_of(path):
            name = str(path.relative_to(PROJECT))
            folders = [folder for folder in layers if name.startswith(folder)]
            self.assertTrue(folders, f"{name} is in no layer")
            folder = max(folders, key=len)
            self.assertNotIn(folder, ["src/zrt/", "src/server/", "lib/"], f"{name} is in no layer")
            return layers[folder]

        product = [
            path
            for path in SOURCES
            if path.relative_to(PROJECT).parts[0] in ("src", "lib") and is_product(path)
            and path.name != "main.cpp"
        ]
        # A public header belongs to the folder that defines its functions.
        defined_in = {
            name: layer_of(path)
            for path in product
            for name in re.findall(r"^\w[^\n(=]*?\b\(?(zrt[A-Z]\w+)\)?\(", path.read_text(), re.M)
            if path.suffix == ".cpp"
        }

        def layer_of_include(name):
            for root in ("src", "lib"):
                if (PROJECT / root / name).is_file():
                    return layer_of(PROJECT / root / name)
            header = PROJECT / "include" / name
            names = re.findall(r"\b(zrt\w+)\(", header.read_text()) if header.is_file() else []
            declared = [defined_in[name] for name in names if name in defined_in]
            return max(set(declared), key=declared.count, default=0)

        wrong = [
            f"{path.relative_to(PROJECT)} includes {name}"
            for path in product
            for name in INCLUDE.findall(path.read_text())
            if layer_of_include(name) > layer_of(path)
            # The platform fills in the public records, and calls nothing.
            and not ("platform" in path.parts and (PROJECT / "include" / name).is_file())
        ]
        self.assertEqual(wrong, [])


unittest.main(argv=["rules"])
