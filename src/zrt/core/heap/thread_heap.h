// The part of the heap that a thread has to itself, and shares with its coroutines.
//
// It is never freed, so readers can look at it without a lock. When its thread ends, other threads
// get its spare memory, and the rest waits as it is for the next new thread.
#pragma once

#include "zrt/core/heap/journal.h"
#include "zrt/core/heap/slab.h"

namespace zrt::heap {

struct alignas(128) ThreadHeap {
  SlotCache cache;
  Journal journal;
  ThreadHeap* nextUnused = nullptr;
};

namespace detail {
extern thread_local constinit ThreadHeap* tThreadHeap;
[[gnu::cold]] ThreadHeap* adoptThreadHeap();
}  // namespace detail

// Null only when the thread has none yet and there is no memory for one.
inline ThreadHeap* threadHeap() {
  ThreadHeap* heap = detail::tThreadHeap;
  return heap ? heap : detail::adoptThreadHeap();
}

// For the end of a thread. A later allocation adopts one again.
void leaveThreadHeap();

}  // namespace zrt::heap
