/*
 * Drives the scheduler and coroutine events through their public calls, from the scheduler's own
 * thread and from others that wake, post, cancel and set. A typical test spawns closures that
 * carry their own expectations, lets them settle into their waits, acts on them and then runs the
 * scheduler to the end. The closures capture locals by reference, so they must have ended before
 * those locals go.
 */
#include <algorithm>
#include <random>

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

// The data is a pointer to the caller's Step, which has to live until the post has run.
void runPosted(zcosched*, ptr step) { runStep(step); }

TEST(Scheduler, TakesTurns) {
  Scheduler scheduler;
  // With nothing alive and nothing posted, a step reports ZWAIT_CLOSED.
  EXPECT_EQ(zrtCoSchedStep(scheduler), ZWAIT_CLOSED);
  std::string log;
  zcoro* last;
  for (char letter : {'a', 'b', 'c'}) {
    last = scheduler.spawn([&, letter] {
      EXPECT_EQ(zrtCoSchedCurrent(), scheduler);
      EXPECT_FAILS(zrtCoSchedRun(scheduler), ZERR_STATE);
      // The sleep of zero sits in the loop's increment, so each letter is followed by a yield.
      for (int turn = 0; turn < 2; ++turn, zrtCoSleep(0)) log += letter;
    });
  }
  EXPECT_EQ(zrtCoSchedAlive(scheduler), 3u);
  EXPECT_FAILS(zrtCoSchedDestroy(scheduler), ZERR_STATE);
  std::thread([&] { EXPECT_FAILS(zrtCoSchedRun(scheduler), ZERR_STATE); }).join();
  while (zrtCoState(last) != ZCORO_DONE) ASSERT_TRUE(zrtCoResume(last));
  EXPECT_TRUE(zrtCoDestroy(last));
  EXPECT_TRUE(zrtCoSchedRun(scheduler));
  // The last coroutine is resumed out of turn until it ends, which gives cc. The other two then
  // alternate, which gives abab.
  EXPECT_EQ(log, "ccabab");
}

