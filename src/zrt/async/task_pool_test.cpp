/*
 * Checks how a pool admits, refuses, cancels and reclaims work when its queue is tight. The
 * fixture's cases keep the single worker busy with a blocking task, so a queued task stays put
 * until the blocker is cancelled, and room and order can be predicted. Counters passed as task
 * data and as free context show whether a procedure ran and whether its data was given up. The
 * other cases make their own pools, for calls from inside a worker and for many submitters at
 * once.
 */
#include "zrt/async/task_pool.h"

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using namespace async;

// One worker, which is busy until `blocker` is cancelled, and a queue for one task.
struct BusyPool : testing::Test {
  BusyPool() {
    // Until the worker has taken the blocker, it fills the one place in the queue, and a test's
    // first submission would be refused.
    EXPECT_TRUE(eventually([&] { return statsOf(pool).Running == 1; }));
  }
  // Members are destroyed after this body, the pool before the token and the counters that its
  // tasks refer to. The blocker ends only by cancellation, so without this the pool could not
  // drain.
  ~BusyPool() { zrtFutureCancel(blocker.get()); }

  FuturePtr submit(zcancel* parent = nullptr) {
    ztaskargs args{parent, countContext, &freed};
    return FuturePtr(zrtTaskSubmit(pool.get(), countTask, &ran, &args));
  }
  // A request on `parent` cancels the task itself, while one on `cancel` only makes the submitter
  // give up.
  FuturePtr submitWaiting(uint64 timeout, zcancel* parent = nullptr, zcancel* cancel = nullptr) {
    ztaskargs args{parent, countContext, &freed};
    return FuturePtr(zrtTaskSubmitUntilCancel(pool.get(), countTask, &ran, &args,
                                              zrtDeadlineAfter(timeout), cancel));
  }

  Counter ran = 0, freed = 0;
  CancelPtr token{zrtCancelCreate()};
  PoolPtr pool = makePool(1, 1);
  FuturePtr blocker{zrtTaskSubmit(pool.get(), blockUntilCancelled, nullptr, nullptr)};
};

TEST_F(BusyPool, RefusesWithoutTakingTheData) {
  // A timeout of 0 still succeeds, since room is looked for before the deadline is.
  FuturePtr queued = submitWaiting(0);
  ASSERT_TRUE(queued);
  EXPECT_FAILS(submit(), ZERR_AGAIN);
  EXPECT_FAILS(submitWaiting(100), ZERR_TIMEOUT);
  race({[&] { EXPECT_FAILS(submitWaiting(kPatience, nullptr, token.get()), ZERR_CANCELLED); },
        [&] { zrtSleep(2), zrtCancelRequest(token.get()); }});
  // The pool is still open, and a wait for it is refused until it has been closed.
  EXPECT_EQ(zrtTaskPoolWait(pool.get()), ZWAIT_ERROR);
  EXPECT_ERROR(ZERR_STATE);
  race({[&] { EXPECT_FAILS(submitWaiting(kPatience), ZERR_CLOSED); },
        [&] { zrtSleep(2), zrtTaskPoolClose(pool.get()); }});
  EXPECT_EQ(freed, 0);
  // AGAIN, TIMEOUT, CANCELLED and CLOSED, one each. The queued task has not run yet, so no data
  // has been freed either.
  EXPECT_EQ(statsOf(pool).Rejected, 4u);

  EXPECT_EQ(zrtTaskPoolWaitFor(pool.get(), 100), ZWAIT_TIMEOUT);
  EXPECT_EQ(zrtTaskPoolWaitUntilCancel(pool.get(), ZRT_DEADLINE_NEVER, token.get()),
            ZWAIT_CANCELLED);
  zrtFutureCancel(blocker.get());
  EXPECT_EQ(zrtTaskPoolWaitFor(pool.get(), kPatience), ZWAIT_OK);
  EXPECT_EQ(ran, 1);
}

TEST_F(BusyPool, NeedsNoRoomForCancelledTasks) {
  FuturePtr purged = submit();
  EXPECT_FAILS(submit(), ZERR_AGAIN);
  zrtFutureCancel(purged.get());
  // The queue is full, but the cancelled task in it is purged to make room for this one.
  FuturePtr queued = submit(), waiting;
  ASSERT_TRUE(queued);
  race({[&] { waiting = submitWaiting(kPatience, token.get()); },
        [&] { zrtSleep(2), zrtCancelRequest(token.get()); }});
  for (zfuture* future : {purged.get(), waiting.get()}) {
    EXPECT_EQ(zrtFutureState(future), ZFUTURE_CANCELLED);
  }
  ztaskpoolstats stats = statsOf(pool);
  // Submitted are the blocker, `purged`, `queued` and `waiting`. The refused submission is not
  // among them.
  EXPECT_EQ(std::tuple(stats.Submitted, stats.Queued, stats.Cancelled), std::tuple(4, 1, 2));
  EXPECT_EQ(freed, 2);
}

