/*
 * Runs a server's WebSocket over TLS against a scripted client that builds its own frames and
 * records. Callbacks append words to one log, and the tests wait on that log to follow the stream.
 * Calls that must happen on the worker, such as attaching, go through engine.run. Each message
 * pauses the stream as it begins, so a test that wants the data has to resume it.
 */
#include "zrt/tls/stream/peer_testing.h"
#include "zrt/websocket/websocket_testing.h"

namespace zrt::test {
namespace {

class OverTls : public tls::StreamTest {
 protected:
  // The abort comes first, so that a stream still open gets to its Close event. Waiting for that
  // word before the destroy keeps late callbacks from reaching a fixture that is going away.
  ~OverTls() {
    zrtWsStreamAbort(ws);
    words.until("close");
    zrtWsStreamDestroy(ws);
    stream = nullptr;
  }

  void attach() {
    static const zwsstreamevents events = {
        .MessageBegin = [](zwsstream* ws, const zwsmessageinfo*, ptr) { zrtWsStreamPause(ws); },
        .MessageData = [](zwsstream*, zbytesview data, ptr self) { note(self, asText(data)); },
        .Backpressure = [](zwsstream*, size_t, ptr self) { note(self, "full"); },
        .Writable = [](zwsstream*, size_t, ptr self) { note(self, "writable"); },
        .Close =
            [](zwsstream*, const zwsstreamclose* end, ptr self) {
              note(self, end->Flags & ZWS_STREAM_CLOSE_CLEAN ? "clean close" : "close");
            }};
    connectNarrowly();
    engine.run([&] {
      // The fixture goes on using `stream` afterwards, so the WebSocket is given a reference of
      // its own.
      ws = zrtWsStreamAttachTls(zrtTlsStreamRef(stream.get()), 0, nullptr, &events, this);
    });
  }

  static void note(ptr self, std::string_view word) {
    static_cast<OverTls*>(self)->words.add(std::string(word));
  }

  WordLog words;
  zwsstream* ws = nullptr;
};

TEST_F(OverTls, KeepsToItsBudgetAndClosesBehindAllThatWasAccepted) {
  attach();
  std::string sent, part = pattern(30000);
  engine.run([&] {
    // The message that ends the loop is not added to `sent`. Had it left bytes on the wire, they
    // would spoil the exact comparison of what the client receives next.
    while (zrtWsStreamBinary(ws, bytesView(part)) == ZNET_RESULT_OK) {
      sent += frame(kFin | kBinary, part);
    }
    EXPECT_LE(zrtWsStreamPending(ws), ZWS_STREAM_SEND_LIMIT_DEFAULT);
  });
  EXPECT_TRUE(client.receive(sent.size()) == sent);
  words.until("writable");
  // The client may have the last bytes before their sender has counted them as gone.
  EXPECT_TRUE(eventually([&] { return zrtWsStreamPending(ws) == 0; }));
  engine.run(
      [&] { EXPECT_EQ(zrtWsStreamBinary(ws, bytesView(sent.substr(0, 900000))), ZNET_RESULT_OK); });
  // The client says goodbye before it has read the message, so the answering Close has to wait
  // behind all 900000 bytes.
  client.send(masked(kFin | kClose, ""));
  EXPECT_TRUE(client.receive() ==
              frame(kFin | kBinary, sent.substr(0, 900000)) + frame(kFin | kClose, ""));
  client.sendClose();
  EXPECT_EQ(words.until("close"), "full writable clean close");
}

TEST_F(OverTls, NobodyElseChangesItsTransport) {
  attach();
  engine.run([&] {
    EXPECT_FAILS(zrtTlsStreamSetEvents(stream.get(), nullptr, nullptr), ZERR_STATE);
    EXPECT_FALSE(zrtWsStreamAttachTls(stream.get(), 0, nullptr, nullptr, nullptr));
  });
}

TEST_F(OverTls, TakesNothingMoreOnceAPeerHasReset) {
  attach();
  engine.run([&] {
    client.socket.reset();  // Here, so that only a send can notice it.
    znetresult result = ZNET_RESULT_OK;
    // The bound makes the test fail instead of hanging if the reset is not noticed.
    for (int i = 0; i < 1'000'000 && result == ZNET_RESULT_OK; i++) {
      result = zrtWsStreamText(ws, strView("hello"));
    }
    EXPECT_EQ(result, ZNET_RESULT_CLOSED);
  });
}

TEST_F(OverTls, GoesOnAfterAPauseEvenIfThePeerHasSaidGoodbye) {
  attach();
  std::string wire = client.seal(masked(kFin | kText, "a") + masked(kFin | kPing, ""));
  wire += client.seal(masked(kFin | kText, "b"));
  client.socket.send(wire + client.closeNotify());
  // Both messages and the closing alert go out in one send. Each round waits for the pause at a
  // message's start and lifts it, so "b" must survive although the input may have ended. No Close
  // frame came, hence the plain "close".
  for (const char* word : {"a", "b"}) {
    ASSERT_TRUE(eventually([&] { return zrtWsStreamPaused(ws); }));
    zrtWsStreamResume(ws);
    words.until(word);
  }
  EXPECT_EQ(words.until("close"), "a b close");
}

}  // namespace
}  // namespace zrt::test
