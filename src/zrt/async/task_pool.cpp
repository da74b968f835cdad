// One mutex guards the whole pool. Tasks are run, cancelled and finished without it.
//
// A task counts as Queued from its acceptance until a worker takes it or its cancellation has
// ended, and then as Running until it has been settled. So once a closed pool shows neither, none
// of the caller's code is running on its behalf.
#include "zrt/async/task_pool.h"

#include "zrt/async/future_core.h"
#include "zrt/async/task.h"
#include "zrt/async/worker_threads.h"

namespace zrt {
using TaskList = LinkedList<Task, &Task::link>;
}

struct ztaskpool {
  mutable zrt::Mutex mutex;
  ztaskpoolstats stats = {};
  zrt::TaskList queue, running;
  size_t queueLength = 0;
  uint64 requestsAtPurge = 0;
  zrt::LinkedList<zrt::ReclaimJob, &zrt::ReclaimJob::link> reclaims;
  size_t unfinishedReclaims = 0;
  size_t resources = 0;
  zrt::WaitQueue submitters;  // Waiting for room.
  zrt::Condition drained;
  bool destroying = false;
  bool stopping = false;

  // Whether a worker has reason to take the mutex. Raised with the mutex held.
  std::atomic<bool> hasWork = false;
  zrt::IdleWorkers idle;
  zrt::WorkerThreads workers;
  std::atomic<size_t> callers = 0;

  bool cleared = false;  // This and the claim belong to a collector.
  const void* claim = nullptr;
};

namespace zrt {
namespace {

// Marks a call that comes back to the pool after letting go of its mutex. Those of its own workers
// end before it has drained, and need no mark.
class Call {
 public:
  explicit Call(ztaskpool* pool) : pool_(pool->workers.includeCaller() ? nullptr : pool) {
    MutationScope scope;
    if (pool_) ++pool_->callers;
  }
  Call(const Call&) = delete;
  ~Call() {
    if (pool_) --pool_->callers;
  }

