"""The windows of app servers, on a display of their own."""
import ctypes
import os
import shutil
import signal
import socket
import struct
import subprocess
import time
import unittest

from harness import BUILD, PATIENCE, PLAIN, ServerTest, eventually, request

SCRIPT = """#include <cvnbase.h>
#include <cvn_webview.h>
#include <stdio.h>
CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  zstrview target = request->head->Target;
  printf("asked for %.*s by %d\\n", (int)target.Size, target.Data, cvnWebviewVersion());
  return CVN_FALLBACK;
}"""
PAGE = "<script>fetch(`/size/${innerWidth}x${innerHeight}/${navigator.language}`)</script>"

LINKS = """<a id="save" href="data:,new" download="notes.md"></a>
<a href="mailto:a@example.test" style="position: fixed; inset: 0">write</a>
<a href="https://example.test/?a=$(b)" target="_blank" style="position: fixed; inset: 50px 0 0">out</a>
<a href="/none" download="lost.md" style="position: fixed; inset: 120px 0 0">lose</a>
<script>
  save.click();
  requestAnimationFrame(() => requestAnimationFrame(() => fetch("/drawn")));
</script>"""


DROPPING = """<a id="link" href="/followed" style="position: fixed; inset: 0">drag</a>
<script>
  ondragover = (event) => { event.preventDefault(); fetch("/over"); };
  ondrop = (event) => {
    fetch("/dropped");
    link.href = event.dataTransfer.getData("URL");
    ondragover = () => fetch("/over-itself");
    ondragend = () => location = link;
  };
  onclick = (event) => { event.preventDefault(); fetch("/clicked"); };
</script>"""

STORING = """<script>
  indexedDB.open("notes").onupgradeneeded = ({target}) => {
    target.result.createObjectStore("pictures").put(new Blob(["picture"]), 1);
    target.transaction.oncomplete = () => fetch("/stored");
  };
</script>"""


class AppTest(ServerTest):
    def setUp(self):
        super().setUp()
        self.program = shutil.copy(BUILD / "cvn", self.folder)
        self.write("site.c", SCRIPT)
        self.write("www/index.html", PAGE)
        # The web view's helpers outlive the server by a moment, and would write their caches.
        self.environment = {"HOME": os.devnull, "NO_AT_BRIDGE": "1",
                            "DBUS_SESSION_BUS_ADDRESS": "disabled:"}

    def open(self, **window):
        self.configure(devfile="site.c", window=window, **{"class": "app"})
        return self.launch(program=self.program, env=self.environment)

    def start_thrice(self):
        """Once while the app runs, and once while it is still saving."""
        unsaved = self.write("unsaved", "")
        self.write("site.c", f"""#include <cvnbase.h>
            #include <stdio.h>
            void ServiceUnit(CVN_HostInfo* host) {{
              puts("saving");
              while (zrtPathExists("{unsaved}")) zrtSleep(1);
            }}""")
        config = self.configure(port=0, devfile="site.c", **{"class": "app"})
        command = {"program": self.program, "env": self.environment}
        first = self.launch(config, **command).wait_for("[cvn] running")
        second = subprocess.run([self.program, config], env=self.environment, capture_output=True)
        self.assertEqual(second.returncode, 0)
        self.assertIn(b"another instance running", second.stdout)

        first.process.terminate()
        first.wait_for("saving")
        first.log = first.log.rename(self.folder / "first.log")
        third = self.launch(config, **command).wait_for("another instance is busy, waiting")
        unsaved.unlink()
        self.assertEqual(first.wait(), 0)
        third.wait_for("[cvn] running").stop()


