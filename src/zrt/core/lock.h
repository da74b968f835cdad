// The runtime's own mutex and condition variable. They are tiny, start as zero bytes and need
// no destruction, so they suit globals and C records alike. Unlike zmutex they check nothing.
#pragma once

#include <atomic>

#include "platform/futex.h"
#include "zrt/wait.h"

// Rules that clang checks when it builds the fuzzers.
#ifdef __clang__
#define LOCK_RULE(...) __attribute__((__VA_ARGS__))
#else
#define LOCK_RULE(...)
#endif
// A variable that is touched, and a function that is called, only with the mutex held.
#define GUARDED_BY(mutex) LOCK_RULE(guarded_by(mutex))
#define REQUIRES(mutex) LOCK_RULE(requires_capability(mutex))
// A function that takes the mutex for its caller, or gives it up.
#define ACQUIRES(...) LOCK_RULE(acquire_capability(__VA_ARGS__))
#define RELEASES(...) LOCK_RULE(release_capability(__VA_ARGS__))
// A function that clang can't judge.
#define UNCHECKED_LOCKING LOCK_RULE(no_thread_safety_analysis)

namespace zrt {

// Not recursive. It may be freed as soon as its last user has locked and unlocked it.
class LOCK_RULE(capability("mutex")) Mutex {
 public:
  bool tryLock() LOCK_RULE(try_acquire_capability(true)) {
    uint32 expected = kFree;
    return state_.compare_exchange_strong(expected, kHeld, std::memory_order_acquire,
                                          std::memory_order_relaxed);
  }
  void lock() ACQUIRES() {
    if (!tryLock()) lockContended();
  }
  void unlock() RELEASES() {
    if (state_.exchange(kFree, std::memory_order_release) == kSlept) platform::wakeOne(&state_);
  }

 private:
  enum : uint32 { kFree, kHeld, kSlept };  // kSlept: held, and somebody may be asleep on it.

  void lockContended() ACQUIRES();

  std::atomic<uint32> state_{kFree};
};

// Holds a mutex for a scope.
class LOCK_RULE(scoped_lockable) Lock {
 public:
  explicit Lock(Mutex& mutex) ACQUIRES(mutex) : mutex_(mutex) { mutex_.lock(); }
  Lock(const Lock&) = delete;
  ~Lock() RELEASES() { mutex_.unlock(); }

 private:
  Mutex& mutex_;
};

// Lets go of a held mutex for a scope, around a call to somebody else's code.
class LOCK_RULE(scoped_lockable) Unlock {
 public:
  explicit Unlock(Mutex& mutex) RELEASES(mutex) : mutex_(mutex) { mutex_.unlock(); }
  Unlock(const Unlock&) = delete;
  ~Unlock() RELEASES() { mutex_.lock(); }

 private:
  Mutex& mutex_;
};

// Notifying costs no system call while nobody waits. Where a waiter may free the object as soon as
// it wakes, notify before unlocking.
class Condition {
 public:
  // May return without a reason. False only when the deadline has passed.
  bool wait(Mutex& mutex, zdeadline deadline = ZRT_DEADLINE_NEVER) REQUIRES(mutex);

  // Waits until `ready()` holds or the deadline has passed, and returns `ready()`.
  template <class Ready>
  UNCHECKED_LOCKING bool waitUntil(Mutex& mutex, zdeadline deadline, Ready&& ready)
      REQUIRES(mutex) {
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
