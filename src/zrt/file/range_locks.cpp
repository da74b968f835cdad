/*
 * Grants and releases byte-range locks on an open file, keeping a list of its ranges beside the
 * system's own locks. The public functions check their arguments and turn offset and size into a
 * first and a last byte. Locking settles clashes within the list first, enters the range and then
 * asks the system. Unlocking takes the entry out and frees the bytes that no other entry covers.
 * The mutex guards the list but is let go during the locking call.
 */
#include "zrt/file/range_locks.h"

#include <algorithm>

#include "platform/system_error.h"
#include "zrt/file/file.h"

namespace zrt::file {
namespace {

constexpr Call kLock{kFileErrors, ZFILE_ERROR_LOCK, "lock"};
constexpr Call kUnlock{kFileErrors, ZFILE_ERROR_LOCK, "unlock"};

// Offset 10 with size 5 ends at 14, and size 0 reaches to INT64_MAX. A sum that wraps comes out
// below `offset`, so the first comparison refuses it.
bool findLast(uint64 offset, uint64 size, uint64* last) {
  *last = size ? offset + (size - 1) : INT64_MAX;
  return (offset <= *last && *last <= INT64_MAX) ||
         kFileErrors.fail(ZERR_RANGE, ZFILE_ERROR_LOCK, "lock-range",
                          "the file lock range is outside the supported range");
}

}  // namespace

RangeLocks::~RangeLocks() {
  while (Range* range = ranges_.popFront()) destroy(range);
}

bool RangeLocks::conflicts(const Range& wanted) const {
  for (const Range* held : ranges_) {
    bool bothShared = held->mode == ZFILE_LOCK_SHARED && wanted.mode == ZFILE_LOCK_SHARED;
    // Both ends are included: held 0 to 9 and wanted 10 to 19 do not meet.
    if (held->first <= wanted.last && wanted.first <= held->last && !bothShared) return true;
  }
  return false;
}

// Unlocks only the parts that no other range covers. Returns the system's error code.
int RangeLocks::remove(int descriptor, Range* range) {
  ranges_.remove(range);
  // Waiters need the mutex, which the caller still holds, so they look again only after the system
  // calls below.
  removed_.notifyAll();
  int code = 0;
  uint64 next = range->first;
  auto unlockBefore = [&](uint64 end) {
    end = std::min(end, range->last + 1);
    if (next < end && !code) code = platform::unlockRange(descriptor, next, end - 1);
  };
  // Relies on the order by `first`. Removing 0 to 99 beside a shared 20 to 29 unlocks 0 to 19,
  // then 30 to 99.
  for (const Range* other : ranges_) {
    unlockBefore(other->first);
    next = std::max(next, other->last + 1);
  }
  unlockBefore(UINT64_MAX);
  destroy(range);
  return code;
}

bool RangeLocks::lock(int descriptor, zfilelock mode, uint64 first, uint64 last, bool wait) {
  Owned<Range> wanted(new (onHeap()) Range{first, last, mode});
  if (!wanted) return false;
  // Stays the result if the list itself has a conflict and the caller does not wait.
  int code = platform::kWouldBlock;
  {
    Lock lock(mutex_);
    while (wait && conflicts(*wanted)) removed_.wait(mutex_);
    if (!conflicts(*wanted)) {
      Range *range = wanted.release(), *later = ranges_.front();
      while (later && later->first < first) later = ranges_.next(later);
      ranges_.insertBefore(later, range);
      {
        // Other threads can lock and unlock while the system waits. The entry cannot vanish
        // meanwhile, as `unlock` passes over ranges not yet granted.
        Unlock unlocked(mutex_);
        code = platform::lockRange(descriptor, mode, first, last, wait);
      }
      range->granted = true;
      if (code) remove(descriptor, range);
    }
  }
  return kLock.check(code, platform::wouldBlock(code) ? "the requested file range is already locked"
                                                      : "failed to lock the file range");
}

bool RangeLocks::unlock(int descriptor, uint64 first, uint64 last) {
  int code = platform::kNoLock;
  {
    Lock lock(mutex_);
    Range* range = ranges_.front();
    // Only an exact match counts. Of two equal shared ranges one goes, and the other keeps the
    // bytes locked.
    while (range && !(range->granted && range->first == first && range->last == last)) {
      range = ranges_.next(range);
    }
    if (range) code = remove(descriptor, range);
  }
  return kUnlock.check(code, "failed to unlock the file range");
}

}  // namespace zrt::file

using namespace zrt;
using namespace zrt::file;

bool zrtFileLockRange(zfile* file, zfilelock mode, uint64 offset, uint64 size, bool wait) {
  if (!file || (mode != ZFILE_LOCK_SHARED && mode != ZFILE_LOCK_EXCLUSIVE)) {
    return fail(ZERR_ARGUMENT);
  }
  if (!(file->flags & (mode == ZFILE_LOCK_SHARED ? ZFILE_READ : ZFILE_WRITE))) {
    return fail(ZERR_STATE);
  }
  uint64 last;
  return findLast(offset, size, &last) &&
         file->locks.lock(file->descriptor.get(), mode, offset, last, wait);
}

bool zrtFileUnlockRange(zfile* file, uint64 offset, uint64 size) {
  if (!file) return fail(ZERR_ARGUMENT);
  uint64 last;
  return findLast(offset, size, &last) && file->locks.unlock(file->descriptor.get(), offset, last);
}

bool zrtFileLock(zfile* file, zfilelock mode, bool wait) {
  return zrtFileLockRange(file, mode, 0, 0, wait);
}

bool zrtFileUnlock(zfile* file) { return zrtFileUnlockRange(file, 0, 0); }
