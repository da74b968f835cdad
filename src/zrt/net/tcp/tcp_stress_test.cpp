// Many threads and unkind peers at once. Mostly for the sanitizers.
#include <numeric>
#include <optional>
#include <random>

#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::test {
namespace {

// Echoes with back pressure, and closes when its peer has ended.
class EchoServer {
 public:
  explicit EchoServer(znetengine* engine) {
    znetlistenconfig config = loopbackConfig();
    config.Backlog = 1024;
    config.Stream.WriteHighWater = 8192;
    config.Stream.WriteLowWater = 1024;
    znetlistenerevents events = {.Accept = [](znetlistener*, znetstream* stream, ptr self) {
      static_cast<EchoServer*>(self)->accepted++;
      return zrtNetStreamSetData(stream, self);
    }};
    // HighWater pauses the reading that feeds the echo, so a client that never reads cannot make
    // the server queue its input without end; LowWater lets it go on.
    znetstreamevents streamEvents = {
        .Read = [](znetstream* stream, znetbuf* input,
                   ptr) { EXPECT_EQ(zrtNetStreamSendBuffer(stream, input), ZNET_RESULT_OK); },
        .End = [](znetstream* stream, ptr) { zrtNetStreamClose(stream); },
        .HighWater = [](znetstream* stream, size_t, ptr) { zrtNetStreamPause(stream); },
        .LowWater = [](znetstream* stream, size_t, ptr) { zrtNetStreamResume(stream); },
        .Close =
            [](znetstream* stream, znetresult, const zerror*, ptr self) {
              // Counted last, because the destructor may return as soon as `closed` reaches
              // `accepted`: by then the stream is destroyed and this callback needs the server no
              // more.
              zrtNetStreamDestroy(stream);
              static_cast<EchoServer*>(self)->closed++;
            }};
    listener.reset(zrtNetListen(engine, &config, &events, &streamEvents, this));
  }

  // For when every client has left or will.
  ~EchoServer() {
    // The listener must be closed before the counts are compared. While it still accepts, they can
    // be equal by chance, as 0 and 0 are before the first client.
    zrtNetListenerClose(listener.get());
    EXPECT_TRUE(eventually([&] { return statsOf(listener).State == ZNET_LISTENER_CLOSED; }));
    EXPECT_TRUE(eventually([&] { return closed == accepted; }));
  }

