// One thread or scheduled coroutine that waits for something guarded by a mutex.
//
// A waiter lives on the stack of whoever waits. Others reach it through the thing waited for, and
// notify it with that mutex held. The owner takes the mutex again before it leaves, so no
// notification can outlive the waiter. A cancel watch needs no mutex, since its end waits for it.
#pragma once

#include "zrt/async/scheduler.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"

namespace zrt::async {

class Waiter {
 public:
  // For the running coroutine, or with null for the whole thread.
  explicit Waiter(Scheduled* coroutine) : coroutine_(coroutine) {}
  Waiter(const Waiter&) = delete;
  ~Waiter() {
    if (coroutine_ && state_.load(std::memory_order_relaxed) == kNotified) {
      withdrawNudge(coroutine_);
    }
  }

  // Ends the wait, or else the next one.
  void notify() {
    uint32 before = state_.exchange(kNotified);
    if (coroutine_) return nudge(coroutine_);
    if (before == kAsleep) platform::wakeOne(&state_);
  }

  // OK, which may come without a notification, or TIMEOUT. For a coroutine also CANCELLED or ERROR.
  zwaitresult wait(zdeadline deadline) {
    if (coroutine_) return zrtCoParkUntil(deadline);
    bool inTime =
        state_.exchange(kAsleep) == kNotified || platform::waitOnWord(state_, kAsleep, deadline);
    state_.exchange(kAwake);
    return inTime ? ZWAIT_OK : ZWAIT_TIMEOUT;
  }

  Link<Waiter> link;

 private:
  enum : uint32 { kAwake, kAsleep, kNotified };

  Scheduled* const coroutine_;
  std::atomic<uint32> state_ = kAwake;
};

// Waiters in the order of their arrival. Every call needs the mutex of the thing waited for.
class WaiterQueue {
 public:
  // OK once the waiter has been released, whatever else happened by then.
  zwaitresult wait(Scheduled* coroutine, Mutex& mutex, zdeadline deadline) REQUIRES(mutex) {
    Waiter waiter(coroutine);
    waiters_.pushBack(&waiter);
    for (;;) {
      zwaitresult result;
      {
        Unlock unlocked(mutex);
        result = waiter.wait(deadline);
      }
      if (!waiters_.contains(&waiter)) return ZWAIT_OK;
      if (result == ZWAIT_OK) continue;
      waiters_.remove(&waiter);
      return result;
    }
  }

  // False when nobody is waiting.
  bool releaseOne() {
    Waiter* oldest = waiters_.popFront();
    if (oldest) oldest->notify();
    return oldest;
  }
  void releaseAll() {
    while (releaseOne()) continue;
  }

 private:
  LinkedList<Waiter, &Waiter::link> waiters_;
};

}  // namespace zrt::async
