/*
 * Checks which job runs next, how full queues refuse work, and that a drained executor has neither
 * lost a job nor freed one twice. Most of the checks compare counters kept by the jobs with the
 * statistics read after a close and a wait. Latches hold workers in place where the order matters,
 * while the last two tests let threads race and then test what must hold whoever wins.
 */
#include "zrt/executor.h"

#include <latch>

#include "testing/async_testing.h"

namespace zrt::test {
namespace {

using ExecutorPtr = Handle<zexecutor, zrtExecutorDestroy>;

ExecutorPtr makeExecutor(uint32 threads, size_t queueLimit = 0) {
  zexecutorconfig config{threads, queueLimit};
  return ExecutorPtr(zrtExecutorCreate(&config));
}

// The figures are final here: nothing more is accepted and each job has been booked.
zexecutorstats drain(const ExecutorPtr& executor) {
  zrtExecutorClose(executor.get());
  EXPECT_EQ(zrtExecutorWaitFor(executor.get(), kPatience), ZWAIT_OK);
  zexecutorstats stats;
  zrtExecutorGet(executor.get(), &stats);
  return stats;
}

TEST(Executor, RunsOwnJobsNewestFirstAndStealsTheOldest) {
  for (uint32 threads : {1, 2}) {
    ExecutorPtr executor = makeExecutor(threads);
    std::string log;
    std::latch ran(3);
    auto logs = [&](char letter) -> Step {
      return [&, letter] {
        EXPECT_EQ(zrtGetError(), nullptr);
        EXPECT_FAILS(zrtExecutorDestroy(executor.get()), ZERR_STATE);
        fail(ZERR_IO);
        log += letter;
        ran.count_down();
      };
    };
    Step jobs[] = {logs('a'), logs('b'), logs('c')};
    Step parent = [&] {
      for (Step& job : jobs) zrtExecutorSubmit(executor.get(), runStep, &job, nullptr, nullptr);
      // With two workers this one stays busy, so the other must steal a, b and c, oldest first.
      // With one worker the parent returns, and its own ring yields c, b, a.
      if (threads == 2) ran.wait();
    };
    zrtExecutorSubmit(executor.get(), runStep, &parent, nullptr, nullptr);
    ran.wait();
    // At least 3, because the parent itself may have been stolen as well.
    EXPECT_GE(drain(executor).Stolen, threads == 1 ? 0u : 3u);
    EXPECT_EQ(log, threads == 1 ? "cba" : "abc");
  }
}

TEST(Executor, BoundsEachQueueAndCancelsWhatWaits) {
  ExecutorPtr executor = makeExecutor(2, 4);
  Counter blocked = 0, ran = 0, freed = 0;
  std::latch go(1);
  Step block = [&] { ++blocked, go.wait(); };
  for (int i = 0; i < 2; ++i) zrtExecutorSubmit(executor.get(), runStep, &block, nullptr, nullptr);
  ASSERT_TRUE(eventually([&] { return blocked == 2; }));

  std::vector<zexecutoritem> jobs(5, {count, &ran, countContext, &freed});
  auto submit = [&](size_t size) { return zrtExecutorSubmitBatch(executor.get(), &jobs[0], size); };
  EXPECT_FAILS(submit(0), ZERR_ARGUMENT);
  EXPECT_FAILS(submit(5), ZERR_AGAIN);
  // The rotation puts 2 jobs in each ring of 4. A batch of 3 then fits in neither, although 4
  // places are free in total.
  EXPECT_TRUE(submit(2) && submit(2));
  EXPECT_FAILS(submit(3), ZERR_AGAIN);
  EXPECT_EQ(zrtExecutorWait(executor.get()), ZWAIT_ERROR);
  EXPECT_ERROR(ZERR_STATE);

  zrtExecutorCancel(executor.get());
  EXPECT_FAILS(submit(1), ZERR_CLOSED);
  EXPECT_EQ(zrtExecutorWaitFor(executor.get(), 100), ZWAIT_TIMEOUT);
  go.count_down();
  zexecutorstats stats = drain(executor);
  // Two blockers ran and 4 jobs were cancelled, which makes 6 completed. The refused batches of 5,
  // 3 and 1 make 9 rejected; the empty one was an invalid argument.
  EXPECT_EQ(std::tuple(stats.Completed, stats.Executed, stats.Cancelled, stats.Rejected),
            std::tuple(6, 2, 4, 9));
  EXPECT_TRUE(ran == 0 && freed == 4);
  EXPECT_FAILS(makeExecutor(ZRT_EXECUTOR_THREAD_LIMIT + 1), ZERR_ARGUMENT);
}

TEST(Executor, IsDrainedOnlyAfterTheLastDestroy) {
  for (size_t round = rounds(150, 10'000); round > 0; --round) {
    ExecutorPtr executor = makeExecutor(1);
    Counter ran = 0, freed = 0;
    zrtExecutorSubmit(executor.get(), count, &ran, countContext, &freed);
    std::jthread canceller;
    // In odd rounds the cancel races with the worker for the job. Whoever gets it, it is destroyed
    // once, and `ran` agrees with the figure for executed jobs.
    if (round % 2) canceller = std::jthread([&] { zrtExecutorCancel(executor.get()); });
    uint64 executed = drain(executor).Executed;
    ASSERT_EQ(freed, 1);
    ASSERT_EQ(uint64(ran), executed);
  }
}

TEST(Executor, RunsAllThatItAcceptedBeforeAClose) {
  ExecutorPtr executor = makeExecutor(3, 5);
  Counter ran = 0, accepted = 0;
  const int total = rounds(5000, 3'000'000);
  Step submitter = [&] {
    do {
      while (zrtExecutorSubmit(executor.get(), count, &ran, nullptr, nullptr)) ++accepted;
      // AGAIN means that the rings are full, so the submitter tries again. CLOSED ends the loop.
      std::this_thread::yield();
    } while (zrtErrorKind(zrtGetError()) == ZERR_AGAIN);
  };
  int ranWhenDrained;
  race({submitter, submitter, [&] {
          EXPECT_TRUE(eventually([&] { return ran >= total; }));
          drain(executor);
          // Read as soon as the drain is over, so a job that finished later would show as a
          // difference from `accepted`.
          ranWhenDrained = ran;
        }});
  EXPECT_EQ(ranWhenDrained, accepted);
}

}  // namespace
}  // namespace zrt::test
