/*
 * Checks that tasks sent to engine workers run on the right one, at once or after a delay, and
 * that cancelling or stopping ends the waiting ones. `runs` counts calls of the task procedure and
 * `freed` counts calls of the argument destructor, so each test can tell whether a task ran and
 * whether its data was given up exactly once.
 */
#include "zrt/net/tcp/tcp_testing.h"
#include "zrt/task_net.h"

namespace zrt::test {
namespace {

using async::FuturePtr;

class NetTasks : public testing::Test {
 protected:
  static ztaskoutcome tellWorker(znetworker* worker, zcancel*, ptr runs, ztaskvalue* value) {
    count(runs);
    // Null tells the test that the procedure ran on the wrong thread.
    value->Value = zrtNetWorkerIsCurrent(worker) ? worker : nullptr;
    return ZTASK_SUCCESS;
  }
  FuturePtr after(uint64 timeout) {
    return FuturePtr(zrtTaskNetAfter(engine, 1, tellWorker, &runs, &args, timeout));
  }

  // Declared first and so destroyed last, after the engine and the counters.
  ExpectNoLeaks noLeaks;
  Counter runs = 0, freed = 0;
  ztaskargs args{nullptr, countContext, &freed};
  Engine engine{2};
};

TEST_F(NetTasks, RunOnTheirWorkerAtOnceOrLaterAndInGroups) {
  Handle<ztaskgroup, zrtTaskGroupDestroy> group(zrtTaskGroupCreate(nullptr));
  zdeadline due = zrtDeadlineAfter(2000);
  // With two workers, affinity 3 lands on worker 1, as 3 mod 2 is 1.
  FuturePtr now(zrtTaskGroupNet(group.get(), engine, 3, tellWorker, &runs, &args));
  FuturePtr later(zrtTaskGroupNetUntil(group.get(), engine, 0, tellWorker, &runs, &args, due));
  ASSERT_EQ(zrtTaskGroupWaitFor(group.get(), kPatience), ZWAIT_OK);
  EXPECT_TRUE(zrtDeadlineExpired(due));
  EXPECT_EQ(zrtFutureValue(now.get()), zrtNetEngineWorker(engine, 1));
  EXPECT_EQ(zrtFutureValue(later.get()), zrtNetEngineWorker(engine, 0));
  EXPECT_EQ(freed, 2);
}

TEST_F(NetTasks, ACancelEndsOneBeforeItsTimeEvenIfItRacesTheStart) {
  FuturePtr future = after(10 * kPatience);
  zrtFutureCancel(future.get());
  EXPECT_EQ(endOf(future.get()), ZFUTURE_CANCELLED);
  for (int round = 0; round < 200; round++) {
    async::CancelPtr parent(args.Cancel = zrtCancelCreate());
    // The request may come before, during or after the start, and the outcome must be the same.
    race({[&] { future = after(10 * kPatience); }, [&] { zrtCancelRequest(parent.get()); }});
    ASSERT_EQ(endOf(future.get()), ZFUTURE_CANCELLED);
  }
  EXPECT_EQ(runs, 0);
  // One from the first cancel and 200 from the rounds.
  EXPECT_EQ(freed, 201);
}

TEST_F(NetTasks, ACancelEndsOneAlsoWhenTheWorkersQueueIsFull) {
  FuturePtr future = after(10 * kPatience);
  // Running on worker 1 itself keeps it from draining the queue that the loop fills.
  engine.run(
      [&] {
        while (zrtNetEnginePost(
            engine, 1, [](znetworker*, ptr) {}, nullptr)) {
        }
        EXPECT_ERROR(ZERR_AGAIN);
        zrtFutureCancel(future.get());
      },
      1);
  EXPECT_EQ(endOf(future.get()), ZFUTURE_CANCELLED);
  EXPECT_EQ(freed, 1);
}

TEST_F(NetTasks, AStopFailsThoseThatWaitAndARefusalLeavesTheDataAlone) {
  EXPECT_FAILS(after(UINT64_MAX), ZERR_ARGUMENT);
  FuturePtr future = after(10 * kPatience);
  ASSERT_TRUE(zrtNetEngineStop(engine));
  EXPECT_STREQ(zrtErrorMessage(zrtFutureError(future.get())),
               "network engine stopped before the task deadline");
  EXPECT_FAILS(zrtTaskNet(engine, 0, tellWorker, &runs, &args), ZERR_CLOSED);
  EXPECT_FAILS(after(0), ZERR_CLOSED);
  EXPECT_EQ(runs, 0);
  // Only the accepted task gave up its data; the three refused calls left theirs to the caller.
  EXPECT_EQ(freed, 1);
}

}  // namespace
}  // namespace zrt::test
