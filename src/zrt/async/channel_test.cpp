/*
 * Checks channels with and without a ring, selects and coroutine waits through the public calls.
 * The first tests follow single results step by step; later ones let threads and coroutines
 * contend and check that no item or wake-up is lost. Chan keeps a channel for a test's scope and
 * can hold a thread back until another one is blocked, so races act at a known point. Tests that
 * hunt for lost wake-ups give their waits a deadline, so a miss shows as a failure instead of a
 * hang.
 */
#include "zrt/channel.h"

#include <algorithm>
#include <random>

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

class Chan {
 public:
  explicit Chan(size_t capacity = 0) { EXPECT_TRUE(zrtChannelInit(&channel_, capacity)); }
  // Fails the test if somebody still waits on the channel at the end of its scope.
  ~Chan() { EXPECT_TRUE(zrtChannelUnit(&channel_)); }
  operator zchannel*() { return &channel_; }

  // For an empty channel, which refuses a reset only while somebody waits on it.
  void awaitWaiter() {
    // While nobody waits the reset succeeds, and an empty, open channel stays as it was. Queued
    // items would make it fail too, and this would return too early.
    EXPECT_TRUE(eventually([&] { return !zrtChannelReset(&channel_); }));
    EXPECT_ERROR(ZERR_AGAIN);
  }

 private:
  zchannel channel_;
};

auto fields(zchannelselectresult result) {
  return std::tuple(result.Wait, result.Index, result.Result);
}
auto chose(size_t index, zchannelresult result = ZCHANNEL_OK) {
  return fields({ZWAIT_OK, index, result});
}
auto choseNone(zwaitresult reason) {
  return fields({reason, ZCHANNEL_SELECT_NONE, ZCHANNEL_ERROR});
}

TEST(Channel, QueuesInOrderAndEmptiesAfterAClose) {
  zchannel channel;
  ptr ring[3], got;
  ASSERT_TRUE(zrtChannelInitBuffer(&channel, ring, 3));
  EXPECT_EQ(zrtChannelRecvFor(&channel, &got, 100), ZWAIT_TIMEOUT);
  for (uintptr_t i = 0; i < 3; ++i) EXPECT_EQ(zrtChannelTrySend(&channel, item(i)), ZCHANNEL_OK);
  for (uintptr_t i = 0; i < 5; ++i) {
    // Five rounds on three places make the ring wrap. Round i takes item i and adds item i + 3, so
    // items 5, 6 and 7 are left at the end.
    EXPECT_EQ(zrtChannelTrySend(&channel, item(9)), ZCHANNEL_FULL);
    EXPECT_TRUE(zrtChannelTryRecv(&channel, &got) == ZCHANNEL_OK && got == item(i));
    EXPECT_EQ(zrtChannelSendFor(&channel, item(i + 3), 0), ZWAIT_OK);
  }
  zrtChannelClose(&channel);
  EXPECT_EQ(zrtChannelSend(&channel, item(9)), ZWAIT_CLOSED);
  EXPECT_FAILS(zrtChannelReset(&channel), ZERR_AGAIN);
  EXPECT_TRUE(zrtChannelRecv(&channel, &got) == ZWAIT_OK && got == item(5));
  EXPECT_FALSE(zrtChannelIsDrained(&channel));
  auto look = [](ptr drained, ptr from) {
    // Each item has left the count when it is handed over: 6 with one remaining, then 7 with none.
    // Asking for the count also shows that the callback may call into the channel.
    EXPECT_EQ(number(drained) + zrtChannelCount(static_cast<zchannel*>(from)), 7u);
  };
  EXPECT_EQ(zrtChannelDrain(&channel, look, &channel), 2u);
  EXPECT_TRUE(zrtChannelTryRecv(&channel, &got) == ZCHANNEL_CLOSED && !got);
  EXPECT_TRUE(zrtChannelIsDrained(&channel) && zrtChannelReset(&channel));
  EXPECT_EQ(zrtChannelTryRecv(&channel, &got), ZCHANNEL_EMPTY);

  EXPECT_EQ(zrtChannelTryRecv(&channel, &ring[1]), ZCHANNEL_ERROR);
  EXPECT_ERROR(ZERR_ARGUMENT);
  EXPECT_TRUE(zrtChannelUnit(&channel));
  EXPECT_FAILS(zrtChannelCapacity(&channel), ZERR_STATE);
  EXPECT_FAILS(zrtChannelInitBuffer(&channel, ring, 0), ZERR_ARGUMENT);
  // 2^61 pointers of 8 bytes come to 2^64 bytes, one more than the largest size_t.
  EXPECT_FAILS(zrtChannelCreate(size_t{1} << 61), ZERR_RANGE, "memory size overflow");
}

