"""Makes what the script compiler needs from the public headers. cmake/server.cmake runs it.

    script_sdk.py OUTPUT_DIRECTORY NAME:MACROS:HEADERS:LEFT_OUT...     (the extensions)

It writes archive.bin, the compressed files, and built_in.c, which holds that archive and the tables
of src/server/script/built_in.h. The archive's folders are:

    cvn/                the runtime's declarations, the server's contract, the extensions' headers
    tcc/include/        the compiler's own headers
    tcc/include_linux/  the C library's headers
    tcc/lib/            the compiler's support library
"""
import collections
import lzma
import re
import struct
import subprocess
import sys
import tempfile
from pathlib import Path

PROJECT = Path(__file__).resolve().parent.parent
COMPILER_HOME = Path("/usr/lib/x86_64-linux-gnu/tcc")
COMPILER_HEADER = Path("/usr/include/libtcc.h")
SYSTEM_INCLUDES = [Path("/usr/include/x86_64-linux-gnu"), Path("/usr/include")]

# These are packed with everything that they may include.
LIBC_HEADERS = """
    aio alloca arpa/inet arpa/nameser assert byteswap ctype dirent dlfcn endian err errno error
    execinfo fcntl fenv fnmatch ftw getopt glob grp iconv ifaddrs inttypes langinfo libgen
    limits locale malloc math memory mntent monetary mqueue net/ethernet net/if netdb
    netinet/ether netinet/in netinet/ip netinet/ip6 netinet/ip_icmp netinet/tcp netinet/udp
    nl_types paths poll pthread pty pwd regex resolv sched search semaphore setjmp shadow
    signal spawn stdint stdio stdio_ext stdlib string strings sys/auxv sys/epoll sys/eventfd
    sys/file sys/inotify sys/ioctl sys/ipc sys/mman sys/mount sys/msg sys/param sys/prctl
    sys/queue sys/random sys/resource sys/select sys/sem sys/sendfile sys/shm sys/signalfd
    sys/socket sys/stat sys/statfs sys/statvfs sys/syscall sys/sysinfo sys/sysmacros sys/time
    sys/timerfd sys/times sys/types sys/uio sys/un sys/utsname sys/vfs sys/wait sys/xattr
    sysexits syslog termios threads time uchar ucontext unistd utime utmpx wait wchar wctype
    wordexp""".split()

# C leaves this header to the compiler, and tcc has none.
OPERATOR_WORDS = {"and": "&&", "and_eq": "&=", "bitand": "&", "bitor": "|", "compl": "~",
                  "not": "!", "not_eq": "!=", "or": "||", "or_eq": "|=", "xor": "^", "xor_eq": "^="}

FOLDER_INCLUDE = re.compile(r'^#include "(\w+/\w+\.h)"\n', re.M)
RUNTIME_INCLUDE = re.compile(r'^#include "zrt/(\w+)\.h"\n', re.M)
SYSTEM_INCLUDE = re.compile(r'^\s*#\s*include\s*[<"](.+?)[>"]', re.M)
COMMENT_OR_LITERAL = re.compile(
    r"""/\*.*?\*/|//[^\n]*|("(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*')""", re.S
)

Extension = collections.namedtuple("Extension", "name macros headers left_out")


def parse_extension(text):
    name, macros, headers, left_out = (re.findall("[^,]+", field) for field in text.split(":"))
    return Extension(name[0], macros, [Path(header) for header in headers], tuple(left_out))


def compact(header):
    """The header without comments and indentation, which every compilation would have to unpack."""
    code = COMMENT_OR_LITERAL.sub(lambda match: match[1] or " ", header.read_text())
    return "".join(line.strip() + "\n" for line in code.splitlines() if line.strip())


def in_one_piece(header):
    """Needs no folder of headers, so that a script can save it as one file for other compilers."""
    def resolve(match):
        if match[1].startswith("zrt/"):
            return '#include "zrt.h"\n'
        return in_one_piece(PROJECT / "include" / match[1])

    return FOLDER_INCLUDE.sub(resolve, compact(header))


def in_dependency_order(modules):
    ordered = {}

    def visit(name, path=()):
        if name not in ordered and name not in path:
            for needed in RUNTIME_INCLUDE.findall(modules[name]):
                visit(needed, path + (name,))
            ordered[name] = modules[name]

    for name in modules:
        visit(name)
    return ordered


def feature_macros(modules):
    """Turns each module's switch into its feature macro and the switches of what it includes."""
    lines = []
    for name, code in reversed(modules.items()):
        wanted = "defined(ZRT_MODULE_ALL)"
        if name == "memory_debug":
            wanted = f"({wanted} && !defined(ZRT_EXCLUDE_MEMORY_DEBUG))"
        lines.append(f"#if {wanted} || defined(ZRT_MODULE_{name.upper()})")
        implied = [f"ZRT_MODULE_{needed.upper()}" for needed in RUNTIME_INCLUDE.findall(code)]
        for macro in [f"ZRT_FEATURE_{name.upper()}", *implied]:
            lines += [f"#undef {macro}", f"#define {macro} 1"]
        lines.append("#endif")
    return "\n".join(lines) + "\n"


def guarded(guard, code):
    return f"#ifndef {guard}\n#define {guard}\n{code}#endif\n"


def runtime_files(headers):
    """All declarations stand in zrt_decl.h, and each module's header is a shim for it."""
    modules = in_dependency_order({header.stem: compact(header) for header in headers})
    declarations = RUNTIME_INCLUDE.sub("", "".join(modules.values()))
    shim = '#include "zrt/promote.h"\n#include "zrt_decl.h"\n'
    return {
        **{f"cvn/zrt/{name}.h": shim for name in [*modules, "features"]},
        "cvn/zrt.h": shim,
        "cvn/zrt/promote.h": guarded("ZRT_PROMOTE_H", feature_macros(modules)),
        "cvn/zrt_decl.h": guarded("ZRT_DECL_H", guarded("ZRT_DECLARATIONS", "") + declarations),
    }