class Headless(AppTest):
    def test_the_server_says_so_and_serves_on(self):
        hint = "web view missing, headless (it needs a display and the package libwebkit2gtk"
        for environment, window, text in [
            ({}, {}, hint),
            ({"DISPLAY": ":0", "CVN_WV2_FORCE_MISSING": ""}, {"install_fallback": "headless"},
             "headless (install_fallback=headless)"),
        ]:
            self.environment = environment
            server = self.open(**window).wait_for(text).wait_for("[cvn] running")
            self.assertEqual(server.get("/").body, PAGE.encode())
            server.stop()

    def test_the_browser_stands_in_for_a_missing_web_view(self):
        opened = self.folder / "opened"
        self.write("xdg-open", f'#!/bin/sh\necho "$*" >>{opened}').chmod(0o755)
        self.environment = {"DISPLAY": ":0", "CVN_WV2_FORCE_MISSING": "", "PATH": str(self.folder)}
        self.open()
        address = f"http://127.0.0.1:{self.port}/\n"
        eventually(lambda: opened.exists() and opened.read_text() == address)
        again = [self.program, self.folder / "cvn.json"]
        subprocess.run(again, env=self.environment, capture_output=True, check=True)
        eventually(lambda: opened.read_text() == 2 * address)

    def test_only_its_user_and_its_own_pages_are_answered(self):
        settings = {"class": "app", "host_default": {"host": "own.test"}}
        server = self.start(**settings)
        for host, origin, status in [
            ("127.0.0.1:81", "http://127.0.0.1:81", 200),
            ("test", "http://TEST", 200),
            ("own.test", "https://own.test", 200),
            ("other.test", "http://other.test", 403),
            ("127.0.0.1.other.test", "http://127.0.0.1.other.test", 403),
            ("localhost", "http://other.test", 403),
            ("localhost", "null", 403),
            ("localhost", "null\r\nSec-Fetch-Site: same-origin", 200),
            ("localhost", "\r\nSec-Fetch-Site: cross-site\r\nSec-Fetch-Dest: iframe", 403),
            ("localhost", "\r\nSec-Fetch-Site: cross-site\r\nSec-Fetch-Dest: document", 200),
        ]:
            fields = f"Host: {host}\r\nOrigin: {origin}\r\n"
            answer = server.connect().send(request("/", fields=fields)).read()
            self.assertEqual(answer.status, status, fields)
        if os.geteuid() == 0:
            os.seteuid(65534)
            self.addCleanup(os.seteuid, 0)
            stranger = server.connect()
            os.seteuid(0)
            self.assertEqual(stranger.get("/").status, 403)
        server.stop()
        self.assertEqual(self.start(ip="0.0.0.0", **settings).get("/", "other.test").status, 200)

    def test_an_app_with_any_port_is_served_once(self):
        self.write("xdg-open", "#!/bin/sh").chmod(0o755)
        browsing = {"DISPLAY": ":0", "CVN_WV2_FORCE_MISSING": "", "PATH": str(self.folder)}
        for self.environment in {}, browsing:
            self.start_thrice()


