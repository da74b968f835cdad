#include "testing/limit.h"
#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::test {
namespace {

class Listener : public testing::Test {
 protected:
  ~Listener() {
    if (!listener) return;
    close();
    EXPECT_EQ(closes, 1);
  }

  // Pushes when there is an `onAccept`.
  void listen(const znetstreamevents* streamEvents = nullptr) {
    znetlistenerevents events = {
        .Accept = [](znetlistener*, znetstream* stream,
                     ptr self) { return static_cast<Listener*>(self)->onAccept(stream); },
        .Error =
            [](znetlistener*, const zerror* error, ptr self) {
              static_cast<Listener*>(self)->lastError = zrtErrorSystemCode(error);
            },
        .Close = [](znetlistener*, ptr self) { static_cast<Listener*>(self)->closes++; }};
    if (!onAccept) events.Accept = nullptr;
    listener.reset(zrtNetListen(engine, &config, &events, streamEvents, this));
    ASSERT_TRUE(listener);
  }

  void close() {
    EXPECT_TRUE(zrtNetListenerClose(listener.get()));
    EXPECT_TRUE(eventually([&] { return closes > 0; }));
  }

  Peer client() {
    Peer peer;
    EXPECT_TRUE(peer.connect(portOf(listener)));
    return peer;
  }

  // Once no worker is doing anything, so that it goes to the next in turn.
  Peer clientInTurn() {
    for (uint32 i = 0; i < 3; i++) {
      EXPECT_TRUE(eventually([&] { return zrtNetEngineWorker(engine, i)->turnTime() == 0; }));
    }
    return client();
  }

  // An Accept that answers with the index of its worker.
  static bool tellWorker(znetstream* stream) {
    char digit = '0' + zrtNetWorkerIndex(znetworker::current());
    zrtNetStreamSend(stream, &digit, 1);
    zrtNetStreamClose(stream);
    zrtNetStreamDestroy(stream);
    return true;
  }

