// The select backend.
#include <fcntl.h>
#include <sys/resource.h>

#include "zrt/net/socket_testing.h"
#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::test {
namespace {

constexpr uint32 kBoth = ZNET_POLL_READ | ZNET_POLL_WRITE;

class Select : public testing::Test {
 protected:
  // The flags of the one event that comes, or 0.
  uint32 next(uint64 id, zdeadline deadline = soon()) {
    // Room for four, so that a surplus event shows in the count instead of staying behind.
    znetportevent events[4];
    size_t count;
    if (zrtNetPortWait(port.get(), events, 4, deadline, &count) != ZNET_RESULT_OK) return 0;
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(events[0].Id, id);
    return events[0].Flags;
  }
  bool watch(const SocketPtr& socket, uint64 id, uint32 events) {
    return zrtNetPortWatch(port.get(), socket.get(), id, events, nullptr);
  }

  // With room for one watch, a second socket must be refused, while watching the same socket again
  // must still fit.
  znetportconfig config{.Backend = ZNET_PORT_SELECT, .PostLimit = 1, .WatchLimit = 1};
  Handle<znetport, zrtNetPortDestroy> port{zrtNetPortCreate(&config)};
  SocketPair pair;
};

TEST_F(Select, ReportsEachDirectionOnceAndAgainWhenAskedAgain) {
  // Nothing has been sent yet, so only writing is ready. Reading stays wanted and is reported once
  // the text is there, without another watch().
  ASSERT_TRUE(watch(pair.near, 1, kBoth));
  EXPECT_EQ(next(1), ZNET_PORT_EVENT_WRITE);
  EXPECT_EQ(next(1, 0), 0u);
  sendText(pair.far, "x");
  EXPECT_EQ(next(1), ZNET_PORT_EVENT_READ);
  EXPECT_EQ(next(1, 0), 0u);

  // The second call replaces id and direction of the first. Had the wish to write survived, its
  // flag would come too, since the socket is still writable.
  ASSERT_TRUE(watch(pair.near, 2, ZNET_POLL_WRITE) && watch(pair.near, 3, ZNET_POLL_READ));
  EXPECT_EQ(next(3), ZNET_PORT_EVENT_READ);
  // An empty set silences the socket, though "x" is still unread.
  ASSERT_TRUE(watch(pair.near, 4, kBoth) && watch(pair.near, 4, 0));
  EXPECT_EQ(next(4, 0), 0u);
}

TEST_F(Select, ReportsAFailedSocketAndForgetsIt) {
  ASSERT_TRUE(watch(pair.near, 1, ZNET_POLL_READ));
  // A linger time of 0 makes the close a reset, so the near side sees an error and not just the
  // end of the data.
  zrtNetSocketSet(pair.far.get(), ZNET_OPTION_LINGER, 0);
  pair.far.reset();
  EXPECT_EQ(next(1), ZNET_PORT_EVENT_READ | ZNET_PORT_EVENT_ERROR);
  EXPECT_EQ(next(1, 0), 0u);
}

TEST_F(Select, KeepsItsLimitRefusesOperationsAndHearsPosts) {
  EXPECT_STREQ(zrtNetPortName(port.get()), "select");
  ASSERT_TRUE(watch(pair.near, 1, ZNET_POLL_READ));
  EXPECT_FAILS(watch(pair.far, 2, kBoth), ZERR_RANGE, "socket exceeds select watch capacity");
  EXPECT_FAILS(zrtNetPortReadProbe(port.get(), pair.far.get(), 2, nullptr), ZERR_UNSUPPORTED,
               "network port backend has no completion capability");
  // The post may come before the wait or during it, and must end it either way, though the watched
  // socket stays silent. The thread is joined when the test body ends, before the fixture destroys
  // the port.
  std::jthread other([&] { zrtNetPortPost(port.get(), 7, nullptr); });
  znetportevent event;
  size_t count;
  ASSERT_EQ(zrtNetPortWait(port.get(), &event, 1, soon(), &count), ZNET_RESULT_OK);
  EXPECT_EQ(event.Id, 7u);
}

TEST(SelectEngine, ServesWatchesAndTransportsWithDescriptorsAbove1023) {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  // The fillers go up to about 1100, which leaves some hundred descriptors for the engine and the
  // sockets.
  if (limit.rlim_max < 1200 || setrlimit(RLIMIT_NOFILE, &limit) != 0) GTEST_SKIP();
  // open() gives the lowest free number. Once it gives 1100, the lower ones are taken, and what is
  // opened next lies above 1023.
  std::vector<platform::Descriptor> fillers;
  while (fillers.emplace_back(open("/dev/null", O_RDONLY | O_CLOEXEC)).get() < 1100) continue;

  Engine engine(1, 4096, ZNET_PORT_SELECT);
  SocketPair pair;
  std::atomic<uint32> flags = 0;
  znetcompletion completion{[](znetworker*, const znetportevent* event, ptr seen) {
                              *static_cast<decltype(flags)*>(seen) = event->Flags;
                            },
                            &flags};
  // current() is null on the test's own thread, so the watch is made on the worker.
  engine.run([&] {
    EXPECT_TRUE(zrtNetPortWatch(znetworker::current()->port(), pair.near.get(), 1, ZNET_POLL_READ,
                                &completion));
  });

  znetlistenconfig config = loopbackConfig();
  ListenerPtr listener(zrtNetListen(engine, &config, nullptr, nullptr, nullptr));
  Peer peer;
  ASSERT_TRUE(peer.connect(portOf(listener)));
  StreamPtr stream(zrtNetListenerAcceptWait(listener.get(), soon(), nullptr));
  std::string text = pattern(1 << 20);
  EXPECT_EQ(zrtNetStreamSend(stream.get(), text.data(), text.size()), ZNET_RESULT_OK);
  EXPECT_TRUE(peer.receive(text.size()) == text);
  zrtNetStreamAbort(stream.get());
  zrtNetListenerClose(listener.get());

  // The watch has waited through all of the stream's traffic and must still be there.
  sendText(pair.far, "x");
  EXPECT_TRUE(eventually([&] { return flags == ZNET_PORT_EVENT_READ; }));
}

}  // namespace
}  // namespace zrt::test
