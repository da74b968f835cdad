/*
 * Runs real servers with two loopback endpoints on an engine of three workers and connects plain
 * clients to them. The fixture passes itself as the server's data, and through it the static
 * callbacks count errors and closes. Tests adjust the configuration or the events, then call
 * start(). Without an Accept callback the streams wait in the server's queue. stop() waits for the
 * one Close event before it gives up the server.
 */
#include "testing/limit.h"
#include "zrt/net/socket_testing.h"
#include "zrt/net/tcp/tcp_testing.h"
#include "zrt/tcp_server.h"

namespace zrt::test {
namespace {

class TcpServer : public testing::Test {
 protected:
  TcpServer() {
    zrtNetServerConfigInit(&config);
    // Both endpoints ask for the same loopback configuration, and tests tell them apart by the
    // port that each was given.
    config.Listen = second = loopbackConfig();
    config.Additional = &second;
    config.AdditionalCount = 1;
  }
  ~TcpServer() { stop(); }

  bool start() {
    server = zrtNetServerStart(engine, &config, &events, nullptr, this);
    return server != nullptr;
  }
  void stop() {
    // Lets the destructor run after a failed start or an earlier stop().
    if (!server) return;
    zrtNetServerClose(server);
    EXPECT_TRUE(eventually([&] { return closes == 1; }));
    zrtNetServerDestroy(std::exchange(server, nullptr));
    // Reset so that a test can start the server again and expect a single Close once more.
    closes = 0;
  }
  uint16 port(size_t endpoint) const {
    znetaddr address = {};
    zrtNetServerLocal(server, endpoint, &address);
    return address.Port;
  }
  znetserverstats stats() const {
    znetserverstats stats;
    zrtNetServerStats(server, &stats);
    return stats;
  }
  static TcpServer& of(ptr test) { return *static_cast<TcpServer*>(test); }

  // Tells the client which endpoint it has reached.
  static bool greet(znetserver*, size_t endpoint, znetstream* stream, ptr test) {
    EXPECT_EQ(zrtNetStreamData(stream), test);
    // Endpoint 1 points at the second character, so its clients receive "1".
    zrtNetStreamSend(stream, &"01"[endpoint], 1);
    // The temporary takes over the accepted reference and drops it after the close.
    zrtNetStreamClose(StreamPtr(stream).get());
    return true;
  }

