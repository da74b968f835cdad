// The writer-preferring read-write lock: counters under a mutex.
#include "platform/thread.h"
#include "zrt/core/lock.h"
#include "zrt/core/record.h"
#include "zrt/core/sync_object.h"

namespace zrt {
namespace {

struct RWLock : SyncObject<RWLock, zrwlock> {
  static constexpr uint32 kTag = guardOf("ZTRW");
  uint32 tag;
  Mutex mutex;
  uint32 readers GUARDED_BY(mutex) = 0, waitingReaders GUARDED_BY(mutex) = 0;
  uint32 waitingWriters GUARDED_BY(mutex) = 0;
  uint32 writer GUARDED_BY(mutex) = 0;  // A thread's id.
  Condition readable, writable;

  bool idle() {
    Lock lock(mutex);
    return !writer && !readers && !waitingReaders && !waitingWriters;
  }

  bool callerWrites() const REQUIRES(mutex) { return writer == platform::threadId(); }

  // A waiting writer keeps new readers out even while others read. So a thread that reads must not
  // read again: with a writer waiting, both would wait for ever.
  bool tryRead() REQUIRES(mutex) { return !writer && !waitingWriters && ++readers; }
  // Takes the lock by storing the id, which relies on no thread having the id 0.
  bool tryWrite() REQUIRES(mutex) { return !writer && !readers && (writer = platform::threadId()); }

  bool read() REQUIRES(mutex) {
    if (callerWrites()) return false;
    ++waitingReaders;
    while (!tryRead()) readable.wait(mutex);
    --waitingReaders;
    return true;
  }

  bool write() REQUIRES(mutex) {
    // The writer would wait for itself. A reader is not noticed here, as readers are only counted:
    // it must use upgrade instead.
    if (callerWrites()) return false;
    // Raised before the first try, so that no new readers come in while this writer waits.
    ++waitingWriters;
    while (!tryWrite()) writable.wait(mutex);
    --waitingWriters;
    return true;
  }

  bool endRead() REQUIRES(mutex) {
    if (!readers) return false;
    if (--readers == 0) writable.notifyOne();
    return true;
  }

  bool endWrite() REQUIRES(mutex) {
    if (!callerWrites()) return false;
    writer = 0;
    // Waiting writers go first. Readers are woken by a writer that leaves no other one waiting.
    waitingWriters ? writable.notifyOne() : readable.notifyAll();
    return true;
  }

  // The mutex is held throughout, so no writer gets in between. One that was woken finds a reader
  // and waits on.
  bool downgrade() REQUIRES(mutex) { return endWrite() && ++readers; }
  // Gives up the read lock first, so another writer may run in between, and what was read before
  // must be read again. In return, two readers that upgrade at once don't block each other.
  bool upgrade() REQUIRES(mutex) { return endRead() && write(); }

  // For a step whose false is an answer.
  bool attempt(bool (RWLock::*step)()) {
    Lock lock(mutex);
    return (this->*step)();
  }
};

// For a step whose false means misuse. The error is set after unlocking, as it may call a handler.
bool perform(zrwlock* record, bool (RWLock::*step)()) {
  RWLock* lock = RWLock::in(record);
  return lock && (lock->attempt(step) || fail(ZERR_STATE));
}

}  // namespace
}  // namespace zrt

using namespace zrt;

bool zrtRWLockInit(zrwlock* record) { return RWLock::init(record); }
bool zrtRWLockUnit(zrwlock* record) { return RWLock::unit(record); }
zrwlock* zrtRWLockCreate() { return RWLock::create(); }
bool zrtRWLockDestroy(zrwlock* record) { return RWLock::destroy(record); }

bool zrtRWLockRead(zrwlock* record) { return perform(record, &RWLock::read); }
bool zrtRWLockReadUnlock(zrwlock* record) { return perform(record, &RWLock::endRead); }
bool zrtRWLockWrite(zrwlock* record) { return perform(record, &RWLock::write); }
bool zrtRWLockWriteUnlock(zrwlock* record) { return perform(record, &RWLock::endWrite); }
bool zrtRWLockDowngrade(zrwlock* record) { return perform(record, &RWLock::downgrade); }
bool zrtRWLockUpgrade(zrwlock* record) { return perform(record, &RWLock::upgrade); }

// Gives false without an error when the lock is taken, and also when a writer is only waiting.
bool zrtRWLockTryRead(zrwlock* record) {
  RWLock* lock = RWLock::in(record);
  return lock && lock->attempt(&RWLock::tryRead);
}

bool zrtRWLockTryWrite(zrwlock* record) {
  RWLock* lock = RWLock::in(record);
  return lock && lock->attempt(&RWLock::tryWrite);
}
