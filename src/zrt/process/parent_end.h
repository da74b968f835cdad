// The parent's end of one of a child's streams.
//
// Any thread may close it at any time, as the child's exit does with the input. If the descriptor
// were closed then, a transfer that had already fetched its number could hit whatever file gets
// that number next. So closing only wakes the transfer, and the last one to leave does the rest.
#pragma once

#include "platform/pipe.h"
#include "zrt/core/error.h"
#include "zrt/core/lock.h"

namespace zrt::process {

inline constexpr ErrorDomain kErrors{"zrt.process"};

class ParentEnd {
 public:
  // Before any other thread knows the end. Returns the system's error code, as does `close`.
  int open(platform::Descriptor descriptor);
  int close();

  // -1 when it is closed.
  int native() const;

  // As zrtProcessRead and zrtProcessWrite.
  int64 read(void* buffer, size_t size);
  int64 write(const void* data, size_t size);

  // Reading goes on with what has been written so far and then ends, whoever holds the other side.
  void drain();

 private:
  class Transfer;

  int release();

  mutable Mutex mutex_;  // Guards all below, though a transfer uses the two descriptors without it.
  platform::Descriptor descriptor_;
  platform::Bell bell_;
  bool open_ = false;
  bool draining_ = false;
  size_t drained_ = 0;
  uint32 transfers_ = 0;
};

}  // namespace zrt::process