  ExpectNoLeaks noLeaks;
  std::function<bool(znetstream*)> onAccept;
  std::atomic<int> lastError = 0, closes = 0;
  Engine engine{3, 2};
  znetlistenconfig config = loopbackConfig();
  ListenerPtr listener;
};

TEST_F(Listener, RefusesBadConfigurationsAndAddressesInUse) {
  void (*spoilers[])(znetlistenconfig&) = {[](auto& c) { c.Address.Family = 0; },
                                           [](auto& c) { c.AcceptConcurrency = 0; },
                                           [](auto& c) { c.AcceptConcurrency = 1025; },
                                           [](auto& c) { c.AcceptQueueLimit = 0; },
                                           [](auto& c) { c.Backlog = 0; },
                                           [](auto& c) { c.ReusePort = true; }};
  for (auto spoil : spoilers) {
    znetlistenconfig bad = config;
    spoil(bad);
    EXPECT_FAILS(zrtNetListen(engine, &bad, nullptr, nullptr, nullptr), ZERR_ARGUMENT,
                 "invalid TCP listener configuration");
  }
  listen();
  config.Address.Port = portOf(listener);
  EXPECT_FAILS(zrtNetListen(engine, &config, nullptr, nullptr, nullptr), ZERR_EXISTS);
}

TEST_F(Listener, DealsStreamsRoundTheWorkersOrKeepsThem) {
  onAccept = tellWorker;
  config.Affinity = 1;
  for (const char* expected : {"1201", "1111"}) {
    listen();
    std::string workers;
    for (int i = 0; i < 4; i++) workers += clientInTurn().receive();
    EXPECT_EQ(workers, expected);
    EXPECT_FAILS(zrtNetListenerAccept(listener.get()), ZERR_STATE);
    close();
    closes = 0;
    // The same port at once, in spite of the connections that are timing out.
    config.Address.Port = portOf(listener);
    config.Distribution = ZNET_ACCEPT_LOCAL;
    listener.reset();
  }
}

TEST_F(Listener, WorkerThatIsHeldUpKeepsNobodyOut) {
  onAccept = tellWorker;
  listen();
  for (uint32 held = 0; held < 3; held++) {
    auto whileHeld = [&] {
      EXPECT_TRUE(eventually([&] { return zrtNetEngineWorker(engine, held)->isHeldUp(); }));
      for (int i = 0; i < 20; i++) {
        std::string worker = client().receive();
        EXPECT_TRUE(worker.size() == 1 && worker != std::to_string(held)) << worker;
      }
    };
    engine.run([&] { std::thread(whileHeld).join(); }, held);
  }
}

TEST_F(Listener, WorkerThatIsFreeFirstKeepsOnlyItsShareOfThoseWhoWaited) {
  onAccept = tellWorker;
  listen();
  auto largestShare = [&] {
    std::vector<Peer> peers(30);
    std::atomic<int> held = 0, released = 0;
    std::vector<std::jthread> holds;
    for (int i = 0; i < 3; i++) {
      auto hold = [&, i] { held++, eventually([&] { return released > i; }); };
      holds.emplace_back([&, i, hold] { engine.run(hold, i); });
    }
    eventually([&] { return held == 3; });
    for (Peer& peer : peers) peer.connect(portOf(listener));
    zrtSleep(100);
    uint64 before = statsOf(listener).Accepted;
    released = 1;
    eventually([&] {
      znetlistenerstats stats = statsOf(listener);
      return stats.Accepted - before + stats.ActiveDispatches == peers.size();
    });
    released = 3;
    int shares[3] = {};
    for (Peer& peer : peers) shares[peer.receive().at(0) - '0']++;
    return std::ranges::max(shares);
  };
  // It has more if the system interrupts it for long between its release and the accepting.
  EXPECT_TRUE(eventually([&] { return largestShare() <= 12; }));
}

TEST_F(Listener, TakesAllWhoCameWhileItsWorkerWasHeldUp) {
  config.Distribution = ZNET_ACCEPT_LOCAL;
  config.Backlog = 512;
  onAccept = tellWorker;
  listen();
  std::vector<Peer> peers(300);
  engine.run([&] {
    for (Peer& peer : peers) EXPECT_TRUE(peer.connect(portOf(listener)));
  });
  for (Peer& peer : peers) EXPECT_EQ(peer.receive(), "0");
}

TEST_F(Listener, CloseTurnsClientsAwayEvenWhileAWorkerIsHeldUp) {
  listen();
  engine.run([&] {
    EXPECT_TRUE(zrtNetListenerClose(listener.get()));
    EXPECT_FALSE(Peer().connect(portOf(listener)));
  });
}

TEST_F(Listener, AcceptedStreamsHaveTheirAddressesAndOptions) {
  config.Address = {ZNET_FAMILY_IPV4};
  config.Stream.KeepAlive = true;
  onAccept = [&](znetstream* stream) {
    znetaddr local, remote, expected;
    EXPECT_TRUE(zrtNetStreamLocal(stream, &local) && zrtNetStreamRemote(stream, &remote));
    EXPECT_TRUE(zrtNetAddrIsLoopback(&local));
    zrtNetSocketRemote(zrtNetStreamSocket(stream), &expected);
    EXPECT_TRUE(zrtNetAddrEqual(&remote, &expected));
    for (znetoption option : {ZNET_OPTION_NO_DELAY, ZNET_OPTION_KEEP_ALIVE}) {
      int64 value = 0;
      zrtNetSocketGet(zrtNetStreamSocket(stream), option, &value);
      EXPECT_EQ(value, 1);
    }
    return tellWorker(stream);
  };
  listen();
  EXPECT_EQ(client().receive(), "0");
}

TEST_F(Listener, IsClosedOnlyOnceItsCallbacksHaveReturned) {
  std::atomic<bool> entered = false, mayReturn = false;
  onAccept = [&](znetstream* stream) {
    if (zrtNetWorkerIndex(znetworker::current()) == 1) {
      entered = true;
      eventually([&] { return mayReturn.load(); });
    }
    return tellWorker(stream);
  };
  listen();
  EXPECT_EQ(clientInTurn().receive(), "0");  // By the listener's own worker, which must stay free.
  Peer second = clientInTurn();
  ASSERT_TRUE(eventually([&] { return entered.load(); }));
  zrtNetListenerClose(listener.get());
  EXPECT_TRUE(eventually([&] { return statsOf(listener).ActiveAccepts == 0; }));
  engine.run([] {});
  EXPECT_EQ(closes, 0);
  mayReturn = true;
  EXPECT_EQ(second.receive(), "1");
}

TEST_F(Listener, RefusedStreamIsResetWithoutEvents) {
  EventLog log;
  onAccept = [&](znetstream* stream) { return !zrtNetStreamSetData(stream, &log); };
  znetstreamevents events = log.events();
  listen(&events);
  Peer peer;
  // The reset may overtake the connect's return.
  EXPECT_TRUE(!peer.connect(portOf(listener)) || (peer.receive(), peer.error == ECONNRESET));
  close();
  EXPECT_EQ(statsOf(listener).Rejected, 1u);
  EXPECT_EQ(log.until(""), "");
}

TEST_F(Listener, QueuesUpToItsLimitAndAbortsWhatNobodyPulled) {
  config.AcceptQueueLimit = 2;
  config.Distribution = ZNET_ACCEPT_LOCAL;
  listen();
  Peer first = client(), second = client(), third;
  third.connect(portOf(listener));
  ASSERT_TRUE(eventually([&] { return statsOf(listener).Rejected == 1; }));
  EXPECT_EQ(statsOf(listener).QueuedAccepts, 2u);

  StreamPtr pulled(zrtNetListenerAccept(listener.get()));
  close();
  second.receive();
  EXPECT_EQ(second.error, ECONNRESET);
  zrtNetStreamSend(pulled.get(), "1st", 3);
  zrtNetStreamClose(pulled.get());
  EXPECT_EQ(first.receive(), "1st");
  EXPECT_EQ(zrtNetListenerAccept(listener.get()), nullptr);
}

TEST_F(Listener, FuturesAreServedInOrderAndClosedWithIt) {
  listen();
  std::vector<async::FuturePtr> futures;
  for (int i = 0; i < 3; i++) futures.emplace_back(zrtNetListenerAcceptAsync(listener.get()));
  EXPECT_FAILS(zrtNetListenerAccept(listener.get()), ZERR_STATE,
               "TCP listener already has an asynchronous accept consumer");
  zrtFutureCancel(futures[0].get());
  EXPECT_EQ(statsOf(listener).AcceptWaiters, 2u);
  Peer peer = client();
  ASSERT_EQ(zrtFutureWaitUntil(futures[1].get(), soon()), ZWAIT_OK);
  EXPECT_TRUE(zrtNetStreamAbort(static_cast<znetstream*>(zrtFutureValue(futures[1].get()))));
  close();
  EXPECT_EQ(zrtFutureState(futures[2].get()), ZFUTURE_CLOSED);
  EXPECT_FAILS(zrtNetListenerAcceptWait(listener.get(), soon(), nullptr), ZERR_CLOSED,
               "TCP listener accept did not complete");
}

TEST_F(Listener, AcceptsThatTimeOutLoseNoStream) {
  listen();
  size_t count = rounds(200, 10'000), pulled = 0;
  std::thread clients([&] {
    for (size_t i = 0; i < count; i++) client().receive();
  });
  for (zdeadline deadline = soon(); pulled < count && !zrtDeadlineExpired(deadline);) {
    StreamPtr stream(
        zrtNetListenerAcceptWait(listener.get(), zrtDeadlineAfter(pulled % 50), nullptr));
    if (!stream) continue;
    zrtNetStreamClose(stream.get());
    pulled++;
    deadline = soon();
  }
  clients.join();
  EXPECT_EQ(pulled, count);
}

TEST_F(Listener, OutlivesRunningOutOfDescriptors) {
  onAccept = tellWorker;
  listen();
  EXPECT_EQ(clientInTurn().receive(), "0");
  Peer peer;
  {
    Limit noDescriptors(RLIMIT_NOFILE, 0);
    peer.connect(portOf(listener));
    EXPECT_TRUE(eventually([&] { return statsOf(listener).Errors >= 3 && lastError == EMFILE; }));
  }
  EXPECT_EQ(peer.receive().size(), 1u);
  EXPECT_TRUE(eventually([&] { return statsOf(listener).ActiveAccepts == 3; }));
}

TEST_F(Listener, PausesAfterAnyErrorThatLasts) {
  config.Distribution = ZNET_ACCEPT_LOCAL;
  // The listener gets the lowest descriptor that is free.
  int descriptor = platform::Descriptor(dup(STDERR_FILENO)).get();
  listen();
  zdeadline start = zrtClock();
  ASSERT_EQ(shutdown(descriptor, SHUT_RD), 0);
  EXPECT_TRUE(eventually([&] { return statsOf(listener).Errors >= 3; }));
  EXPECT_GE(zrtClock() - start, 30'000u);
  EXPECT_TRUE(eventually([&] { return lastError == EINVAL; }));
}

TEST_F(Listener, FailedAllocationCostsOneConnectionAtMost) {
  onAccept = tellWorker;
  config.Distribution = ZNET_ACCEPT_LOCAL;
  listen();
  bool struck = true;
  for (uint64 allowed = 0; struck; allowed++) {
    engine.run([&] { zrtMemDebugFailAfter(allowed); });
    Peer victim;
    if (victim.connect(portOf(listener))) victim.receive();
    engine.run([&] {
      struck = zrtMemDebugFailTriggered();
      zrtMemDebugFailClear();
    });
    EXPECT_EQ(client().receive(), "0");
  }
  EXPECT_GE(statsOf(listener).Errors, 2u);
}

TEST_F(Listener, FullCommandQueueCostsNoConnection) {
  onAccept = tellWorker;
  listen();
  Peer peer;
  engine.run(
      [&] {
        while (zrtNetEnginePost(
            engine, 0, [](znetworker*, ptr) {}, nullptr)) {
        }
        EXPECT_ERROR(ZERR_AGAIN);
        peer = client();
        EXPECT_TRUE(eventually([&] {
          znetlistenerstats stats = statsOf(listener);
          return stats.ActiveDispatches + stats.Accepted != 0;
        }));
        EXPECT_NE(client().receive(), "");
      },
      0);
  EXPECT_NE(peer.receive(), "");
  EXPECT_EQ(statsOf(listener).Errors, 0u);
}

}  // namespace
}  // namespace zrt::test
