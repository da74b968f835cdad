/*
 * A lock that waits by spinning. Calls on an existing lock check its address and then its magic
 * number, which Init sets and Unit clears, before they touch the held flag. Locking swaps 1 into
 * that flag and unlocking swaps in 0, and the old value tells whether the call succeeded. No owner
 * is recorded.
 */
#include "zrt/spin.h"

#include <atomic>

#include "platform/thread.h"
#include "zrt/core/error.h"

namespace zrt {
namespace {

constexpr uint32 kReadsPerYield = 1024;

bool checkAddress(const zspinlock* lock) {
  bool aligned = reinterpret_cast<uintptr_t>(lock) % alignof(zspinlock) == 0;
  return (aligned && zrtMemRangeValid(lock, sizeof *lock)) || fail(ZERR_ARGUMENT);
}

bool check(const zspinlock* lock) {
  return checkAddress(lock) && (lock->Magic == ZRT_SPIN_MAGIC || fail(ZERR_STATE));
}

std::atomic_ref<uint32> held(zspinlock* lock) {
  return std::atomic_ref(const_cast<uint32&>(lock->State.Value));
}

}  // namespace
}  // namespace zrt

using namespace zrt;

bool zrtSpinInit(zspinlock* lock) {
  return checkAddress(lock) && new (lock) zspinlock ZRT_SPIN_INIT;
}

bool zrtSpinUnit(zspinlock* lock) {
  if (!check(lock)) return false;
  if (held(lock)) return fail(ZERR_STATE);
  lock->Magic = 0;
  return true;
}

zspinlock* zrtSpinCreate() { return new (onHeap()) zspinlock ZRT_SPIN_INIT; }

bool zrtSpinDestroy(zspinlock* lock) {
  if (lock && !zrtSpinUnit(lock)) return false;
  destroy(lock);
  return true;
}

bool zrtSpinLock(zspinlock* lock) {
  if (!check(lock)) return false;
  // Between swaps a waiter only reads, which spares the cache line. Every 1024th read yields the
  // thread instead of pausing.
  for (uint32 reads = 0; held(lock).exchange(1);) {
    while (held(lock).load(std::memory_order_relaxed)) {
      ++reads % kReadsPerYield ? platform::pauseProcessor() : platform::yieldThread();
    }
  }
  return true;
}

// A lock that is already held gives false without an error.
bool zrtSpinTryLock(zspinlock* lock) { return check(lock) && !held(lock).exchange(1); }

bool zrtSpinUnlock(zspinlock* lock) {
  return check(lock) && (held(lock).exchange(0) || fail(ZERR_STATE));
}