TEST(Channel, WithoutCapacityNeedsBothSides) {
  Chan channel;
  ptr got;
  EXPECT_EQ(zrtChannelTrySend(channel, item(1)), ZCHANNEL_FULL);
  EXPECT_EQ(zrtChannelSendFor(channel, item(1), 100), ZWAIT_TIMEOUT);
  // The send that timed out must have taken its offer back, or its item would turn up here.
  EXPECT_EQ(zrtChannelTryRecv(channel, &got), ZCHANNEL_EMPTY);
  race({[&] { EXPECT_TRUE(zrtChannelRecv(channel, &got) == ZWAIT_OK && got == item(2)); },
        [&] {
          channel.awaitWaiter();
          EXPECT_FAILS(zrtChannelUnit(channel), ZERR_STATE);
          EXPECT_EQ(zrtChannelTrySend(channel, item(2)), ZCHANNEL_OK);
        }});
  race({[&] { EXPECT_EQ(zrtChannelSend(channel, item(3)), ZWAIT_OK); },
        [&] {
          channel.awaitWaiter();
          // Without a ring, draining takes the item straight from the waiting sender, whose send
          // then succeeds.
          EXPECT_EQ(zrtChannelDrain(channel, nullptr, nullptr), 1u);
        }});
  race({[&] { EXPECT_EQ(zrtChannelSend(channel, item(4)), ZWAIT_CLOSED); },
        [&] {
          channel.awaitWaiter();
          zrtChannelClose(channel);
          EXPECT_EQ(zrtChannelTryRecv(channel, &got), ZCHANNEL_CLOSED);
        }});
}

TEST(Channel, CancelsOnlyWhatWouldWait) {
  Chan channel(1);
  CancelPtr token(zrtCancelCreate());
  ptr got;
  race({[&] {
          EXPECT_EQ(zrtChannelRecvForCancel(channel, &got, kPatience, token.get()),
                    ZWAIT_CANCELLED);
        },
        [&] { channel.awaitWaiter(), zrtCancelRequest(token.get()); }});
  // The token stays cancelled from here on. The ring has room for the first send, which goes
  // through; the second would have to wait and is refused.
  EXPECT_EQ(zrtChannelSendCancel(channel, item(1), token.get()), ZWAIT_OK);
  EXPECT_EQ(zrtChannelSendCancel(channel, item(2), token.get()), ZWAIT_CANCELLED);
  EXPECT_EQ(zrtChannelRecvCancel(channel, &got, token.get()), ZWAIT_OK);
}

