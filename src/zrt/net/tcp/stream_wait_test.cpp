/*
 * Checks how futures that wait for a stream are settled: by arriving bytes, by each way a stream
 * can end, by cancelling and by deadlines. Waits are made while their condition is still open and
 * again after the stream has closed, because the two are decided along different paths. Receives
 * must hand out the bytes in the order in which they were asked for, without loss, and can't be
 * mixed with a Read callback.
 */
#include "zrt/net/tcp/tcp_testing.h"

namespace zrt::test {
namespace {

using StreamWait = Connection;

std::string textOf(const znetbytes* received) {
  return std::string(asText(zrtNetBytesView(received)));
}

// A letter for each kind of wait: Resolved, Failed, cAncelled, Closed.
std::string outcomes(const std::vector<async::FuturePtr>& futures) {
  std::string letters;
  for (const async::FuturePtr& future : futures) {
    zrtFutureWaitUntil(future.get(), soon());
    // The state serves as the index. A future that is still pending when soon() has passed shows
    // as '?', so a stuck wait fails the comparison instead of hanging the test.
    letters += "?RFAC"[zrtFutureState(future.get())];
  }
  return letters;
}

std::vector<async::FuturePtr> waitFor(znetstream* stream,
                                      std::initializer_list<znetstreamwait> kinds) {
  std::vector<async::FuturePtr> futures;
  for (znetstreamwait kind : kinds) futures.emplace_back(zrtNetStreamWaitAsync(stream, kind));
  return futures;
}

struct Ending {
  void (*end)(znetstream*, Peer&);
  const char* pending;  // READ, WRITE, DRAIN and CLOSE, made under back pressure.
  const char* later;    // All five, made after the end.
};

class StreamEnding : public Connection, public testing::WithParamInterface<Ending> {};

TEST_P(StreamEnding, DecidesEveryWait) {
  connect();
  shrinkSendBuffer();
  // 1 MiB against a small send buffer leaves output queued, and the peer has sent nothing, so that
  // all four waits below are pending when the ending begins.
  send(pattern(1 << 20));
  auto pending = waitFor(stream, {ZNET_STREAM_WAIT_READ, ZNET_STREAM_WAIT_WRITE,
                                  ZNET_STREAM_WAIT_DRAIN, ZNET_STREAM_WAIT_CLOSE});
  GetParam().end(stream, peer);
  EXPECT_EQ(outcomes(pending), GetParam().pending);
  // With the engine stopped no worker can settle anything, so the later futures have to be decided
  // by the thread that asks.
  ASSERT_TRUE(zrtNetEngineStop(engine));
  EXPECT_EQ(outcomes(waitFor(stream,
                             {ZNET_STREAM_WAIT_OPEN, ZNET_STREAM_WAIT_READ, ZNET_STREAM_WAIT_WRITE,
                              ZNET_STREAM_WAIT_DRAIN, ZNET_STREAM_WAIT_CLOSE})),
            GetParam().later);
}

// An orderly close is the only ending with mixed letters: READ and WRITE are too late and give C,
// while DRAIN and CLOSE get what they waited for and give R. Its peer reads everything first, or
// the output could not drain. An abort cancels every wait, and a reset fails every one.
INSTANTIATE_TEST_SUITE_P(
    , StreamEnding,
    testing::Values(Ending{[](znetstream* stream, Peer& peer) {
                             zrtNetStreamClose(stream);
                             peer.receive();
                             peer.close();
                           },
                           "CCRR", "CCCRR"},
                    Ending{[](znetstream* stream, Peer&) { zrtNetStreamAbort(stream); }, "AAAA",
                           "AAAAA"},
                    Ending{[](znetstream*, Peer& peer) { peer.reset(); }, "FFFF", "FFFFF"}));

TEST_F(StreamWait, ReceivesTakeTurnsAndACancelledOneTakesNothing) {
  connect();
  // The first receive takes "ab" of "abcde". The one between is cancelled before any byte comes,
  // so the last gets "cde".
  async::FuturePtr first(zrtNetStreamRecvAsync(stream, 2)),
      cancelled(zrtNetStreamRecvAsync(stream, 0)), second(zrtNetStreamRecvAsync(stream, 0));
  zrtFutureCancel(cancelled.get());
  EXPECT_EQ(zrtFutureState(cancelled.get()), ZFUTURE_CANCELLED);
  peer.send("abcde");
  peer.shutdown();
  // Finds no bytes left and the peer's end reached. Being the newest receive, it is settled after
  // the two before it, whose values can be read from here on.
  EXPECT_FAILS(zrtNetStreamRecv(stream, 0, soon(), nullptr), ZERR_CLOSED,
               "TCP stream receive did not complete");
  EXPECT_EQ(textOf(static_cast<znetbytes*>(zrtFutureValue(first.get()))), "ab");
  EXPECT_EQ(textOf(static_cast<znetbytes*>(zrtFutureValue(second.get()))), "cde");
}

TEST_F(StreamWait, AFutureCanBeWaitedForByHand) {
  connect();
  zfutureresult result;
  auto wait = [&](znetstreamwait kind, zdeadline deadline) {
    async::FuturePtr future(zrtNetStreamWaitAsync(stream, kind));
    return zrtNetFutureWait(future.get(), zrtNetStreamWorker(stream), deadline, nullptr,
                            ZNET_ERROR_STREAM_READ, "wait", "nothing came", &result);
  };
  EXPECT_TRUE(wait(ZNET_STREAM_WAIT_OPEN, soon()));
  EXPECT_EQ(result.State, ZFUTURE_RESOLVED);
  // A deadline of 0 has already passed, so this returns without waiting for bytes.
  EXPECT_FAILS(wait(ZNET_STREAM_WAIT_READ, 0), ZERR_TIMEOUT, "nothing came");
  // A worker that blocked here would stop the very turns that settle the future, so the wait is
  // refused whatever its deadline.
  engine.run([&] { EXPECT_FAILS(wait(ZNET_STREAM_WAIT_READ, soon()), ZERR_STATE); });
}

TEST_F(StreamWait, PushingAndPullingExcludeEachOther) {
  connect();
  EXPECT_FAILS(zrtNetStreamWaitAvailableAsync(stream, config.ReadLimit + 1), ZERR_RANGE);
  async::FuturePtr pending(zrtNetStreamRecvAsync(stream, 0));
  engine.run([&] {
    log.onRead = [](znetstream*, znetbuf*) {};
    znetstreamevents pushing = log.events();
    EXPECT_FAILS(zrtNetStreamSetEvents(stream, &pushing, &log), ZERR_STATE,
                 "TCP read callback conflicts with pending read Futures");
    // The pending receive was the only obstacle. Once it is cancelled, the same callbacks are
    // accepted.
    zrtFutureCancel(pending.get());
    EXPECT_TRUE(zrtNetStreamSetEvents(stream, &pushing, &log));
    // The stream is already open, yet a worker's blocking wait is turned down even when it would
    // not have to block.
    EXPECT_FAILS(zrtNetStreamWait(stream, ZNET_STREAM_WAIT_OPEN, soon(), nullptr), ZERR_STATE,
                 "a network worker cannot block on its own operation");
  });
  EXPECT_FAILS(zrtNetStreamRecvAsync(stream, 0), ZERR_STATE,
               "read waits require a stream without a Read callback");
}

TEST_F(StreamWait, ReceivesThatTimeOutLoseNoByte) {
  connect();
  std::string sent = pattern(rounds(20'000, 1'000'000)), received;
  // Sends from a thread of its own, as so many bytes may not fit the socket buffers while they are
  // taken 7 at a time.
  std::thread writer([&] { peer.send(sent); });
  // The time-out hovers around what a receive takes on this machine, where the race is.
  uint64 timeout = 0;
  while (received.size() < sent.size()) {
    Handle<znetbytes, zrtNetBytesDestroy> some(
        zrtNetStreamRecv(stream, 7, zrtDeadlineAfter(timeout), nullptr));
    received += textOf(some.get());
    // A success halves the time-out and a failure adds 5: from 12 it goes to 6, and after a miss
    // to 11.
    timeout = some ? timeout / 2 : timeout + 5;
    // Every byte has reached the stream and none is left in it, yet some are absent from what was
    // received. Waiting on would loop forever, so the comparison below gets to report the loss.
    if (!some && statsOf(stream).ReceivedBytes == sent.size() && !zrtNetStreamAvailable(stream)) {
      break;
    }
  }
  writer.join();
  EXPECT_TRUE(received == sent);
}

}  // namespace
}  // namespace zrt::test
