/*
 * Drives a UDP socket through its public calls, with a plain datagram socket on loopback as the
 * other end. A test adjusts the configuration or the callbacks, opens the socket, lets datagrams
 * flow, and then compares packets, counters and a log of events. The callbacks write that log on
 * the engine's side while the test polls it, so a mutex guards it. Where several calls must take
 * effect before the socket gets its turn, they are made inside one `engine.run`. Opening again
 * first aborts and destroys the former socket, so one test can go through several configurations.
 */
#include "zrt/net/udp/udp.h"

#include "zrt/net/socket_testing.h"
#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::test {
namespace {

using async::FuturePtr;
using UdpPacketPtr = Handle<znetudppacket, zrtNetUdpPacketDestroy>;
using ErrorPacketPtr = Handle<znetudperrorpacket, zrtNetUdpErrorPacketDestroy>;

std::string textOf(cbytes data, size_t size) { return {data, data + size}; }
// A missing packet becomes "(none)", so a receive that failed shows up as a wrong text in the
// comparison and not as a crash.
std::string textOf(const znetudppacket* packet) {
  return packet ? textOf(zrtNetUdpPacketData(packet), zrtNetUdpPacketSize(packet)) : "(none)";
}
// Consumes the packet. The temporary handle destroys it at the end of the statement, after its
// bytes have been copied into the string.
std::string takeText(znetudppacket* packet) { return textOf(UdpPacketPtr(packet).get()); }

// A port that refuses datagrams, and stays this test's own: its socket hears only from itself.
struct ClosedPort : BoundSocket {
  explicit ClosedPort(const char* host = "127.0.0.1") : BoundSocket(ZNET_SOCKET_DGRAM, 0, host) {
    EXPECT_EQ(zrtNetSocketConnect(get(), &address), ZNET_RESULT_OK);
  }
};

// One UDP socket, whose events but Receive are logged, and a plain socket as its peer.
class Udp : public testing::Test {
 protected:
  Udp() { zrtNetUdpConfigInit(&config); }
  ~Udp() { discard(); }

  // Uses `config` and `events` as they stand at the call, so changes must come first. Afterwards
  // `address` holds the address the socket was really bound to, which `peerSends` uses as its
  // target.
  void open(const znetaddr* remote = nullptr) {
    discard();
    udp = zrtNetUdpOpen(engine, &local, remote, 0, &config, &events, this);
    ASSERT_TRUE(udp && zrtNetUdpLocal(udp, &address));
  }
  // The order matters: the callbacks point to this fixture, so the Close event must have been
  // logged before the socket is destroyed and the log emptied. If the socket has closed already,
  // the word is in the log and the wait ends at once.
  void discard() {
    if (!udp) return;
    zrtNetUdpAbort(udp);
    logUntil("close");
    zrtNetUdpDestroy(std::exchange(udp, nullptr));
    log_.clear();
  }

  znetresult send(std::string_view text, const znetaddr* remote) {
    return zrtNetUdpSendTo(udp, remote, text.data(), text.size());
  }
  // Lends the bytes without copying them, so `text` must outlive the send. Tests pass literals,
  // and `released` tells how many loans have ended.
  znetresult lend(std::string_view text) {
    return zrtNetUdpSendRefTo(udp, &peer.address, text.data(), text.size(), countRelease,
                              &released);
  }

  void peerSends(std::string_view text) {
    size_t sent;
    EXPECT_EQ(zrtNetSocketSendTo(peer.get(), text.data(), text.size(), &sent, &address),
              ZNET_RESULT_OK);
  }
  // Returns when the socket has dealt with them.
  void arrive(std::initializer_list<std::string_view> texts) {
    // Read before the first send, so that datagrams from earlier in the test are not mistaken for
    // these.
    uint64 expected = stats().ReceivedPackets + texts.size();
    for (std::string_view text : texts) peerSends(text);
    EXPECT_TRUE(eventually([&] { return stats().ReceivedPackets == expected; }));
    // The counter can reach its goal while the turn that raised it is still busy. An empty task on
    // the engine lets that turn finish before the test looks at queues or the log.
    engine.run([] {});
  }
  // The peer doesn't block, so it is polled. An empty datagram counts as heard and gives "", while
  // silence gives "" together with a failed expectation.
  std::string peerHears(znetdgrammeta* meta = nullptr) {
    std::string text(UINT16_MAX, 0);
    size_t size = 0;
    znetdgrammeta ignored;
    EXPECT_TRUE(eventually([&] {
      return zrtNetSocketRecvMsg(peer.get(), text.data(), text.size(), &size, nullptr,
                                 meta ? meta : &ignored) == ZNET_RESULT_OK;
    }));
    return text.substr(0, size);
  }