TEST(Scheduler, EndsParksInTheOrderOfTheirDeadlines) {
  Scheduler scheduler;
  std::mt19937 random(1);
  std::vector<zdeadline> woken;
  std::vector<zcoro*> early;
  // Starts 50,000 microseconds ahead, so that the coroutines can park before the first deadline
  // passes.
  zdeadline start = zrtDeadlineAfter(50'000);
  bool allParked = false;
  for (int i = 0; i < 100; ++i) {
    // Every third is woken instead, which takes it out of the middle of the heap.
    zdeadline deadline = start + random() % 1000;
    zcoro* coroutine = scheduler.spawn([&, deadline] {
      // A park that ran out before all were parked says nothing about order, so it is not
      // recorded.
      if (zrtCoParkUntil(deadline) != ZWAIT_TIMEOUT || !allParked) return;
      EXPECT_GE(zrtClock(), deadline);
      woken.push_back(deadline);
    });
    if (i % 3 == 0) early.push_back(coroutine);
  }
  scheduler.settle();
  allParked = true;
  for (zcoro* coroutine : early) zrtCoWake(coroutine);
  scheduler.run();
  // The indices 0, 3, up to 99 make 34 early wake-ups, which leaves 66 of 100. Fewer is allowed,
  // for parks that ran out too soon.
  EXPECT_LE(woken.size(), 66u);
  EXPECT_TRUE(std::is_sorted(woken.begin(), woken.end()));
}

TEST(Scheduler, LosesNoWakeUpFromAnotherThread) {
  Scheduler scheduler;
  const int total = rounds(2000, 500'000);
  Counter seen = 0;
  zcoro* sleeper = scheduler.spawn([&] {
    // A lost wake-up shows as a timeout here instead of hanging the test.
    for (; seen < total; ++seen) ASSERT_EQ(zrtCoParkFor(kPatience), ZWAIT_OK);
  });
  std::jthread waker([&] {
    // Waits until the previous wake-up has been seen, because two in a row would merge into one
    // flag and end a single park.
    for (int sent = 0; sent < total; ++sent) {
      while (seen < sent) std::this_thread::yield();
      zrtCoWake(sleeper);
    }
  });
  scheduler.run();
}

TEST(Scheduler, BoundsItsPosts) {
  Scheduler scheduler(2);
  Counter calls = 0;
  // A step from inside a post is refused, since the scheduler is already stepping.
  Step nested = [&] { EXPECT_EQ(zrtCoSchedStep(scheduler), ZWAIT_ERROR); };
  auto post = [&] {
    return zrtCoSchedPostOwned(
        scheduler, [](zcosched*, ptr data) { count(data); }, &calls, count);
  };
  EXPECT_TRUE(post() && zrtCoSchedPost(scheduler, runPosted, &nested));
  EXPECT_FAILS(post(), ZERR_AGAIN);
  EXPECT_FAILS(zrtCoSchedDestroy(scheduler), ZERR_STATE);
  EXPECT_TRUE(zrtCoSchedRun(scheduler));
  // The accepted post counts twice, once in its procedure and once in its cleanup. The refused one
  // adds nothing.
  EXPECT_EQ(calls, 2);
}

TEST(Scheduler, ClosesFromAPostOfAnotherThread) {
  Scheduler scheduler;
  zcoro* parked = scheduler.spawn([] { EXPECT_EQ(zrtCoPark(), ZWAIT_CANCELLED); });
  scheduler.spawn([&] { EXPECT_EQ(zrtCoSleep(kPatience), ZWAIT_CANCELLED); });
  // All three are cancelled in one post before any runs again, so the joiner sees its own
  // cancellation and not the end of its target.
  scheduler.spawn([&] { EXPECT_EQ(zrtCoJoin(parked), ZWAIT_CANCELLED); });
  scheduler.settle();
  EXPECT_FAILS(zrtCoResume(parked), ZERR_STATE);
  // Closing is reserved to the scheduler's thread, so the other thread posts a step that does it.
  Step close = [&] { zrtCoSchedClose(scheduler); };
  std::jthread poster([&] { zrtCoSchedPost(scheduler, runPosted, &close); });
  scheduler.run();
  EXPECT_FAILS(scheduler.spawn([] {}), ZERR_CLOSED);
  EXPECT_FAILS(zrtCoSchedPost(scheduler, runPosted, &close), ZERR_CLOSED);
}

TEST(Scheduler, ClosesFromAWatchOnTheTokenOfItsCoroutines) {
  Scheduler scheduler;
  CancelPtr shutdown(zrtCancelCreate());
  zcoroargs args{.Cancel = shutdown.get()};
  scheduler.spawn([] { EXPECT_EQ(zrtCoPark(), ZWAIT_CANCELLED); }, &args);
  scheduler.settle();
  // Runs inside the cancel request: the coroutine is cancelled and finishes while its token's
  // request is still being delivered.
  OnCancel drain(shutdown.get(), [&] {
    zrtCoSchedClose(scheduler);
    scheduler.settle();
    EXPECT_EQ(zrtCoSchedAlive(scheduler), 0u);
  });
  zrtCancelRequest(shutdown.get());
}

TEST(Scheduler, Joins) {
  Scheduler scheduler;
  zcoro *first, *second, *unstarted;
  Counter finalized = 0;
  zcoroargs args{.Finalize = [](zcoroterm, ptr, const zerror*, ptr data) { count(data); },
                 .FinalizeData = &finalized};
  first = scheduler.spawn([&] {
    // A join that times out at once must also leave the target's list of joiners, or the second
    // join would enter it twice.
    EXPECT_EQ(zrtCoJoinFor(second, 0), ZWAIT_TIMEOUT);
    zrtCoWake(first);
    EXPECT_EQ(zrtCoJoin(second), ZWAIT_OK);
    EXPECT_EQ(zrtCoState(second), ZCORO_DONE);
    // The timeout is zero, yet the result is ZWAIT_OK, because a pending wake-up is taken before
    // the deadline is looked at.
    EXPECT_EQ(zrtCoParkFor(0), ZWAIT_OK);  // The join left the wake-up alone.
  });
  second = scheduler.spawn([&] {
    // First is waiting for second at this point, so joining it would close a cycle of two; joining
    // itself would be a cycle of one.
    for (zcoro* cycle : {first, second}) {
      EXPECT_EQ(zrtCoJoin(cycle), ZWAIT_ERROR);
      EXPECT_ERROR(ZERR_STATE);
    }
    EXPECT_EQ(zrtCoJoin(unstarted), ZWAIT_CLOSED);
  });
  // Spawned ahead of the coroutine it destroys, so it gets its turn while that one has not
  // started.
  scheduler.spawn([&] { EXPECT_TRUE(zrtCoDestroy(unstarted)); });
  unstarted = scheduler.spawn([] { ADD_FAILURE(); }, &args);
  scheduler.run();
  // The finalizer runs once even though the body never did.
  EXPECT_EQ(finalized, 1);
}

TEST(Scheduler, AwaitsFutures) {
  Scheduler scheduler;
  Pair late, never;
  EXPECT_EQ(zrtFutureAwait(late.f()), ZWAIT_ERROR);
  EXPECT_ERROR(ZERR_STATE);
  zcoro* waiting = scheduler.spawn([&] {
    EXPECT_EQ(zrtFutureAwait(late.f()), ZWAIT_OK);
    EXPECT_EQ(zrtFutureValue(late.f()), item(1));
    EXPECT_EQ(zrtFutureAwaitFor(never.f(), 100), ZWAIT_TIMEOUT);
  });
  zcoro* cancelled =
      scheduler.spawn([&] { EXPECT_EQ(zrtFutureAwait(never.f()), ZWAIT_CANCELLED); });
  scheduler.settle();
  // A stray wake-up must not end the await: the closure still expects ZWAIT_OK together with the
  // value.
  zrtCoWake(waiting);
  scheduler.settle();
  std::jthread other([&] {
    zrtPromiseResolve(late.p(), item(1));
    zrtCoCancel(cancelled);
  });
  scheduler.run();
  // One await timed out and another was cancelled, and neither may pass a request on to the
  // future.
  EXPECT_FALSE(never.asked());
}

TEST(CoroutineEvent, HandsEachSignalToTheOldestWaiter) {
  Scheduler scheduler;
  zcoevent* event = zrtCoEventCreate(false, false);
  std::string log;
  std::vector<zcoro*> waiters;
  for (char letter : {'a', 'b', 'c'}) {
    waiters.push_back(
        scheduler.spawn([&, letter] { log += zrtCoEventAwait(event) == ZWAIT_OK ? letter : '-'; }));
  }
  scheduler.settle();
  EXPECT_FAILS(zrtCoEventDestroy(event), ZERR_STATE);
  // A wake-up is not a signal, so this waiter goes on waiting and gets its letter into the log
  // later.
  zrtCoWake(waiters[2]);
  zrtCoCancel(waiters[1]);
  scheduler.settle();
  // Its turn comes after the set, but the signal has already been handed to the oldest waiter and
  // is not there to take.
  scheduler.spawn([&] { EXPECT_EQ(zrtCoEventTryAwait(event), ZWAIT_TIMEOUT); });
  zrtCoEventSet(event);
  zrtCoCancel(waiters[0]);  // Too late: it has the signal.
  scheduler.settle();
  EXPECT_EQ(log, "-a");

  zrtCoEventSet(event);
  // The first set goes to the remaining waiter. The second finds none and is kept for the try
  // below, after which the event is unset again.
  zrtCoEventSet(event);
  scheduler.spawn([&] {
    EXPECT_EQ(zrtCoEventTryAwait(event), ZWAIT_OK);
    EXPECT_EQ(zrtCoEventAwaitFor(event, 100), ZWAIT_TIMEOUT);
  });
  scheduler.run();
  EXPECT_EQ(log, "-ac");
  EXPECT_TRUE(zrtCoEventDestroy(event));
}

TEST(CoroutineEvent, StaysSetUntilAManualReset) {
  Scheduler scheduler;
  zcoevent event;
  zrtCoEventInit(&event, true, false);
  for (int i = 0; i < 3; ++i) {
    scheduler.spawn([&] {
      EXPECT_EQ(zrtCoEventAwait(&event), ZWAIT_OK);
      // The event is still set after the await, so one set lets all three through both calls.
      EXPECT_EQ(zrtCoEventTryAwait(&event), ZWAIT_OK);
    });
  }
  scheduler.settle();
  std::jthread setter([&] { zrtCoEventSet(&event); });
  scheduler.run();
  zrtCoEventReset(&event);
  scheduler.spawn([&] { EXPECT_EQ(zrtCoEventTryAwait(&event), ZWAIT_TIMEOUT); });
  scheduler.run();
  EXPECT_TRUE(zrtCoEventUnit(&event));
  // Once taken down, the event refuses to be set.
  EXPECT_FAILS(zrtCoEventSet(&event), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::test
