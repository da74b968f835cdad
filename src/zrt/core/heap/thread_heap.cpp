/*
 * Gives a thread its heap, by choice one that an ended thread left on the unused list, and returns
 * it there when the thread leaves. The mutex guards only that list, as the current heap is found
 * through a thread-local pointer.
 */
#include "zrt/core/heap/thread_heap.h"

#include "zrt/core/fiber_local.h"
#include "zrt/core/lock.h"

namespace zrt::heap {
namespace {

constinit Mutex gUnusedMutex;
constinit ThreadHeap* gUnused = nullptr;

ThreadHeap* takeUnused() {
  Lock lock(gUnusedMutex);
  return gUnused ? std::exchange(gUnused, gUnused->nextUnused) : nullptr;
}

}  // namespace

thread_local constinit ThreadHeap* detail::tThreadHeap = nullptr;

ThreadHeap* detail::adoptThreadHeap() {
  ThreadHeap* heap = takeUnused();
  if (!heap) {
    heap = new (std::nothrow) ThreadHeap;
    if (!heap) return nullptr;
    heap->journal.enlist();
  }
  heap->journal.synchronise();
  fiberLocal();  // An attached thread leaves its heap when it ends.
  return tThreadHeap = heap;
}

void leaveThreadHeap() {
  ThreadHeap* heap = std::exchange(detail::tThreadHeap, nullptr);
  if (!heap) return;
  heap->journal.synchronise();
  heap->cache.shareSpares();
  Lock lock(gUnusedMutex);
  // Comes last, since from here on another thread may adopt the heap.
  heap->nextUnused = std::exchange(gUnused, heap);
}

}  // namespace zrt::heap
