// Whatever allocation fails, nothing leaks and the caller's data is still the caller's.
#include "testing/async_testing.h"
#include "testing/memory_testing.h"
#include "zrt/channel.h"
#include "zrt/executor.h"

namespace zrt::test {
namespace {

using namespace async;

// Each start function is given a counter as its data. It must drop that once if it succeeds and
// not at all if it returns null, whichever allocation failed.
TEST(FailedAllocation, LeavesTheDataWithTheCaller) {
  using Start = std::function<zfuture*(zfuture * source, const ztaskargs& args)>;
  const Start starts[] = {
      [](zfuture* source, const ztaskargs& args) {
        auto ignore = [](const zfutureresult*, zpromise*, ptr) {};
        return zrtFutureThenOwnedCancelSource(source, ignore, 0, args.Destroy, args.DestroyData);
      },
      [](zfuture* source, const ztaskargs& args) {
        auto ignore = [](const zfuturepick*, zpromise*, ptr) {};
        return zrtFutureRaceMapOwnedTraced(&source, 1, ignore, nullptr, args.Destroy,
                                           args.DestroyData, traceNothing);
      },
      [](zfuture*, const ztaskargs& args) -> zfuture* {
        Handle<zcosched, zrtCoSchedDestroy> scheduler(zrtCoSchedCreate());
        if (!scheduler) return nullptr;
        zfuture* future = zrtTaskCo(scheduler.get(), countTask, nullptr, &args, 0);
        // Closing and running the scheduler lets the task end here, so that its data is dropped
        // before the caller checks the count.
        zrtCoSchedClose(scheduler.get());
        zrtCoSchedRun(scheduler.get());
        return future;
      },
      [](zfuture*, const ztaskargs& args) -> zfuture* {
        using GroupPtr = Handle<ztaskgroup, zrtTaskGroupDestroy>;
        // Handles are destroyed in reverse order, so the pool outlives both groups.
        PoolPtr pool = makePool(2);
        GroupPtr parent(pool ? zrtTaskGroupCreate(nullptr) : nullptr);
        // A null passes down the chain, so the one check below covers all three.
        GroupPtr child(parent ? zrtTaskGroupChild(parent.get(), nullptr) : nullptr);
        if (!child) return nullptr;
        return zrtTaskGroupSubmitWait(child.get(), pool.get(), blockUntilCancelled, nullptr, &args);
      }};
  for (const Start& start : starts) {
    // Asking for more than four failures shows that the injection got past the first few
    // allocations.
    EXPECT_GT(failEachAllocation([&] {
                // Declared first, so that it outlives the futures whose data points to it.
                Counter freed = 0;
                FuturePair source;
                if (!source.create()) return false;
                FuturePtr output(start(source.future.get(), {nullptr, countContext, &freed}));
                // Without its promise the source is settled, which must release the data before
                // the count is read.
                source.promise.reset();
                // The count is 1 with an output, and 0 while the data is still the caller's.
                EXPECT_EQ(freed, output != nullptr);
                return output != nullptr;
              }),
              4u);
  }
}

TEST(FailedAllocation, LeavesNoThreadsOrOffersBehind) {
  failEachAllocation([] {
    zexecutorconfig config{3};
    zexecutor* executor = zrtExecutorCreate(&config);
    // A refused destruction makes the run count as failed.
    return executor && zrtExecutorDestroy(executor);
  });
  failEachAllocation([] {
    Handle<zchannel, zrtChannelDestroy> channel(zrtChannelCreate(1));
    CancelPtr token(channel ? zrtCancelCreate() : nullptr);
    ptr got;
    std::vector<zchannelcase> cases(9, zrtChannelCaseRecv(channel.get(), &got));
    // Nothing is sent, so the wait should end by its deadline. An offer left behind would make the
    // channel refuse its destruction, and its blocks would show up as a leak.
    return token && zrtChannelSelectUntilCancel(cases.data(), cases.size(), zrtDeadlineAfter(1000),
                                                token.get())
                            .Wait == ZWAIT_TIMEOUT;
  });
}

}  // namespace
}  // namespace zrt::test
