// The task pool record.
//
// One mutex guards the whole pool. Tasks are run, cancelled and finished without it.
//
// A task counts as Queued from its acceptance until a worker takes it or its cancellation has
// ended, and then as Running until it has been settled. So once a closed pool shows neither, none
// of the caller's code is running on its behalf.
#pragma once

#include "zrt/async/task.h"
#include "zrt/async/task_pool.h"
#include "zrt/async/waiter.h"
#include "zrt/async/worker_threads.h"

namespace zrt::async {
using TaskList = LinkedList<Task, &Task::link>;
}

struct ztaskpool {
  mutable zrt::Mutex mutex;
  ztaskpoolstats stats GUARDED_BY(mutex) = {};
  zrt::async::TaskList queue GUARDED_BY(mutex), running GUARDED_BY(mutex);
  size_t queueLength GUARDED_BY(mutex) = 0;
  uint64 requestsAtPurge GUARDED_BY(mutex) = 0;
  zrt::LinkedList<zrt::async::ReclaimJob, &zrt::async::ReclaimJob::link> reclaims GUARDED_BY(mutex);
  size_t unfinishedReclaims GUARDED_BY(mutex) = 0;
  size_t resources GUARDED_BY(mutex) = 0;
  zrt::async::WaiterQueue submitters GUARDED_BY(mutex);  // Waiting for room.
  zrt::Condition drained;
  bool destroying GUARDED_BY(mutex) = false;
  bool stopping GUARDED_BY(mutex) = false;

  // Whether a worker has reason to take the mutex. Raised with the mutex held.
  std::atomic<bool> hasWork = false;
  zrt::async::IdleWorkers idle;
  zrt::async::WorkerThreads workers;
  std::atomic<size_t> callers = 0;

  zrt::RefCount refs{1};  // The creator's, and a collector's.
  bool cleared = false;   // This and the claim belong to a collector.
  const void* claim = nullptr;
};

namespace zrt::async {

// Marks a call that comes back to the pool after letting go of its mutex. Those of its own workers
// end before it has drained, and need no mark.
class PoolCall {
 public:
  explicit PoolCall(ztaskpool* pool) : pool_(pool->workers.includeCaller() ? nullptr : pool) {
    MutationScope scope;
    if (pool_) ++pool_->callers;
  }
  PoolCall(const PoolCall&) = delete;
  ~PoolCall() {
    if (pool_) --pool_->callers;
  }

 private:
  ztaskpool* pool_;
};

void closePool(ztaskpool* pool) REQUIRES(pool->mutex);
// Lets the workers end once they have run out of work.
void stopWorkers(ztaskpool* pool) REQUIRES(pool->mutex);

void releasePool(ztaskpool* pool);

IdleWorkers::Roused announceWork(ztaskpool* pool, size_t workers) REQUIRES(pool->mutex);
// For tasks that count as Queued but have left the queue or never joined it. Lets go of the mutex
// meanwhile.
void cancelAll(ztaskpool* pool, TaskList& tasks) REQUIRES(pool->mutex);

}  // namespace zrt::async
