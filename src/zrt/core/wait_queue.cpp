#include "zrt/core/wait_queue.h"

#include <utility>

// GCC cannot see that a waiter is out of the queue before its frame ends.
#if !defined(__clang__)
#pragma GCC diagnostic ignored "-Wdangling-pointer"
#endif

namespace zrt {

WaitQueue::Guard::~Guard() {
  if (queue_) queue_->mutex_.unlock();
  while (Waiter* waiter = picked_.popFront()) {
    std::atomic<uint32>* released = &waiter->released;
    released->store(1, std::memory_order_release);
    platform::wakeOne(released);
  }
}

uint32 WaitQueue::Guard::pick(uint32 count) {
  uint32 picked = 0;
  for (; picked < count && !queue_->waiters_.empty(); ++picked) {
    picked_.pushBack(queue_->waiters_.popFront());
    picked_.back()->picked = true;
  }
  return picked;
}

bool WaitQueue::Guard::wait(zdeadline deadline) {
  if (zrtDeadlineExpired(deadline)) return false;
  WaitQueue& queue = *std::exchange(queue_, nullptr);
  Waiter self;
  queue.waiters_.pushBack(&self);
  queue.mutex_.unlock();
  while (!self.released.load(std::memory_order_acquire)) {
    if (platform::waitOnWord(self.released, 0, deadline)) continue;
    Lock lock(queue.mutex_);
    if (!self.picked) {
      queue.waiters_.remove(&self);
      return false;
    }
    deadline = ZRT_DEADLINE_NEVER;  // The picker still holds `self`, and is about to release it.
  }
  return true;
}

}  // namespace zrt
