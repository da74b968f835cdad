"""What the public headers promise to scripts: every compiler takes them, every function in them can
be called, and the script compiler lays their records out and passes them as the server's does."""
import os
import re
import subprocess
import sys
import tempfile
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

BUILD = Path(sys.argv.pop(1))
PROJECT = Path(__file__).resolve().parents[3]
sys.path.insert(0, str(PROJECT / "tools"))
from script_sdk import LIBC_HEADERS

HEADERS = {str(path.relative_to(folder)): path
           for folder in (PROJECT / "include", PROJECT / "sdk") for path in folder.rglob("*.h")}
FLAGS = [f"-I{PROJECT}/include", f"-I{PROJECT}/sdk"]
INCLUDE_ALL = "".join(f'#include "{name}"\n' for name in sorted(HEADERS))


def code_of(folder):
    """Without comments, directives, and the private half of a single-header library."""
    return re.sub(r"/\*.*?\*/|^#if defined\(\w+_IMPLEMENTATION.*?^#endif|^#.*?$", "",
                  "".join(path.read_text() for path in (PROJECT / folder).rglob("*.h")),
                  flags=re.S | re.M)


def functions(code):
    return re.findall(r"\bZRT_API\b[^;(]*?\(?(\w+)\)?\(", code)


CODE = code_of("include") + code_of("sdk")
# Name and members of each record and enumeration that is defined in full.
TYPES = {name: members for name, members in
         re.findall(r"\b(?:struct|union|enum) (\w+) \{((?:[^{}]|\{[^{}]*\})*)\}", CODE)}


def run(*command):
    return subprocess.run(command, text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)


