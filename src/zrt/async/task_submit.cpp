// How a task gets into a pool.
#include "zrt/async/future_core.h"
#include "zrt/async/task_pool_core.h"

namespace zrt::async {
namespace {

// Makes room by ending the queued tasks whose tokens were requested. False when there are none.
bool purge(ztaskpool* pool) REQUIRES(pool->mutex) {
  // The count is read before the queue is searched, so a request that arrives during the search
  // changes the next reading and is not missed. An unchanged count saves the search.
  uint64 requests = cancelRequestCount();
  if (std::exchange(pool->requestsAtPurge, requests) == requests) return false;
  TaskList cancelled;
  for (Task* task : pool->queue) {
    if (!zrtCancelRequested(task->token())) continue;
    // Both lists use the same link, so the task must leave one before it joins the other. It still
    // counts in stats.Queued, which keeps a closed pool from looking drained before the
    // cancellation has ended.
    pool->queue.remove(task);
    --pool->queueLength;
    cancelled.pushBack(task);
  }
  if (cancelled.empty()) return false;
  // The places are free already, and cancelAll lets go of the mutex, so woken submitters can take
  // them meanwhile. True therefore doesn't promise that there is still room.
  pool->submitters.releaseAll();
  cancelAll(pool, cancelled);
  return true;
}

bool hasRoom(const ztaskpool* pool) REQUIRES(pool->mutex) {
  return pool->queueLength < pool->stats.QueueLimit;
}

// NONE when the task can be accepted. One that is cancelled already needs no room.
zerrkind obstacle(ztaskpool* pool, const Task* task) REQUIRES(pool->mutex) {
  // A purge lets go of the mutex, so each round asks everything again, closure first. With a limit
  // of 1 and one cancelled task queued, the first round purges it and the second finds 0 < 1.
  do {
    if (pool->stats.Closed) return ZERR_CLOSED;
    if (hasRoom(pool) || zrtCancelRequested(task->token())) return ZERR_NONE;
  } while (purge(pool));
  return ZERR_AGAIN;
}

IdleWorkers::Roused accept(ztaskpool* pool, Task* task) REQUIRES(pool->mutex) {
  ++pool->stats.Submitted;
  ++pool->stats.Queued;
  // This task never joins the queue, so queueLength stays as it is. The empty result wakes no
  // worker.
  if (zrtCancelRequested(task->token())) {
    TaskList alone;
    alone.pushBack(task);
    cancelAll(pool, alone);
    return {};
  }
  pool->queue.pushBack(task);
  ++pool->queueLength;
  return announceWork(pool, 1);
}

// ---- Submitting ----

struct Patience {
  zdeadline deadline;
  zcancel* cancel;
};

// Sleeps until there may be room, or says why the submitter gives up.
zerrkind waitForRoom(ztaskpool* pool, Task* task, Patience patience) REQUIRES(pool->mutex) {
  // A worker asleep here could not empty the queue it waits for. These checks come after a failed
  // look for room, so an expired deadline doesn't matter when there is some.
  if (pool->workers.includeCaller()) return ZERR_STATE;
  if (zrtCancelRequested(patience.cancel)) return ZERR_CANCELLED;
  if (zrtDeadlineExpired(patience.deadline)) return ZERR_TIMEOUT;

  // The callbacks take the mutex, and ending a watch waits for its callback, so watches must begin
  // and end without it. On return the inner lock goes first, then the watches, and last the mutex
  // is taken again for the caller.
  Unlock unlocked(pool->mutex);
  auto wake = [pool] {
    Lock lock(pool->mutex);
    pool->submitters.releaseAll();
  };
  OnCancel onTask(task->token(), wake), onCaller(patience.cancel, wake);
  if (onTask.failed() || onCaller.failed()) return ZERR_MEMORY;
  Lock lock(pool->mutex);
  // Room or a request may have come while the mutex was free, when no waiter was there to be
  // woken. From this look until the waiter is queued the mutex stays held, so no wake-up is lost.
  if (obstacle(pool, task) == ZERR_AGAIN && !zrtCancelRequested(patience.cancel)) {
    // The result can be ignored: the caller looks for room again, and if there is none, the checks
    // above find the expired deadline or the request.
    pool->submitters.wait(nullptr, pool->mutex, patience.deadline);
  }
  return ZERR_NONE;
}

zerrkind admit(ztaskpool* pool, TaskPtr& task, const Patience* patience) {
  // Both stand before the lock, so the worker is woken after the mutex has been released and
  // doesn't run straight into it.
  IdleWorkers::Roused roused = {};
  Defer wake([&] { roused.wake(); });
  Lock lock(pool->mutex);
  zerrkind refusal;
  while ((refusal = obstacle(pool, task.get())) == ZERR_AGAIN && patience) {
    // NONE means only that it is worth looking again, so the loop asks for the obstacle anew.
    // Without patience the first AGAIN is final.
    if ((refusal = waitForRoom(pool, task.get(), *patience))) break;
  }
  if (refusal) {
    ++pool->stats.Rejected;
  } else {
    roused = accept(pool, task.release());
  }
  // Each submitter woken here also ends at this line, so several free places are handed on one by
  // one.
  if (hasRoom(pool)) pool->submitters.releaseOne();  // The caller may have been woken for it.
  return refusal;
}

zfuture* submit(ztaskpool* pool, const TaskSpec& spec, const Patience* patience = nullptr) {
  if (!pool) return fail(ZERR_ARGUMENT);
  PoolCall call(pool);
  FuturePtr future;
  TaskPtr task = Task::create(spec, &future);
  if (!task) return nullptr;
  task->accept();
  zerrkind refusal = admit(pool, task, patience);
  // Does nothing for an accepted task, which admit has released. A refused one goes before the
  // error is set, so that its end can't replace that error.
  task.reset();
  if (refusal) return fail(refusal);
  return future.release();
}

zfuture* submitWithPolicy(ztaskpool* pool, TaskSpec spec, const zfuturepayloadownershipv1* policy) {
  if (!isComplete(policy)) return fail(ZERR_ARGUMENT);
  spec.resultPolicy = policy;
  spec.resultTrace = policy->Trace;
  return submit(pool, spec);
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zfuture* zrtTaskSubmit(ztaskpool* pool, ztaskproc procedure, ptr data, const ztaskargs* args) {
  return submit(pool, {procedure, data, args});
}

zfuture* zrtTaskSubmitTraced(ztaskpool* pool, ztaskproc procedure, ptr data, const ztaskargs* args,
                             zfutureownershiptrace trace) {
  if (!trace) return fail(ZERR_ARGUMENT);
  TaskSpec spec(procedure, data, args);
  spec.resultTrace = trace;
  return submit(pool, spec);
}

zfuture* zrtTaskSubmitOwnedPolicyV1(ztaskpool* pool, ztaskproc procedure, ptr data,
                                    const ztaskargs* args,
                                    const zfuturepayloadownershipv1* policy) {
  return submitWithPolicy(pool, {procedure, data, args}, policy);
}

zfuture* zrtTaskSubmitOwnedJobV1(ztaskpool* pool, ptr data, zcancel* cancel,
                                 const ztaskdataownershipv1* dataPolicy,
                                 const zfuturepayloadownershipv1* resultPolicy) {
  // The size is checked before the other fields of the policy are read.
  if (!data || !hasOwnSize(dataPolicy) || !dataPolicy->Drop || !isComplete(dataPolicy->Ops)) {
    return fail(ZERR_ARGUMENT);
  }
  // The spec points to these arguments, so they must last until the submission returns.
  ztaskargs args{cancel, dataPolicy->Drop, nullptr};
  TaskSpec spec(dataPolicy->Proc, data, &args);
  spec.dataPolicy = dataPolicy;
  return submitWithPolicy(pool, spec, resultPolicy);
}

zfuture* zrtTaskSubmitWait(ztaskpool* pool, ztaskproc procedure, ptr data, const ztaskargs* args) {
  return zrtTaskSubmitUntil(pool, procedure, data, args, ZRT_DEADLINE_NEVER);
}

zfuture* zrtTaskSubmitFor(ztaskpool* pool, ztaskproc procedure, ptr data, const ztaskargs* args,
                          uint64 timeout) {
  // The timeout becomes a fixed point in time once, so repeated wake-ups don't prolong the wait.
  return zrtTaskSubmitUntil(pool, procedure, data, args, zrtDeadlineAfter(timeout));
}

zfuture* zrtTaskSubmitUntil(ztaskpool* pool, ztaskproc procedure, ptr data, const ztaskargs* args,
                            zdeadline deadline) {
  return zrtTaskSubmitUntilCancel(pool, procedure, data, args, deadline, nullptr);
}

zfuture* zrtTaskSubmitUntilCancel(ztaskpool* pool, ztaskproc procedure, ptr data,
                                  const ztaskargs* args, zdeadline deadline, zcancel* cancel) {
  Patience patience{deadline, cancel};
  return submit(pool, {procedure, data, args}, &patience);
}
