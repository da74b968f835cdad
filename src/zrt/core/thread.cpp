// Runtime threads. They are detached from the start, since any number of others may wait for one,
// or none. A thread has given up all that it owns, its reference included, when a waiter sees it
// finished.
#include "zrt/core/thread.h"

#include "platform/thread.h"
#include "zrt/core/error.h"
#include "zrt/core/heap/thread_heap.h"
#include "zrt/core/lock.h"
#include "zrt/core/ownership.h"

struct zthread {
  zthreadproc procedure;
  ptr data;
  zrt::RefCount count{2};  // The creator's and the running thread's.
  std::atomic<bool> stopRequested = false;

  mutable zrt::Mutex mutex;  // Also held for every drop of a reference.
  // Signals both the start, when `id` is set, and the end.
  mutable zrt::Condition changed;
  uint32 id GUARDED_BY(mutex) = 0;  // Until the thread has started.
  bool finished GUARDED_BY(mutex) = false;
  // Written under the mutex before `finished` is set and never changed afterwards, so it may be
  // read without the lock by whoever has seen `finished`.
  int32 exitCode = 0;
};

namespace zrt {
namespace {

// Null on threads that the runtime did not start.
thread_local constinit zthread* tCurrent = nullptr;

// The count drops while the mutex is held, so whoever drops the last reference must first wait for
// the other's unlock. Otherwise the thread could be freed while its mutex is still in use.
void releaseAndUnlock(zthread* thread) RELEASES(thread->mutex) {
  bool last = thread->count.release();
  thread->mutex.unlock();
  if (last) destroy(thread);
}

void announceStart(zthread* thread) {
  Lock lock(thread->mutex);
  thread->id = platform::threadId();
  thread->changed.notifyAll();
}

void* run(void* argument) {
  platform::SignalStack signalStack;
  zthread* thread = tCurrent = static_cast<zthread*>(argument);
  announceStart(thread);
  int32 exitCode = thread->procedure(thread->data);

  // Destructors of key values run first, while the fiber's data, the thread's heap and tCurrent
  // are still there for them.
  zrtThreadKeysClear();
  fiberLocal().release();
  heap::leaveThreadHeap();
  tCurrent = nullptr;

  // From here on a waiter can see the end, so all clean-up must be done. The reference goes under
  // the same hold of the mutex.
  thread->mutex.lock();
  thread->exitCode = exitCode;
  thread->finished = true;
  thread->changed.notifyAll();
  releaseAndUnlock(thread);
  return nullptr;
}

}  // namespace

}  // namespace zrt

using namespace zrt;

zthread* zrtThreadCreate(zthreadproc procedure, ptr data, size_t stackSize) {
  if (!procedure) return fail(ZERR_ARGUMENT);
  Owned<zthread> thread(new (onHeap()) zthread{procedure, data});
  if (!thread) return nullptr;
  // A code other than 0 means that no thread runs, so `Owned` frees the object whatever its count.
  if (int code = platform::startThread(run, thread.get(), stackSize)) {
    return ErrorDomain{"zrt.thread"}.failSystem(1, "create", code, "thread creation failed");
  }
  // The new thread may have finished already; the creator's reference keeps the object alive.
  return thread.release();
}

zthread* zrtThreadRef(zthread* thread) {
  if (!thread || !thread->count.tryRetain()) return fail(ZERR_ARGUMENT);
  return thread;
}

// Neither stops the thread nor waits for it. A running thread goes on with its own reference.
void zrtThreadDestroy(zthread* thread) {
  if (!thread) return;
  thread->mutex.lock();
  releaseAndUnlock(thread);
}

zwaitresult zrtThreadWait(zthread* thread) {
  return zrtThreadWaitUntil(thread, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtThreadWaitFor(zthread* thread, uint64 timeout) {
  return zrtThreadWaitUntil(thread, zrtDeadlineAfter(timeout));
}

zwaitresult zrtThreadWaitUntil(zthread* thread, zdeadline deadline) {
  if (!thread) return fail(ZERR_ARGUMENT).as(ZWAIT_ERROR);
  // A thread that waited for itself would never finish.
  if (thread == tCurrent) return fail(ZERR_STATE).as(ZWAIT_ERROR);
  Lock lock(thread->mutex);
  bool finished = thread->changed.waitUntil(
      thread->mutex, deadline, [&]() REQUIRES(thread->mutex) { return thread->finished; });
  return finished ? ZWAIT_OK : ZWAIT_TIMEOUT;
}

// Only sets a flag, which the procedure has to ask for through zrtThreadStopping.
bool zrtThreadStop(zthread* thread) {
  if (!thread) return fail(ZERR_ARGUMENT);
  thread->stopRequested = true;
  return true;
}

bool zrtThreadStopRequested(const zthread* thread) { return thread && thread->stopRequested; }

bool zrtThreadStopping() { return zrtThreadStopRequested(tCurrent); }

zthreadstate zrtThreadState(const zthread* thread) {
  if (!thread) return fail(ZERR_ARGUMENT).as(ZTHREAD_FINISHED);
  Lock lock(thread->mutex);
  return thread->finished ? ZTHREAD_FINISHED : ZTHREAD_RUNNING;
}

// A null thread counts as finished in zrtThreadState, which has set the error by then, and yields
// 0.
int32 zrtThreadExitCode(const zthread* thread) {
  if (zrtThreadState(thread) == ZTHREAD_RUNNING) return fail(ZERR_STATE).as(0);
  return thread ? thread->exitCode : 0;
}

// Creation does not wait for the thread to start, so this may block until the thread has announced
// its id.
uint64 zrtThreadId(const zthread* thread) {
  if (!thread) return fail(ZERR_ARGUMENT).as(0);
  Lock lock(thread->mutex);
  while (thread->id == 0) thread->changed.wait(thread->mutex);
  return thread->id;
}

uint64 zrtThreadCurrentId() { return platform::threadId(); }

zthread* zrtThreadCurrent() { return tCurrent; }

void zrtThreadYield() { platform::yieldThread(); }