  // Takes at most eight packets in a single call and doesn't wait. The semicolon after each one
  // keeps boundaries and empty datagrams visible: "a" and "b" give "a;b;".
  std::string pullAll() {
    znetudppacket* packets[8];
    std::string texts;
    for (znetudppacket* packet : std::span(packets, zrtNetUdpReceiveBatch(udp, packets, 8))) {
      texts += takeText(packet) + ";";
    }
    return texts;
  }

  znetudpstats stats() const { return udp->stats(); }

  static void note(ptr test, const std::string& word) {
    auto* self = static_cast<Udp*>(test);
    std::lock_guard lock(self->mutex_);
    self->log_ += word + ";";
  }
  // Returns the whole log up to now, not just the word, and does so on a timeout as well. The
  // search is for a substring, so "close" is also found in "close aborted;".
  std::string logUntil(const char* word) {
    std::string text;
    eventually([&] {
      std::lock_guard lock(mutex_);
      return (text = log_).find(word) != text.npos;
    });
    return text;
  }

  // Declared first and so destroyed last, when the engine and the peer are already gone.
  ExpectNoLeaks noLeaks;
  std::atomic<int> released = 0;
  Engine engine{1};
  BoundSocket peer{ZNET_SOCKET_DGRAM, ZNET_SOCKET_NONBLOCK};
  znetaddr local = loopback(), address;
  znetudpconfig config;
  // With Receive left null the socket is in pull mode, which the calls that fetch packets or wait
  // for them require. A test that wants packets pushed sets it before `open`.
  znetudpevents events = {
      .Open = [](znetudp*, ptr test) { note(test, "open"); },
      .Error = [](znetudp*, const zerror* error, ptr test) { note(test, zrtErrorMessage(error)); },
      .HighWater = [](znetudp*, size_t bytes, size_t,
                      ptr test) { note(test, "high " + std::to_string(bytes)); },
      .LowWater = [](znetudp*, size_t bytes, size_t,
                     ptr test) { note(test, "low " + std::to_string(bytes)); },
      .Drain = [](znetudp*, ptr test) { note(test, "drain"); },
      .Close = [](znetudp*, znetresult result, const zerror*,
                  ptr test) { note(test, result == ZNET_RESULT_OK ? "close" : "close aborted"); }};
  znetudp* udp = nullptr;

