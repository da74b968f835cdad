#include "zrt/net/tcp/dial.h"

#include "zrt/net/resolver_testing.h"
#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::net {
namespace {

using namespace test;

// All on one port: 127.0.0.1 listens, 127.0.0.2 and .3 never answer, and the others refuse.
class Dial : public testing::Test {
 protected:
  Dial() {
    zrtNetDialConfigInit(&config);
    config.Timeout = kPatience;
    config.FallbackDelay = 1000;
    config.Affinity = 1;
    beSilentAt("127.0.0.2");
    beSilentAt("127.0.0.3");
  }

  // A listener whose backlog is full.
  void beSilentAt(cstr host) {
    znetaddr address = ipAddress(host, server.address.Port);
    znetsocket listener = sockets.emplace_back(openSocket(ZNET_SOCKET_STREAM)).get();
    EXPECT_TRUE(zrtNetSocketBind(listener, &address) && zrtNetSocketListen(listener, 1));
    for (int i = 0; i < 2; i++) {
      zrtNetSocketConnect(sockets.emplace_back(openSocket(ZNET_SOCKET_STREAM)).get(), &address);
    }
  }

  void name(cstr host, std::initializer_list<cstr> addresses) {
    for (cstr address : addresses) resolver.names[host].push_back(ipAddress(address));
  }

  DialPtr start(cstr host) {
    auto done = [](znetdial*, znetresult result, znetstream* stream, const zerror* error,
                   ptr data) {
      auto* self = static_cast<Dial*>(data);
      EXPECT_EQ(znetworker::current()->index, 1);
      EXPECT_NE(!stream, !error);
      self->result = result;
      if (stream) self->winner = stream->remote(), zrtNetStreamAbort(StreamPtr(stream).get());
      self->completions++;
    };
    znetstreamevents events = {.Open = [](znetstream*, ptr opens) { count(opens); }};
    return DialPtr(zrtNetDial(engine, resolver, host, server.address.Port, &config, &events, &opens,
                              done, this));
  }
  void await(int wanted = 1) {
    ASSERT_TRUE(eventually([&] { return completions == wanted; }));
  }

  static std::string chain(const zerror* error) {
    std::string text;
    for (; error; error = zrtErrorCause(error)) text += zrtErrorMessage(error) + std::string("; ");
    return text;
  }

  ExpectNoLeaks noLeaks;
  BoundSocket server{ZNET_SOCKET_STREAM, 0, "127.0.0.1", 4096};
  std::vector<SocketPtr> sockets;
  FakeResolver resolver;
  Counter completions = 0, opens = 0;
  znetresult result;
  znetaddr winner = {};
  Engine engine{2};
  znetdialconfig config;
};

TEST_F(Dial, AlternatesFamiliesUntilOneWorksAndLeavesNoSocketBehind) {
  name("host", {"127.0.0.2", "127.0.0.9", "127.0.0.3", "127.0.0.1", "::1"});
  size_t before = openDescriptors();
  DialPtr dial = start("host");
  await();
  EXPECT_EQ(result, ZNET_RESULT_OK);
  EXPECT_TRUE(zrtNetAddrEqual(&winner, &server.address));
  EXPECT_EQ(opens, 1);
  znetdialstats stats = dial->stats();
  EXPECT_EQ(stats.WinnerIndex, 4);
  EXPECT_GE(stats.PeakAttempts, 3);
  EXPECT_EQ(stats.ActiveAttempts, 0);
  EXPECT_FALSE(zrtNetDialCancel(dial.get()));
  EXPECT_TRUE(eventually([&] { return openDescriptors() == before; }));
}

TEST_F(Dial, ARefusalStartsTheNextAttemptAtOnceAndTheLastOneIsTheCause) {
  name("host", {"127.0.0.8", "127.0.0.9", "127.0.0.1"});
  config.FallbackDelay = UINT64_MAX;
  config.MaxAttempts = 2;
  DialPtr dial = start("host");
  await();
  EXPECT_EQ(chain(dial->error()),
            "all TCP connection attempts failed; TCP candidate connection failed; "
            "TCP connect failed; ");
  EXPECT_EQ(zrtErrorData(zrtErrorCause(dial->error())),
            "127.0.0.9:" + std::to_string(server.address.Port));
  EXPECT_EQ(dial->stats().AttemptsFailed, 2);
  EXPECT_EQ(dial->stats().PeakAttempts, 1);
}

TEST_F(Dial, TheDeadlineEndsSilentAttemptsAndHangingLookupsAlike) {
  name("host", {"127.0.0.2", "127.0.0.3"});
  config.Timeout = 50'000;
  config.FallbackDelay = 0;
  // The last finds both of the resolver's threads hanging.
  for (cstr host : {"host", "slow1", "slow2", "slow3"}) {
    completions = 0;
    DialPtr dial = start(host);
    await();
    EXPECT_EQ(result, ZNET_RESULT_TIMEOUT);
    EXPECT_EQ(chain(dial->error()), "TCP dial timed out; ");
    EXPECT_EQ(dial->stats().AttemptsFailed, 0);
  }
  EXPECT_EQ(resolver.stats().QueuedQueries, 0);
}

TEST_F(Dial, CancelDeadlineAndSuccessRaceToOneCompletion) {
  name("host", {"127.0.0.2", "127.0.0.1", "127.0.0.9"});
  config.FallbackDelay = 0;
  for (int round = 1; round <= static_cast<int>(rounds(300, 3000)); round++) {
    config.Timeout = 1 + round * 37 % 900;
    opens = 0;
    DialPtr dial = start("host");
    zrtSleepUs(round * 53 % 600);
    bool cancelled = zrtNetDialCancel(dial.get());
    await(round);
    ASSERT_EQ(result == ZNET_RESULT_CANCELLED, cancelled);
    ASSERT_EQ(result == ZNET_RESULT_OK, opens == 1);
  }
}

TEST_F(Dial, ConnectBlocksUntilThereIsAStreamOrAReason) {
  auto connect = [&](cstr host, zdeadline deadline = soon()) {
    return StreamPtr(zrtNetConnect(engine, resolver, host, server.address.Port, &config, nullptr,
                                   nullptr, deadline, nullptr));
  };
  EXPECT_TRUE(zrtNetStreamAbort(connect("127.0.0.1").get()));
  EXPECT_FAILS(connect("unknown"), ZERR_NOT_FOUND, "TCP host resolution failed");
  EXPECT_FAILS(connect("127.0.0.2", zrtDeadlineAfter(1000)), ZERR_TIMEOUT,
               "TCP connection did not complete");
  engine.run([&] { EXPECT_FAILS(connect("127.0.0.1"), ZERR_STATE); });
  EXPECT_FAILS(connect(std::string(2000, 'a').c_str()), ZERR_RANGE);

  config.Stream.ConnectTimeout = 1000;
  EXPECT_FAILS(connect("127.0.0.2"), ZERR_TIMEOUT, "all TCP connection attempts failed");
  config.Timeout = UINT64_MAX;
  EXPECT_FAILS(connect("127.0.0.1"), ZERR_AGAIN, "TCP dial deadline could not be scheduled");
  config.Stream.ReadSize = 0;
  EXPECT_FAILS(connect("127.0.0.1"), ZERR_ARGUMENT, "invalid TCP dial Stream configuration");
}

}  // namespace
}  // namespace zrt::net