 private:
  ztaskpool* pool_;
};

// ---- With the mutex held ----

bool isDrained(const ztaskpool* pool) {
  return pool->stats.Queued + pool->stats.Running + pool->unfinishedReclaims == 0;
}

void noteProgress(ztaskpool* pool) {
  if (isDrained(pool)) pool->drained.notifyAll();
}

void countEnd(ztaskpool* pool, zfuturestate state) {
  ztaskpoolstats& stats = pool->stats;
  ++stats.Completed;
  stats.Succeeded += state == ZFUTURE_RESOLVED;
  stats.Failed += state == ZFUTURE_FAILED;
  stats.Cancelled += state == ZFUTURE_CANCELLED;
  noteProgress(pool);
}

IdleWorkers::Roused announceWork(ztaskpool* pool, size_t workers) {
  if (!pool->hasWork) pool->hasWork = true;
  return pool->idle.rouse(workers);
}

void close(ztaskpool* pool) {
  pool->stats.Closed = true;
  pool->submitters.releaseAll();
}

// For tasks that have left the queue or never joined it.
void cancelAll(ztaskpool* pool, TaskList& tasks) {
  while (Task* task = tasks.popFront()) {
    {
      Unlock unlocked(pool->mutex);
      task->cancel();
      finishTask(task);
    }
    --pool->stats.Queued;
    countEnd(pool, ZFUTURE_CANCELLED);
  }
}

// Makes room by ending the queued tasks whose tokens were requested. False when there are none.
bool purge(ztaskpool* pool) {
  uint64 requests = cancelRequestCount();
  if (std::exchange(pool->requestsAtPurge, requests) == requests) return false;
  TaskList cancelled;
  for (Task* task : pool->queue) {
    if (!zrtCancelRequested(task->token())) continue;
    pool->queue.remove(task);
    --pool->queueLength;
    cancelled.pushBack(task);
  }
  if (cancelled.empty()) return false;
  pool->submitters.releaseAll();
  cancelAll(pool, cancelled);
  return true;
}

bool hasRoom(const ztaskpool* pool) { return pool->queueLength < pool->stats.QueueLimit; }

// NONE when the task can be accepted. One that is cancelled already needs no room.
zerrkind obstacle(ztaskpool* pool, const Task* task) {
  do {
    if (pool->stats.Closed) return ZERR_CLOSED;
    if (hasRoom(pool) || zrtCancelRequested(task->token())) return ZERR_NONE;
  } while (purge(pool));
  return ZERR_AGAIN;
}

IdleWorkers::Roused accept(ztaskpool* pool, Task* task) {
  ++pool->stats.Submitted;
  ++pool->stats.Queued;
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

// With the mutex held: sleeps until there may be room, or says why the submitter gives up.
zerrkind waitForRoom(ztaskpool* pool, Task* task, Patience patience) {
  if (pool->workers.includeCaller()) return ZERR_STATE;
  if (zrtCancelRequested(patience.cancel)) return ZERR_CANCELLED;
  if (zrtDeadlineExpired(patience.deadline)) return ZERR_TIMEOUT;

  Unlock unlocked(pool->mutex);
  auto wake = [pool] {
    Lock lock(pool->mutex);
    pool->submitters.releaseAll();
  };
  OnCancel onTask(task->token(), wake), onCaller(patience.cancel, wake);
  if (onTask.failed() || onCaller.failed()) return ZERR_MEMORY;
  Lock lock(pool->mutex);
  if (obstacle(pool, task) == ZERR_AGAIN && !zrtCancelRequested(patience.cancel)) {
    pool->submitters.wait(nullptr, pool->mutex, patience.deadline);
  }
  return ZERR_NONE;
}

zerrkind admit(ztaskpool* pool, TaskPtr& task, const Patience* patience) {
  IdleWorkers::Roused roused = {};
  Defer wake([&] { roused.wake(); });
  Lock lock(pool->mutex);
  zerrkind refusal;
  while ((refusal = obstacle(pool, task.get())) == ZERR_AGAIN && patience) {
    if ((refusal = waitForRoom(pool, task.get(), *patience))) break;
  }
  if (refusal) {
    ++pool->stats.Rejected;
  } else {
    roused = accept(pool, task.release());
  }
  if (hasRoom(pool)) pool->submitters.releaseOne();  // The caller may have been woken for it.
  return refusal;
}

zfuture* submit(ztaskpool* pool, const TaskSpec& spec, const Patience* patience = nullptr) {
  if (!pool) return fail(ZERR_ARGUMENT);
  Call call(pool);
  FuturePtr future;
  TaskPtr task = Task::create(spec, &future);
  if (!task) return nullptr;
  task->accept();
  zerrkind refusal = admit(pool, task, patience);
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

// ---- The workers ----

// What a worker is doing: a reclaim, a task, or neither.
struct Job {
  ReclaimJob* reclaim;
  Task* task;
  zfuturestate state;
  bool exit;
};

// Books the job that has ended and takes the next one, in one visit to the mutex.
Job exchangeJob(ztaskpool* pool, const Job& ended) {
  MutationScope scope;
  Lock lock(pool->mutex);
  if (ended.task) {
    pool->running.remove(ended.task);
    --pool->stats.Running;
    countEnd(pool, ended.state);
  } else if (ended.reclaim) {
    --pool->unfinishedReclaims;
    noteProgress(pool);
  }

  if (ReclaimJob* reclaim = pool->reclaims.popFront()) return {.reclaim = reclaim};
  Task* task = pool->queue.popFront();
  if (!task) {
    pool->hasWork = pool->stopping;
    return {.exit = pool->stopping};
  }
  pool->running.pushBack(task);
  --pool->queueLength;
  --pool->stats.Queued;
  ++pool->stats.Running;
  pool->submitters.releaseOne();
  return {.task = task};
}

void work(void* owner, uint32) {
  auto* pool = static_cast<ztaskpool*>(owner);
  for (Job job = {}; !job.exit;) {
    if (job.task) {
      job.state = job.task->run();
    } else if (job.reclaim) {
      job.reclaim->procedure(job.reclaim->data);
    } else {
      pool->idle.sleep([pool] { return pool->hasWork.load(); });
    }
    TaskPtr ended(job.task);
    job = exchangeJob(pool, job);
  }
}

void stopAndFree(ztaskpool* pool) {
  {
    Lock lock(pool->mutex);
    pool->stopping = true;
    announceWork(pool, SIZE_MAX).wake();
  }
  pool->workers.join();
  destroy(pool);
}

// The token of a running task that the pool hasn't asked to stop yet.
CancelPtr nextToStop(ztaskpool* pool) {
  MutationScope scope;
  Lock lock(pool->mutex);
  for (Task* task : pool->running) {
    if (!std::exchange(task->toldToStop, true)) return CancelPtr(zrtCancelRef(task->token()));
  }
  return nullptr;
}

bool isClosed(const ztaskpool* pool) {
  Lock lock(pool->mutex);
  return pool->stats.Closed;
}

bool beginDestroying(ztaskpool* pool) {
  MutationScope scope;
  Lock lock(pool->mutex);
  if (pool->workers.includeCaller() || pool->callers || pool->resources || pool->destroying ||
      (pool->claim && !pool->cleared)) {
    return false;
  }
  pool->destroying = true;
  close(pool);
  return true;
}

}  // namespace

bool acquirePoolResource(ztaskpool* pool) {
  if (!pool) return fail(ZERR_ARGUMENT);
  {
    MutationScope scope;
    Lock lock(pool->mutex);
    if (!pool->destroying) return ++pool->resources;
  }
  return fail(ZERR_STATE);
}

void releasePoolResource(ztaskpool* pool) {
  MutationScope scope;
  Lock lock(pool->mutex);
  --pool->resources;
}

void reclaimPoolResource(ztaskpool* pool, ReclaimJob* job) {
  MutationScope scope;
  Lock lock(pool->mutex);
  --pool->resources;
  ++pool->unfinishedReclaims;
  pool->reclaims.pushBack(job);
  announceWork(pool, 1).wake();
}

}  // namespace zrt

using namespace zrt;

ztaskpool* zrtTaskPoolCreate(const ztaskpoolconfig* given) {
  ztaskpoolconfig config = given ? *given : ztaskpoolconfig{};
  if (config.Threads > ZRT_TASK_POOL_THREAD_LIMIT) return fail(ZERR_ARGUMENT);
  if (!config.Threads) {
    config.Threads = std::min(platform::processorCount(), ZRT_TASK_POOL_THREAD_LIMIT);
  }
  if (!config.QueueLimit) config.QueueLimit = ZRT_TASK_POOL_QUEUE_LIMIT_DEFAULT;

  Handle<ztaskpool, stopAndFree> pool(new (Heap()) ztaskpool);
  if (!pool) return nullptr;
  pool->stats = {config.Threads, config.QueueLimit};
  if (!pool->workers.start(config.Threads, config.StackSize, work, pool.get())) return nullptr;
  return pool.release();
}

bool zrtTaskPoolDestroy(ztaskpool* pool) {
  if (!pool) return true;
  if (!beginDestroying(pool)) return fail(ZERR_STATE);
  zrtTaskPoolWait(pool);
  // Calls that came in meanwhile have nothing left to wait for.
  while (pool->callers) platform::yieldThread();
  stopAndFree(pool);
  return true;
}

bool zrtTaskPoolGet(const ztaskpool* pool, ztaskpoolstats* stats) {
  if (!pool || !stats) return fail(ZERR_ARGUMENT);
  Lock lock(pool->mutex);
  *stats = pool->stats;
  return true;
}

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
  if (!data || !hasOwnSize(dataPolicy) || !dataPolicy->Drop || !isComplete(dataPolicy->Ops)) {
    return fail(ZERR_ARGUMENT);
  }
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

bool zrtTaskPoolClose(ztaskpool* pool) {
  if (!pool) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  Lock lock(pool->mutex);
  close(pool);
  return true;
}

bool zrtTaskPoolCancel(ztaskpool* pool) {
  if (!pool) return fail(ZERR_ARGUMENT);
  Call call(pool);
  {
    Lock lock(pool->mutex);
    close(pool);
    pool->stats.Cancelling = true;
    pool->queueLength = 0;
    TaskList queued = std::exchange(pool->queue, {});
    cancelAll(pool, queued);
  }
  while (CancelPtr token = nextToStop(pool)) zrtCancelRequest(token.get());
  return true;
}

zwaitresult zrtTaskPoolWait(ztaskpool* pool) {
  return zrtTaskPoolWaitUntil(pool, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtTaskPoolWaitFor(ztaskpool* pool, uint64 timeout) {
  return zrtTaskPoolWaitUntil(pool, zrtDeadlineAfter(timeout));
}

zwaitresult zrtTaskPoolWaitUntil(ztaskpool* pool, zdeadline deadline) {
  return zrtTaskPoolWaitUntilCancel(pool, deadline, nullptr);
}

zwaitresult zrtTaskPoolWaitUntilCancel(ztaskpool* pool, zdeadline deadline, zcancel* cancel) {
  if (!pool) return fail(ZERR_ARGUMENT).as(ZWAIT_ERROR);
  Call call(pool);
  if (pool->workers.includeCaller() || !isClosed(pool)) return fail(ZERR_STATE).as(ZWAIT_ERROR);
  OnCancel wake(cancel, [pool] {
    Lock lock(pool->mutex);
    pool->drained.notifyAll();
  });
  if (wake.failed()) return ZWAIT_ERROR;
  Lock lock(pool->mutex);
  auto over = [&] { return isDrained(pool) || zrtCancelRequested(cancel); };
  if (!pool->drained.waitUntil(pool->mutex, deadline, over)) return ZWAIT_TIMEOUT;
  return isDrained(pool) ? ZWAIT_OK : ZWAIT_CANCELLED;
}
