"""What the tests share that need certificates, or a script that can be asked for a reload: versions of
reload.c."""
import json
import re
import ssl
import subprocess
from collections import namedtuple

from harness import PROJECT, ServerTest, eventually

ACCEPTED, PREPARING, SUCCEEDED, FAILED, SUPERSEDED, CANCELLED = range(1, 7)
SCRIPT = (PROJECT / "tests/reload.c").read_text()

Result = namedtuple("Result", "state target revision message")


def trusting(version=None):
    """A client's context that takes any certificate."""
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
    context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
    context.maximum_version = version or ssl.TLSVersion.TLSv1_3
    return context


def secure(name=None, version=None):
    """For Client: TLS with this server name."""
    return lambda plain: trusting(version).wrap_socket(plain, server_hostname=name)


class ReloadTest(ServerTest):
    def openssl(self, command):
        options = {"cwd": self.folder, "input": b"", "check": True, "capture_output": True}
        return subprocess.run(["openssl", *command.split()], **options).stdout

    def make_identity(self, name, kind="ec -pkeyopt ec_paramgen_curve:P-256"):
        """Writes name.crt and name.key, and returns a host's settings for them."""
        files = f"-keyout {name}.key -out {name}.crt"
        self.openssl(f"req -x509 -nodes -subj /CN={name} -newkey {kind} {files}")
        return {"tls_cert": f"{name}.crt", "tls_key": f"{name}.key"}

    def with_tls(self, port, host=None):
        return {"tls": True, "port_tls": port, "host_default": host or self.make_identity("own")}

    def write_script(self, version, on_init="", name="site.c"):
        """Replaces the script in one step."""
        text = f"#define VERSION {version}\n#define ON_INIT {on_init}\n{SCRIPT}"
        self.write("next.c", text).rename(self.folder / name)

    def service(self, name="web", **settings):
        common = {"class": "http", "ip": "127.0.0.1", "path": "www", "devfile": "site.c"}
        return {**common, "name": name, "port": self.port, **settings}

    def write_services(self, *services, workers=2):
        (self.folder / "www").mkdir(exist_ok=True)
        config = {"engine": {"workers": workers}, "services": services}
        return self.write("cvn.json", json.dumps(config))

    def start_services(self, *services, **options):
        """The first is to be an HTTP server on self.port that stays."""
        self.write_script(1)
        config = self.write_services(*services)
        self.server = self.launch(config, **options).wait_for("[cvn] running")
        self.control = self.server.connect()
        return self.server

    def said(self):
        return re.findall(r"^> (.*)", self.server.output, re.M)

    def submit(self, what="/all"):
        return int(self.control.get(what).body)

    def query(self, number):
        state, target, revision, message = self.control.get(f"/query?{number}").body.split(b"|")
        return Result(int(state), target.decode(), int(revision), message.decode())

    def outcome(self, number):
        eventually(lambda: self.query(number).state not in (ACCEPTED, PREPARING))
        return self.query(number)

    def reload(self, what="/all"):
        result = self.outcome(self.submit(what))
        self.assertEqual(result.message, "active", self.server.output[-2000:])
        return result

    def wait_until_finalized(self, count):
        eventually(lambda: self.server.output.count("generation finalized") >= count)
