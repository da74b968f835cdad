// A set that finds a waiter hands the signal straight to it, so that nobody who comes later can
// take it first.
#include "zrt/async/coroutine.h"
#include "zrt/async/waiter.h"
#include "zrt/core/record.h"

namespace zrt::async {
namespace {

// Lives inside the caller's `zcoevent` storage. `tag` marks storage that has been initialised, and
// `checked` tests it before any other field is used.
struct Event {
  static constexpr uint32 kTag = guardOf("ZTCE");

  uint32 tag;
  bool manualReset;
  bool signaled GUARDED_BY(mutex);
  size_t inside GUARDED_BY(mutex) = 0;  // Counts a released waiter too, until it has run.
  Mutex mutex;
  WaiterQueue waiters GUARDED_BY(mutex);
};
static_assert(sizeof(Event) <= sizeof(zcoevent));

Event* checked(zcoevent* storage) {
  if (!storage) return fail(ZERR_ARGUMENT);
  auto* event = reinterpret_cast<Event*>(storage);
  if (event->tag != Event::kTag) return fail(ZERR_STATE);
  return event;
}

bool isUnused(Event* event) {
  Lock lock(event->mutex);
  return event->inside == 0;
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

bool zrtCoEventInit(zcoevent* event, bool manualReset, bool signaled) {
  if (!event) return fail(ZERR_ARGUMENT);
  new (event) Event{Event::kTag, manualReset, signaled};
  return true;
}

zcoevent* zrtCoEventCreate(bool manualReset, bool signaled) {
  zcoevent* event = new (onHeap()) zcoevent;
  if (event) zrtCoEventInit(event, manualReset, signaled);
  return event;
}

// Refuses with STATE while a coroutine is inside an await. An empty wait queue would not be
// enough: a released waiter still has to come back through this storage to lower `inside`.
bool zrtCoEventUnit(zcoevent* storage) {
  Event* event = checked(storage);
  if (!event) return false;
  if (!isUnused(event)) return fail(ZERR_STATE);
  *storage = {.Storage = {}};
  return true;
}

bool zrtCoEventDestroy(zcoevent* event) {
  if (event && !zrtCoEventUnit(event)) return false;
  destroy(event);
  return true;
}

bool zrtCoEventSet(zcoevent* storage) {
  Event* event = checked(storage);
  if (!event) return false;
  Lock lock(event->mutex);
  // With manual reset this empties the queue, so the next line finds nobody to release and leaves
  // the event signaled. With automatic reset one waiter takes the signal and `signaled` ends
  // false, or true if nobody was waiting.
  if (event->manualReset) event->waiters.releaseAll();
  event->signaled = !event->waiters.releaseOne();
  return true;
}

bool zrtCoEventReset(zcoevent* storage) {
  Event* event = checked(storage);
  if (!event) return false;
  Lock lock(event->mutex);
  event->signaled = false;
  return true;
}

zwaitresult zrtCoEventAwait(zcoevent* event) {
  return zrtCoEventAwaitUntil(event, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtCoEventAwaitFor(zcoevent* event, uint64 timeout) {
  return zrtCoEventAwaitUntil(event, zrtDeadlineAfter(timeout));
}

zwaitresult zrtCoEventTryAwait(zcoevent* event) { return zrtCoEventAwaitUntil(event, 0); }

zwaitresult zrtCoEventAwaitUntil(zcoevent* storage, zdeadline deadline) {
  Event* event = checked(storage);
  Scheduled* self = event && yieldableCoroutine() ? runningScheduled() : nullptr;
  if (!self) return ZWAIT_ERROR;
  // Asked before the signal is looked at, so that a stopping coroutine does not use up a signal
  // that another could take.
  if (zrtCoStopping()) return ZWAIT_CANCELLED;
  Lock lock(event->mutex);
  if (event->signaled) {
    // An automatic event is used up by this one await; a manual one stays signaled until it is
    // reset.
    event->signaled = event->manualReset;
    return ZWAIT_OK;
  }
  // Comes after the signal test, so zrtCoEventTryAwait can succeed although its deadline has
  // passed.
  if (zrtDeadlineExpired(deadline)) return ZWAIT_TIMEOUT;
  ++event->inside;
  zwaitresult result = event->waiters.wait(self, event->mutex, deadline);
  --event->inside;
  return result;
}
