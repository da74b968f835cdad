// The byte ranges that one open file has locked.
//
// The system keeps other open files out. But it merges the ranges of one, converts a lock that is
// taken twice and unlocks anything, so this list is what makes each lock a thing of its own.
#pragma once

#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/file.h"

namespace zrt::file {

class RangeLocks {
 public:
  ~RangeLocks();

  // A range is `first` to `last`, both included.
  [[nodiscard]] bool lock(int descriptor, zfilelock mode, uint64 first, uint64 last, bool wait);
  [[nodiscard]] bool unlock(int descriptor, uint64 first, uint64 last);

 private:
  struct Range {
    uint64 first, last;
    zfilelock mode;
    bool granted = false;  // It is listed while the system is still being asked.
    Link<Range> link;
  };

  bool conflicts(const Range& wanted) const REQUIRES(mutex_);
  int remove(int descriptor, Range* range) REQUIRES(mutex_);

  Mutex mutex_;
  Condition removed_;
  LinkedList<Range, &Range::link> ranges_ GUARDED_BY(mutex_);  // By `first`.
};

}  // namespace zrt::file
