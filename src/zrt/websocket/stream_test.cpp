/*
 * Runs WebSocket streams over real sockets and compares both the bytes the peer gets and the
 * events the stream reports. Each fixture test attaches a stream to a connected transport, lets
 * the peer send hand-made frames, and then waits on a log of words that the event callbacks fill
 * from the network worker. Sends and closes go through the engine, because the stream accepts them
 * only on its worker. Settings and hooks must therefore be in place before the attach, as buffered
 * input may be handled at once. One test outside the fixture checks the arithmetic of the send
 * budget that the others lean on.
 */
#include <random>

#include "zrt/net/tcp/tcp_testing.h"
#include "zrt/websocket/budget.h"
#include "zrt/websocket/websocket_testing.h"

namespace zrt::test {
namespace {

// The reserve is shared out in steps of 127 bytes, the largest control frame: 2 of header and 125
// of payload. With a limit of 1000 and a reserve of 381, data may fill 619, a control frame 746,
// an automatic Pong 873 and a Close all 1000. So a lesser sort can't use up the room of a greater
// one.
TEST(SendBudget, KeepsRoomForEachSortOfControlFrame) {
  using enum websocket::FrameSort;
  websocket::SendBudget plain{1000, 381, false}, secure{1 << 20, 459, true, 22};
  EXPECT_TRUE(plain.valid() && secure.valid());
  EXPECT_EQ(plain.room(kData, 600), 19u);
  EXPECT_EQ(plain.room(kControl, 619), 127u);
  EXPECT_EQ(plain.room(kAutoPong, 746), 127u);
  EXPECT_EQ(plain.room(websocket::FrameSort::kClose, 873), 127u);
  EXPECT_EQ(plain.room(kData, 2000), 0u);
  // A masked frame of this size has 2 + 2 + 4 bytes of header, so 16376 makes exactly 16384, which
  // costs one overhead of 22. One byte more needs a second piece, and a second 22.
  EXPECT_EQ(secure.cost(16376), 16384u + 22);
  EXPECT_EQ(secure.cost(16377), 16385u + 44);
  // Both reserves are the least allowed: 381 is 3 * 127, and 459 is 3 * (127 + 4 + 22).
  plain.controlReserve--, secure.controlReserve--;
  EXPECT_FALSE(plain.valid() || secure.valid());
}

// A WebSocket stream whose peer is a plain socket. Its events read as "[ text ] ping close:7".
class Stream : public Connection {
 protected:
  // The events hold a pointer to this fixture, so the close has to be heard before the members
  // they write to go away.
  ~Stream() {
    zrtWsStreamAbort(ws);
    if (ws) heard("close");
    zrtWsStreamDestroy(ws);
  }

  // `early` has arrived before the attach, and begins with four bytes that are not ours.
  void attach(const std::string& early = "head", bool ended = false) {
    // Small buffers on both sides let fill() reach its end soon. The receive buffer is set before
    // connecting, as the window is negotiated when the connection opens.
    server.set(SO_RCVBUF, 16384);
    connect();
    shrinkSendBuffer();
    peer.send(early);
    // Everything early must be buffered by now, and the end seen if there is one, or the test
    // would not show what an attach does with input that is already there.
    ASSERT_TRUE(zrtNetStreamWaitAvailable(stream, early.size(), soon(), nullptr));
    if (ended) peer.shutdown(), log.until("end");
    engine.run([&] { ws = zrtWsStreamAttach(stream, 4, &settings, &kEvents, this); });
    ASSERT_TRUE(ws);
    // The WebSocket stream owns the transport from here on, so the fixture must not use or release
    // it. After a failed attach it still would.
    stream = nullptr;
  }

  // The events so far, once `word` is among them.
  std::string heard(const char* word) { return events.until(word); }

  // Runs one operation on the worker and hands its result back to the test's thread.
  template <class Send, class... Arguments>
  znetresult on(Send send, Arguments... arguments) {
    znetresult result;
    engine.run([&] { result = send(ws, arguments...); });
    return result;
  }