TEST(Select, ChoosesOneCaseFairly) {
  Chan full(1), closed, meeting;
  ptr got = item(9), untouched = item(9);
  zrtChannelTrySend(full, item(1));
  zrtChannelClose(closed);
  // Cases 1 and 2 are both ends of one channel without a ring. A select must not meet itself, so
  // neither becomes ready and `untouched` keeps its item.
  zchannelcase cases[] = {zrtChannelCaseSend(full, item(2)), zrtChannelCaseSend(meeting, item(2)),
                          zrtChannelCaseRecv(meeting, &untouched), zrtChannelCaseRecv(closed, &got),
                          zrtChannelCaseSend(closed, item(2))};
  EXPECT_EQ(fields(zrtChannelSelectTry(cases, 3)), choseNone(ZWAIT_TIMEOUT));
  EXPECT_EQ(fields(zrtChannelSelectFor(cases, 3, 100)), choseNone(ZWAIT_TIMEOUT));
  EXPECT_EQ(fields(zrtChannelSelect(cases, 4)), chose(3, ZCHANNEL_CLOSED));
  EXPECT_TRUE(!got && untouched == item(9));
  // Both cases are ready, as their channel is closed. The start moves on by one with each select,
  // so the second call has to pick the other one.
  size_t first = zrtChannelSelectTry(cases + 3, 2).Index;
  EXPECT_EQ(zrtChannelSelectTry(cases + 3, 2).Index, 1 - first);

  zchannel* other = full;
  // An unknown operation, an output inside the case array, an output inside the record of the
  // other case's channel, and a null channel.
  for (zchannelcase bad : {zchannelcase{closed, static_cast<zchannelop>(2)},
                           zrtChannelCaseRecv(closed, &cases[0].Value),
                           zrtChannelCaseRecv(closed, reinterpret_cast<ptr*>(other) + 40),
                           zrtChannelCaseSend(nullptr, nullptr)}) {
    cases[1] = bad;
    EXPECT_EQ(fields(zrtChannelSelect(cases, 2)), choseNone(ZWAIT_ERROR));
    EXPECT_ERROR(ZERR_ARGUMENT);
  }
}

TEST(Select, OppositeSelectsAlwaysMeet) {
  Chan x, y;
  const size_t meetings = rounds(5000, 1'000'000);
  auto side = [&](bool sending) -> Step {
    return [&, sending] {
      for (size_t i = 0; i < meetings; ++i) {
        ptr got = item(i);
        zchannelop operation = sending ? ZCHANNEL_OP_SEND : ZCHANNEL_OP_RECV;
        zchannelcase cases[] = {{x, operation, item(i), &got}, {y, operation, item(i), &got}};
        zdeadline deadline = zrtDeadlineAfter(kPatience);
        ASSERT_EQ(zrtChannelSelectUntil(cases, 2, deadline).Wait, ZWAIT_OK);
        // A select tries once more after its deadline, so a missed wake-up could still end in OK.
        // The expired deadline gives it away.
        ASSERT_FALSE(zrtDeadlineExpired(deadline));
        ASSERT_EQ(got, item(i));
      }
    };
  };
  race({side(true), side(false)});
}

TEST(ChannelAwait, PassesOnAWakeUpThatItDoesNotUse) {
  Scheduler scheduler;
  Chan channel(1);
  ptr got = nullptr;
  EXPECT_EQ(zrtChannelRecvAwait(channel, &got), ZWAIT_ERROR);
  EXPECT_ERROR(ZERR_STATE);
  zcoro* first =
      scheduler.spawn([&] { EXPECT_EQ(zrtChannelRecvAwait(channel, &got), ZWAIT_CANCELLED); });
  scheduler.spawn([&] { EXPECT_EQ(zrtChannelRecvAwait(channel, &got), ZWAIT_OK); });
  scheduler.settle();
  // The item wakes the first coroutine, which is cancelled before it gets to run. It has to pass
  // the wake-up on, or the second would sleep beside a full ring.
  zrtChannelTrySend(channel, item(1));
  zrtCoCancel(first);
  scheduler.settle();
  EXPECT_EQ(got, item(1));
}

TEST(ChannelAwait, IsNotHeldUpByAnIdleScheduler) {
  Scheduler idle, busy;
  Chan channel(1);
  ptr got = nullptr;
  idle.spawn([&] { EXPECT_EQ(zrtChannelRecvAwait(channel, &got), ZWAIT_CLOSED); });
  busy.spawn([&] { EXPECT_EQ(zrtChannelRecvAwait(channel, &got), ZWAIT_OK); });
  idle.settle();
  busy.settle();
  // Only `busy` runs after this. If the send woke the wait of `idle` alone, the item would lie
  // there with nobody to take it.
  zrtChannelTrySend(channel, item(1));
  busy.settle();
  EXPECT_EQ(got, item(1));
  zrtChannelClose(channel);
  idle.run();
}