  ListenerPtr listener;
  std::atomic<size_t> accepted = 0, closed = 0;
};

// Joins before it returns, so `work` may capture the caller's locals by reference. A failed ASSERT
// inside `work` ends that thread's turn and not the test.
template <class Work>
void onThreads(int count, Work work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; i++) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

// Four threads keep 125 slots each, which makes the 500. A thread's clients go with its vector,
// before the server's destructor waits for their streams to close.
TEST(TcpStress, EchoServesFiveHundredClientsOfEveryTemper) {
  ExpectNoLeaks noLeaks;
  Engine engine(3);
  EchoServer server(engine);
  const std::string data = pattern(40'000);
  onThreads(4, [&](int seed) {
    std::mt19937 random(seed);
    std::vector<std::optional<Peer>> clients(125);
    // Counts down to 0, and an emptied slot is filled at its next turn. With 1500 steps a slot has
    // 12 turns.
    for (size_t step = rounds(1500, 100'000); step--;) {
      std::optional<Peer>& client = clients[step % clients.size()];
      if (!client) {
        ASSERT_TRUE(client.emplace().connect(portOf(server.listener)));
        client->set(TCP_NODELAY, 1, IPPROTO_TCP);
      }
      // The offset is at most 39999, so `some` holds 1 to 40000 bytes and is never empty.
      std::string_view some = std::string_view(data).substr(random() % data.size());
      switch (random() % 16) {
        case 0:  // Leaves, with the echo unread.
          client->send(some);
          client.reset();
          break;
        case 1:
          // The first is Peer's reset, which closes with no linger time and so aborts the
          // connection; the second empties the optional.
          client->reset();
          client.reset();
          break;
        case 2:
          client->send(some);
          client->shutdown();
          // Without a size this reads to the end, so it also checks that the server's close, made
          // on End, first sends the echo still queued.
          ASSERT_TRUE(client->receive() == some);
          client.reset();
          break;
        case 3:  // Never reads.
          client->set(SO_SNDBUF, 16384);
          // Stops at the first send that the kernel does not take whole, or after 200 of them,
          // which are 8 MB.
          for (int i = 0; i < 200 && client->send(data, MSG_DONTWAIT);) i++;
          client.reset();
          break;
        case 4:
          some = some.substr(0, 20);
          for (char c : some) client->send({&c, 1});
          ASSERT_TRUE(client->receive(some.size()) == some);
          break;
        default:
          client->send(some);
          ASSERT_TRUE(client->receive(some.size()) == some);
      }
    }
  });
  EXPECT_EQ(statsOf(server.listener).Errors, 0u);
}

// Every accepted send arrives, in its thread's order, unless the stream is aborted, and is released
// once either way.
TEST(TcpStress, SendsOfEightThreadsRaceTheEnd) {
  ExpectNoLeaks noLeaks;
  Engine engine(1);
  Peer server;
  znetaddr address = loopback(server.bind());
  server.listen(1);
  for (size_t round = 0; round < rounds(60, 5000); round++) {
    StreamPtr stream(zrtNetStreamConnect(engine, &address, 0, nullptr, nullptr, nullptr));
    Peer peer = server.accept();
    ASSERT_TRUE(zrtNetStreamWait(stream.get(), ZNET_STREAM_WAIT_OPEN, soon(), nullptr));
    auto* end =
        std::array{zrtNetStreamClose, zrtNetStreamShutdownWrite, zrtNetStreamAbort}[round % 3];

    // A byte is its sender's number and the low bits of its count.
    uint8 table[256];
    std::iota(table, table + 256, 0);
    std::atomic<int> released = 0, lent = 0;
    std::string accepted[8], received[8];
    onThreads(8, [&](int sender) {
      for (size_t count = 0; count < 500; count++) {
        // The last sender ends the stream at a point that moves with the round: round 61 shuts
        // down writing before its send number 61, counted from 0.
        if (sender == 7 && count == round % 300) end(stream.get());
        // Sender 3 at count 37 sends 3 << 5 | 5 = 101, and 101 >> 5 gives back 3. The table
        // outlives the sends that borrow from it.
        uint8* byte = &table[sender << 5 | count % 32];
        znetresult result;
        auto send = [&] {
          result = count % 2 ? zrtNetStreamSendRef(stream.get(), byte, 1, countRelease, &released)
                             : zrtNetStreamSend(stream.get(), byte, 1);
        };
        // Every third send of sender 0 is made on the worker, to mix in calls from the engine's
        // own thread. run() waits, so the order holds and the captured locals stay valid.
        sender == 0 && count % 3 == 0 ? engine.run(send) : send();
        // Stopping at the first refusal leaves a refused borrow out of `lent`, so a release of it
        // would show below as one too many.
        if (result != ZNET_RESULT_OK) break;
        lent += count % 2;
        accepted[sender] += *byte;
      }
    });
    for (uint8 byte : peer.receive()) received[byte >> 5] += byte;
    peer.close();
    zrtNetStreamClose(stream.get());
    ASSERT_TRUE(eventually([&] { return stream->state() == ZNET_STREAM_CLOSED; }));
    // Checked once the state is CLOSED, so the releases must have been made by then and not merely
    // be on their way.
    ASSERT_EQ(released, lent);
    ASSERT_EQ(stream->queuedBytes(), 0u);
    for (int sender = 0; sender < 8; sender++) {
      // An abort may lose the tail of what was accepted but may not leave a gap, so a prefix is
      // enough there.
      ASSERT_TRUE(end == zrtNetStreamAbort ? accepted[sender].starts_with(received[sender])
                                           : accepted[sender] == received[sender]);
    }
  }
}

// The streams are used until after their engine is gone.
TEST(TcpStress, EnginesStartAndStopUnderLoad) {
  ExpectNoLeaks noLeaks;
  const std::string data = pattern(20'000);
  for (size_t round = 0; round < rounds(100, 3000); round++) {
    std::vector<StreamPtr> streams;
    std::atomic<bool> done = false;
    std::thread user;
    {
      Engine engine(2);
      EchoServer server(engine);
      znetaddr address = loopback(portOf(server.listener));
      for (int i = 0; i < 6; i++) {
        streams.emplace_back(zrtNetStreamConnect(engine, &address, i, nullptr, nullptr, nullptr));
      }
      // Started when the vector is complete, and nothing changes the vector until the join, so
      // both threads may walk it without a lock.
      user = std::thread([&] {
        while (!done) {
          for (StreamPtr& stream : streams) {
            zrtNetStreamSend(stream.get(), data.data(), data.size());
            zrtNetStreamPause(stream.get());
            zrtNetStreamResume(stream.get());
            zrtNetBytesDestroy(zrtNetStreamRecv(stream.get(), 0, zrtDeadlineAfter(50), nullptr));
          }
        }
      });
      // From 0 to 1900 microseconds, so that the stop meets the connections at different stages.
      usleep(round % 20 * 100);
      zrtNetListenerClose(server.listener.get());
      // The engine's destructor expects no live objects, so the streams must be ended here, even
      // ones by abort and odd ones by close, while the other thread still uses them.
      for (size_t i = 0; i < streams.size(); i++) {
        (i % 2 ? zrtNetStreamClose : zrtNetStreamAbort)(streams[i].get());
      }
    }
    done = true;
    user.join();
  }
}

}  // namespace
}  // namespace zrt::test
