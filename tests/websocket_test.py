"""The "ws" class against the websockets library, and against clients that behave badly."""
import asyncio
import random
import ssl
import time
import unittest

from websockets.exceptions import ConnectionClosed
from websockets.legacy.client import connect  # The interface that versions 10 to 15 have.

from harness import UPGRADE, Client, eventually, frame, request, upgrade
from reloading import ReloadTest, secure, trusting

GOING_AWAY = b"\x88\x02\x03\xe9"

SCRIPT = r"""
#include <cvnbase.h>
#include <stdio.h>

void WsOpen(CVN_HostInfo* host, zwsstream* ws) {
  zrtWsStreamText(ws, zrtStrView(host->Name));
}
void WsText(CVN_HostInfo* host, zwsstream* ws, zstrview text) {
  printf("> text of %zu\n", text.Size);
  if (zrtStrEqual(text, zrtStrView("leave"))) zrtWsStreamClose(ws, 4000, zrtStrView("asked"));
  if (zrtStrEqual(text, zrtStrView("ping"))) zrtWsStreamPing(ws, (zbytesview){"p", 1});
  else zrtWsStreamText(ws, text);
}
void WsBinary(CVN_HostInfo* host, zwsstream* ws, zbytesview data) {
  if (zrtWsStreamBinary(ws, data) == ZNET_RESULT_ERROR) zrtWsStreamText(ws, zrtStrView("large"));
}
void WsPing(CVN_HostInfo* host, zwsstream* ws, zbytesview data) { zrtWsStreamBinary(ws, data); }
void WsPong(CVN_HostInfo* host, zwsstream* ws, zbytesview data) { zrtWsStreamBinary(ws, data); }
void WsClose(CVN_HostInfo* host, zwsstream* ws, uint16 code, zstrview reason) {
  printf("> closed %d %.*s\n", code, (int)reason.Size, reason.Data);
}
"""