// Threads and coroutines pick at random among plain calls, selects of up to ten cases and short
// deadlines. Every item must arrive exactly once.
TEST(Select, LosesAndRepeatsNothing) {
  Chan channels[] = {Chan(0), Chan(0), Chan(1), Chan(3)};
  // The senders are two threads and one coroutine in each of two schedulers.
  const size_t each = rounds(500, 200'000), senders = 4;
  std::vector<Counter> arrivals(each * senders);
  std::atomic<size_t> nextItem = 0, sendersLeft = senders;
  std::atomic<unsigned> seed = 0;

  auto transfer = [&](std::mt19937& random, zchannelop operation, ptr* value) {
    // About half of the calls have one case. Nine or ten exceed the eight offers that Select keeps
    // on the stack, and a channel may be drawn more than once.
    std::vector<zchannelcase> cases(random() % 2 ? 1 : 1 + random() % 10);
    for (zchannelcase& one : cases) one = {channels[random() % 4], operation, *value, value};
    uint64 timeout = random() % 200;
    if (!zrtCoCurrent() && cases.size() == 1) {
      return ZWAIT_OK == (operation == ZCHANNEL_OP_SEND
                              ? zrtChannelSendFor(cases[0].Channel, *value, timeout)
                              : zrtChannelRecvFor(cases[0].Channel, value, timeout));
    }
    auto select = zrtCoCurrent() ? zrtChannelSelectAwaitFor : zrtChannelSelectFor;
    return select(cases.data(), cases.size(), timeout).Result == ZCHANNEL_OK;
  };
  Step send = [&] {
    std::mt19937 random(++seed);
    for (size_t i = 0; i < each; ++i) {
      // Retries the same item until it is accepted, so a send that reported failure after
      // delivering would make it arrive twice.
      for (ptr value = item(nextItem++); !transfer(random, ZCHANNEL_OP_SEND, &value);) continue;
    }
    --sendersLeft;
  };
  Step receive = [&] {
    std::mt19937 random(++seed);
    for (ptr value = nullptr; sendersLeft > 0;) {
      if (transfer(random, ZCHANNEL_OP_RECV, &value)) ++arrivals[number(value)];
    }
  };
  Step coroutines = [&] {
    Scheduler scheduler;
    for (const Step& body : {send, receive, receive}) scheduler.spawn(body);
    scheduler.run();
  };
  race({send, send, receive, receive, coroutines, coroutines});
  for (Chan& channel : channels) {
    // The receivers stop once the last sender is done, which can leave up to four items in the
    // rings of 1 and 3.
    for (ptr value; zrtChannelTryRecv(channel, &value) == ZCHANNEL_OK;) ++arrivals[number(value)];
  }
  EXPECT_EQ(size_t(std::count(arrivals.begin(), arrivals.end(), 1)), arrivals.size());
}

TEST(Channel, WakesEveryBlockedSenderAndReceiver) {
  for (size_t capacity : {0, 1, 4}) {
    Chan channel(capacity);
    const size_t each = rounds(1000, 200'000);
    auto side = [&](auto transfer) -> Step {
      return [&, transfer] {
        zdeadline deadline = zrtDeadlineAfter(kPatience * 5);
        // Three senders and three receivers move the same number of items, so all can finish
        // unless a wake-up is lost.
        for (size_t i = 0; i < each; ++i) ASSERT_EQ(transfer(deadline), ZWAIT_OK);
        EXPECT_FALSE(zrtDeadlineExpired(deadline));
      };
    };
    Step send = side([&](zdeadline deadline) { return zrtChannelSendUntil(channel, 0, deadline); });
    Step receive = side([&](zdeadline deadline) {
      ptr got;
      return zrtChannelRecvUntil(channel, &got, deadline);
    });
    race({send, send, send, receive, receive, receive});
  }
}

}  // namespace
}  // namespace zrt::test
