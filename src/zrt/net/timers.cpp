// A worker's timers. Only its thread touches the heap; a timer made elsewhere travels there as a
// command. An identity less one is an affinity for the timer's worker.
#include "zrt/net/engine.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kSchedule{kNetErrors, ZNET_ERROR_ENGINE_TIMER, "schedule-timer"};
constexpr Call kCancel{kNetErrors, ZNET_ERROR_ENGINE_TIMER, "cancel-timer"};

znetworker::Counter counterFor(znetresult result) {
  switch (result) {
    case ZNET_RESULT_OK:
      return &znetworkerstats::TimersFired;
    case ZNET_RESULT_CANCELLED:
      return &znetworkerstats::TimersCancelled;
    case ZNET_RESULT_CLOSED:
      return &znetworkerstats::TimersClosed;
    default:
      return &znetworkerstats::TimerErrors;
  }
}

// Returns 0 on failure. A closed gate and a refusal by the worker both count as rejected.
uint64 scheduleOn(znetworker* worker, const Timer& timer) {
  Gate::Pass pass = worker->admit();
  uint64 id = pass ? worker->schedule(timer) : failNotRunning(kSchedule).as(0);
  worker->count(id ? &znetworkerstats::TimersAccepted : &znetworkerstats::TimersRejected);
  return id;
}

}  // namespace

uint64 znetworker::nextTimerId() {
  uint64 serial = engine->timerCounter.fetch_add(1, std::memory_order_relaxed);
  // Keeps the result from overflowing. With 4 workers, serial 5 on worker 2 gives 5 * 4 + 2 + 1 =
  // 23, and 22 % 4 is 2 again. The added 1 keeps 0 free to mean failure.
  if (serial < UINT64_MAX / engine->workers.size()) {
    return serial * engine->workers.size() + index + 1;
  }
  return kSchedule.fail(ZERR_RANGE, "network timer identifier space exhausted").as(0);
}

// Takes a place under the limit first, then memory, an identity and a hold on the code; a failure
// gives back what was taken. The procedure is not called then and the data is not dropped, so the
// data stays with the caller.
uint64 znetworker::schedule(Timer wanted) {
  if (!incrementBelow(activeTimers_, engine->config.TimerLimit)) {
    return kSchedule.fail(ZERR_AGAIN, "network worker timer limit reached").as(0);
  }
  if (auto* timer = static_cast<Timer*>(allocate(sizeof(Timer)))) {
    uint64 id = wanted.id = nextTimerId();
    wanted.code = LoadedCode::hold(reinterpret_cast<const void*>(wanted.procedure));
    *timer = wanted;
    // Returns the local `id`, since the worker may have fired and freed a pushed timer already.
    if (id && (isCurrent() ? placeTimer(timer)
                           : push({.kind = Command::kAddTimer, .timer = timer}, kSchedule)))
      return id;
    if (wanted.code) wanted.code->letGo();
    free(timer, sizeof(Timer));
  }
  activeTimers_--;
  return 0;
}

// The bound is 0 except while fireTimers() runs, so at other times the deadline stays as it is.
bool znetworker::placeTimer(Timer* timer) {
  timer->deadline = std::max(timer->deadline, earliestAllowed_);
  return timers_.insert(timer);
}

bool znetworker::cancelTimer(uint64 id) {
  Timer* timer = timers_.find(id);
  if (!timer) return false;
  timers_.remove(timer);
  finishTimer(timer, ZNET_RESULT_CANCELLED);
  return true;
}

// The timer must be out of the heap already. Its memory and its place under the limit are given
// back before the procedure runs, so that the procedure can schedule again even at the limit. The
// code is let go last, as the procedure may lie in it.
void znetworker::finishTimer(Timer* record, znetresult result) {
  Timer timer = *record;
  free(record, sizeof(Timer));
  count(counterFor(result));
  activeTimers_--;
  timer.procedure(this, timer.id, result, timer.data);
  if (timer.policy) timer.policy->Drop(timer.data);
  if (timer.code) timer.code->letGo();
}

bool znetworker::finishTimersUpTo(zdeadline limit, znetresult result) {
  bool any = false;
  // Asks for the earliest anew each time, because a procedure may add or cancel timers.
  for (Timer* timer; (timer = timers_.earliest()) && timer->deadline <= limit; any = true) {
    timers_.remove(timer);
    finishTimer(timer, result);
  }
  return any;
}

// Returns how long the worker may wait for its next timer, or IdleWait if there is none.
uint64 znetworker::fireTimers() {
  if (!timers_.earliest()) return engine->config.IdleWait;
  uint64 now = zrtClock();
  // A timer that a procedure schedules waits for the next turn, even if it is due already.
  earliestAllowed_ = now + 1;
  // At clock 100, a timer added by a procedure and already due is moved to 101. Taking at least
  // 101 as the time makes the wait for it 0, even if the clock still says 100.
  if (finishTimersUpTo(now, ZNET_RESULT_OK)) now = std::max(zrtClock(), earliestAllowed_);
  earliestAllowed_ = 0;
  Timer* next = timers_.earliest();
  return next ? next->deadline - std::min(now, next->deadline) : engine->config.IdleWait;
}

uint64 zrtNetEngineSchedule(znetengine* engine, uint64 affinity, zdeadline deadline,
                            znettimerproc procedure, ptr data) {
  if (!engine || !procedure || deadline == ZRT_DEADLINE_NEVER) return fail(ZERR_ARGUMENT).as(0);
  return scheduleOn(engine->workerFor(affinity), {0, deadline, procedure, data});
}

// The policy is kept by pointer, so it must stay valid until the timer has finished and its data
// is dropped. On a result of 0 the caller still owns the data.
uint64 zrtNetEngineScheduleOwnedV1(znetengine* engine, uint64 affinity, zdeadline deadline,
                                   ptr data, const znettimerownershipv1* policy) {
  if (!engine || !data || !policy || !policy->isComplete() || deadline == ZRT_DEADLINE_NEVER) {
    return fail(ZERR_ARGUMENT).as(0);
  }
  MutationScope scope;
  return scheduleOn(engine->workerFor(affinity), {0, deadline, policy->Proc, data, policy});
}

uint64 zrtNetEngineAfter(znetengine* engine, uint64 affinity, uint64 timeout,
                         znettimerproc procedure, ptr data) {
  return zrtNetEngineSchedule(engine, affinity, zrtDeadlineAfter(timeout), procedure, data);
}

// True means that the request was queued; the timer may still fire before the worker gets to it.
bool zrtNetEngineTimerCancel(znetengine* engine, uint64 id) {
  if (!engine || id == 0) return fail(ZERR_ARGUMENT);
  znetworker* worker = engine->workerFor(id - 1);
  Gate::Pass pass = worker->admit();
  if (!pass) return failNotRunning(kCancel);
  return worker->push({.kind = Command::kCancelTimer, .timerId = id}, kCancel);
}

// Cancels at once, so the procedure has run with CANCELLED before this returns true. False on
// another thread, or if the timer is no longer waiting.
bool zrtNetEngineTimerCancelCurrent(znetengine* engine, uint64 id) {
  if (!engine || id == 0) return false;
  znetworker* worker = engine->workerFor(id - 1);
  return worker->isCurrent() && worker->cancelTimer(id);
}
