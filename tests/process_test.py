"""Starting, failing to start, stopping and crashing."""
import json
import os
import re
import shutil
import signal
import socket
import subprocess
import unittest

from harness import BUILD, PLAIN, PROJECT, ServerTest, eventually, request

SCRIPT_HEAD = "#include <cvnbase.h>\n#include <stdio.h>\n"

# For LD_PRELOAD: each look at the clock takes a tenth of a second, so that nobody waits a minute.
FAST_CLOCK = """
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>
int clock_gettime(clockid_t clock, struct timespec* now) {
  static _Atomic int looks;
  int result = syscall(SYS_clock_gettime, clock, now);
  if (clock == CLOCK_MONOTONIC) now->tv_sec += looks++ / 10;
  return result;
}
int clock_nanosleep(clockid_t clock, int flags, const struct timespec* end, struct timespec* rest) {
  return usleep(1000);
}
"""


class Process(ServerTest):
    def expect_end(self, status, text, *arguments):
        server = self.launch(*arguments)
        self.assertEqual(server.wait(), status, server.output)
        self.assertIn(text, server.output)
        self.assertNotIn("Sanitizer", server.output)

    def test_command_line(self):
        extensions = "sqlite, ztp, md4c, zacme, qrcodegen, zjwt, zoauth2, webview"
        self.expect_end(0, f"[cvn] extensions (8): {extensions}\n", "--version")
        self.expect_end(0, "usage: cvn [config]", "missing.json", "-h")
        self.expect_end(1, "[cvn] unexpected argument: pack\ncvn - ", "a.json", "pack")
        self.expect_end(
            1, "[cvn] config load failed: parse '/no/cvn.json' failed: ", "/no/cvn.json"
        )

    def test_a_script_that_watches_a_signal_gets_it_in_place_of_the_server(self):
        # Under nohup, the server would go on ignoring it.
        self.addCleanup(signal.signal, signal.SIGHUP, signal.signal(signal.SIGHUP, signal.SIG_DFL))
        self.write("watch.c", SCRIPT_HEAD + """
            static void hangUp(zsignalwatch* watch, const zsignalevent* event, ptr data) {
              zprocessresult result;
              zrtProcessShell("printf got", &result);
              if (event->Total == 2) zrtSignalFree(watch);
              printf("%.3s %s %d\\n", result.Stdout, event->Name, (int)event->Total);
              zrtProcessResultUnit(&result);
            }
            void ServiceInit(CVN_HostInfo* host) { zrtSignalOn(ZSIGNAL_HUP, hangUp, NULL); }
            void ServiceUnit(CVN_HostInfo* host) { zrtSignalShutdown(); }
        """)
        server = self.start(devfile="watch.c")
        for total in 1, 2:
            server.process.send_signal(signal.SIGHUP)
            self.assertEqual(server.wait_for(f"got HUP {total}").get("/none").status, 404)
        server.process.send_signal(signal.SIGHUP)
        self.assertEqual(server.wait(), 0, server.output)

    def test_what_cannot_start_says_why(self):
        self.write("broken.c", "int main( {")
        self.write("unlinked.c", "void missing(void); void ServiceInit(void) { missing(); }")
        self.write(
            "unfit.c",
            SCRIPT_HEAD
            + 'void ServiceInit(CVN_HostInfo* host) { cvnInitFail(host, "no %s", "ink"); }'
            + 'void ServiceUnit(CVN_HostInfo* host) { puts("cleaned up"); }',
        )
        taken = self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]
        for settings, text in [
            (
                {"port": 0},
                "[cvn] config load failed: field 'port' required (1-65535) for class 'http'",
            ),
            ({"workers": 300}, "[cvn] engine create failed: invalid network engine configuration"),
            (
                {"devfile": "broken.c"},
                f"script compile failed: {self.folder}/broken.c\n[cvn] assemble failed, exit",
            ),
            ({"devfile": "unlinked.c"}, "[cvn] script relocate failed"),
            ({"devfile": "absent.c"}, "[cvn] script read failed"),
            (
                {"devfile": "unfit.c"},
                "[cvn] host 'default' ServiceInit failed: no ink (server 'web')\n"
                "[cvn] assemble failed, exit\ncleaned up\n[cvn] engine stopped",
            ),
            ({"port": taken}, f"[cvn] http server 'web' listen failed (port {taken}): "),
            (
                {"path": "absent"},
                f"[cvn] http host 'default' cannot open static root '{self.folder}/absent': ",
            ),
            ({"ip": "nowhere"}, "[cvn] http server 'web' addr parse failed: 'nowhere'\n"),
            ({"tls": 1}, "[cvn] config load failed: field 'tls' expect bool (server 'web')\n"),
            ({"header_limit": 2_000_000}, "header_limit exceeds recv_limit"),
            (
                {"idle_timeout": -1},
                "custom field 'idle_timeout' expect non-negative int (server 'web')",
            ),
            ({"class": "tcp"}, "[cvn] server 'web' host 'default' class tcp requires devfile"),
            (
                {"tls": True},
                "[cvn] https server 'web' has no usable tls identity: no host has 'tls_cert'",
            ),
            (
                {"host_default": {"host": "a;A"}},
                "invalid: duplicate virtual host alias 'A' (default and default)",
            ),
            ({"host_default": {"host": "a;"}}, "contains empty domain alias"),
            ({"host_default": {"host": "a:80"}}, "has invalid domain alias 'a:80'"),
            ({"host_default": {"static": {"index": ["a", "../b"]}}}, "static.index[1] expect safe"),
            ({"host_default": {"static": {"headers": {"A": "b\r\nC: d"}}}}, "invalid HTTP field"),
        ]:
            with self.subTest(text):
                self.expect_end(1, text, self.configure(**settings))

    def test_it_makes_up_for_streams_that_are_closed_and_signals_that_are_blocked(self):
        self.write(
            "site.c",
            SCRIPT_HEAD
            + """
            void ServiceInit(CVN_HostInfo* host) {
              FILE* file = fopen("notes", "w");
              fputs("printed", stderr);
              fputs("kept", file);
              fclose(file);
            }""",
        )

        def spoil():
            os.closerange(0, 3)
            signal.pthread_sigmask(signal.SIG_BLOCK, [signal.SIGTERM])

        server = self.launch(
            self.configure(devfile="site.c", workers=1), cwd=self.folder, preexec_fn=spoil
        )
        notes = self.folder / "notes"
        eventually(lambda: notes.exists() and notes.read_text() == "kept")
        server.process.terminate()
        self.assertEqual((server.wait(), server.output), (0, ""))

    def test_file_names_start_at_the_configuration(self):
        self.write("www/index.html", "here")
        self.write("second/word.h", "const char* word(void);")
        self.write("second/word.c", 'const char* word(void) { return "found"; }')
        self.write("second/odd", "1")  # An archive puts a filler behind it.
        build = "gcc -c word.c && ar rcs libword.a odd word.o"
        subprocess.run(build, shell=True, cwd=self.folder / "second", check=True)
        self.write("site.c", SCRIPT_HEAD + """
            #include <word.h>
            #pragma comment(lib, "word")
            void ServiceInit(void* host) { puts(word()); }
        """)
        self.configure(devfile="site.c", dev_inc="first; second", dev_lib="first; second")
        server = (
            self.launch("cvn.json", cwd=self.folder).wait_for("found\n").wait_for("[cvn] running")
        )
        self.assertEqual(server.get("/").body, b"here")

    def test_settings_that_have_no_effect_are_named(self):
        own = {"class": "custom", "name": "own", "devfile": "own.c", "host": "elsewhere", "port": 1}
        self.write("own.c", "")
        wrong = {"static": {}, "tls_key": "k",
                 "host_default": {"recv_limit": 9, "body_limit": 9, "host": "a.test; *.a.test"}}
        many = {"name": "many", "out_dir": "certs", "domains": [f"{n}.test" for n in range(17)]}
        acme = {"directory": "https://ca.test/", "dns_key_file": "key", "certs": [many]}
        output = self.start(root={"acme": acme}, others=[own], **wrong).output
        self.assertEqual(
            re.findall("warning: (.*)", output),
            [
                "acme 'many' has 17 domains, and a certificate at most 16",
                "server 'web': 'static' counts only in 'host_default'",
                "server 'web': 'tls_key' counts only in 'host_default'",
                "server 'web': 'recv_limit' counts only in the server itself, not in a host",
                "server 'web': 'body_limit' counts only in the server itself, not in a host",
                "server 'web': '*.a.test' in host 'default' matches no name: list each",
            ],
        )

    def test_the_summary_shows_what_is_unknown_but_no_secrets(self):
        custom = {
            "db": {"PassWord": "hunter2", "user": "ann"},
            "api_keys": ["hunter2", 5],
            "after": "shown",
            "idle_timeout": 5000,
            "host_default": {"static": {}, "pathh": "misspelt"},
        }
        acme = {
            "directories": [{"url": "https://a.test"}, {"url": "https://b.test", "ca_fil": "b"}],
            "dns_key_file": "hunter2",
            "certs": [{"name": "a", "out_dir": "a", "domains": ["a.test"]}],
        }
        root = {"smtpSecret": {"a": "hunter2"}, "acme": acme}
        output = self.start(root=root, **custom).output
        self.assertEqual(
            re.findall(r"\[cvn\] (.*custom:.*)", output),
            [
                'custom:{"db":{"PassWord":"***","user":"ann"},"api_keys":["***",5],"after":"shown"}',
                '  custom:{"pathh":"misspelt"}',
                'root custom:{"smtpSecret":{"a":"***"}}',
                'acme directory custom:{"ca_fil":"b"}',
            ],
        )
        self.assertNotIn("hunter2", output)

    def test_what_a_script_can_ask_of_the_server(self):
        services = [
            {"class": "app", "name": "first", "path": ".", "hosts": [{"name": "h", "host": "h"}]},
            {"class": "http", "name": "off", "port": 1, "enabled": False},
            {"class": "custom", "name": "own", "devfile": str(PROJECT / "tests/services.c")},
        ]
        config = {"engine": {"workers": 1}, "greeting": "hello", "services": services}
        server = self.launch(self.write("cvn.json", json.dumps(config))).wait_for("ready\n")
        server.port = int(re.search(r"http bound on 127.0.0.1:(\d+)", server.output)[1])
        self.assertEqual(server.get("/").status, 404)
        said = re.findall(
            r"^(?:> .*|\[cvn\] engine stopped|.*finalized: server 'own')", server.stop(), re.M
        )
        self.assertEqual(
            said,
            [
                "> connected",
                "> cancelled 1 0",
                "> greeting hello",
                "> sqlite 1",
                "> first 1 default h",
                "> off 4 default",
                "> own 1 default",
                f"> port {server.port}",
                "> ready",
                "> unit",
                "> listener closed",
                "[cvn] engine stopped",
                "[cvn] generation finalized: server 'own'",
            ],
        )

    def test_a_script_is_not_finished_while_its_timer_runs(self):
        self.write(
            "site.c",
            SCRIPT_HEAD
            + """
            static void untilStopping(ptr host) {
              puts("fired");
              while (cvnTimerAfter(host, 3600000, untilStopping, host)) zrtSleep(10);
              zrtSleep(100);
              puts("returns");
            }
            void ServiceInit(CVN_HostInfo* host) { cvnTimerAfter(host, 0, untilStopping, host); }
            void ServiceUnit(CVN_HostInfo* host) { puts("unit"); }""",
        )
        for kind in ["http", "custom"]:
            server = self.start(devfile="site.c", **{"class": kind}).wait_for("fired")
            self.assertIn("returns\nunit\n", server.stop())

    @unittest.skipUnless(PLAIN, "the sanitizers report crashes their own way")
    def test_a_crash_leaves_a_private_report(self):
        script = PROJECT / "tests/probe.c"
        lines = script.read_text().splitlines()
        program = shutil.copy(BUILD / "cvn", self.folder)
        self.configure(devfile=str(script))
        for target, function, statement in [
            ("/null", "RequestProc", '"/null"'),
            ("/overflow", "overflow", "overflow(frame)"),
            ("/nowhere", "RequestProc", "qsort("),
        ]:
            server = self.launch(program=program, cwd=self.folder).wait_for("[cvn] running")
            client = server.connect().send(request(target))
            self.assertEqual(server.wait(), -signal.SIGSEGV)
            client.close()
            [report] = self.folder.glob(f"crash_{server.process.pid}_????????_??????.txt")
            self.assertEqual(os.stat(report).st_mode & 0o777, 0o600)
            self.assertIn(f"[cvn] crashed, see {report}\n", server.output)
            text = report.read_text()
            self.assertRegex(text, r"^code=0000000b thread=\d+ flags=\w{8} addr=\w{16}\nrip/pc=")
            line = re.search(rf"^{script}:(\d+)\({function}\)\[0x\w+\]$", text, re.M)[1]
            self.assertIn(statement, lines[int(line) - 1])

    @unittest.skipUnless(PLAIN, "the sanitizers report crashes their own way")
    def test_a_report_without_a_folder_goes_to_the_console(self):
        config = self.configure(devfile=str(PROJECT / "tests/probe.c"))
        nowhere = {"CVN_CRASH_DUMP_DIR": str(self.folder / "absent")}
        server = self.launch(config, env=nowhere, cwd=self.folder).wait_for("[cvn] running")
        client = server.connect().send(request("/null"))
        self.assertEqual(server.wait(), -signal.SIGSEGV)
        client.close()
        self.assertRegex(server.output, r"\[cvn\] crashed, and can't write .*\ncode=0000000b thread=")

    def test_only_a_later_signal_cuts_the_stop_short(self):
        self.write(
            "site.c",
            SCRIPT_HEAD
            + """#include <signal.h>
            #include <unistd.h>
            void ServiceInit(CVN_HostInfo* host) {
              cvnServerRetain(host->Server);
              raise(SIGTERM), raise(SIGTERM);
            }
            void ServiceUnit(void* host) { puts("unit"); fflush(stdout); for (;;) pause(); }""",
        )
        server = self.launch(self.configure(devfile="site.c")).wait_for("unit\n")
        server.wait_for(f"waiting, perhaps for a task of {self.folder}/site.c. Another SIG")
        server.wait_for(f"waiting: ServiceUnit of {self.folder}/site.c hasn't returned. Another SIG")
        eventually(lambda: server.process.terminate() or server.process.poll())
        self.assertEqual(server.wait(), -signal.SIGTERM)

    @unittest.skipUnless(PLAIN, "the sanitizers have to be loaded first")
    def test_what_a_script_leaves_open_does_not_outlive_a_stop(self):
        library = str(self.folder / "clock.so")
        build = ["gcc", "-shared", "-fPIC", "-xc", "-", "-o", library]
        subprocess.run(build, input=FAST_CLOCK, text=True, check=True)
        for status, cause in [(0, "raise(SIGTERM)"), (1, 'cvnInitFail(host, "no")')]:
            self.write(
                "site.c",
                SCRIPT_HEAD
                + f"""#include <signal.h>
                static int32 awaitLine(ptr data) {{ return getchar(); }}
                void ServiceInit(CVN_HostInfo* host) {{
                  zrtThreadCreate(awaitLine, NULL, 0);
                  zrtNetEnginePin(host->Server->Engine); /* As any open stream does. */
                  {cause};
                }}
                void ServiceUnit(CVN_HostInfo* host) {{
                  zdeadline end = zrtDeadlineAfter(100000000); /* More than the last minute. */
                  while (!zrtDeadlineExpired(end)) zrtSleep(1);
                  puts("saved");
                }}""",
            )
            environment = {**os.environ, "LD_PRELOAD": library}
            server = self.launch(self.configure(devfile="site.c"), env=environment,
                                 stdin=subprocess.PIPE)
            self.addCleanup(server.process.stdin.close)
            self.assertEqual(server.wait(), status, server.output)
            self.assertRegex(server.output, "(?s)saved\n.*doesn't close: ending without it\n")


unittest.main()