  // Sends until there is no room at all, and returns what the peer is to get.
  std::string fill() {
    // Each size fills what the one before it left over. The empty message comes last, since it
    // needs no more than a frame's header: once that is refused, nothing fits.
    std::string sent;
    engine.run([&] {
      for (std::string part : {pattern(50000), pattern(100), pattern(0)}) {
        while (zrtWsStreamBinary(ws, bytesView(part)) == ZNET_RESULT_OK) {
          sent += frame(kFin | kBinary, part);
        }
      }
    });
    return sent;
  }

  zwsstreamconfig settings = streamConfig();
  zwsstream* ws = nullptr;
  std::function<void()> onBegin, onBackpressure;

 private:
  // The hook runs before the word is logged. A test that has heard the word thus knows that, for
  // instance, the pause made by onBegin is in force.
  static void note(ptr data, const std::string& word, std::function<void()> Stream::*then = {}) {
    auto* self = static_cast<Stream*>(data);
    if (then && self->*then) (self->*then)();
    self->events.add(word);
  }

  static const zwsstreamevents kEvents;
  WordLog events;
};

// The entries are matched to the callbacks by position, so their order has to follow the struct's.
const zwsstreamevents Stream::kEvents = {
    [](zwsstream*, const zwsmessageinfo*, ptr self) { note(self, "[", &Stream::onBegin); },
    [](zwsstream*, zbytesview data, ptr self) { note(self, std::string(asText(data))); },
    [](zwsstream*, ptr self) { note(self, "]"); },
    [](zwsstream*, zbytesview, ptr self) { note(self, "ping"); },
    [](zwsstream*, zbytesview, ptr self) { note(self, "pong"); },
    [](zwsstream*, size_t, ptr self) { note(self, "full", &Stream::onBackpressure); },
    [](zwsstream*, size_t, ptr self) { note(self, "writable"); },
    nullptr,
    [](zwsstream*, const zerror* error, ptr self) { note(self, zrtErrorMessage(error)); },
    [](zwsstream*, const zwsstreamclose* end, ptr self) {
      // Reads as flags, our code, the peer's code and the reason, the last without a separator:
      // "close:clean:remote:1000:1000bye".
      note(self, std::string("close") + (end->Flags & ZWS_STREAM_CLOSE_CLEAN ? ":clean" : "") +
                     (end->Flags & ZWS_STREAM_CLOSE_REMOTE ? ":remote" : "") + ":" +
                     std::to_string(end->LocalCode) + ":" + std::to_string(end->RemoteCode) +
                     std::string(asText(end->Reason)));
    }};

const std::string kBye = bigEndian(ZWS_CLOSE_NORMAL, 2) + "bye";

TEST_F(Stream, ReadsWhatCameWithTheHeadEvenIfTheInputHasEnded) {
  attach(
      "head" + masked(kFin | kText, "hi") + masked(kFin | kPing, "p") + masked(kFin | kClose, kBye),
      true);
  EXPECT_EQ(peer.receive(), frame(kFin | kPong, "p") + frame(kFin | kClose, kBye));
  EXPECT_EQ(heard("close"), "[ hi ] ping close:clean:remote:1000:1000bye");
}

TEST_F(Stream, DeliversMessagesUntilThePeerAnswersOurClose) {
  attach();
  // This call comes from the test's own thread, which is not the worker. The next one is on the
  // worker, but its code may not appear in a Close frame.
  EXPECT_EQ(zrtWsStreamClose(ws, ZWS_CLOSE_NORMAL, {}), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_STATE, "WebSocket connection operation requires its network worker");
  EXPECT_EQ(on(zrtWsStreamClose, ZWS_CLOSE_ABNORMAL, zstrview{}), ZNET_RESULT_ERROR);
  // The stream is never resumed, yet the messages below are heard: closing has to lift a pause, or
  // the peer's Close would stay unread.
  zrtWsStreamPause(ws);
  EXPECT_EQ(on(zrtWsStreamClose, ZWS_CLOSE_NORMAL, strView("bye")), ZNET_RESULT_OK);
  EXPECT_EQ(on(zrtWsStreamText, strView("late")), ZNET_RESULT_CLOSED);
  peer.send(masked(kFin | kText, "hi") + masked(kFin | kPing, "") + masked(kFin | kClose, ""));
  // The ping is reported but gets no Pong, because no frame may follow our Close.
  EXPECT_EQ(peer.receive(), frame(kFin | kClose, kBye));
  EXPECT_EQ(heard("close"), "[ hi ] ping close:clean:1000:0");
}

TEST_F(Stream, TellsThePeerOfItsFaultAndHearsNoMore) {
  attach("head" + masked(kFin | kText, "\xff") + masked(kFin | kText, "hi"));
  // The 4 bytes are the frame's header and the code, without a reason. The second message is
  // already buffered but must not be heard.
  EXPECT_EQ(peer.receive(4), frame(kFin | kClose, bigEndian(ZWS_CLOSE_INVALID_DATA, 2)));
  peer.send(masked(kFin | kClose, kBye));
  // The peer's Close arrives after the failure, so it makes the end neither clean nor remote, and
  // its code is not reported.
  EXPECT_EQ(heard("close"), "[ WebSocket message payload is invalid close:1007:0");
}

class MalformedClose : public Stream, public testing::WithParamInterface<std::string> {};

// It was the peer's last frame, so it is only waiting for the end.
TEST_P(MalformedClose, EndsTheConnectionBehindOurs) {
  settings.CloseTimeout = 0;
  attach("head" + masked(kFin | kClose, GetParam()));
  // Only the payload ending in 0xff has a sound code with a reason that is not UTF-8. The others
  // break the protocol itself.
  uint16 code = GetParam().ends_with('\xff') ? ZWS_CLOSE_INVALID_DATA : ZWS_CLOSE_PROTOCOL;
  EXPECT_EQ(peer.receive(), frame(kFin | kClose, bigEndian(code, 2)));
}

// In order: too short for a code, a code that must not be sent, a reason that is not UTF-8, and
// one byte more than a control frame may carry.
INSTANTIATE_TEST_SUITE_P(, MalformedClose,
                         testing::Values("1", bigEndian(1005, 2), kBye + "\xff",
                                         std::string(126, 'a')));

// Both messages pause the stream at their start. The first is empty, so only its end is left to
// hold back, and the second holds back its text and the end of the input.
TEST_F(Stream, APauseHoldsBackTheEndOfAMessageAndOfTheInput) {
  onBegin = [&] { zrtWsStreamPause(ws); };
  attach("head" + masked(kFin | kText, "") + masked(kFin | kText, "hi"), true);
  heard("[");
  // An empty job gives the worker a turn, in which an event that slipped past the pause would get
  // into the log.
  engine.run([] {});
  EXPECT_EQ(heard("["), "[");
  EXPECT_TRUE(zrtWsStreamResume(ws));
  EXPECT_EQ(heard("] ["), "[ ] [");
  EXPECT_TRUE(zrtWsStreamResume(ws));
  // The input ended without a Close frame, hence no flags and two zero codes.
  EXPECT_EQ(heard("close"), "[ ] [ hi ] close:0:0");
  EXPECT_FAILS(zrtWsStreamResume(ws), ZERR_CLOSED);
}

// The abort comes from within the first event, while the rest of the message and a valid Close are
// already buffered. Neither may be reported.
TEST_F(Stream, AnAbortEndsTheMessagesThatAreBuffered) {
  onBegin = [&] { zrtWsStreamAbort(ws); };
  attach("head" + masked(kFin | kText, "hi") + masked(kFin | kClose, ""));
  EXPECT_EQ(heard("close"), "[ close:0:0");
}

TEST_F(Stream, ControlFramesStillFitWhenMessagesDont) {
  attach();
  std::string sent = fill(), large(125, 'p');
  // The ping is queued before the peer sends its own, which fixes the order of the two frames
  // expected below.
  EXPECT_EQ(on(zrtWsStreamPing, bytesView(large)), ZNET_RESULT_OK);
  peer.send(masked(kFin | kPing, large));
  // fill() was refused once for each size, but "full" is heard only once.
  EXPECT_EQ(heard("ping"), "full ping");
  EXPECT_LE(zrtWsStreamPending(ws), settings.SendLimit);
  sent += frame(kFin | kPing, large) + frame(kFin | kPong, large);
  EXPECT_TRUE(peer.receive(sent.size()) == sent);
  EXPECT_EQ(heard("writable"), "full ping writable");
}

// Each ping asks for a Pong that can't leave, so the room for automatic Pongs runs out. The loop
// ends when the peer's send fails, that is, once the stream has dropped the connection.
TEST_F(Stream, APeerThatFloodsPingsAndReadsNothingIsDropped) {
  settings.SendLimit = 2000;
  settings.CloseTimeout = 50'000;
  attach();
  while (peer.send(masked(kFin | kPing, std::string(125, 'p')))) continue;
  EXPECT_TRUE(heard("close").find("automatic Pong could not be submitted") != ZRT_NPOS);
  EXPECT_TRUE(heard("close").ends_with("close:1011:0"));
}

// The peer reads on the worker, from a timer that is due before the stream's own. So however late
// both run, it has taken something in each period.
TEST_F(Stream, ClosingWaitsForAPeerThatIsSlow) {
  settings.CloseTimeout = 100'000;
  attach();
  struct Reader {
    Peer& peer;
    std::string sent, received = "";
    std::atomic<bool> done = false;

    static void run(znetworker* worker, uint64, znetresult, ptr data) {
      auto& self = *static_cast<Reader*>(data);
      // This runs on the worker, where a blocking read would hold up the very stream it waits for.
      self.received += self.peer.receive(SIZE_MAX, MSG_DONTWAIT);
      if (self.peer.error == ECONNRESET || self.received.size() == self.sent.size()) {
        // Set last, so that the test's thread may read `received` once it sees this flag.
        self.done = true;
      } else {
        zrtNetEngineAfter(worker->engine, 0, 10'000, run, data);
      }
    }
  } reader{peer, fill() + frame(kFin | kClose, kBye)};
  engine.run([&] {
    // Called before the close, so that the reader's first timer is set ahead of the stream's. At
    // 10'000 it comes round ten times in each closing period.
    Reader::run(znetworker::current(), 0, ZNET_RESULT_OK, &reader);
    zrtWsStreamClose(ws, ZWS_CLOSE_NORMAL, strView("bye"));
  });
  ASSERT_TRUE(eventually([&] { return reader.done.load(); }));
  EXPECT_TRUE(reader.received == reader.sent);
}

// A client that has sent its Close must still answer a ping, and some do.
TEST_F(Stream, APongBehindThePeersCloseCostsItNothingThatIsQueued) {
  attach();
  std::string sent = fill() + frame(kFin | kClose, kBye);
  peer.send(masked(kFin | kClose, kBye));
  peer.send(masked(kFin | kPong, ""));
  EXPECT_TRUE(peer.receive() == sent);
  EXPECT_TRUE(heard("close").ends_with("close:clean:remote:1000:1000bye"));
}

TEST_F(Stream, ClosingGivesUpOnAPeerThatIsSilent) {
  settings.CloseTimeout = 10'000;
  attach();
  on(zrtWsStreamClose, ZWS_CLOSE_NORMAL, zstrview{});
  // Waits for "close:" with its colon, as the error's own text contains "close" and would end the
  // wait too early.
  EXPECT_EQ(heard("close:"), "WebSocket close handshake timed out close:1000:0");
}

// Our Close is stuck behind the queued messages, so the peer's Close alone doesn't make the end
// clean.
TEST_F(Stream, ClosingGivesUpOnAPeerThatSendsCloseAndReadsNothing) {
  settings.CloseTimeout = 10'000;
  attach();
  fill();
  peer.send(masked(kFin | kClose, kBye));
  EXPECT_EQ(heard("close"), "full close:remote:1000:1000bye");
}

TEST_F(Stream, RefusesWhatCouldNeverBeSentAndGoesOn) {
  attach();
  // The largest text that fits beside the reserve: 10 is the header of an unmasked frame with a
  // 64-bit length.
  std::string largest(settings.SendLimit - settings.ControlReserve - 10, 'a');
  engine.run([&] {
    auto refused = [](znetresult result) { return result != ZNET_RESULT_ERROR; };
    // A message that would not fit even an empty queue is an error, whereas ZNET_RESULT_AGAIN
    // below means that it may fit later.
    EXPECT_FAILS(refused(zrtWsStreamText(ws, strView(largest + "a"))), ZERR_RANGE);
    EXPECT_FAILS(refused(zrtWsStreamText(ws, strView("\xff"))), ZERR_VALUE);
    EXPECT_FAILS(refused(zrtWsStreamSend(ws, ZWS_OPCODE_PING, {})), ZERR_ARGUMENT);
    EXPECT_FAILS(refused(zrtWsStreamTextCompressed(ws, {})), ZERR_STATE);
    znetref ref = {bytesView(largest).Data, largest.size(), countRelease, &released};
    EXPECT_EQ(zrtWsStreamTextRef(ws, &ref), ZNET_RESULT_OK);
    // Refused while the first fills the queue. A refused reference stays the caller's, so the
    // count must end at 1, not 2.
    EXPECT_EQ(zrtWsStreamTextRef(ws, &ref), ZNET_RESULT_AGAIN);
    EXPECT_EQ(released, 0);
  });
  EXPECT_TRUE(peer.receive(largest.size() + 10) == frame(kFin | kText, largest));
  EXPECT_TRUE(eventually([&] { return released == 1; }));
}

TEST_F(Stream, AClientHidesEachFrameUnderAKeyOfItsOwn) {
  settings = streamConfig(ZWS_ROLE_CLIENT);
  attach();
  const std::string zeros(ZWS_MASK_SIZE, 0);  // So that the payload is the key.
  on(zrtWsStreamBinary, bytesView(zeros));
  on(zrtWsStreamBinary, bytesView(zeros));
  const std::string first = peer.receive(10), second = peer.receive(10);
  // A frame here is 2 bytes of header, 4 of key and 4 of payload. Zeros under the key give the key
  // again.
  EXPECT_EQ(first.substr(2, 4), first.substr(6));
  EXPECT_NE(first, second);
}

// A refused message must leave no trace in the history, not even for a send from Backpressure.
TEST_F(Stream, AClientsCompressedMessagesStayReadableWhenSomeAreRefused) {
  settings = streamConfig(ZWS_ROLE_CLIENT, true);
  settings.SendLimit = 5000;
  attach();
  std::string expected, text;
  size_t refusals = 0;
  auto send = [&](const std::string& message) {
    znetresult result = zrtWsStreamBinaryCompressed(ws, bytesView(message));
    // A send from Backpressure runs inside the refused one and is noted before that returns, so
    // this order is the order on the wire.
    if (result == ZNET_RESULT_OK) expected += "2:" + message + " ";
    refusals += result == ZNET_RESULT_AGAIN;
  };
  onBackpressure = [&] { send(text.substr(0, 50)); };
  // The peer reads on a thread of its own, so that room comes back between rounds and sends
  // succeed again.
  auto received = std::async(std::launch::async, [&] { return peer.receive(); });
  std::mt19937 random(1);
  for (int round = 0; round < 50; round++) {
    engine.run([&] {
      for (int i = 0; i < 8; i++) send(text = pattern(random() % 3000, random() % 8));
    });
  }
  engine.run([&] { zrtNetStreamClose(zrtWsStreamTcp(ws)); });
  // Messages build on the history of those before them, so one refused message left in it would
  // spoil the decoding of later ones.
  EXPECT_TRUE(Transcript::of(streamConfig(ZWS_ROLE_SERVER, true), received.get(), SIZE_MAX) ==
              expected);
  EXPECT_GT(refusals, 10u);
}

// Each attach fails for another reason: input to skip that never arrived, a reserve one byte short
// of 381, a budget that doesn't suit the transport, and no memory. `stream` remains the fixture's
// throughout.
TEST_F(Stream, AnAttachThatFailsLeavesTheTransportAlone) {
  connect();
  engine.run([&] {
    EXPECT_FAILS(zrtWsStreamAttach(stream, 1, nullptr, nullptr, nullptr), ZERR_STATE);
    settings.ControlReserve = 380;
    EXPECT_FAILS(zrtWsStreamAttach(stream, 0, &settings, nullptr, nullptr), ZERR_VALUE);
    settings.SendLimit = 4 << 20, settings.ControlReserve = config.WriteLimit;
    EXPECT_FAILS(zrtWsStreamAttach(stream, 0, &settings, nullptr, nullptr), ZERR_RANGE);
    settings = streamConfig(ZWS_ROLE_SERVER, true);
    zrtMemDebugFailAfter(2);
    EXPECT_FAILS(zrtWsStreamAttach(stream, 0, &settings, nullptr, nullptr), ZERR_MEMORY);
    zrtMemDebugFailClear();
  });
}

}  // namespace
}  // namespace zrt::test
