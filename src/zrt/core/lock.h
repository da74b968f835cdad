// The runtime's own mutex and condition variable. They are tiny, start as zero bytes and need
// no destruction, so they suit globals and C records alike. Unlike zmutex they check nothing.
#pragma once

#include <atomic>

#include "platform/futex.h"
#include "zrt/wait.h"

namespace zrt {

// Not recursive. It may be freed as soon as its last user has locked and unlocked it.
class Mutex {
 public:
  bool tryLock() {
    uint32 expected = kFree;
    return state_.compare_exchange_strong(expected, kHeld, std::memory_order_acquire,
                                          std::memory_order_relaxed);
  }
  void lock() {
    if (!tryLock()) lockContended();
  }
  void unlock() {
    if (state_.exchange(kFree, std::memory_order_release) == kSlept) platform::wakeOne(&state_);
  }

 private:
  enum : uint32 { kFree, kHeld, kSlept };  // kSlept: held, and somebody may be asleep on it.

  void lockContended();

  std::atomic<uint32> state_{kFree};
};

// Holds a mutex for a scope.
class Lock {
 public:
  explicit Lock(Mutex& mutex) : mutex_(mutex) { mutex_.lock(); }
  Lock(const Lock&) = delete;
  ~Lock() { mutex_.unlock(); }

 private:
  Mutex& mutex_;
};

// Lets go of a held mutex for a scope, around a call to somebody else's code.
class Unlock {
 public:
  explicit Unlock(Mutex& mutex) : mutex_(mutex) { mutex_.unlock(); }
  Unlock(const Unlock&) = delete;
  ~Unlock() { mutex_.lock(); }

 private:
  Mutex& mutex_;
};

// Notifying costs no system call while nobody waits. Where a waiter may free the object as soon as
// it wakes, notify before unlocking.
class Condition {
 public:
  // May return without a reason. False only when the deadline has passed.
  bool wait(Mutex& mutex, zdeadline deadline = ZRT_DEADLINE_NEVER);

  // Waits until `ready()` holds or the deadline has passed, and returns `ready()`.
  template <class Ready>
  bool waitUntil(Mutex& mutex, zdeadline deadline, Ready&& ready) {
    while (!ready()) {
      if (!wait(mutex, deadline)) return ready();
    }
    return true;
  }

  void notifyOne() {
    if (announce()) platform::wakeOne(&sequence_);
  }
  void notifyAll() {
    if (announce()) platform::wakeAll(&sequence_);
  }

 private:
  bool announce() {
    if (waiters_.load() == 0) return false;
    sequence_.fetch_add(1);
    return true;
  }

  std::atomic<uint32> sequence_{0};
  std::atomic<uint32> waiters_{0};
};

}  // namespace zrt
