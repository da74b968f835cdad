// What tests of futures, coroutines and tasks share.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <latch>
#include <thread>
#include <vector>

#include "testing/test.h"
#include "zrt/async/future.h"
#include "zrt/core/error.h"
#include "zrt/task.h"

namespace zrt::test {

// For waits that must end: long enough for a busy machine, and still a failure instead of a hang.
constexpr uint64 kPatience = 60'000'000;

inline ptr item(uintptr_t number) { return reinterpret_cast<ptr>(number); }
inline uintptr_t number(const void* item) { return reinterpret_cast<uintptr_t>(item); }

// A C callback that calls the Step which is its data.
using Step = std::function<void()>;
inline void runStep(ptr step) { (*static_cast<Step*>(step))(); }

// Destroy procedures whose data is a Counter.
using Counter = std::atomic<int>;
inline void count(ptr counter) { ++*static_cast<Counter*>(counter); }
inline void countData(ptr counter, ptr) { count(counter); }
inline void countContext(ptr, ptr counter) { count(counter); }

inline bool traceNothing(const void*, const void*, zrtownershipvisitor, ptr) { return true; }
constexpr zrtownershipops kLeafOps = {[](const void*, size_t* refs) { return (*refs = 1) != 0; },
                                      [](const void*, zrtownershipvisitor, ptr) { return true; }};

struct Pair : async::FuturePair {
  explicit Pair(zcancel* parent = nullptr) { EXPECT_TRUE(create(parent)); }
  zfuture* f() const { return future.get(); }
  zpromise* p() const { return promise.get(); }
  bool asked() const { return zrtCancelRequested(async::producerToken(p())); }

  void end(zfuturestate state, ptr value = nullptr) {
    EXPECT_TRUE(state == ZFUTURE_RESOLVED    ? zrtPromiseResolve(p(), value)
                : state == ZFUTURE_FAILED    ? zrtPromiseReject(p(), staticError(ZERR_IO))
                : state == ZFUTURE_CANCELLED ? zrtPromiseCancel(p())
                                             : zrtPromiseClose(p()));
  }
};

inline zfuturestate endOf(zfuture* future) {
  EXPECT_EQ(zrtFutureWaitFor(future, kPatience), ZWAIT_OK);
  return zrtFutureState(future);
}

// Runs the steps on threads that start together, and waits for them.
inline void race(std::initializer_list<Step> steps) {
  std::latch start(steps.size());
  std::vector<std::jthread> threads;
  for (const Step& step : steps) threads.emplace_back([&] { start.arrive_and_wait(), step(); });
}

template <class Done>
bool eventually(Done done) {
  for (zdeadline end = zrtDeadlineAfter(kPatience); !done(); zrtSleep(1)) {
    if (zrtDeadlineExpired(end)) return false;
  }
  return true;
}

// A scheduler for coroutines written as lambdas.
class Scheduler {
 public:
  explicit Scheduler(size_t postLimit = 0) : scheduler_(zrtCoSchedCreateLimit(postLimit)) {}
  ~Scheduler() { EXPECT_TRUE(zrtCoSchedDestroy(scheduler_)); }
  operator zcosched*() const { return scheduler_; }

  zcoro* spawn(Step body, const zcoroargs* args = nullptr) {
    auto run = [](ptr step) -> ptr { return runStep(step), nullptr; };
    return zrtCoSpawn(scheduler_, run, &bodies_.emplace_back(std::move(body)), args);
  }
  // Steps until every coroutine has ended or is parked.
  void settle() {
    while (zrtCoSchedStep(scheduler_) == ZWAIT_OK) continue;
  }
  void run() {
    zwaitresult result;
    while ((result = zrtCoSchedPollFor(scheduler_, kPatience)) == ZWAIT_OK) continue;
    EXPECT_EQ(result, ZWAIT_CLOSED);
  }

 private:
  zcosched* scheduler_;
  std::deque<Step> bodies_;
};

using PoolPtr = Handle<ztaskpool, zrtTaskPoolDestroy>;

inline PoolPtr makePool(uint32 threads, size_t queueLimit = 0) {
  ztaskpoolconfig config{threads, queueLimit};
  return PoolPtr(zrtTaskPoolCreate(&config));
}

inline ztaskpoolstats statsOf(const PoolPtr& pool) {
  ztaskpoolstats stats;
  EXPECT_TRUE(zrtTaskPoolGet(pool.get(), &stats));
  return stats;
}

// Task procedures. The data of the first is a TaskBody, that of the second a Counter.
using TaskBody = std::function<ztaskoutcome(zcancel*, ztaskvalue*)>;
inline ztaskoutcome runBody(zcancel* token, ptr body, ztaskvalue* value) {
  return (*static_cast<TaskBody*>(body))(token, value);
}
inline ztaskoutcome countTask(zcancel*, ptr counter, ztaskvalue*) {
  return count(counter), ZTASK_SUCCESS;
}
inline ztaskoutcome blockUntilCancelled(zcancel* token, ptr, ztaskvalue*) {
  EXPECT_EQ(zrtFutureWaitUntilCancel(Pair().f(), zrtDeadlineAfter(kPatience), token),
            ZWAIT_CANCELLED);
  return ZTASK_CANCELLED;
}

}  // namespace zrt::test