class WebSockets(ReloadTest):
    def serve(self, **settings):
        self.write("site.c", SCRIPT)
        self.server = self.start(**{"class": "ws", "devfile": "site.c", **settings})
        return self.server

    def talk(self, conversation, tls=None):
        async def run():
            address = f"wss://127.0.0.1:{self.tls_port}" if tls else f"ws://127.0.0.1:{self.port}"
            async with connect(address, ssl=tls) as ws:
                self.assertEqual(await ws.recv(), "default")
                await conversation(ws)

        asyncio.run(run())

    async def converse(self, ws):
        for message in ["", "h\u00e9", b"", random.randbytes(70000), random.randbytes(1000000)]:
            await ws.send(message)
            self.assertTrue(await ws.recv() == message)
        await ws.send(["a", "b" * 5000, "c"])
        self.assertEqual(await ws.recv(), "a" + "b" * 5000 + "c")
        await (await ws.ping(b"there?"))
        self.assertEqual(await ws.recv(), b"there?")
        await ws.send("ping")
        self.assertEqual(await ws.recv(), b"p")
        await ws.close(1001, "done")
        self.assertEqual((ws.close_code, ws.extensions), (1001, []))

    async def expect_end(self, ws, message, code):
        with self.assertRaises(ConnectionClosed):
            await ws.send(message)
            await ws.recv()
        self.assertEqual(ws.close_code, code)

    def test_a_script_gets_whole_messages_and_both_kinds_of_close(self):
        self.serve()
        self.talk(self.converse)
        self.server.wait_for("> closed 1001 done\n")
        self.talk(lambda ws: self.expect_end(ws, "leave", 4000))
        self.server.wait_for("> closed 4000 asked\n")

    def serve_with_tls(self, **settings):
        self.tls_port = self.reserve_port()
        host = {"devfile": "site.c", **self.make_identity("own")}
        return self.serve(**self.with_tls(self.tls_port, host), **settings)

    def test_the_same_over_tls(self):
        server = self.serve_with_tls()
        for version in ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_3:
            self.talk(self.converse, trusting(version))
        self.talk(lambda ws: self.expect_end(ws, "leave", 4000), trusting())
        server.wait_for("> closed 1001 done\n").wait_for("> closed 4000 asked\n")

        # A head that spans records, with a message right behind it.
        client = Client(self.tls_port, secure=secure()).send(upgrade()[:20])
        self.assertEqual(client.send(upgrade()[20:] + frame(0x81, b"hi")).read().status, 101)
        self.assertEqual(client.input.read(13), b"\x81\x07default\x81\x02hi")
        client = Client(self.tls_port, secure=secure()).send(request("/"))
        self.assertEqual((client.read().status, client.rest()), (400, b""))

    def test_the_message_limit_holds_also_above_a_megabyte(self):
        async def conversation(ws):
            await ws.send(bytes(3000000))
            self.assertEqual(await ws.recv(), "large")
            await self.expect_end(ws, [bytes(3000000), b"!"], 1009)

        self.serve(ws_message_limit=3000000)
        self.talk(conversation)

    def test_the_message_limit_is_only_for_what_arrives(self):
        async def conversation(ws):
            await ws.send(b"123456")
            self.assertEqual(await ws.recv(), b"123456")
            await self.expect_end(ws, ["1234", "567"], 1009)
            self.assertEqual(ws.close_reason, "message too big")

        self.serve(ws_message_limit=6)  # The greeting is longer.
        self.talk(conversation)
        self.assertNotIn("> text", self.server.wait_for("> closed 1009").output)

    def test_handshakes(self):
        server = self.serve(
            ws_protocol="chat, v2",
            host_default={"enabled": False},
            hosts=[{"name": "other", "host": "test", "devfile": "site.c"}],
        )
        server.wait_for(f"ws bound on 127.0.0.1:{self.port} (subprotocol required)\n")
        offer = "Sec-WebSocket-Protocol: x, v2\r\n"
        for status, text in [
            (400, upgrade()),
            (400, upgrade("Sec-WebSocket-Protocol: x\r\n")),
            (400, request("/", version="1.0")),
            (400, b"nonsense\r\n\r\n"),
            (404, upgrade(offer, host="nobody")),
            (431, upgrade(offer + "A: b\r\n" * 43)),
        ]:
            client = server.connect().send(text)
            self.assertEqual((client.read().status, client.rest()), (status, b""), text)

        # As many fields as HTTP allows, and a message that doesn't wait for the answer.
        client = server.connect().send(upgrade(offer + "A: b\r\n" * 42) + frame(0x81, b"hi"))
        self.assertEqual(client.read().fields["Sec-WebSocket-Protocol"], "v2")
        self.assertEqual(client.input.read(11), b"\x81\x05other\x81\x02hi")

    def test_settings_that_cannot_work_stop_the_start(self):
        self.write("site.c", SCRIPT)
        self.write("mute.c", "void WsOpen(void) {}")
        for settings, line in [
            ({"devfile": "mute.c"}, "'web/default' requires script exporting WsText/WsBinary"),
            ({"ws_protocol": "chat, chat"}, "custom field 'ws_protocol' is invalid"),
            ({"ws_protocol": 1}, "custom field 'ws_protocol' expect string"),
        ]:
            server = self.launch(self.configure(**{"class": "ws", "devfile": "site.c", **settings}))
            self.assertEqual(server.wait_for(line).wait(), 1)

    def test_a_client_that_never_reads_bothers_no_other(self):
        self.serve_with_tls(workers=1)
        for port, layer in (self.port, None), (self.tls_port, secure()):
            deaf = Client(port, receive_buffer=4096, secure=layer).send(upgrade())
            for _ in range(200):
                deaf.send(frame(0x82, bytes(60000)))
            self.talk(lambda ws: self.expect_end(ws, "leave", 4000))
            with self.assertRaises((ConnectionError, ssl.SSLError)):
                while True:
                    deaf.send(frame(0x89, bytes(125)) * 100)

    def test_silent_connections_are_dropped_before_and_after_the_upgrade(self):
        server = self.serve(idle_timeout=500)
        self.assertEqual(server.connect().send(b"GET").rest(), b"")
        client = server.connect().send(upgrade())
        client.read()
        self.assertEqual(client.rest(), b"\x81\x07default" + GOING_AWAY)

    def test_a_stop_lets_slow_readers_have_all_that_was_sent_to_them(self):
        server = self.serve_with_tls()
        message = frame(0x82, bytes(60000))
        clients = [server.connect(receive_buffer=4096),
                   Client(self.tls_port, receive_buffer=4096, secure=secure())]
        for client in clients:
            client.send(upgrade() + message * 15 + frame(0x81, b"sent")).read()
        eventually(lambda: server.output.count("> text of 4") == 2)
        server.process.terminate()
        server.wait_for("[cvn] stopping")
        time.sleep(1)  # So that a stop that cuts them off has done so.
        answers = (b"\x82\x7e" + message[2:4] + bytes(60000)) * 15 + b"\x81\x04sent"
        for client in clients:
            self.assertTrue(client.rest() == b"\x81\x07default" + answers + GOING_AWAY)
        self.assertEqual(server.wait(), 0)


if __name__ == "__main__":
    unittest.main()
