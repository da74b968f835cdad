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
EXPORTED = re.compile(r"\b(?:zrt|cvn)[A-Z]\w+")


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

    def test_no_folder_uses_one_below_it(self):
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
        text = {path: re.sub(r"//.*", "", path.read_text()) for path in product}
        headers = {
            str(path.relative_to(PROJECT)).partition("/")[2]: layer_of(path) for path in product
        }
        functions = {
            name: layer_of(path)
            for path in product
            for name in re.findall(r"^\w[^\n(=]*?\b\(?(\w+)\)?\(", text[path], re.M)
            if path.suffix == ".cpp"
        }
        wrong = [
            f"{path.relative_to(PROJECT)} uses {name}"
            for path in product
            # Scripts' functions are declared apart from the folder that defines them.
            for known, names in [(headers, INCLUDE), (functions, EXPORTED)]
            for name in names.findall(text[path])
            if known.get(name, 0) > layer_of(path)
        ]
        self.assertEqual(wrong, [])


unittest.main(argv=["rules"])