@unittest.skipUnless(PLAIN, "the toolkit is not built for the sanitizers")
class Windows(AppTest):
    def setUp(self):
        super().setUp()
        command = ["Xvfb", "-displayfd", "1", "-nolisten", "tcp", "-noreset"]
        self.display = self.enterContext(subprocess.Popen(command, stdout=subprocess.PIPE))
        self.addCleanup(self.display.terminate)
        self.environment["DISPLAY"] = f":{int(self.display.stdout.readline())}"
        self.environment["http_proxy"] = "http://127.0.0.1:1"  # Nobody is there.
        self.environment["LANG"] = "de_DE.UTF-8"

    def stop(self, server, status=0):
        server.process.terminate()
        self.assertEqual(server.wait(), status, server.output)

    def visible(self, title, *actions):
        """The windows of that title, after the actions on them."""
        command = ["xdotool", "search", "--onlyvisible", "--name", title, *actions]
        environment = {**os.environ, **self.environment}
        return subprocess.run(command, env=environment, capture_output=True).stdout.split()

    def click(self, title, height):
        self.visible(title, "mousemove", "--window", "%1", "50", height, "click", "1")

    def close(self, title):
        """As a window manager does when the user asks for it."""
        x11 = ctypes.CDLL("libX11.so.6")
        x11.XOpenDisplay.restype = ctypes.c_void_p
        display = ctypes.c_void_p(x11.XOpenDisplay(self.environment["DISPLAY"].encode()))
        protocols, wish = [x11.XInternAtom(display, name, 0)
                           for name in (b"WM_PROTOCOLS", b"WM_DELETE_WINDOW")]
        for window in map(int, eventually(lambda: self.visible(title))):
            # An XClientMessageEvent, with the room of an XEvent.
            message = struct.pack("iLiPLLi20l", 33, 0, 0, 0, window, protocols, 32, wish,
                                  *[0] * 19)
            x11.XSendEvent(display, ctypes.c_ulong(window), 0, 0, message)
        x11.XCloseDisplay(display)
        eventually(lambda: not self.visible(title))

    def test_the_page_calls_back_and_the_window_keeps_its_place(self):
        self.stop(self.open(width=400, height=300).wait_for("asked for /size/400x300/de-DE by 1200"))
        state = self.write("window-state-web.txt", "9000,0,500,350,0\n")
        self.stop(self.open(width=400, height=300).wait_for("/size/400x300"))
        state.write_text("+30,+20,500,350,0")
        self.stop(self.open(width=400, height=300).wait_for("/size/500x350"))

        self.environment["CVN_APP_AUTOCLOSE_MS"] = "1"
        server = self.open()
        self.assertEqual(server.wait(), 0, server.output)
        self.assertEqual(state.read_text(), "30,20,500,350,0\n")

    def test_an_installed_app_keeps_its_place_with_the_user(self):
        state, installed = self.folder / "state", self.folder / "opt"
        for folder in state, installed:
            folder.mkdir()
        program = shutil.copy(self.program, installed)
        self.folder.chmod(0o755)
        state.chmod(0o777)
        installed.chmod(0o555)
        self.addCleanup(installed.chmod, 0o755)
        self.environment.update(XDG_STATE_HOME=str(state), CVN_APP_AUTOCLOSE_MS="1")
        tool = {"class": "app", "name": "tool", "path": "www", "window": {"close": "hide"}}
        server = self.launch(self.configure(others=[tool], **{"class": "app"}), program=program,
                             env=self.environment, user=65534 if os.geteuid() == 0 else None)
        self.assertEqual(server.wait(), 0, server.output)
        self.assertEqual({file.name for file in (state / "cvn").iterdir()},
                         {"window-state-web.txt", "window-state-tool.txt"})

    def test_the_page_survives_its_process_and_the_script_the_display(self):
        server = self.open().wait_for("asked for /size/")

        def pages():
            """The processes that show them."""
            command = ["pgrep", "-P", str(server.process.pid), "WebKitWeb"]
            return subprocess.run(command, capture_output=True, text=True).stdout.split()

        for outcome in [
            lambda: server.output.count("asked for /size/") == 2,
            lambda: "has died again" in server.output,
        ]:
            for process in pages():
                os.kill(int(process), signal.SIGKILL)
            eventually(outcome)
        time.sleep(0.2)
        eventually(lambda: not pages())  # One that always crashes isn't loaded for ever.
        self.display.terminate()
        self.assertEqual(server.wait(), 0, server.output)
        self.assertIn("[cvn] bye\n", server.output)

    def test_a_download_spares_the_users_file_and_links_lead_to_the_users_programs(self):
        notes, opened = self.write("home/notes.md", "old"), self.folder / "opened"
        browser = self.write("browser", f'#!/bin/sh\necho "$*" >>{opened}')
        browser.chmod(0o755)
        for file, text in [
            ("home/user-dirs.dirs", f'XDG_DOWNLOAD_DIR="{notes.parent}"'),
            ("home/mimeapps.list", "[Default Applications]\nx-scheme-handler/https=it.desktop\n"
             "x-scheme-handler/mailto=it.desktop"),
            ("share/applications/it.desktop",
             f"[Desktop Entry]\nType=Application\nName=It\nExec={browser} %u"),
            ("www/index.html", LINKS),
        ]:
            self.write(file, text)
        self.environment["XDG_CONFIG_HOME"] = str(notes.parent)
        self.environment["XDG_DATA_DIRS"] = f"{self.folder}/share:/usr/local/share:/usr/share"

        server = self.open(title="Notes").wait_for("asked for /drawn")
        saved = notes.with_name("notes (1).md")
        eventually(lambda: saved.exists() and saved.read_text() == "new")
        self.assertEqual(notes.read_text(), "old")
        text = ""
        for height, address in ("20", "mailto:a@example.test"), ("90", "https://example.test/?a=$(b)"):
            self.click("Notes", height)
            text += address + "\n"
            eventually(lambda: opened.exists() and opened.read_text() == text)

        self.click("Notes", "150")
        eventually(lambda: len(self.visible("Notes")) == 2)
        self.assertIn("lost.md' failed: Not Found", server.output)
        self.assertFalse(notes.with_name("lost.md").exists())
        self.stop(server)

    def test_downloads_outlive_their_window(self):
        """One that succeeds and one that fails. The app is started again between them, and after them
        told to stop in the middle of a third."""
        remote = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        remote.settimeout(PATIENCE)
        self.write("www/index.html",
                   f"<script>location = 'http://127.0.0.1:{remote.getsockname()[1]}'</script>")
        saved = self.write("home/user-dirs.dirs", f'XDG_DOWNLOAD_DIR="{self.folder}/home"').parent
        self.environment["XDG_CONFIG_HOME"] = str(saved)
        server = self.open(title="Notes")
        again = [self.program, self.folder / "cvn.json"]

        downloads, half = [], 1000 * b"data"

        def begin(name):
            download = self.enterContext(remote.accept()[0])
            download.sendall(b"HTTP/1.1 200 OK\r\nContent-Length: 8000\r\nContent-Disposition: "
                             b"attachment; filename=%s\r\n\r\n" % name.encode() + half)
            downloads.append(download)
            eventually((saved / name).exists)

        for name in "whole", "broken":
            if downloads:
                subprocess.run(again, env=self.environment, capture_output=True, check=True,
                               timeout=PATIENCE)
            begin(name)
            self.close("Notes")
        downloads[0].sendall(half)
        downloads[1].shutdown(socket.SHUT_RDWR)
        self.close("cvn")  # The message.
        self.assertEqual(server.wait(), 0, server.output)
        self.assertEqual((saved / "whole").read_bytes(), 2 * half)
        self.assertFalse((saved / "broken").exists())

        server = self.open()
        begin("last")
        server.process.terminate()
        with self.assertRaises(subprocess.TimeoutExpired):
            server.process.wait(0.5)
        downloads[2].sendall(half)
        self.assertEqual(server.wait(), 0, server.output)
        self.assertEqual((saved / "last").read_bytes(), 2 * half)

    def test_a_page_gets_what_is_dropped_on_it_and_stays(self):
        self.write("www/index.html", DROPPING)
        services = []
        for name, left in ("from", 0), ("to", 300):
            self.write(f"window-state-{name}.txt", f"{left},0,250,200,0")
            services.append({"class": "app", "name": name, "path": "www", "devfile": "site.c",
                             "window": {"title": name}})
        config = self.configure(root={"services": services})
        server = self.launch(config, program=self.program, env=self.environment)
        eventually(lambda: server.output.count("asked for / ") == 2)

        self.visible("from", "mousemove", "100", "50", "mousedown", "1", "mousemove", "150", "60")
        for answer, *actions in [
            ("/over", "mousemove", "400", "50", "mousemove", "400", "60"),
            ("/dropped", "mouseup", "1"),
            ("/clicked", "click", "1"),
        ]:
            eventually(lambda: [self.visible("to", *actions)] and answer in server.output)
        self.assertNotIn("/followed", server.output)

        self.visible("to", "mousemove", "400", "100", "mousedown", "1", "mousemove", "450", "110")
        for answer, *actions in [
            ("/over-itself", "mousemove", "500", "50", "mousemove", "500", "60"),
            ("/followed", "mouseup", "1"),
        ]:
            eventually(lambda: [self.visible("to", *actions)] and answer in server.output)
        self.stop(server)

    def test_what_a_page_stores_is_left_behind_only_where_it_can_be_found_again(self):
        self.write("www/index.html", STORING)
        data, passing = self.folder / "data", self.folder / "passing"
        passing.mkdir()
        self.environment.update(XDG_DATA_HOME=str(data), TMPDIR=str(passing))
        # That has any port, too, but shows a site whose address stays.
        viewer = {"class": "app", "name": "viewer", "path": "www",
                  "window": {"url": f"http://localhost:{self.port}/"}}
        for port, others, count in (0, [], 0), (self.port, [viewer], 2):
            config = self.configure(devfile="site.c", port=port, others=others, **{"class": "app"})
            server = self.launch(config, program=self.program, env=self.environment)
            eventually(lambda: server.output.count("asked for /stored") == 1 + len(others))
            self.stop(server)
            self.assertEqual(len(list(data.rglob("IndexedDB.sqlite3"))), count)
            self.assertEqual(list(passing.iterdir()), [])

    def test_what_a_page_stores_survives_ctrl_c(self):
        self.write("www/index.html", """<script>
          fetch(`/had-${localStorage.visited}-${document.cookie}`);
          localStorage.visited = "yes";
          document.cookie = "secret=known; max-age=100";
        </script>""")
        data = self.folder / "data"
        self.environment["XDG_DATA_HOME"] = str(data)
        config = self.configure(devfile="site.c", **{"class": "app"})

        def visit(program):
            server = self.launch(config, program=program, env=self.environment,
                                 start_new_session=True).wait_for("asked for /had-")
            os.killpg(server.process.pid, signal.SIGINT)  # The web view's helpers get it, too.
            self.assertEqual(server.wait(), 0, server.output)
            return server.output

        # Those helpers may still be writing when the next one starts.
        eventually(lambda: "/had-yes-secret=known " in visit(self.program))
        # To another app of that name they would be sent whatever its port is.
        (self.folder / "other").mkdir()
        self.assertNotIn("secret", visit(shutil.copy(self.program, self.folder / "other")))
        modes = [file.parent.stat().st_mode & 0o777 for file in data.rglob("cookies.sqlite")]
        self.assertEqual(modes, [0o700, 0o700])

    def test_a_second_start_brings_back_a_hidden_window(self):
        self.environment["CVN_APP_AUTOCLOSE_MS"] = "1"
        first = self.open(title="Notes", close="hide").wait_for("frontend ready -> http://")
        eventually((self.folder / "window-state-web.txt").exists)
        eventually(lambda: not self.visible("Notes"))
        config = self.folder / "cvn.json"
        other = shutil.copy(config, self.folder / "other.json")
        for path, status, more in (config, 0, ""), (other, 1, f": it runs {config}; each app needs "):
            second = subprocess.run([self.program, path], env=self.environment, capture_output=True)
            self.assertEqual(second.returncode, status)
            self.assertIn(f"wake signal sent, exit{more}", second.stdout.decode())
        eventually(lambda: self.visible("Notes"))
        self.stop(first)

    def test_a_start_while_the_app_is_saving_opens_its_window_afterwards(self):
        self.start_thrice()

    def test_a_failed_start_keeps_its_window_open_until_the_next(self):
        self.write("site.c", "int broken = ;")
        for close in ["stop", "hide"]:
            server = self.open(title="Notes", close=close).wait_for("assemble failed")
            eventually(lambda: self.visible("Notes"))
            time.sleep(0.2)
            self.assertIsNone(server.process.poll())
            self.stop(server, 1)

        failed = self.open().wait_for("assemble failed")
        failed.log = failed.log.rename(self.folder / "failed.log")
        self.write("site.c", SCRIPT)
        self.stop(self.open().wait_for("asked for /size/"))
        self.assertEqual(failed.wait(), 1)


unittest.main()
