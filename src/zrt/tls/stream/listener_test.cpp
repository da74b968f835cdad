/*
 * Runs a TLS listener against clients on real sockets and checks its limits, its counters, its
 * accept queue and the order of its events. The fixture's listen() hands over a bare pointer to
 * the fixture, through which the callbacks log words, count opens and run the hooks onAccept and
 * onStreamClose. A test sets config and hooks before listen(), which picks the callbacks by them.
 * Events come from the engine's workers, so the tests wait on the word log or poll stats().
 */
#include "zrt/tls/stream/peer_testing.h"

namespace zrt::tls {
namespace {

class TlsListener : public ListenerTest {
 protected:
  // The callbacks use this fixture's members, so the Close event must have come before these are
  // destroyed. A test may have closed the listener already; the second close is harmless here.
  ~TlsListener() {
    if (!listener) return;
    zrtTlsListenerClose(listener.get());
    words.until("closed");
  }

  // Pushes when there is an `onAccept`.
  void listen() {
    // Static, so that the lambdas below can use it without a capture; with one they would not
    // convert to C function pointers.
    static constexpr auto of = [](ptr self) { return static_cast<TlsListener*>(self); };
    ztlslistenerevents events = {
        .Accept = [](ztlslistener*, ztlsstream* stream,
                     ptr self) { return of(self)->onAccept(stream); },
        .HandshakeError = [](ztlslistener*, const zerror* error,
                             ptr self) { of(self)->words.add(zrtErrorMessage(error)); },
        .Close = [](ztlslistener*, ptr self) { of(self)->words.add("closed"); }};
    // Without a hook the streams go to the queue instead, for the Accept calls. Left in place, the
    // callback would call an empty std::function, which throws.
    if (!onAccept) events.Accept = nullptr;
    ztlsstreamevents streamEvents = {.Open = [](ztlsstream*, ptr self) { of(self)->opens++; },
                                     .Close = [](ztlsstream*, znetresult, const zerror*,
                                                 ptr self) { of(self)->onStreamClose(); }};
    if (!onStreamClose) streamEvents.Close = nullptr;
    ListenerTest::listen(events, streamEvents, this);
  }

  ztlslistenerstats stats() {
    ztlslistenerstats stats;
    zrtTlsListenerStats(listener.get(), &stats);
    return stats;
  }
  void awaitRejected(uint64 count) {
    EXPECT_TRUE(eventually([&] { return stats().Rejected == count; }));
  }