 private:
  std::mutex mutex_;
  std::string log_;
};

TEST_F(Udp, RefusesBadAddressesAndConfigurations) {
  znetaddr v6 = ipAddress("::1", 1);
  EXPECT_FAILS(zrtNetUdpBind(engine, nullptr, 0, nullptr, nullptr, nullptr), ZERR_ARGUMENT);
  // The first remote is of another address family than the local address, and the second is the
  // local address itself.
  for (const znetaddr* remote : {&v6, &local}) {
    EXPECT_FAILS(zrtNetUdpOpen(engine, &local, remote, 0, nullptr, nullptr, nullptr), ZERR_ARGUMENT,
                 "invalid UDP local or peer address");
  }
  using Change = void (*)(znetudpconfig&);
  // Each change breaks one rule on a fresh copy, so no failure can hide another. The size 65536 is
  // one above the largest that fits 16 bits, and ReusePort is refused here because
  // ExclusiveAddress is still set.
  for (Change change : std::initializer_list<Change>{
           [](auto& c) { c.ReceiveSize = 0; }, [](auto& c) { c.ReceiveSize = 65536; },
           [](auto& c) { c.ReceiveBatch = 0; }, [](auto& c) { c.HopLimit = 256; },
           [](auto& c) { c.SendLowWater = c.SendHighWater + 1; },
           [](auto& c) { c.ReusePort = true; }}) {
    znetudpconfig changed = config;
    change(changed);
    EXPECT_FAILS(zrtNetUdpBind(engine, &local, 0, &changed, nullptr, nullptr), ZERR_ARGUMENT,
                 "invalid UDP configuration");
  }

  open(&peer.address);
  EXPECT_FAILS(zrtNetUdpBind(engine, &address, 0, nullptr, nullptr, nullptr), ZERR_EXISTS);
  EXPECT_FAILS(zrtNetUdpSocket(udp), ZERR_STATE);
  // A connected socket accepts a null remote, but not an address other than its peer's. Here it is
  // given its own.
  EXPECT_EQ(send("x", &address), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT, "invalid UDP remote address");
  EXPECT_EQ(send(std::string(ZNET_UDP_PAYLOAD_MAX + 1, 0), nullptr), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_RANGE);
  open();
  EXPECT_EQ(send("x", nullptr), ZNET_RESULT_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT, "unconnected UDP requires a remote address");
}

TEST_F(Udp, SharesItsPortWhenAsked) {
  config.ExclusiveAddress = false;
  config.ReusePort = true;
  open();
  // Binds to `address`, not `local`, because only `address` has the port that the first socket
  // got.
  UdpPtr second(zrtNetUdpBind(engine, &address, 0, &config, nullptr, nullptr));
  EXPECT_TRUE(zrtNetUdpClose(second.get()));
}

TEST_F(Udp, EchoesMoreThanABatchInOrder) {
  config.ReceiveSize = UINT16_MAX;
  events.Receive = [](znetudp* udp, const znetudpmessage* message, ptr) {
    // The callback gets null data exactly when the datagram is empty, and the echo hands both on
    // unchanged.
    EXPECT_EQ(!message->Data, !message->Size);
    zrtNetUdpSendTo(udp, &message->Remote, message->Data, message->Size);
  };
  open();
  // Sending them all from within one turn lets them pile up in the kernel before the socket reads,
  // so it needs more than one batch. Sizes run from 0 to 69, and the size also picks the content,
  // so a swapped pair would be noticed.
  engine.run([&] {
    for (size_t size = 0; size < 70; size++) peerSends(pattern(size, size));
  });
  for (size_t size = 0; size < 70; size++) ASSERT_EQ(peerHears(), pattern(size, size));
  peerSends(pattern(ZNET_UDP_PAYLOAD_MAX));
  EXPECT_EQ(peerHears(), pattern(ZNET_UDP_PAYLOAD_MAX));
  // Packets go to the callback in this mode, so both ways of pulling are refused.
  EXPECT_FAILS(zrtNetUdpReceive(udp), ZERR_STATE);
  EXPECT_FAILS(zrtNetUdpReceiveAsync(udp), ZERR_STATE);
}

TEST_F(Udp, KeepsTheOrderOfAllFormsOfSendAndCarriesControlsAndMetadata) {
  config.ReceiveMeta = ZNET_DGRAM_META_DESTINATION;
  ASSERT_TRUE(zrtNetSocketDgramMetaSet(peer.get(), ZNET_DGRAM_META_HOP_LIMIT));
  open(&peer.address);
  engine.run([&] {
    // The empty span in the middle adds nothing: the three spans leave as the single datagram
    // "ab".
    znetspan spans[] = {spanOf("a"), {}, spanOf("b")};
    znetdgramcontrol control{.Flags = ZNET_DGRAM_CONTROL_HOP_LIMIT, .HopLimit = 7};
    zrtNetUdpSendVec(udp, spans, std::size(spans));
    zrtNetUdpSendMsg(udp, nullptr, &control, "c", 1);
    // The allocated buffer passes to the socket with this call, so the test doesn't free it.
    zrtNetUdpSendTake(udp, std::memset(zrtMalloc(2), 'd', 2), 2);
    lend("");
  });
  znetdgrammeta meta;
  EXPECT_EQ(peerHears(), "ab");
  EXPECT_EQ(peerHears(&meta), "c");
  EXPECT_EQ(meta.HopLimit, 7);
  EXPECT_EQ(peerHears(), "dd");
  EXPECT_EQ(peerHears(), "");

  peerSends("back");
  UdpPacketPtr packet(zrtNetUdpReceiveWait(udp, soon(), nullptr));
  ASSERT_TRUE(packet);
  EXPECT_TRUE(zrtNetAddrEqual(zrtNetUdpPacketRemote(packet.get()), &peer.address));
  EXPECT_TRUE(zrtNetAddrEqual(&zrtNetUdpPacketMeta(packet.get())->Destination, &local));
  // The loan of an empty text is released like any other.
  EXPECT_EQ(released, 1);
}

TEST_F(Udp, ReceivesJoinedDatagramsWhole) {
  config.ReceiveMeta = ZNET_DGRAM_META_SEGMENT_SIZE;
  open();
  if (!(udp->controlAvailable & ZNET_DGRAM_CONTROL_SEGMENT_SIZE)) GTEST_SKIP() << "no segments";
  // Three times the receive size, cut into segments of 1000 bytes that may arrive joined together.
  // The loop doesn't depend on how they are grouped: it appends packets until all bytes are there,
  // and demands that none was cut.
  std::string sent = pattern(3 * config.ReceiveSize), received;
  znetdgramcontrol control{.Flags = ZNET_DGRAM_CONTROL_SEGMENT_SIZE, .SegmentSize = 1000};
  zrtNetUdpSendMsg(udp, &address, &control, sent.data(), sent.size());
  while (received.size() < sent.size()) {
    UdpPacketPtr packet(zrtNetUdpReceiveWait(udp, soon(), nullptr));
    ASSERT_TRUE(packet && !zrtNetUdpPacketTruncated(packet.get()));
    received += textOf(packet.get());
  }
  EXPECT_EQ(received, sent);
}

TEST_F(Udp, HoldsSendsToItsBudgetsAndSendsThemBeforeItCloses) {
  config.SendLimit = 10;
  config.SendHighWater = 6;
  config.SendLowWater = 3;
  config.SendPacketLimit = 4;
  open();
  FuturePtr writable, drained;
  engine.run([&] {
    // Three items make 9 bytes, and a fourth would make 12, above the limit of 10. The "d" then
    // fills both budgets, with 10 bytes and 4 packets, so even an empty datagram is turned away by
    // the packet limit.
    znetdgramsend item{&peer.address, "abc", 3}, items[] = {item, item, item, item};
    size_t accepted;
    EXPECT_EQ(zrtNetUdpSendBatch(udp, items, std::size(items), &accepted), ZNET_RESULT_AGAIN);
    EXPECT_EQ(accepted, 3u);
    EXPECT_EQ(lend("d"), ZNET_RESULT_OK);
    EXPECT_EQ(lend(""), ZNET_RESULT_AGAIN);
    writable.reset(zrtNetUdpWritableAsync(udp, 1));
    drained.reset(zrtNetUdpWaitAsync(udp, ZNET_UDP_WAIT_DRAIN));
    zrtNetUdpClose(udp);
    EXPECT_EQ(lend(""), ZNET_RESULT_CLOSED);
  });
  // The second "abc" brings the load to 6, the high mark. On the way out it falls from 10 to 7, 4
  // and 1, and 1 is the first value not above the low mark of 3.
  EXPECT_EQ(logUntil("close"), "open;high 6;low 1;drain;close;");
  for (const char* text : {"abc", "abc", "abc", "d"}) EXPECT_EQ(peerHears(), text);
  EXPECT_EQ(released, 1);
  // The batch that was cut short and the empty datagram count as rejected. The send after the
  // close request doesn't.
  EXPECT_EQ(stats().SendRejected, 2u);
  EXPECT_EQ(endOf(drained.get()), ZFUTURE_RESOLVED);
  // The close was requested while the budgets were full, so the wait for room ends as closed,
  // whereas the wait for the drain still comes true.
  EXPECT_EQ(endOf(writable.get()), ZFUTURE_CLOSED);
  // Eleven bytes can't fit a limit of 10 even when nothing is queued. The size is checked before
  // the state, so a closed socket gives the range error too.
  EXPECT_FAILS(zrtNetUdpWritableAsync(udp, 11), ZERR_RANGE);
}

TEST_F(Udp, SendsOnWhenAFullSocketHasRoomAgain) {
  open();
  // Two rounds show that the socket waits for room anew after it has recovered once.
  for (const char* text : {"once", "twice"}) {
    engine.run([&] {
      udp->socket()->writes.ready = false;  // As after AGAIN, which loopback never answers.
      lend(text);
    });
    EXPECT_EQ(peerHears(), text);
  }
}

TEST_F(Udp, AnAbortReleasesWhatItDropsAndCancelsWaits) {
  FuturePtr drained;
  // All of it happens in one turn, so the datagram is still queued when the abort comes and not
  // even the Open event is logged.
  engine.run([&] {
    open();
    EXPECT_EQ(lend("never"), ZNET_RESULT_OK);
    drained.reset(zrtNetUdpWaitAsync(udp, ZNET_UDP_WAIT_DRAIN));
    zrtNetUdpClose(udp);
    zrtNetUdpAbort(udp);
  });
  EXPECT_EQ(logUntil("close"), "close aborted;");
  EXPECT_EQ(released, 1);
  // Both counters are unsigned, so a sum of zero means that each is zero.
  EXPECT_EQ(stats().SentPackets + stats().QueuedBytes, 0u);
  EXPECT_EQ(endOf(drained.get()), ZFUTURE_CANCELLED);
  EXPECT_FAILS(zrtNetUdpWait(udp, ZNET_UDP_WAIT_CLOSE, soon(), nullptr), ZERR_CANCELLED);
}

TEST_F(Udp, FollowsItsTruncationPolicy) {
  config.ReceiveSize = 4;
  // Five bytes meet a limit of four. Whatever the policy, both datagrams count with the 4 bytes
  // that were read of them, which makes 8, and one counts as truncated. The policies differ in
  // whether "1234" is kept and whether an error is logged.
  for (auto [policy, kept, log] : {std::tuple{ZNET_UDP_TRUNCATE_DELIVER, "1234;fits;", "open;"},
                                   {ZNET_UDP_TRUNCATE_DROP, "fits;", "open;"},
                                   {ZNET_UDP_TRUNCATE_ERROR, "fits;",
                                    "open;UDP datagram exceeded the configured receive size;"}}) {
    config.Truncation = policy;
    open();
    arrive({"12345", "fits"});
    EXPECT_EQ(pullAll(), kept);
    EXPECT_EQ(logUntil("open"), log);
    EXPECT_EQ(stats().Truncated, 1u);
    EXPECT_EQ(stats().ReceivedBytes, 8u);
  }
}

TEST_F(Udp, FollowsItsOverflowPolicyAndKeepsPacketsAfterTheClose) {
  config.ReceiveQueueLimit = 2;
  config.ReceiveQueueByteLimit = 4;
  // The queue holds 2 packets and 4 bytes. DROP_NEWEST keeps "a" and "b" and refuses the other
  // three. With DROP_OLDEST, "c" pushes out "a", and "dddd" needs all 4 bytes and so pushes out
  // "b" and "c". "never" has 5 bytes and could not fit an empty queue, so it is dropped itself and
  // "dddd" stays. DROP_ERROR keeps what DROP_NEWEST does and counts an error for each loss.
  for (auto [policy, kept, newest, oldest, errors] :
       {std::tuple{ZNET_UDP_DROP_NEWEST, "a;b;", 3u, 0u, 0u},
        {ZNET_UDP_DROP_OLDEST, "dddd;", 1u, 3u, 0u},
        {ZNET_UDP_DROP_ERROR, "a;b;", 3u, 0u, 3u}}) {
    config.Overflow = policy;
    open();
    arrive({"a", "b", "c", "dddd", "never"});
    ASSERT_TRUE(zrtNetUdpClose(udp) && zrtNetUdpWait(udp, ZNET_UDP_WAIT_CLOSE, soon(), nullptr));
    // A waiting receive is refused once the socket is closed, even with packets queued. Pulling
    // without a wait still gets them.
    EXPECT_FAILS(zrtNetUdpReceiveWait(udp, soon(), nullptr), ZERR_CLOSED);
    EXPECT_EQ(pullAll(), kept);
    EXPECT_EQ(stats().DroppedNewest, newest);
    EXPECT_EQ(stats().DroppedOldest, oldest);
    EXPECT_EQ(stats().ReceiveErrors, errors);
  }
}

TEST_F(Udp, ServesFuturesInOrderAndNeverMixesTheirKinds) {
  open();
  // These two take packets, so while they wait neither a readiness wait nor a direct receive may
  // compete for the same queue.
  FuturePtr first(zrtNetUdpReceiveAsync(udp)), second(zrtNetUdpReceiveAsync(udp));
  EXPECT_FAILS(zrtNetUdpWaitAsync(udp, ZNET_UDP_WAIT_RECEIVE), ZERR_STATE);
  EXPECT_FAILS(zrtNetUdpReceive(udp), ZERR_STATE);
  arrive({"one"});
  EXPECT_EQ(textOf(static_cast<znetudppacket*>(zrtFutureValue(first.get()))), "one");
  EXPECT_EQ(stats().ReceiveWaiters, 1u);
  // The last waiting taker has to go before a readiness wait is accepted.
  zrtFutureCancel(second.get());

  FuturePtr ready(zrtNetUdpWaitAsync(udp, ZNET_UDP_WAIT_RECEIVE));
  EXPECT_FAILS(zrtNetUdpReceiveAsync(udp), ZERR_STATE);
  arrive({"a", "b", "c"});
  // Readiness resolves without taking anything, so all three packets are still there for the
  // batch, which takes two and leaves "c".
  EXPECT_EQ(endOf(ready.get()), ZFUTURE_RESOLVED);
  znetudpbatch* batch = zrtNetUdpReceiveBatchWait(udp, 2, soon(), nullptr);
  ASSERT_EQ(zrtNetUdpBatchCount(batch), 2u);
  // Taking moves the packet out of the batch to the caller, while the next line only borrows one
  // that is destroyed with the batch.
  EXPECT_EQ(takeText(zrtNetUdpBatchTake(batch, 0)), "a");
  EXPECT_EQ(textOf(zrtNetUdpBatchPacket(batch, 1)), "b");
  zrtNetUdpBatchDestroy(batch);
  EXPECT_EQ(pullAll(), "c;");
  // A blocking wait on the engine itself would hold up the very turns that could end it, so it is
  // refused.
  engine.run([&] { EXPECT_FAILS(zrtNetUdpReceiveWait(udp, soon(), nullptr), ZERR_STATE); });
}

TEST_F(Udp, AReceiveThatTimesOutTakesNothing) {
  open();
  for (size_t i = 0; i < rounds(500, 20000); i++) {
    peerSends(std::to_string(i));
    znetudppacket* packet;
    // The first deadline varies from round to round, so that the timeout falls before, during and
    // after the arrival. A packet lost to a wait that had timed out would never come again, and
    // the loop would then run into its bound of 10000.
    for (uint64 patience = i % 50;; patience++) {
      if ((packet = zrtNetUdpReceiveWait(udp, zrtDeadlineAfter(patience), nullptr))) break;
      ASSERT_TRUE(takeError(ZERR_TIMEOUT));
      ASSERT_LT(patience, 10000u);
    }
    ASSERT_EQ(takeText(packet), std::to_string(i));
  }
}

// Its port is bound just before it is connected, and the stranger tries to be heard in between.
TEST_F(Udp, AConnectedSocketHearsOnlyItsPeer) {
  config.ExclusiveAddress = false;
  config.ReusePort = true;
  SocketPtr holder = openSocket(ZNET_SOCKET_DGRAM);  // Of the port. It hears only itself.
  // The holder keeps the port number taken between rounds, and `local` receives that number for
  // each later `open` and for the stranger. The reuse option must be set before the bind.
  ASSERT_TRUE(zrtNetSocketSet(holder.get(), ZNET_OPTION_REUSE_PORT, 1) &&
              zrtNetSocketBind(holder.get(), &local) && zrtNetSocketLocal(holder.get(), &local) &&
              zrtNetSocketConnect(holder.get(), &local) == ZNET_RESULT_OK);
  BoundSocket stranger(ZNET_SOCKET_DGRAM);
  std::atomic<bool> over = false;
  race({[&] {
          size_t sent;
          while (!over) zrtNetSocketSendTo(stranger.get(), "stranger", 8, &sent, &local);
        },
        [&] {
          for (size_t i = 0; i < rounds(100, 5000); i++) {
            open(&peer.address);
            // The stranger may still fill the socket's buffer, and then the peer is not heard.
            znetudppacket* packet = nullptr;
            eventually([&] {
              peerSends("peer");
              packet = zrtNetUdpReceiveWait(udp, zrtDeadlineAfter(10), nullptr);
              // A timeout means another try. Any other error ends the loop with a null packet,
              // which then compares as "(none)".
              return packet || !takeError(ZERR_TIMEOUT);
            });
            EXPECT_EQ(takeText(packet), "peer");
          }
          over = true;
        }});
}

TEST_F(Udp, AConnectedSocketReportsARefusalAndStillSendsTheNextDatagram) {
  ClosedPort closed;
  // The first datagram goes past the back of `udp`, which doesn't receive before this turn is over.
  // So the send of the second is the call that meets the refusal.
  events.Open = [](znetudp* udp, ptr) {
    znetspan first = spanOf("first");
    // Goes straight to the inner socket, so it is not counted: the one in SentPackets is "second",
    // sent after the refusal was reported.
    udp->socket()->send({&first, 1});
    eventually([&] { return platform::isReadable(udp->socket()->descriptor.get()); });
    zrtNetUdpSend(udp, "second", 6);
  };
  open(&closed.address);
  logUntil("drain");
  ASSERT_EQ(stats().SentPackets, 1u);
  // The first failure is the refusal of "first", met by the next send. "second" goes out all the
  // same and is refused in turn, which the receiving side reports.
  EXPECT_EQ(logUntil("receive failed"), "UDP send failed;drain;UDP receive failed;");
}

TEST_F(Udp, ReportsADatagramThatCannotBeSentOnce) {
  open(&peer.address);
  engine.run([&] {
    // The source is an address this host doesn't have, so the kernel rejects the datagram. The
    // call itself still succeeds because it only queues, and the failure comes through the Error
    // callback.
    znetdgramcontrol control{.Flags = ZNET_DGRAM_CONTROL_SOURCE, .Source = ipAddress("192.0.2.1")};
    EXPECT_EQ(zrtNetUdpSendMsg(udp, nullptr, &control, "lost", 4), ZNET_RESULT_OK);
    send("next", nullptr);
  });
  EXPECT_EQ(peerHears(), "next");
  EXPECT_EQ(logUntil("drain"), "open;UDP send failed;drain;");
}

TEST_F(Udp, ADatagramToAClosedPortArrivesInTheErrorQueueAndCostsNoOther) {
  ClosedPort closed;
  config.ReceiveErrors = true;
  config.ErrorSize = 4;
  open();
  engine.run([&] {
    send("anybody?", &closed.address);
    send("innocent", &peer.address);
  });
  EXPECT_EQ(peerHears(), "innocent");
  ErrorPacketPtr packet(zrtNetUdpReceiveErrorWait(udp, soon(), nullptr));
  ASSERT_TRUE(packet);
  EXPECT_EQ(textOf(zrtNetUdpErrorPacketData(packet.get()), zrtNetUdpErrorPacketSize(packet.get())),
            "anyb");
  const znetdgramerror* error = zrtNetUdpErrorPacketInfo(packet.get());
  // ErrorSize is 4, so "anybody?" comes back as "anyb" and the truncation flag is set.
  EXPECT_EQ(error->Flags, ZNET_DGRAM_ERROR_REMOTE | ZNET_DGRAM_ERROR_OFFENDER |
                              ZNET_DGRAM_ERROR_PAYLOAD_TRUNCATED);
  EXPECT_EQ(error->Origin, ZNET_DGRAM_ERROR_ICMP);
  EXPECT_EQ(error->SystemCode, ECONNREFUSED);
  EXPECT_TRUE(zrtNetAddrEqual(&error->Remote, &closed.address));

  send("again", &closed.address);
  // Only looks: the second error stays in its queue, and the wait makes sure it has been counted
  // before the totals are compared.
  EXPECT_TRUE(zrtNetUdpWait(udp, ZNET_UDP_WAIT_ERROR, soon(), nullptr));
  arrive({"alive"});
  EXPECT_EQ(stats().DatagramErrors, 2u);
  // Refusals delivered through the error queue don't count as failures of a send or a receive.
  EXPECT_EQ(stats().SendErrors + stats().ReceiveErrors, 0u);
}

TEST_F(Udp, LearnsThePathMtuFromADatagramThatIsTooLarge) {
  SocketPtr probe = openSocket(ZNET_SOCKET_DGRAM, 0, ZNET_FAMILY_IPV6);
  local = ipAddress("::1");
  if (!probe || !zrtNetSocketBind(probe.get(), &local)) GTEST_SKIP() << "no IPv6";
  ClosedPort closed("::1");
  config.ReceiveErrors = true;
  // With no room in the queue the error itself is dropped, yet the path MTU it carries must still
  // be learned.
  config.ErrorQueueLimit = 0;
  config.PathMtu = ZNET_PMTU_DISCOVER;
  open();
  send(pattern(ZNET_UDP_PAYLOAD_MAX), &closed.address);  // With its headers, above 64 KiB.
  EXPECT_EQ(logUntil("drain"), "open;UDP send failed;drain;");
  // IPv6 guarantees at least 1280 bytes on every link.
  EXPECT_GE(zrtNetUdpPathMtu(udp), 1280u);
  EXPECT_EQ(stats().PathMtuUpdates, 1u);
  EXPECT_EQ(stats().DatagramErrorsDropped, 1u);
}

TEST_F(Udp, APortWaitsForTheErrorQueue) {
  ClosedPort closed;
  Handle<znetport, zrtNetPortDestroy> port(zrtNetPortCreate(nullptr));
  char data[8];
  EXPECT_FAILS(zrtNetPortRecvError(port.get(), peer.get(), data, sizeof data, 1, nullptr),
               ZERR_UNSUPPORTED);
  ASSERT_TRUE(zrtNetSocketSet(peer.get(), ZNET_OPTION_DGRAM_ERRORS, 1) &&
              zrtNetPortRecvError(port.get(), peer.get(), data, sizeof data, 1, nullptr));
  // Redirects `peerSends` to the closed port.
  address = closed.address;
  peerSends("lost");
  znetportevent event;
  size_t count;
  ASSERT_EQ(zrtNetPortWait(port.get(), &event, 1, soon(), &count), ZNET_RESULT_OK);
  EXPECT_EQ(std::string_view(data, event.Bytes), "lost");
  EXPECT_EQ(event.DgramError.SystemCode, ECONNREFUSED);
  // The port has already taken the only entry, so reading the queue directly finds nothing.
  EXPECT_EQ(zrtNetSocketDgramRecvError(peer.get(), data, sizeof data, &count, &event.DgramError),
            ZNET_RESULT_AGAIN);
}

// The socket floods itself from three threads, until it is closed or aborted under them.
TEST_F(Udp, KeepsItsBudgetsUnderAFloodAndReleasesEverySendOnce) {
  config.SendPacketLimit = 32;
  config.ReceiveQueueLimit = 8;
  events = {.Close = events.Close};
  for (size_t round = 0; round < rounds(10, 300); round++) {
    // Two and three have no common factor, so the rounds come to pair both ways of ending with
    // both overflow policies.
    bool aborts = round % 2;
    config.Overflow = round % 3 ? ZNET_UDP_DROP_OLDEST : ZNET_UDP_DROP_NEWEST;
    open();
    // Reset only after `open`, which has finished off the former socket, so none of its releases
    // can slip into this count.
    released = 0;
    std::atomic<int> accepted = 0;
    Step flood = [&] {
      // Full budgets only make a thread yield. It stops when the socket reports that it is closed.
      for (znetresult result = ZNET_RESULT_OK; result != ZNET_RESULT_CLOSED;) {
        result = zrtNetUdpSendRefTo(udp, &address, "flood", 5, countRelease, &released);
        if (result == ZNET_RESULT_OK) {
          accepted++;
        } else {
          std::this_thread::yield();
        }
      }
    };
    race({flood, flood, flood, [&] {
            // Far more than the 8 packets the receive queue holds, so it has overflowed by the
            // time the socket is ended.
            eventually([&] { return stats().ReceivedPackets > 200; });
            aborts ? zrtNetUdpAbort(udp) : zrtNetUdpClose(udp);
          }});
    logUntil("close");
    znetudpstats end = stats();
    EXPECT_EQ(released, accepted);
    // A plain close sends everything it accepted, while an abort may drop some. Either way each
    // accepted loan is released exactly once.
    EXPECT_TRUE(aborts || end.SentPackets == static_cast<uint64>(accepted));
    EXPECT_LE(end.PeakQueuedPackets, 32u);
    EXPECT_EQ(end.QueuedBytes, 0u);
    EXPECT_EQ(end.PeakReceiveQueued, 8u);
    // No packet is lost track of: each one received is either still queued or counted under one
    // kind of drop.
    EXPECT_EQ(end.ReceivedPackets, end.ReceiveQueued + end.DroppedNewest + end.DroppedOldest);
  }
}

}  // namespace
}  // namespace zrt::test
