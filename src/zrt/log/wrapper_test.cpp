/*
 * Drives the asynchronous sink and the ring from outside, with a Recorder as their target. Most
 * tests hold the worker up in the delivery of a record "held", so that what they write next stays
 * queued and can be counted, and then let it go and compare the messages that arrived. EitherQueue
 * runs the shared behaviour against both kinds, while the tests on Queue pin down limits and
 * numbers of one kind.
 */
#include <future>

#include "zrt/log/log_testing.h"

namespace zrt::log {
namespace {

struct Queue : testing::Test {
  Queue() {
    zrtLogAsyncConfigInit(&async);
    zrtLogRingConfigInit(&ring);
  }

  void startAsync() { sink.reset(zrtLogAsync(target.newSink().get(), &async)); }
  void startRing() { sink.reset(zrtLogRing(target.newSink().get(), &ring)); }
  zlogasyncstats asyncStats() { return statsOf(zrtLogAsyncStats, sink); }
  zlogringstats ringStats() { return statsOf(zrtLogRingStats, sink); }

  // The target is let go first, because the reset waits for the worker to finish. The reset also
  // makes the messages complete: they end with the flush of the shutdown.
  Messages finish() {
    target.letGo();
    sink.reset();
    EXPECT_EQ(target.drops, 1);
    return target.messages();
  }

  // The message of the error that a call on another thread fails with, or "".
  std::future<std::string> inBackground(auto call) {
    // Borrows the plain pointer without a reference, so the test must keep the sink alive until
    // the call has ended. The message is read on the same thread, where the call left its error.
    return std::async(std::launch::async, [call, borrowed = sink.get()] {
      return std::string(call(borrowed) ? "" : zrtErrorMessage(zrtGetError()));
    });
  }

  Recorder target;
  zlogasyncconfig async;
  zlogringconfig ring;
  SinkPtr sink;
};

// What the asynchronous sink and the ring do alike.
struct EitherQueue : Queue, testing::WithParamInterface<std::string> {
  EitherQueue() { isRing() ? startRing() : startAsync(); }

