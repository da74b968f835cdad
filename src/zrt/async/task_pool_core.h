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
  ztaskpoolstats stats = {};
  zrt::async::TaskList queue, running;
  size_t queueLength = 0;
  uint64 requestsAtPurge = 0;
  zrt::LinkedList<zrt::async::ReclaimJob, &zrt::async::ReclaimJob::link> reclaims;
  size_t unfinishedReclaims = 0;
  size_t resources = 0;
  zrt::async::WaiterQueue submitters;  // Waiting for room.
  zrt::Condition drained;
  bool destroying = false;
  bool stopping = false;

  // Whether a worker has reason to take the mutex. Raised with the mutex held.
  std::atomic<bool> hasWork = false;
  zrt::async::IdleWorkers idle;
  zrt::async::WorkerThreads workers;
  std::atomic<size_t> callers = 0;

  zrt::RefCount refs;    // The creator's, and a collector's.
  bool cleared = false;  // This and the claim belong to a collector.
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

// With the mutex held. The second lets the workers end once they have run out of work.
void closePool(ztaskpool* pool);
void stopWorkers(ztaskpool* pool);

void releasePool(ztaskpool* pool);

// Both need the mutex. The second, which lets go of it meanwhile, is for tasks that count as Queued
// but have left the queue or never joined it.
IdleWorkers::Roused announceWork(ztaskpool* pool, size_t workers);
void cancelAll(ztaskpool* pool, TaskList& tasks);

}  // namespace zrt::async
