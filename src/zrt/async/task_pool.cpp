// The life of a task pool, and its workers.
#include "zrt/async/task_pool.h"

#include "zrt/async/policy.h"
#include "zrt/async/task_pool_core.h"

namespace zrt::async {
namespace {

// A reclaim counts until its worker reports back, so one that has left the list but still runs
// keeps the pool from being drained.
bool isDrained(const ztaskpool* pool) REQUIRES(pool->mutex) {
  return pool->stats.Queued + pool->stats.Running + pool->unfinishedReclaims == 0;
}

void noteProgress(ztaskpool* pool) REQUIRES(pool->mutex) {
  if (isDrained(pool)) pool->drained.notifyAll();
}

void countEnd(ztaskpool* pool, zfuturestate state) REQUIRES(pool->mutex) {
  ztaskpoolstats& stats = pool->stats;
  ++stats.Completed;
  stats.Succeeded += state == ZFUTURE_RESOLVED;
  stats.Failed += state == ZFUTURE_FAILED;
  stats.Cancelled += state == ZFUTURE_CANCELLED;
  noteProgress(pool);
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

  // Reclaims go before tasks, and both before stopping, so a worker exits only once the two lists
  // are empty.
  if (ReclaimJob* reclaim = pool->reclaims.popFront()) return {.reclaim = reclaim};
  Task* task = pool->queue.popFront();
  if (!task) {
    // Lowered only with both lists empty and the mutex held. While stopping it stays true, as the
    // other workers must still get past their sleep to exit.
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
      // Another worker may take the job first. exchangeJob then returns an empty one and the loop
      // sleeps again.
      pool->idle.sleep([pool] { return pool->hasWork.load(); });
    }
    // Finishes the task at the end of this round, after exchangeJob has taken it off the running
    // list. Every task that nextToStop finds there therefore still has its token.
    TaskPtr ended(job.task);
    job = exchangeJob(pool, job);
  }
}

void stopAndRelease(ztaskpool* pool) {
  {
    Lock lock(pool->mutex);
    stopWorkers(pool);
  }
  // Joined without the mutex, which each worker needs in exchangeJob on its way out.
  pool->workers.join();
  releasePool(pool);
}

// The token of a running task that the pool hasn't asked to stop yet.
CancelPtr nextToStop(ztaskpool* pool) {
  MutationScope scope;
  Lock lock(pool->mutex);
  for (Task* task : pool->running) {
    // The mark makes each task come up once, though the search restarts from the front every time.
    // The caller gets its own reference because it makes the request unlocked, when the task may
    // already be finished.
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
  // A worker can't destroy its own pool, as it would wait for itself. Outstanding calls and
  // resources, a destruction already begun and a claim not yet cleared also refuse.
  if (pool->workers.includeCaller() || pool->callers || pool->resources || pool->destroying ||
      (pool->claim && !pool->cleared)) {
    return false;
  }
  pool->destroying = true;
  closePool(pool);
  return true;
}

}  // namespace

void closePool(ztaskpool* pool) {
  pool->stats.Closed = true;
  pool->submitters.releaseAll();
}

void stopWorkers(ztaskpool* pool) {
  pool->stopping = true;
  announceWork(pool, SIZE_MAX).wake();
}

void releasePool(ztaskpool* pool) {
  if (releaseScoped(pool->refs)) destroy(pool);
}

IdleWorkers::Roused announceWork(ztaskpool* pool, size_t workers) {
  if (!pool->hasWork) pool->hasWork = true;
  return pool->idle.rouse(workers);
}

void cancelAll(ztaskpool* pool, TaskList& tasks) {
  // The mutex is held on entry and on return but released around each task, because cancelling
  // calls the data's Destroy and completes the future. Queued falls only afterwards, so a waiter
  // can't see the pool drained while a task is still being cancelled.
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

bool acquirePoolResource(ztaskpool* pool) {
  if (!pool) return fail(ZERR_ARGUMENT);
  {
    MutationScope scope;
    Lock lock(pool->mutex);
    if (!pool->destroying && !pool->stopping) return ++pool->resources;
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
  // Both counts change in one visit to the mutex: a resource makes destruction refuse, while an
  // unfinished reclaim makes it wait.
  --pool->resources;
  ++pool->unfinishedReclaims;
  pool->reclaims.pushBack(job);
  announceWork(pool, 1).wake();
}

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

ztaskpool* zrtTaskPoolCreate(const ztaskpoolconfig* given) {
  ztaskpoolconfig config = given ? *given : ztaskpoolconfig{};
  if (config.Threads > ZRT_TASK_POOL_THREAD_LIMIT) return fail(ZERR_ARGUMENT);
  if (!config.Threads) {
    config.Threads = std::min(platform::processorCount(), ZRT_TASK_POOL_THREAD_LIMIT);
  }
  if (!config.QueueLimit) config.QueueLimit = ZRT_TASK_POOL_QUEUE_LIMIT_DEFAULT;

  // The handle stops and joins any workers that exist if starting them fails.
  Handle<ztaskpool, stopAndRelease> pool(
      new (onHeap()) ztaskpool{.stats = {config.Threads, config.QueueLimit}});
  if (!pool) return nullptr;
  if (!pool->workers.start(config.Threads, config.StackSize, work, pool.get())) return nullptr;
  return pool.release();
}

bool zrtTaskPoolDestroy(ztaskpool* pool) {
  if (!pool) return true;
  if (!beginDestroying(pool)) return fail(ZERR_STATE);
  // beginDestroying has closed the pool, which this wait demands. Nothing is cancelled, so queued
  // tasks still run.
  zrtTaskPoolWait(pool);
  // Calls that came in meanwhile have nothing left to wait for.
  while (pool->callers) platform::yieldThread();
  stopAndRelease(pool);
  return true;
}

bool zrtTaskPoolGet(const ztaskpool* pool, ztaskpoolstats* stats) {
  if (!pool || !stats) return fail(ZERR_ARGUMENT);
  Lock lock(pool->mutex);
  *stats = pool->stats;
  return true;
}

bool zrtTaskPoolClose(ztaskpool* pool) {
  if (!pool) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  Lock lock(pool->mutex);
  closePool(pool);
  return true;
}

bool zrtTaskPoolCancel(ztaskpool* pool) {
  if (!pool) return fail(ZERR_ARGUMENT);
  PoolCall call(pool);
  {
    Lock lock(pool->mutex);
    closePool(pool);
    pool->stats.Cancelling = true;
    // With three tasks queued, queueLength drops to 0 at once, while stats.Queued goes 3, 2, 1, 0
    // as cancelAll ends them. Emptying the queue first keeps workers from taking these tasks while
    // the mutex is released.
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
  PoolCall call(pool);
  // A worker would wait for its own job to end, and an open pool could go on taking tasks.
  if (pool->workers.includeCaller() || !isClosed(pool)) return fail(ZERR_STATE).as(ZWAIT_ERROR);
  // Taking the mutex keeps the notification from falling between the waiter's check and its sleep.
  // The watch is set up before this function locks, since its procedure needs the same mutex.
  OnCancel wake(cancel, [pool] {
    Lock lock(pool->mutex);
    pool->drained.notifyAll();
  });
  if (wake.failed()) return ZWAIT_ERROR;
  Lock lock(pool->mutex);
  auto over = [&]() REQUIRES(pool->mutex) { return isDrained(pool) || zrtCancelRequested(cancel); };
  if (!pool->drained.waitUntil(pool->mutex, deadline, over)) return ZWAIT_TIMEOUT;
  // If the pool drained and the token was requested as well, draining wins.
  return isDrained(pool) ? ZWAIT_OK : ZWAIT_CANCELLED;
}
