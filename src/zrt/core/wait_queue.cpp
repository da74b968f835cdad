/*
 * Lets threads sleep in line, each with its Waiter in its own stack frame, linked into the queue
 * under the mutex. Whoever moves a waiter out of kWaiting first, the picker or its own deadline,
 * decides what wait returns. The guard's destructor unlocks before it releases and wakes those
 * picked.
 */
#include "zrt/core/wait_queue.h"

#include <utility>

#include "platform/thread.h"

// GCC cannot see that a waiter is out of the queue before its frame ends.
#if !defined(__clang__)
#pragma GCC diagnostic ignored "-Wdangling-pointer"
#endif

namespace zrt {

WaitQueue::Guard::~Guard() {
  if (queue_) queue_->mutex_.unlock();
  while (Waiter* waiter = picked_.popFront()) {
    // Taken before the store, because the waiter's frame may be gone as soon as it sees kReleased.
    std::atomic<uint32>* state = &waiter->state;
    state->store(Waiter::kReleased);
    platform::wakeOne(state);
  }
}

uint32 WaitQueue::Guard::pick(uint32 count) {
  uint32 picked = 0;
  for (Waiter* waiter : queue_->waiters_) {
    if (picked == count) break;
    // This one has timed out and will remove itself, so it isn't counted.
    if (!waiter->stopWaiting(Waiter::kPicked)) continue;
    queue_->waiters_.remove(waiter);
    picked_.pushBack(waiter);
    ++picked;
  }
  return picked;
}

bool WaitQueue::Guard::wait(zdeadline deadline) {
  if (zrtDeadlineExpired(deadline)) return false;
  WaitQueue& queue = *std::exchange(queue_, nullptr);
  Waiter self;
  queue.waiters_.pushBack(&self);
  queue.mutex_.unlock();
  for (uint32 seen; (seen = self.state) != Waiter::kReleased;) {
    if (platform::waitOnWord(self.state, seen, deadline)) continue;
    if (self.stopWaiting(Waiter::kLeaving)) {
      Lock lock(queue.mutex_);
      queue.waiters_.remove(&self);
      return false;
    }
    deadline = ZRT_DEADLINE_NEVER;  // The picker still holds `self`, and is about to release it.
  }
  return true;
}

bool WaitQueue::empty() {
  for (;; platform::yieldThread()) {
    Lock lock(mutex_);
    if (waiters_.empty()) return true;
    // A leaving waiter needs the mutex to unlink itself, so the loop lets go and yields.
    if (waiters_.front()->state != Waiter::kLeaving) return false;
  }
}

}  // namespace zrt