  bool isRing() const { return GetParam() == "ring"; }
  ErrorPtr lastError() {
    return ErrorPtr((isRing() ? zrtLogRingLastError : zrtLogAsyncLastError)(sink.get()));
  }
};

// The names do double duty: they begin the error messages that the tests expect, so they have to
// match the sinks' own wording.
INSTANTIATE_TEST_SUITE_P(Kinds, EitherQueue, testing::Values("asynchronous", "ring"),
                         [](const auto& info) { return info.param; });

// Every text is one letter out of a shared string, with no terminator after it. Overwriting the
// string and releasing the error, while the copy still waits, would show up in `received` if the
// copy borrowed anything.
TEST_P(EitherQueue, ACopyOutlivesAllThatItsRecordBorrowed) {
  const zlogtextconfig format{ZLOG_TEXT_LOGGER | ZLOG_TEXT_SOURCE | ZLOG_TEXT_FIELDS};
  std::string sent, received;
  target.onWrite = [&](const zlogrecord& record) {
    received = test::takeText(zrtLogText(&record, &format, nullptr));
    return ZLOG_RESULT_WRITTEN;
  };
  target.holdUp(sink);
  {
    std::string letters = "abcdefg";
    auto at = [&](size_t index) { return zstrview{&letters[index], 1}; };
    ErrorPtr error(zrtErrorCreate(ZERR_IO, "d", 1, "m"));
    zlogfield fields[] = {zrtLogFieldString(at(0), at(1)), zrtLogFieldError(at(2), error.get())};
    zlogrecord record{0, ZLOG_INFO, at(3), at(4), fields, 2, at(5), at(6)};
    sent = test::takeText(zrtLogText(&record, &format, nullptr));
    EXPECT_EQ(zrtLogSinkSubmit(sink.get(), &record), ZLOG_RESULT_WRITTEN);
    letters.assign(letters.size(), '?');
  }
  // The configuration gives no name, so the wrapper takes its target's.
  EXPECT_EQ(asText(zrtLogSinkName(sink.get())), "recorder");
  EXPECT_EQ(finish(), (Messages{"held", "e", "(flush)"}));
  EXPECT_EQ(received, sent);
}

// The write succeeds because the record was queued; the target's refusal comes later, on the
// worker, and shows only in the last error. A flush after it still succeeds, since it answers for
// the target's flush alone.
TEST_P(EitherQueue, ReportsTheTargetsFailures) {
  target.onWrite = [](auto&) { return fail(ZERR_PERMISSION).as(ZLOG_RESULT_ERROR); };
  EXPECT_EQ(lastError(), nullptr);
  EXPECT_EQ(say(sink, "a"), ZLOG_RESULT_WRITTEN);
  EXPECT_TRUE(zrtLogSinkFlush(sink.get()));
  EXPECT_EQ(zrtErrorMessage(lastError().get()), GetParam() + " log target rejected a record");
  EXPECT_TRUE(zrtErrorIs(lastError().get(), ZERR_PERMISSION));
  target.onFlush = [] { return false; };
  EXPECT_FAILS(zrtLogSinkFlush(sink.get()), ZERR_IO,
               (GetParam() + " log target flush failed").c_str());
  // One rejected record and one failed flush.
  EXPECT_EQ(isRing() ? ringStats().Failed : asyncStats().Failed, 2u);
}

// Both inner calls come from the worker. A flush would wait for the very thread it runs on, so it
// fails, and the inner record is dropped. The target returns that result for the outer record,
// which therefore counts as dropped by the target.
TEST_P(EitherQueue, TheTargetCanNeitherFeedNorFlushItsOwnQueue) {
  target.onWrite = [&](auto&) {
    EXPECT_FAILS(zrtLogSinkFlush(sink.get()), ZERR_STATE,
                 (GetParam() + " log target cannot flush its own queue").c_str());
    return say(sink, "inner");
  };
  say(sink, "a");
  EXPECT_TRUE(zrtLogSinkFlush(sink.get()));
  EXPECT_EQ(isRing() ? ringStats().ReentrantDrops : asyncStats().ReentrantDrops, 1u);
  EXPECT_EQ(isRing() ? ringStats().TargetDropped : asyncStats().DroppedTarget, 1u);
}

// The release happens on the worker, which can't wait for its own end. It still has to deliver
// what is queued, flush, and then free the wrapper by itself.
TEST_P(EitherQueue, TheTargetMayFreeTheLastReference) {
  target.onWrite = [&](auto&) {
    sink.reset();
    return ZLOG_RESULT_WRITTEN;
  };
  target.holdUp(sink);
  say(sink, "a");
  target.letGo();
  // No thread is left to join, so the test watches for the target's release instead.
  await([&] { return target.drops == 1; });
  EXPECT_EQ(target.messages(), (Messages{"held", "a", "(flush)"}));
}

TEST_P(EitherQueue, AFlushCoversWhatItsThreadHasWritten) {
  std::atomic<int> delivered[8] = {};
  target.onWrite = [&](const zlogrecord& record) {
    // The length of a message tells its thread: id 3 sends "xxx". No other thread raises that
    // count, so after its flush each thread must find exactly as many as it has sent.
    ++delivered[record.Message.Size];
    return ZLOG_RESULT_WRITTEN;
  };
  std::vector<std::jthread> threads;
  for (size_t id = 0; id < std::size(delivered); id++) {
    threads.emplace_back([&, id] {
      for (int count = 1; count <= 50; count++) {
        say(sink, std::string(id, 'x'));
        ASSERT_TRUE(zrtLogSinkFlush(sink.get()));
        ASSERT_EQ(delivered[id], count);
      }
    });
  }
  // Joins the writers, which use the sink, before finish gives it up.
  threads.clear();
  finish();
}

TEST_F(Queue, AsyncDropsTheNewestWhenEitherLimitIsReached) {
  async.Capacity = 2;
  async.RecordLimit = async.ByteLimit = 500;
  startAsync();
  target.holdUp(sink);
  // A copy takes 136 bytes and its texts. 136 + 365 is 501, over the record limit, which is an
  // error and not a drop.
  EXPECT_FAILS(say(sink, std::string(365, 'x')) != ZLOG_RESULT_ERROR, ZERR_RANGE,
               "asynchronous log record exceeds the configured byte limit");
  say(sink, "a");
  // 136 + 364 is just 500 and passes the record limit, but with the 137 bytes of "a" it breaks the
  // byte limit. Then "b" fits, and "c" fails on the capacity of 2.
  EXPECT_EQ(say(sink, std::string(364, 'x')), ZLOG_RESULT_DROPPED);
  say(sink, "b");
  EXPECT_EQ(say(sink, "c"), ZLOG_RESULT_DROPPED);
  zlogasyncstats stats = asyncStats();
  // The three enqueued are "held", "a" and "b"; the first has left the queue. The peak is the 137
  // bytes of "a" and of "b".
  EXPECT_EQ(std::tuple(stats.Enqueued, stats.DroppedNewest, stats.Queued, stats.PeakBytes),
            std::tuple(3, 2, 2, 2 * 137));
  EXPECT_EQ(finish(), (Messages{"held", "a", "b", "(flush)"}));
}

TEST_F(Queue, AsyncDropsTheOldestButNeverAFlush) {
  async.Capacity = 2;
  async.Full = ZLOG_ASYNC_DROP_OLDEST;
  startAsync();
  target.holdUp(sink);
  say(sink, "a");
  auto flush = inBackground(zrtLogSinkFlush);
  // The flush takes a place of its own, so with "a" the queue is full.
  await([&] { return asyncStats().Queued == 2; });
  // "b" pushes out "a". Now the oldest entry is the flush, which may not be discarded, so "c" is
  // dropped itself.
  EXPECT_EQ(say(sink, "b"), ZLOG_RESULT_WRITTEN);
  EXPECT_EQ(say(sink, "c"), ZLOG_RESULT_DROPPED);
  EXPECT_EQ(asyncStats().DroppedOldest, 1u);
  EXPECT_EQ(finish(), (Messages{"held", "(flush)", "b", "(flush)"}));
  EXPECT_EQ(flush.get(), "");
}

TEST_F(Queue, AsyncDiscardingReleasesFlushersAndBlockedWriters) {
  async.Capacity = 2;
  async.Full = ZLOG_ASYNC_BLOCK;
  async.Shutdown = ZLOG_ASYNC_DISCARD;
  startAsync();
  target.holdUp(sink);
  say(sink, "a");
  auto flush = inBackground(zrtLogSinkFlush);
  await([&] { return asyncStats().Queued == 2; });
  std::future<std::string> writes[4];
  for (auto& write : writes) {
    write = inBackground([](zlogsink* borrowed) {
      zlogrecord record{};
      return zrtLogSinkSubmit(borrowed, &record) != ZLOG_RESULT_ERROR;
    });
  }
  // "held", "a" and the four writes. A record is counted on entering the sink, before it can
  // block.
  await([&] { return statsOf(zrtLogSinkStats, sink).Submitted == 2 + std::size(writes); });

  zlogsink* closing = sink.release();
  // The closing needs a thread of its own, since it waits for the worker that the target still
  // holds. This is also why `closing` may be used until letGo.
  std::jthread closer(zrtLogSinkFree, closing);
  // These results arrive before the target is let go, so the closing itself must have released the
  // callers.
  EXPECT_EQ(flush.get(), "asynchronous log sink closed before flush");
  for (auto& write : writes) EXPECT_EQ(write.get(), "asynchronous log sink is closed");
  zlogasyncstats stats;
  // Only "a" is counted as discarded, not the flush.
  EXPECT_TRUE(zrtLogAsyncStats(closing, &stats) && stats.Discarded == 1);
  target.letGo();
  closer.join();
  EXPECT_EQ(target.messages(), (Messages{"held", "(flush)"}));
}

// A capacity of 3 is rounded up to 4 slots, and "held" keeps its slot while it is being delivered.
// "123456" is one byte too long, the next three fill the ring, and "d" finds no slot. The texts in
// it are 4 + 5 + 1 + 1 = 11 bytes.
TEST_F(Queue, RingDropsWhatHasNoSlotOrDoesNotFitOne) {
  ring.Capacity = 3;
  ring.RecordLimit = sizeof(zlogrecord) + 5;
  startRing();
  target.holdUp(sink);
  for (cstr message : {"123456", "12345", "b", "c", "d"}) say(sink, message);
  zlogringstats stats = ringStats();
  EXPECT_EQ(
      std::tuple(stats.Oversized, stats.Dropped, stats.Queued, stats.PeakQueued, stats.QueueBytes),
      std::tuple(1, 1, 4, 4, 4 * sizeof(zlogrecord) + 11));
  EXPECT_EQ(finish(), (Messages{"held", "12345", "b", "c", "(flush)"}));
}

// With one slot every record starts a new lap, so its turn goes from 0 to 1 to 2, which is the
// free turn of the next. A wait of 0 yields instead of sleeping, and the longest one must neither
// wrap when it is rounded up nor keep a flush from waking the worker.
TEST_F(Queue, RingOfOneSlotGoesRoundWhateverItsIdleWait) {
  ring.Capacity = 1;
  for (uint64 wait : {uint64{0}, UINT64_MAX}) {
    ring.IdleWait = wait;
    startRing();
    for (int lap = 0; lap < 3; lap++) {
      EXPECT_EQ(say(sink, "a"), ZLOG_RESULT_WRITTEN);
      EXPECT_TRUE(zrtLogSinkFlush(sink.get()));
    }
    EXPECT_EQ(std::tuple(ringStats().Written, ringStats().QueueBytes), std::tuple(3, 0));
  }
}

TEST_F(Queue, RefusesBadConfigurations) {
  SinkPtr far = target.newSink();
  // Each row breaks one rule: no capacity, a record limit below the smallest copy, and a record
  // limit above the byte limit.
  for (auto [capacity, record, bytes] :
       {std::array<size_t, 3>{0, 136, 136}, {1, 135, 136}, {1, 137, 136}}) {
    zlogasyncconfig config{.Capacity = capacity, .RecordLimit = record, .ByteLimit = bytes};
    EXPECT_FAILS(zrtLogAsync(far.get(), &config), ZERR_ARGUMENT,
                 "invalid asynchronous log sink configuration");
  }
  // In turn: capacity below and above its range, a record limit one short of a bare record, and a
  // batch below and above its range.
  for (auto [capacity, record, batch] : {std::array<size_t, 3>{0, 112, 1},
                                         {(1 << 30) + 1, 112, 1},
                                         {1, 111, 1},
                                         {1, 112, 0},
                                         {1, 112, 257}}) {
    zlogringconfig config{.Capacity = capacity, .RecordLimit = record, .Batch = batch};
    EXPECT_FAILS(zrtLogRing(far.get(), &config), ZERR_ARGUMENT,
                 "invalid ring log sink configuration");
  }
  // The configuration has no upper bound for this, so it is the size of all slots together that
  // overflows.
  ring.RecordLimit = SIZE_MAX / 2;
  EXPECT_FAILS(zrtLogRing(far.get(), &ring), ZERR_RANGE, "memory size overflow");
}

}  // namespace
}  // namespace zrt::log
