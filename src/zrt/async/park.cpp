// How a scheduled coroutine waits: parking, sleeping and joining, and the wake-ups that end them.
#include <optional>

#include "zrt/async/scheduler_core.h"

namespace zrt::async {
namespace {

// With the scheduler's mutex held: what ends the coroutine's wait now, its deadline aside. A join
// leaves a wake-up for the next park.
std::optional<zwaitresult> takeWakeUp(Scheduled* waiting) {
  // A stop ends joins as well as plain parks, and comes before a wake-up.
  bool stopping = waiting->coroutine.stopping();
  if (!stopping && (waiting->joinTarget || !(waiting->woken || waiting->nudged))) return {};
  // Both flags go together, so a wake and a nudge that arrive before the same park end one park,
  // not two.
  waiting->woken = waiting->nudged = false;
  return stopping ? ZWAIT_CANCELLED : ZWAIT_OK;
}

// Sets the flag that reason selects and queues the sleeper for endDueParks, at most once however
// often it is woken.
void wake(Scheduled* sleeper, bool Scheduled::*reason) {
  zcosched* scheduler = sleeper->scheduler;
  Lock lock(scheduler->mutex);
  // A finished coroutine must not be queued again, since retire takes it out of wakes and it may
  // then be destroyed.
  if (sleeper->coroutine.state == ZCORO_DONE) return;
  sleeper->*reason = true;
  if (scheduler->wakes.contains(sleeper)) return;
  scheduler->wakes.pushBack(sleeper);
  scheduler->signal.notifyOne();
}

Scheduled* parkableCoroutine() { return yieldableCoroutine() ? runningScheduled() : nullptr; }

zwaitresult park(Scheduled* self, zdeadline deadline) {
  if (zrtDeadlineExpired(deadline)) return ZWAIT_TIMEOUT;
  self->deadline = deadline;
  // The heap orders by deadline, so that is set first. The push can't run out of room, because
  // spawn has reserved it.
  if (deadline != ZRT_DEADLINE_NEVER) self->scheduler->timers.pushReserved(self);
  self->parked = true;
  suspend(&self->coroutine);
  return self->parkResult;
}

void stopJoining(Scheduled* joiner) {
  if (Scheduled* target = std::exchange(joiner->joinTarget, nullptr)) {
    target->joiners.remove(joiner);
  }
}

bool mayJoin(const Scheduled* self, const Scheduled* target) {
  if (!target || target->scheduler != self->scheduler || target->detached) return false;
  // With no joiners of its own, self can close no cycle except by joining itself. Otherwise the
  // chain is followed: if A joins B and B then asks for A, it leads from A back to B and is
  // refused.
  if (self->joiners.empty()) return target != self;
  while (target && target != self) target = target->joinTarget;
  return !target;
}

}  // namespace

void endPark(Scheduled* parked, zwaitresult result) {
  zcosched* scheduler = parked->scheduler;
  if (parked->deadline != ZRT_DEADLINE_NEVER) scheduler->timers.remove(parked);
  // Leaving the target's list here is also what lets the loop in retire come to an end.
  stopJoining(parked);
  parked->parked = false;
  parked->parkResult = result;
  scheduler->ready.pushBack(parked);
}

void endDueParks(zcosched* scheduler) {
  while (Scheduled* woken = scheduler->wakes.popFront()) {
    // The flag stays set for the next park; only the queue entry is used up.
    if (!woken->parked) continue;
    if (auto result = takeWakeUp(woken)) endPark(woken, *result);
  }
  if (!scheduler->timers.top()) return;
  // The clock is read once, so parks that run out during the loop are left for the next call.
  for (uint64 now = zrtClock(); scheduler->nextDeadline() <= now;) {
    Scheduled* due = scheduler->timers.top();
    endPark(due, takeWakeUp(due).value_or(ZWAIT_TIMEOUT));
  }
}

Scheduled* runningScheduled() {
  zcoro* running = zrtCoCurrent();
  if (!running || !running->scheduled) return fail(ZERR_STATE);
  return running->scheduled;
}

void nudge(Scheduled* coroutine) { wake(coroutine, &Scheduled::nudged); }

// The coroutine may stay in wakes, where endDueParks then finds no reason to end a park.
void withdrawNudge(Scheduled* coroutine) {
  Lock lock(coroutine->scheduler->mutex);
  coroutine->nudged = false;
}

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

bool zrtCoWake(zcoro* coroutine) {
  if (!coroutine) return fail(ZERR_ARGUMENT);
  if (!coroutine->scheduled) return fail(ZERR_STATE);
  wake(coroutine->scheduled, &Scheduled::woken);
  return true;
}

zwaitresult zrtCoPark() { return zrtCoParkUntil(ZRT_DEADLINE_NEVER); }

zwaitresult zrtCoParkFor(uint64 timeout) { return zrtCoParkUntil(zrtDeadlineAfter(timeout)); }

zwaitresult zrtCoParkUntil(zdeadline deadline) {
  Scheduled* self = parkableCoroutine();
  if (!self) return ZWAIT_ERROR;
  {
    Lock lock(self->scheduler->mutex);
    // A wake that comes after this check is not lost: it stays in wakes until this same thread, by
    // then parked, runs endDueParks.
    if (auto result = takeWakeUp(self)) return *result;
  }
  return park(self, deadline);
}

zwaitresult zrtCoSleep(uint64 microseconds) {
  // Zero yields, because park returns at once for an expired deadline and would give nobody else a
  // turn.
  return microseconds ? zrtCoSleepUntil(zrtDeadlineAfter(microseconds)) : zrtCoYield();
}

zwaitresult zrtCoSleepUntil(zdeadline deadline) {
  zwaitresult result = zrtCoParkUntil(deadline);
  // Running out is how a sleep succeeds. An early wake also gives ZWAIT_OK, so the caller can't
  // tell the two apart.
  return result == ZWAIT_TIMEOUT ? ZWAIT_OK : result;
}

zwaitresult zrtCoJoin(zcoro* target) { return zrtCoJoinUntil(target, ZRT_DEADLINE_NEVER); }

zwaitresult zrtCoJoinFor(zcoro* target, uint64 timeout) {
  return zrtCoJoinUntil(target, zrtDeadlineAfter(timeout));
}

zwaitresult zrtCoJoinUntil(zcoro* target, zdeadline deadline) {
  Scheduled* self = parkableCoroutine();
  if (!self) return ZWAIT_ERROR;
  if (!target) return fail(ZERR_ARGUMENT).as(ZWAIT_ERROR);
  if (!mayJoin(self, target->scheduled)) return fail(ZERR_STATE).as(ZWAIT_ERROR);
  // Tested before the stop, so a stopping coroutine still learns that its target has finished.
  if (target->state == ZCORO_DONE) return ZWAIT_OK;
  if (self->coroutine.stopping()) return ZWAIT_CANCELLED;
  self->joinTarget = target->scheduled;
  self->joinTarget->joiners.pushBack(self);
  zwaitresult result = park(self, deadline);
  // Needed when park returns at once for an expired deadline, without endPark. Otherwise this
  // finds joinTarget already null and does nothing.
  stopJoining(self);
  return result;
}