  // Declared first and so destroyed last, when the engine is gone as well.
  ExpectNoLeaks noLeaks;
  Counter closes = 0, errors = 0;
  Engine engine{3};
  znetlistenconfig second;
  znetserverconfig config;
  znetserverevents events = {
      .Error = [](znetserver*, size_t, const zerror*, ptr test) { of(test).errors++; },
      .Close = [](znetserver*, ptr test) { of(test).closes++; }};
  znetserver* server = nullptr;
};

TEST_F(TcpServer, ListensOnEveryWorkerAndEndsWithAnyOfItsListeners) {
  config.Mode = ZNET_SERVER_REUSE_PORT;
  events.Accept = greet;
  ASSERT_TRUE(start());
  // Two endpoints for each of three workers.
  EXPECT_EQ(zrtNetServerListenerCount(server), 6u);
  for (size_t i = 0; i < 20; i++) {
    Peer peer;
    ASSERT_TRUE(peer.connect(port(i % 2)));
    EXPECT_EQ(peer.receive(), std::to_string(i % 2));
  }
  // The slots run endpoint by endpoint, so index 5 is endpoint 1 on worker 2.
  ListenerPtr last(zrtNetServerListener(server, 5));
  EXPECT_EQ(portOf(last), port(1));
  EXPECT_EQ(zrtNetListenerWorker(last.get()), zrtNetEngineWorker(engine, 2));
  zrtNetListenerClose(last.get());
  // Closing a single listener is enough to end the server with its five others.
  EXPECT_TRUE(eventually([&] { return closes == 1; }));
  EXPECT_EQ(stats().ClosedListeners, 6u);
  EXPECT_EQ(stats().Accepted, 20u);
  EXPECT_FALSE(zrtNetServerListener(server, 0));
}

// Its connections are timing out then, and still hold the port.
TEST_F(TcpServer, RestartsAtOnceAlsoInTheOtherMode) {
  events.Accept = greet;
  for (znetservermode mode : {ZNET_SERVER_SHARED, ZNET_SERVER_REUSE_PORT, ZNET_SERVER_SHARED}) {
    config.Mode = mode;
    ASSERT_TRUE(start());
    // Later rounds ask for the port that the first was given, which makes the modes compete for
    // it.
    config.Listen.Address.Port = port(0);
    Peer peer;
    peer.connect(port(0));
    EXPECT_EQ(peer.receive(), "0");
    stop();
  }
}

TEST_F(TcpServer, QueuesStreamsOfAllEndpointsUpToItsLimit) {
  config.AcceptQueueLimit = 1;
  ASSERT_TRUE(start());
  Peer pulled, queued, refused;
  pulled.connect(port(1));
  // Taking this stream out frees the single place in the queue for the next client.
  zrtNetStreamAbort(StreamPtr(zrtNetServerAcceptWait(server, soon(), nullptr)).get());
  queued.connect(port(0));
  // The second client must be queued before the third connects, or either could be the one
  // refused.
  EXPECT_TRUE(eventually([&] { return stats().QueuedAccepts == 1; }));
  refused.connect(port(1));
  EXPECT_EQ(refused.receive(), "");
  EXPECT_EQ(stats().Rejected, 1u);
  // Blocking is refused on a worker, even with a stream waiting.
  engine.run([&] { EXPECT_FAILS(zrtNetServerAcceptWait(server, 0, nullptr), ZERR_STATE); }, 2);

  zrtNetServerClose(server);
  queued.receive();
  // Closing the server aborts the stream that nobody has accepted, so its client sees a reset.
  EXPECT_EQ(queued.error, ECONNRESET);
  EXPECT_FAILS(zrtNetServerAcceptWait(server, soon(), nullptr), ZERR_CLOSED);
}

TEST_F(TcpServer, SharesOnePortBetweenBothFamilies) {
  if (!openSocket(ZNET_SOCKET_STREAM, 0, ZNET_FAMILY_IPV6)) GTEST_SKIP() << "no IPv6";
  config.SharedPort = true;
  config.Listen.Address.Port = 8080;
  second.Address = ipAddress("::", 8443);
  // 8080 and 8443 contradict each other. Two zeros below leave the choice to the system.
  EXPECT_FAILS(start(), ZERR_ARGUMENT, "shared-port server endpoints must use one port");
  config.Listen.Address.Port = second.Address.Port = 0;
  ASSERT_TRUE(start());
  EXPECT_EQ(port(0), port(1));
}

TEST_F(TcpServer, AStartThatFailsLeavesNothingAndHasNoEvents) {
  BoundSocket taken(ZNET_SOCKET_STREAM);
  second.Address = taken.address;
  EXPECT_FAILS(start(), ZERR_EXISTS, "TCP server failed to start");
  EXPECT_TRUE(eventually([&] { return engine.stats().LiveObjects == 0; }));
  // Gives the engine a turn, so a Close event sent by mistake could still show up before the
  // check.
  engine.run([] {});
  EXPECT_EQ(closes, 0);
}

TEST_F(TcpServer, StaysOpenWhenDescriptorsRunOut) {
  events.Accept = greet;
  ASSERT_TRUE(start());
  Peer peer;
  {
    // Existing descriptors go on working, but accept() cannot create one. The kernel completes the
    // handshake from the backlog by itself, so the client is connected and gets its greeting once
    // the limit is lifted.
    Limit noDescriptors(RLIMIT_NOFILE, 0);
    peer.connect(port(1));
    EXPECT_TRUE(eventually([&] { return errors != 0; }));
  }
  EXPECT_EQ(peer.receive(), "1");
  EXPECT_EQ(zrtNetServerState(server), ZNET_SERVER_OPEN);
}

}  // namespace
}  // namespace zrt::test
