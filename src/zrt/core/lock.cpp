/*
 * The slow paths of the mutex and the condition variable, which sleep on an atomic word until it
 * changes.
 */
#include "zrt/core/lock.h"

#include "platform/thread.h"

namespace zrt {

void Mutex::lockContended() {
  // Most holders leave sooner than a sleep and a wake-up would take.
  constexpr int kSpins = 64;
  for (int spin = 0; spin < kSpins; ++spin) {
    platform::pauseProcessor();
    if (state_.load(std::memory_order_relaxed) == kFree && tryLock()) return;
  }
  // Takes the mutex as `kSlept` even if nobody else sleeps. That may cost a needless wake-up, but
  // no sleeper is forgotten.
  while (state_.exchange(kSlept, std::memory_order_acquire) != kFree) {
    platform::waitOnWord(state_, kSlept);
  }
}

bool Condition::wait(Mutex& mutex, zdeadline deadline) {
  if (zrtDeadlineExpired(deadline)) return false;
  waiters_.fetch_add(1);
  // Read before unlocking, so that a notification in between changes the word and prevents the
  // sleep.
  uint32 seen = sequence_.load();
  Unlock unlocked(mutex);
  bool inTime = platform::waitOnWord(sequence_, seen, deadline);
  waiters_.fetch_sub(1);
  return inTime;
}

}  // namespace zrt