  std::function<bool(ztlsstream*)> onAccept;
  std::function<void()> onStreamClose;
  test::WordLog words;
  test::Counter opens = 0;
};

TEST_F(TlsListener, RefusesBeyondItsHandshakeLimitAndDropsTheSilentWhenItCloses) {
  config.HandshakeLimit = 1;
  listen();
  test::Peer silent;
  silent.connect(port);
  // The silent peer must hold the one handshake slot before the next client comes, or that client
  // could take it.
  eventually([&] { return stats().ActiveHandshakes == 1; });
  EXPECT_FALSE(SocketClient().connect(port));
  awaitRejected(1);
  EXPECT_EQ(stats().Handshakes, 1);
  EXPECT_EQ(engine.pool().LiveBlocks, 0);

  FuturePtr waiting(zrtTlsListenerAcceptAsync(listener.get()));
  EXPECT_FAILS(zrtTlsListenerAccept(listener.get()), ZERR_STATE);
  zrtTlsListenerClose(listener.get());
  EXPECT_EQ(endOf(waiting.get()), ZFUTURE_CLOSED);
  EXPECT_EQ(words.until("closed"), "closed");
  EXPECT_EQ(stats().ActiveHandshakes, 0);
  // The peer that never spoke gets no byte, not even an alert.
  EXPECT_EQ(silent.receive(), "");
}

TEST_F(TlsListener, ReportsWhyAHandshakeFailed) {
  config.Stream.HandshakeTimeout = 20'000;
  listen();
  test::Peer silent;
  silent.connect(port);
  // Waits for the last word of the message, which the stream's onTimer() sets.
  EXPECT_EQ(words.until("out"), "TLS handshake timed out");
  EXPECT_EQ(stats().HandshakeErrors, 1);
  // A failed handshake puts nothing in the queue, so this wait runs into its deadline.
  EXPECT_FAILS(zrtTlsListenerAcceptWait(listener.get(), zrtDeadlineAfter(1), nullptr),
               ZERR_TIMEOUT);
}

TEST_F(TlsListener, GarbageGetsAnAlertAndLeavesOthersAlone) {
  test::Counter offers = 0;
  // Turns down the first stream and keeps the second, hence the loop below expects nothing and
  // then "welcome". The garbage never gets as far as an offer.
  onAccept = [&](ztlsstream* stream) {
    if (offers++ == 0) return false;
    sendCopy(StreamPtr(stream).get(), "welcome");
    return zrtTlsStreamClose(stream);
  };
  listen();
  test::Peer garbage;
  garbage.connect(port);
  garbage.send("GET / HTTP/1.1\r\n\r\n");
  EXPECT_EQ(garbage.receive().at(0), ZTLS_RECORD_ALERT);
  garbage.close();
  for (cstr expected : {"", "welcome"}) {
    SocketClient client;
    client.connect(port);
    EXPECT_EQ(client.receive(), expected);
  }
  // The two are the garbage and the stream that was turned down. Only the garbage is a handshake
  // error as well.
  awaitRejected(2);
  EXPECT_EQ(stats().Accepted, 1);
  EXPECT_EQ(stats().HandshakeErrors, 1);
  EXPECT_EQ(opens, 1);
}

TEST_F(TlsListener, ItsQueueIsBoundedAndKeepsAnEndedStreamOnlyForItsPlaintext) {
  config.AcceptQueueLimit = 2;
  config.HandshakeLimit = 1;
  listen();
  SocketClient mute, hasty, surplus;
  for (uint64 done = 0; SocketClient * client : {&mute, &hasty, &surplus}) {
    client->connect(port);
    done++;
    // One handshake may run at a time, so each client must be counted before the next one
    // connects. The sum goes 1, 2, 3: two fill the queue and the third is rejected.
    eventually([&] { return stats().Accepted + stats().Rejected == done; });
  }
  EXPECT_EQ(stats().Rejected, 1);
  hasty.send("a note");
  hasty.sendClose();
  hasty.socket.shutdown();
  mute.socket.close();
  // The count falls from 2 to 1: mute left nothing to read and loses its place, while hasty keeps
  // its own for the note.
  EXPECT_TRUE(eventually([&] { return stats().QueuedAccepts == 1; }));

  StreamPtr stream(zrtTlsListenerAccept(listener.get()));
  FuturePtr note(zrtTlsStreamRecvAsync(stream.get(), 0));
  EXPECT_EQ(endOf(note.get()), ZFUTURE_RESOLVED);
  EXPECT_EQ(opens, 2);
}

TEST_F(TlsListener, NothingIsCalledAfterItsCloseEvent) {
  std::atomic<bool> over = false;
  config.Tls.SelectContext = &over;
  config.Tls.Select = [](ptr over, const ztlsserverrequest*, ztlsserverchoice*) {
    // Keeps handshakes in this callback for longer, so that the close is likely to meet some
    // there.
    zrtSleep(1);
    EXPECT_FALSE(*static_cast<std::atomic<bool>*>(over));
    return true;
  };
  listen();
  test::Step visitor = [&] {
    while (!over) SocketClient().connect(port);
  };
  test::race({visitor, visitor, visitor, [&] {
                eventually([&] { return stats().Accepted > 5; });
                zrtTlsListenerClose(listener.get());
                words.until("closed");
                // Set only after the Close event, so a later Select would fail its expectation. It
                // also ends the visitors' loops.
                over = true;
              }});
}

// The owner can't wait for streams that it never got, and they carry its data.
TEST_F(TlsListener, ItsCloseEventFollowsThoseOfTheStreamsThatNobodyGot) {
  // Closes the listener from inside its own callback. A successful close is negated to false,
  // which turns the stream down too.
  onAccept = [&](ztlsstream*) { return !zrtTlsListenerClose(listener.get()); };
  onStreamClose = [&] {
    if (znetworker::current()->index != 0) zrtSleep(50);  // The listener is on the other.
    words.add("stream");
  };
  listen();
  test::Peer silent[3];
  for (test::Peer& peer : silent) peer.connect(port);
  eventually([&] { return stats().ActiveHandshakes == 3; });
  SocketClient().connect(port);
  // Three silent streams and the one turned down make four, and the listener's own event comes
  // last.
  EXPECT_EQ(words.until("closed"), "stream stream stream stream closed");
}

TEST_F(TlsListener, ChecksItsConfigurationAndCopiesItsProtocols) {
  auto start = [&] { return zrtTlsListenerStart(engine, &config, nullptr, nullptr, nullptr); };
  auto name = std::make_unique<std::string>(256, 'p');
  zstrview protocol = strView(*name);
  config.Tls.Protocols = &protocol;
  config.Tls.ProtocolCount = 1;
  // ALPN stores a name's length in one byte, so 256 is one too many and 255 below just fits.
  EXPECT_FAILS(start(), ZERR_VALUE, "TLS listener ALPN protocol is invalid");
  protocol.Size = 255;
  listen();
  config.Listen.Address.Port = port;
  EXPECT_FAILS(start(), ZERR_EXISTS);
  config.HandshakeLimit = 0;
  EXPECT_FAILS(start(), ZERR_ARGUMENT, "invalid TLS listener configuration");
  // Destroys the name and clears the view that config points to. The handshake after it can only
  // work from the listener's own copy.
  name.reset();
  protocol = {};
  EXPECT_TRUE(SocketClient().connect(port));
}

}  // namespace
}  // namespace zrt::tls
