#include "zrt/core/fiber_local.h"

#include "platform/thread.h"
#include "zrt/core/heap/thread_heap.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"

namespace zrt {
namespace {

// A thread's own state, as against that of its coroutines.
struct ThreadLocal {
  FiberLocal state;
  Link<ThreadLocal> link;
};

thread_local constinit ThreadLocal tOwn;
constinit Mutex gThreadsMutex;
constinit LinkedList<ThreadLocal, &ThreadLocal::link> gThreads;

void detachThread() {
  {
    Lock lock(gThreadsMutex);
    gThreads.remove(&tOwn);
  }
  tOwn.state.release();
  heap::leaveThreadHeap();
  detail::tFiberLocal = nullptr;  // A later use attaches again, and so is released again.
}

}  // namespace

void FiberLocal::release() {
  zrtErrorFree(std::exchange(error, nullptr));
  zrtTempUnit(&ownTempArena);
}

FiberLocal& threadOwnLocal() { return tOwn.state; }

namespace detail {

thread_local constinit FiberLocal* tFiberLocal = nullptr;

FiberLocal& attachThread() {
  tFiberLocal = &tOwn.state;
  platform::atThreadEnd(detachThread);
  Lock lock(gThreadsMutex);
  gThreads.pushBack(&tOwn);
  return tOwn.state;
}

}  // namespace detail
}  // namespace zrt

bool zrtRuntimeRetireThreadStorage() {
  zrt::fiberLocal();  // Freeing would attach this thread, under the lock that attaching takes.
  zrt::Lock lock(zrt::gThreadsMutex);
  for (zrt::ThreadLocal* thread : zrt::gThreads) thread->state.release();
  return true;
}
