// Reference counts, and the scope inside which the count of a shared object changes.
#pragma once

#include <atomic>

#include "zrt/core.h"

namespace zrt {

// A strong count, starting at 1. Laid out like the int32 that zrtRefRetain works on.
class RefCount {
 public:
  static constexpr int32 kImmortal = INT32_MAX;

  constexpr explicit RefCount(int32 count = 1) : count_(count) {}

  int32 value() const { return count_.load(std::memory_order_acquire); }
  // For a count that no other thread can reach.
  void set(int32 count) { count_.store(count, std::memory_order_relaxed); }

  // For a caller who holds a reference already.
  void retain() { count_.fetch_add(1, std::memory_order_relaxed); }
  // Refuses a count that is dead or can't grow.
  bool tryRetain() { return retainChecked() > 0; }
  // True for the last reference.
  [[nodiscard]] bool release() { return count_.fetch_sub(1, std::memory_order_acq_rel) == 1; }

  // The new count, or -1 with nothing changed.
  int32 retainChecked() { return step(+1, kImmortal - 1); }
  int32 releaseChecked() { return step(-1, kImmortal); }

 private:
  int32 step(int32 change, int32 highest) {
    int32 count = count_.load(std::memory_order_relaxed);
    while (count > 0 && count <= highest) {
      if (count_.compare_exchange_weak(count, count + change, std::memory_order_acq_rel)) {
        return count + change;
      }
    }
    return -1;
  }

  std::atomic<int32> count_;
};

// An ownership mutation scope (zrt/core.h). Enter it before any lock, and never wait for another
// thread inside. Only a thread's outermost scope touches shared memory; nested ones are free.
class MutationScope {
 public:
  MutationScope() { enter(); }
  MutationScope(const MutationScope&) = delete;
  ~MutationScope() { leave(); }

  static void enter() {
    if (depth_++ == 0) joinDomain();
  }
  static void leave() {
    if (--depth_ == 0) leaveDomain();
  }
  static bool active() { return depth_ != 0; }

 private:
  static void joinDomain();
  static void leaveDomain();

  static inline thread_local constinit size_t depth_ = 0;
};

}  // namespace zrt
