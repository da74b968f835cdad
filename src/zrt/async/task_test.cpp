/*
 * Checks what a task leaves behind: its future's state and error, and who frees its data and its
 * value. Pool tasks run procedures that return prepared outcomes and values, and the tests compare
 * the published result with a table. Coroutine tasks run on a scheduler that the test drives by
 * hand, so it decides when they start, yield and end. Counters show that data and values are freed
 * once, or left alone when a call is refused.
 */
#include "testing/async_testing.h"
#include "zrt/temp.h"

namespace zrt::test {
namespace {

using namespace async;

TEST(Task, PublishesWhatItsProcedureSays) {
  const struct {
    int outcome;
    zerrkind raised;
    zfuturestate state;
    // An error raised by the procedure counts only with ZTASK_FAILED. A failure without one, and
    // an outcome outside the enumeration such as 7, become INTERNAL.
    zerrkind error;
  } cases[] = {{ZTASK_SUCCESS, ZERR_IO, ZFUTURE_RESOLVED, ZERR_NONE},
               {ZTASK_FAILED, ZERR_IO, ZFUTURE_FAILED, ZERR_IO},
               {ZTASK_FAILED, ZERR_NONE, ZFUTURE_FAILED, ZERR_INTERNAL},
               {ZTASK_CANCELLED, ZERR_IO, ZFUTURE_CANCELLED, ZERR_NONE},
               {7, ZERR_IO, ZFUTURE_FAILED, ZERR_INTERNAL}};
  PoolPtr pool = makePool(1);
  for (const auto& expected : cases) {
    Counter dataFreed = 0, valueFreed = 0;
    TaskBody body = [&](zcancel*, ztaskvalue* value) {
      ztempinfo arena;
      // One worker runs all the cases, so leftovers of the previous task would show here. The 99
      // bytes and the error raised below are such leftovers for the next one.
      EXPECT_TRUE(zrtTempGet(zrtTempCurrent(), &arena) && arena.CurrentBytes == 0 && zrtTemp(99));
      EXPECT_EQ(zrtGetError(), nullptr);
      zrtSetErrorKind(expected.raised);
      *value = {&valueFreed, countData, nullptr};
      return static_cast<ztaskoutcome>(expected.outcome);
    };
    ztaskargs args{nullptr, countContext, &dataFreed};
    FuturePtr future(zrtTaskSubmit(pool.get(), runBody, &body, &args));
    EXPECT_EQ(endOf(future.get()), expected.state);
    EXPECT_EQ(zrtErrorKind(zrtFutureError(future.get())), expected.error);
    EXPECT_EQ(dataFreed, 1);
    // A resolved future keeps the value until it is released. With the other outcomes the value
    // has been freed by the time the future ends.
    EXPECT_EQ(valueFreed, expected.state != ZFUTURE_RESOLVED);
    future.reset();
    // The wait also keeps the counter alive until the value's function has used it.
    EXPECT_TRUE(eventually([&] { return valueFreed == 1; }));
  }
  zrtTaskPoolClose(pool.get());
  zrtTaskPoolWait(pool.get());
  ztaskpoolstats stats = statsOf(pool);
  // One success, three failures (two reported and the unknown outcome 7) and one cancellation make
  // five.
  EXPECT_EQ(std::tuple(stats.Completed, stats.Succeeded, stats.Failed, stats.Cancelled),
            std::tuple(5, 1, 3, 1));
}

TEST(Task, HoldsItsResultToThePolicy) {
  Counter freed = 0;
  PoolPtr pool = makePool(1);
  zfuturepayloadownershipv1 result{sizeof result, countData, traceNothing};
  // The data is a body on the test's stack, so dropping it does nothing.
  ztaskdataownershipv1 data{sizeof data, runBody, [](ptr, ptr) {}, &kLeafOps};
  // An empty value passes, as does one freed by the policy's own function. A value without a
  // function, or with a different one, is refused although the procedure reports success.
  const std::pair<ztaskvalue, zerrkind> cases[] = {{{}, ZERR_NONE},
                                                   {{&freed, countData}, ZERR_NONE},
                                                   {{&freed}, ZERR_STATE},
                                                   {{&freed, countContext, &freed}, ZERR_STATE}};
  for (const auto& expected : cases) {
    TaskBody body = [&](zcancel*, ztaskvalue* value) {
      return *value = expected.first, ZTASK_SUCCESS;
    };
    FuturePtr future(zrtTaskSubmitOwnedJobV1(pool.get(), &body, nullptr, &data, &result));
    endOf(future.get());
    EXPECT_EQ(zrtErrorKind(zrtFutureError(future.get())), expected.second);
  }
  pool.reset();
  // The two values that bring a function add one each, the last one although it was refused. The
  // pool goes first, so that nothing is still running when the count is read.
  EXPECT_EQ(freed, 2);
}

TEST(CoroutineTask, KeepsItsErrorAcrossAYield) {
  Scheduler scheduler;
  auto failing = [](zcancel*, ptr message, ztaskvalue*) {
    zrtSetErrorInfo(ZERR_IO, "test", 1, static_cast<cstr>(message));
    // Both coroutines share a thread, and the second sets its error while the first is suspended
    // here. An error kept per thread would make both futures say "second".
    zrtCoYield();
    return ZTASK_FAILED;
  };
  char first[] = "first", second[] = "second";
  FuturePtr a(zrtTaskCo(scheduler, failing, first, nullptr, 0));
  FuturePtr b(zrtTaskCo(scheduler, failing, second, nullptr, 0));
  scheduler.run();
  EXPECT_STREQ(zrtErrorMessage(zrtFutureError(a.get())), "first");
  EXPECT_STREQ(zrtErrorMessage(zrtFutureError(b.get())), "second");
  EXPECT_EQ(zrtGetError(), nullptr);
}

TEST(CoroutineTask, EndsHoweverItsStartGoes) {
  Scheduler scheduler;
  Counter freed = 0;
  ztaskargs args{nullptr, countContext, &freed};
  auto park = [](zcancel*, ptr, ztaskvalue*) {
    return zrtCoPark() == ZWAIT_CANCELLED ? ZTASK_CANCELLED : ZTASK_FAILED;
  };
  auto start = [&](size_t stack) { return FuturePtr(zrtTaskCo(scheduler, park, 0, &args, stack)); };
  EXPECT_FAILS(zrtTaskCo(nullptr, park, nullptr, &args, 0), ZERR_STATE);
  EXPECT_FAILS(start(1), ZERR_RANGE);
  // Both calls failed at once, so the data stayed with the caller.
  EXPECT_EQ(freed, 0);

  FuturePtr unstarted = start(0), posted, unspawnable;
  zrtFutureCancel(unstarted.get());
  // From another thread the call returns a future even for a stack size of 1, and the refusal
  // arrives through that future once the scheduler has run.
  std::thread([&] { posted = start(0), unspawnable = start(1); }).join();
  scheduler.settle();
  EXPECT_EQ(zrtFutureState(unstarted.get()), ZFUTURE_CANCELLED);
  EXPECT_EQ(zrtErrorKind(zrtFutureError(unspawnable.get())), ZERR_RANGE);
  // The task is parked and has not ended, so the request succeeds. It still needs the scheduler to
  // resume it before it can report the cancellation.
  EXPECT_TRUE(zrtFutureCancel(posted.get()));
  scheduler.run();
  EXPECT_EQ(zrtFutureState(posted.get()), ZFUTURE_CANCELLED);
  // One each for the task cancelled before its start, the posted one and the one that could not be
  // spawned.
  EXPECT_EQ(freed, 3);
}

}  // namespace
}  // namespace zrt::test