TEST_F(BusyPool, CancelsQueuedAndRunningTasks) {
  FuturePtr queued = submit();
  zrtTaskPoolCancel(pool.get());
  // The queued task has ended by the time the call returns. The running one ends when its
  // procedure does, so its state is checked after the wait.
  EXPECT_EQ(zrtFutureState(queued.get()), ZFUTURE_CANCELLED);
  EXPECT_EQ(zrtTaskPoolWaitFor(pool.get(), kPatience), ZWAIT_OK);
  EXPECT_EQ(zrtFutureState(blocker.get()), ZFUTURE_CANCELLED);
  EXPECT_TRUE(ran == 0 && freed == 1 && statsOf(pool).Cancelling);
}

TEST_F(BusyPool, ReclaimsResourcesFirstEvenWhenClosed) {
  FuturePtr queued = submit();
  ASSERT_TRUE(acquirePoolResource(pool.get()));
  EXPECT_FAILS(zrtTaskPoolDestroy(pool.get()), ZERR_STATE);
  zrtTaskPoolClose(pool.get());
  Step reclaim = [&] { ran = 10 * (ran + 1); };
  ReclaimJob job{runStep, &reclaim};
  // The job and its step are on this stack, so they must stay until the destruction below has
  // waited for them.
  reclaimPoolResource(pool.get(), &job);
  zrtFutureCancel(blocker.get());
  EXPECT_TRUE(zrtTaskPoolDestroy(pool.release()));
  // The job makes 10 * (0 + 1) = 10 and the queued task adds 1. The other order would give 10 * (1
  // + 1) = 20.
  EXPECT_EQ(ran, 11);
}

TEST(TaskPool, NeverLetsAWorkerWaitForItself) {
  Counter ran = 0;
  PoolPtr pool = makePool(1, 1);
  TaskBody body = [&](zcancel*, ztaskvalue*) {
    EXPECT_TRUE(FuturePtr(zrtTaskSubmitWait(pool.get(), countTask, &ran, nullptr)));
    // The queue's one place is taken, and only this worker could empty it, so waiting here would
    // never end.
    EXPECT_FAILS(zrtTaskSubmitWait(pool.get(), countTask, &ran, nullptr), ZERR_STATE);
    EXPECT_FAILS(zrtTaskPoolDestroy(pool.get()), ZERR_STATE);
    zrtTaskPoolClose(pool.get());
    EXPECT_EQ(zrtTaskPoolWait(pool.get()), ZWAIT_ERROR);
    return ZTASK_SUCCESS;
  };
  endOf(FuturePtr(zrtTaskSubmit(pool.get(), runBody, &body, nullptr)).get());
  EXPECT_FAILS(makePool(ZRT_TASK_POOL_THREAD_LIMIT + 1), ZERR_ARGUMENT);
}

TEST(TaskPool, EndsEveryTaskOnceUnderPressure) {
  Counter ran = 0, freed = 0;
  // Four submitters against three workers and two places make submitters wait for room.
  PoolPtr pool = makePool(3, 2);
  const int each = rounds(1000, 300'000);
  Step submitter = [&] {
    ztaskargs args{nullptr, countContext, &freed};
    for (int i = 0; i < each; ++i) {
      FuturePtr future(zrtTaskSubmitFor(pool.get(), countTask, &ran, &args, kPatience));
      ASSERT_TRUE(future);
      // The request may find the task queued, running or finished, so the totals below are
      // compared with each other and not with fixed numbers.
      if (i % 3 == 0) zrtFutureCancel(future.get());
      if (i % 50 == 0) endOf(future.get());
    }
  };
  race({submitter, submitter, submitter, submitter});
  zrtTaskPoolClose(pool.get());
  ASSERT_EQ(zrtTaskPoolWaitFor(pool.get(), kPatience), ZWAIT_OK);
  ztaskpoolstats stats = statsOf(pool);
  EXPECT_EQ(freed, 4 * each);
  EXPECT_EQ(stats.Succeeded, uint64(ran));
  EXPECT_EQ(stats.Succeeded + stats.Cancelled, uint64(freed));
}

}  // namespace
}  // namespace zrt::test