def name_for_scripts(header):
    """Our own headers keep their folders."""
    own = PROJECT / "include"
    return header.relative_to(own) if header.is_relative_to(own) else header.name


def compiler_files():
    files = {f"tcc/include/{h.name}": h.read_bytes() for h in (COMPILER_HOME / "include").iterdir()}
    files["tcc/include/iso646.h"] = "".join(f"#define {w} {o}\n" for w, o in OPERATOR_WORDS.items())
    # The C library's header defines attributes away for other compilers than gcc.
    files["tcc/include/sys/cdefs.h"] = "#include_next <sys/cdefs.h>\n#undef __attribute__\n"
    files["tcc/lib/libtcc1.a"] = (COMPILER_HOME / "libtcc1.a").read_bytes()
    # Empty linker scripts: these libraries' functions are looked up in the running process.
    files.update({f"tcc/lib/lib{name}.so": "GROUP ( )\n" for name in ("c", "m", "dl", "pthread")})
    return files


def libc_files():
    """Follows includes whatever their conditions, since scripts choose their own feature macros."""
    found, pending = {}, [f"{name}.h" for name in LIBC_HEADERS]
    while pending:
        name = pending.pop()
        path = next((d / name for d in SYSTEM_INCLUDES if (d / name).is_file()), None)
        if path and name not in found:
            found[name] = path.read_text()
            pending += SYSTEM_INCLUDE.findall(found[name])
    return {f"tcc/include_linux/{name}": text for name, text in found.items()}


def declared_functions(headers):
    """The functions with external linkage that the headers themselves declare, as gcc sees them."""
    with tempfile.NamedTemporaryFile("r") as listing:
        subprocess.run(
            [
                "gcc", "-xc", "-fsyntax-only", "-DZRT_DECLARATIONS", "-aux-info", listing.name,
                f"-I{PROJECT}/include", f"-I{PROJECT}/sdk", "-",
            ],
            input="".join(f'#include "{header}"\n' for header in headers),
            text=True,
            check=True,
        )
        # A line reads: /* /path/zrt/core.h:24:NC */ extern const char *zrtVersion (void);
        found = re.findall(r"^/\* (.+):\d+:\w+ \*/ extern .*?(\w+) \((?!\*)", listing.read(), re.M)
    files = {str(header) for header in headers}
    return {name for file, name in found if file in files}


def compress(data):
    """LZMA1: five bytes of properties, then the raw stream."""
    dictionary = max(len(data), 4096)
    options = {"id": lzma.FILTER_LZMA1, "lc": 3, "lp": 0, "pb": 0, "dict_size": dictionary}
    return struct.pack("<BI", 3, dictionary) + lzma.compress(
        data, lzma.FORMAT_RAW, filters=[options]
    )


def write_archive(path, files):
    """Returns the rows of the archive's table."""
    rows = []
    with open(path, "wb") as archive:
        for name, content in sorted(files.items()):
            data = content.encode() if isinstance(content, str) else content
            offset = archive.tell()
            stored = archive.write(compress(data))
            rows.append(f'{{"{name}", archive + {offset}, {stored}, {len(data)}, 0}}')
    return rows


def table(kind, name, rows):
    items = "".join(f"  {row},\n" for row in rows)
    return (
        f"static {kind} {name}Rows[] = {{\n{items}}};\n"
        f"const struct Table {name} = {{{name}Rows, {len(rows)}}};\n"
    )


def write_tables(path, archive, archive_rows, functions, extensions):
    macros = ["ZRT_MODULE_ALL"] + [macro for extension in extensions for macro in extension.macros]
    symbols = [f'{{"{name}", {name}}}' for name in functions]
    names = [f'"{extension.name}"' for extension in extensions]
    path.write_text(
        "".join(
            [
                "/* Made by tools/script_sdk.py. */\n",
                "struct Table { const void* rows; unsigned long count; };\n",
                "struct File { const char *name, *stored; unsigned long storedSize, size;",
                " void* content; };\n",
                "struct Symbol { const char* name; void (*address)(void); };\n",
                f'__asm__(".pushsection .rodata; archive: .incbin \\"{archive}\\"; .popsection");\n',
                'extern const char archive[] __attribute__((visibility("hidden")));\n',
                *(f"void {name}(void);\n" for name in functions),
                table("struct File", "cvnBuiltInFiles", archive_rows),
                table("const struct Symbol", "cvnBuiltInSymbols", symbols),
                table("const char* const", "cvnBuiltInMacros", [f'"{macro}"' for macro in macros]),
                table("const char* const", "cvnBuiltInExtensions", names),
            ]
        )
    )


def main():
    output, extensions = Path(sys.argv[1]), [parse_extension(text) for text in sys.argv[2:]]
    runtime = sorted((PROJECT / "include/zrt").glob("*.h"))
    offered = sorted((PROJECT / "sdk").glob("*.h")) + [COMPILER_HEADER]
    functions = declared_functions(runtime + offered)
    for extension in extensions:
        offered += extension.headers
        functions |= {
            name
            for name in declared_functions(extension.headers)
            if not name.startswith(extension.left_out)
        }

    files = {**runtime_files(runtime), **compiler_files(), **libc_files()}
    files.update({f"cvn/{name_for_scripts(header)}": in_one_piece(header) for header in offered})
    rows = write_archive(output / "archive.bin", files)
    write_tables(output / "built_in.c", output / "archive.bin", rows, sorted(functions), extensions)


if __name__ == "__main__":
    main()