class Contract(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))

    def output_of(self, *command):
        result = run(*command)
        if result.returncode == 77:
            self.skipTest("changing the root directory is not permitted")
        self.assertEqual(result.returncode, 0, result.stdout)
        return result.stdout

    def run_script(self, code, bare_machine=False):
        """The lines that its ServiceInit prints. Warnings count as failures."""
        (self.folder / "script.c").write_text(code)
        arguments = ["/script.c", self.folder] if bare_machine else [self.folder / "script.c"]
        first, *lines = self.output_of(BUILD / "script_probe", *arguments).splitlines()
        self.assertIn("[cvn] script loaded", first)
        return lines

    def run_natively(self, code):
        (self.folder / "native.c").write_text(code + "int main(void) { ServiceInit(0); }")
        self.output_of("gcc", *FLAGS, self.folder / "native.c", "-o", self.folder / "native")
        return self.output_of(self.folder / "native").splitlines()

    def test_each_header_compiles_alone(self):
        strict = ["-fsyntax-only", "-Wall", "-Wextra", "-Werror"]
        commands = []
        for number, name in enumerate(HEADERS):
            source = self.folder / f"{number}.c"
            source.write_text(f'#include "{name}"\n' * 2)
            # tcc unlinks its output file first, so that must never be a device.
            compilers = [["tcc", "-Wall", "-Werror", "-c", "-o", source.with_suffix(".o")],
                         ["gcc", "-std=c11", "-Wstrict-prototypes", *strict], ["g++", *strict]]
            commands += [[*compiler, *FLAGS, source] for compiler in compilers]
        with ThreadPoolExecutor(4) as pool:
            list(pool.map(lambda command: self.output_of(*command), commands))

    def test_every_declared_function_links(self):
        names = functions(CODE)
        self.assertIn("zrtVersion", names)
        table = "".join(f"(void*)&{name},\n" for name in names)
        self.assertEqual([f"{len(names)}"], self.run_script(INCLUDE_ALL + f"""
            void* all[] = {{{table}}};
            void ServiceInit(CVN_HostInfo* host) {{
              int found = 0;
              for (int i = 0; i < sizeof all / sizeof *all; ++i) found += all[i] != NULL;
              printf("%d\\n", found);
            }}"""))

    @unittest.skipIf(os.environ.get("CVN_VARIANT", "plain") != "plain", "sanitizers link their own")
    def test_a_program_links_with_all_that_include_offers(self):
        table = ", ".join(f"(void*)&{name}" for name in functions(code_of("include")))
        (self.folder / "all.c").write_text(
            f"{INCLUDE_ALL}void* all[] = {{{table}}};\nint main(void) {{ return 0; }}")
        # CMake's usual form, which reorders what it finds in the file.
        (self.folder / "CMakeLists.txt").write_text(f"""
            cmake_minimum_required(VERSION 3.25)
            project(program C)
            find_package(PkgConfig REQUIRED)
            set(ENV{{PKG_CONFIG_PATH}} "{BUILD.resolve()}")
            pkg_check_modules(ZRT REQUIRED IMPORTED_TARGET zrt)
            add_executable(program all.c)
            target_include_directories(program PRIVATE "{PROJECT}/sdk")
            target_link_libraries(program PkgConfig::ZRT)""")
        self.output_of("cmake", "-G", "Ninja", "-S", self.folder, "-B", self.folder)
        self.output_of("cmake", "--build", self.folder)

    def test_both_compilers_agree_on_layouts(self):
        prints = "".join(f'printf("{name} %zu %zu\\n", sizeof({name}), __alignof__({name}));\n'
                         for name in TYPES)
        code = INCLUDE_ALL + f"void ServiceInit(CVN_HostInfo* host) {{\n{prints}}}\n"
        layouts = self.run_natively(code)
        self.assertEqual(layouts, self.run_script(code))

        # They disagree on the registers for a small record that mixes floats with other members.
        for name, size, _ in map(str.split, layouts):
            floats = {bool(re.match(r"\s*(double|float) ", member))
                      for member in TYPES[name].split(";")[:-1]}
            if int(size) <= 16 and floats == {True, False}:
                self.assertNotRegex(CODE, rf"\b{name} (\w+[,)(]|\(\*)", "travels by value")

    def test_attributes_count_in_scripts(self):
        code = '''
            #include <stdio.h>
            #include <sys/epoll.h>
            struct __attribute__((packed)) Packed { char a; int b; };
            struct Aligned { char a; } __attribute__((aligned(32)));
            void ServiceInit(void* host) {
              printf("%zu %zu ", sizeof(struct Packed), sizeof(struct Aligned));
              printf("%zu\\n", sizeof(struct epoll_event));
            }'''
        self.assertEqual(self.run_natively(code), self.run_script(code))

    def test_calls_cross_between_the_compilers(self):
        self.assertEqual(["done"], self.run_script(Path(__file__).with_suffix(".c").read_text()))

    def test_scripts_need_nothing_from_the_machine(self):
        headers = "".join(f"#include <{name}.h>\n" for name in LIBC_HEADERS)
        self.assertEqual(["3 42 nested"], self.run_script("#define _GNU_SOURCE\n" + headers + r"""
            #include <libtcc.h>
            #include <sqlite3.h>
            #include <zrt.h>
            #include "cvnbase.h"
            #if !CVN_USE_SQLITE || !ZRT_FEATURE_FILE || defined(zrtMalloc)
            #error wrong macros
            #endif

            static int say(void* nothing, int count, char** values, char** names) {
              return printf("%s ", values[0]) < 0;
            }
            static void sayRoot(int count, ...) {
              va_list numbers;
              va_start(numbers, count);
              fprintf(stdout, "%g ", cbrt(va_arg(numbers, double)));
            }
            void ServiceInit(CVN_HostInfo* host) {
              sayRoot(1, 27.0);
              sqlite3* database;
              sqlite3_open(":memory:", &database);
              sqlite3_exec(database, "select 6 * 7", say, NULL, NULL);
              TCCState* inner = cvnCreateTCC();
              tcc_compile_string(inner, "#include <stdio.h>\nvoid go(void) { puts(\"nested\"); }");
              tcc_relocate(inner, TCC_RELOCATE_AUTO);
              ((void (*)(void))tcc_get_symbol(inner, "go"))();
              cvnDestroyTCC(inner);
            }""", bare_machine=True))


unittest.main()
