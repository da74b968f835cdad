// Threads that wait in line until another one picks them.
//
// A picked thread never touches the queue again, and is woken only after the picker has let go of
// it. So a wake-up can't be stolen or undone, and either side may free the queue at once.
#pragma once

#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"

namespace zrt {

class WaitQueue {
  struct Waiter {
    // The picker and the waiter's deadline race for the step out of kWaiting.
    enum : uint32 { kWaiting, kLeaving, kPicked, kReleased };

    bool stopWaiting(uint32 next) {
      uint32 expected = kWaiting;
      return state.compare_exchange_strong(expected, next);
    }

    Link<Waiter> link;
    std::atomic<uint32> state{kWaiting};
  };
  using Waiters = LinkedList<Waiter, &Waiter::link>;

 public:
  // Locks the queue, and with it whatever state its owner keeps beside it.
  class Guard {
   public:
    explicit Guard(WaitQueue& queue) : queue_(&queue) { queue.mutex_.lock(); }
    Guard(const Guard&) = delete;
    ~Guard();

    // Picks the first `count` waiters, or as many as there are, and returns their number.
    uint32 pick(uint32 count = UINT32_MAX);
    // Joins the line and unlocks for good. False when the deadline came first.
    UNCHECKED_LOCKING bool wait(zdeadline deadline);

   private:
    WaitQueue* queue_;  // Null once unlocked.
    Waiters picked_;
  };

  // Those whose deadline has passed don't count: it waits until they have left.
  bool empty();

 private:
  Mutex mutex_;
  Waiters waiters_;
};

}  // namespace zrt
