// Events and semaphores. A signal goes straight to a waiter if there is one, and is kept otherwise;
// so nobody waits while a signal is kept.
#include "zrt/core/record.h"
#include "zrt/core/sync_object.h"
#include "zrt/core/wait_queue.h"

namespace zrt {
namespace {

struct Event : SyncObject<Event, zevent> {
  static constexpr uint32 kTag = guardOf("ZTEV");
  uint32 tag;
  bool manualReset;
  bool signalled;
  WaitQueue queue;

  bool idle() { return queue.empty(); }
  // Called with the queue's guard held. A manual event stays signalled for later waiters, while an
  // automatic one gives its signal to a single caller.
  bool consume() { return manualReset ? signalled : std::exchange(signalled, false); }
};

struct Semaphore : SyncObject<Semaphore, zsem> {
  static constexpr uint32 kTag = guardOf("ZTSM");
  uint32 tag;
  uint32 count;
  uint32 maximum;
  WaitQueue queue;

  bool idle() { return queue.empty(); }
  // At 0 the decrement is skipped, so the unsigned count can't wrap.
  bool consume() { return count > 0 && count--; }

  bool post(uint32 signals) {
    WaitQueue::Guard guard(queue);
    // The count never exceeds the maximum, so this subtraction can't wrap as adding first might.
    // Waiters don't make room: with a maximum of 1 and two waiters, posting 2 is refused and wakes
    // nobody.
    if (signals > maximum - count) return false;
    // Only what no waiter took is kept: posting 3 to two waiters at count 0 leaves 1.
    count += signals - guard.pick(signals);
    return true;
  }
};

bool checkCounts(uint32 initial, uint32 maximum) {
  return (maximum > 0 && maximum <= INT32_MAX && initial <= maximum) || fail(ZERR_ARGUMENT);
}

zwaitresult waitForSignal(auto* object, zdeadline deadline) {
  if (!object) return ZWAIT_ERROR;
  WaitQueue::Guard guard(object->queue);
  // Checking and queueing happen under one guard, so no signal can slip in between. A waiter that
  // is picked has been given its signal directly and doesn't consume again.
  return object->consume() || guard.wait(deadline) ? ZWAIT_OK : ZWAIT_TIMEOUT;
}

}  // namespace
}  // namespace zrt

using namespace zrt;

bool zrtEventInit(zevent* record, bool manualReset, bool signalled) {
  return Event::init(record, manualReset, signalled);
}
bool zrtEventUnit(zevent* record) { return Event::unit(record); }
zevent* zrtEventCreate(bool manualReset, bool signalled) {
  return Event::create(manualReset, signalled);
}
bool zrtEventDestroy(zevent* record) { return Event::destroy(record); }

bool zrtEventSet(zevent* record) {
  Event* event = Event::in(record);
  if (!event) return false;
  WaitQueue::Guard guard(event->queue);
  // Empties the queue of a manual event, so that the next pick finds nobody and the event stays
  // signalled. For an automatic event, one picked waiter uses up the signal. Without a waiter it
  // is kept, and setting again adds no second one.
  if (event->manualReset) guard.pick();
  event->signalled = !guard.pick(1);
  return true;
}

bool zrtEventReset(zevent* record) {
  Event* event = Event::in(record);
  if (!event) return false;
  WaitQueue::Guard guard(event->queue);
  event->signalled = false;
  return true;
}

zwaitresult zrtEventWait(zevent* record) { return zrtEventWaitUntil(record, ZRT_DEADLINE_NEVER); }
// The deadline 0 has long passed, but a kept signal is still taken because consume comes before
// the wait.
zwaitresult zrtEventTryWait(zevent* record) { return zrtEventWaitUntil(record, 0); }
zwaitresult zrtEventWaitFor(zevent* record, uint64 timeout) {
  return zrtEventWaitUntil(record, zrtDeadlineAfter(timeout));
}
zwaitresult zrtEventWaitUntil(zevent* record, zdeadline deadline) {
  return waitForSignal(Event::in(record), deadline);
}

bool zrtSemInit(zsem* record, uint32 initial, uint32 maximum) {
  // The counts are checked before the record is touched, since post relies on the count being
  // within the maximum.
  return checkCounts(initial, maximum) && Semaphore::init(record, initial, maximum);
}
bool zrtSemUnit(zsem* record) { return Semaphore::unit(record); }
zsem* zrtSemCreate(uint32 initial, uint32 maximum) {
  return checkCounts(initial, maximum) ? Semaphore::create(initial, maximum) : nullptr;
}
bool zrtSemDestroy(zsem* record) { return Semaphore::destroy(record); }

zwaitresult zrtSemWait(zsem* record) { return zrtSemWaitUntil(record, ZRT_DEADLINE_NEVER); }
zwaitresult zrtSemTryWait(zsem* record) { return zrtSemWaitUntil(record, 0); }
zwaitresult zrtSemWaitFor(zsem* record, uint64 timeout) {
  return zrtSemWaitUntil(record, zrtDeadlineAfter(timeout));
}
zwaitresult zrtSemWaitUntil(zsem* record, zdeadline deadline) {
  return waitForSignal(Semaphore::in(record), deadline);
}

bool zrtSemPost(zsem* record) { return zrtSemPostMany(record, 1); }

bool zrtSemPostMany(zsem* record, uint32 count) {
  Semaphore* semaphore = Semaphore::in(record);
  // ZERR_STATE stands for a post beyond the maximum, which has left the count unchanged.
  return semaphore && (semaphore->post(count) || fail(ZERR_STATE));
}
