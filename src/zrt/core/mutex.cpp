// The public mutex, which knows its owner, and its condition variable.
#include "platform/thread.h"
#include "zrt/core/record.h"
#include "zrt/core/sync_object.h"
#include "zrt/core/wait_queue.h"

namespace zrt {
namespace {

struct OwnedMutex : SyncObject<OwnedMutex, zmutex> {
  static constexpr uint32 kTag = guardOf("ZTMX");
  uint32 tag;
  Mutex mutex;
  std::atomic<uint32> owner{0};  // Others read it only to learn that it isn't theirs.

  bool idle() const { return owner.load(std::memory_order_relaxed) == 0; }
  bool heldByCaller() const {
    // Relaxed order is enough: only this thread ever stores its own id, and it clears it before
    // unlocking, so a match can't be stale.
    return owner.load(std::memory_order_relaxed) == platform::threadId();
  }
  void claim() { owner.store(platform::threadId(), std::memory_order_relaxed); }
  UNCHECKED_LOCKING void lock() {
    mutex.lock();
    claim();
  }
  UNCHECKED_LOCKING void unlock() {
    // Cleared while the mutex is still held. After the unlock, this store could wipe out the next
    // owner's claim.
    owner.store(0, std::memory_order_relaxed);
    mutex.unlock();
  }

  // The mutex in a record, if the calling thread holds it.
  static OwnedMutex* held(zmutex* record) {
    // Null comes either from a record that `in` rejects or, with the STATE error, from a mutex
    // that is free or belongs to another thread.
    OwnedMutex* mutex = in(record);
    if (mutex && !mutex->heldByCaller()) return fail(ZERR_STATE);
    return mutex;
  }
};

struct Cond : SyncObject<Cond, zcond> {
  static constexpr uint32 kTag = guardOf("ZTCD");
  uint32 tag;
  WaitQueue queue;

  bool idle() { return queue.empty(); }

  static bool wake(zcond* record, uint32 count) {
    Cond* cond = in(record);
    // The guard is a temporary, so it is gone at the end of this statement. The caller needn't
    // hold any mutex.
    if (cond) WaitQueue::Guard(cond->queue).pick(count);
    return cond;
  }
};

}  // namespace
}  // namespace zrt

using namespace zrt;

bool zrtMutexInit(zmutex* record) { return OwnedMutex::init(record); }
bool zrtMutexUnit(zmutex* record) { return OwnedMutex::unit(record); }
zmutex* zrtMutexCreate() { return OwnedMutex::create(); }
bool zrtMutexDestroy(zmutex* record) { return OwnedMutex::destroy(record); }

bool zrtMutexLock(zmutex* record) {
  OwnedMutex* mutex = OwnedMutex::in(record);
  if (!mutex) return false;
  // Locking again would make the thread wait for itself, so this is reported as an error.
  if (mutex->heldByCaller()) return fail(ZERR_STATE);
  mutex->lock();
  return true;
}

UNCHECKED_LOCKING bool zrtMutexTryLock(zmutex* record) {
  OwnedMutex* mutex = OwnedMutex::in(record);
  if (!mutex || !mutex->mutex.tryLock()) return false;
  // Claimed only after success, since a failed attempt must leave the holder's id alone.
  mutex->claim();
  return true;
}

bool zrtMutexUnlock(zmutex* record) {
  OwnedMutex* mutex = OwnedMutex::held(record);
  if (mutex) mutex->unlock();
  return mutex;
}

bool zrtCondInit(zcond* record) { return Cond::init(record); }
bool zrtCondUnit(zcond* record) { return Cond::unit(record); }
zcond* zrtCondCreate() { return Cond::create(); }
bool zrtCondDestroy(zcond* record) { return Cond::destroy(record); }

zwaitresult zrtCondWait(zcond* cond, zmutex* mutex) {
  return zrtCondWaitUntil(cond, mutex, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtCondWaitFor(zcond* cond, zmutex* mutex, uint64 timeout) {
  // The timeout becomes a fixed deadline once, before any waiting.
  return zrtCondWaitUntil(cond, mutex, zrtDeadlineAfter(timeout));
}

zwaitresult zrtCondWaitUntil(zcond* condRecord, zmutex* mutexRecord, zdeadline deadline) {
  Cond* cond = Cond::in(condRecord);
  OwnedMutex* mutex = OwnedMutex::held(mutexRecord);
  if (!cond || !mutex) return ZWAIT_ERROR;
  // Returns with the mutex never released.
  if (zrtDeadlineExpired(deadline)) return ZWAIT_TIMEOUT;
  // Declared before the guard and therefore run after the guard's end. Otherwise this thread would
  // hold the queue while waiting for a mutex whose holder may be about to signal. The mutex is
  // held again after a timeout too.
  Defer relock([&] { mutex->lock(); });
  WaitQueue::Guard guard(cond->queue);
  // Released only once the queue is guarded, so a signal sent by the next holder can't slip in
  // before this thread waits.
  mutex->unlock();
  return guard.wait(deadline) ? ZWAIT_OK : ZWAIT_TIMEOUT;
}

bool zrtCondSignal(zcond* record) { return Cond::wake(record, 1); }

bool zrtCondBroadcast(zcond* record) { return Cond::wake(record, UINT32_MAX); }
