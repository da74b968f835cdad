// Each worker has a ring of jobs under a mutex of its own, and only a close holds more than one.
//
// Whether the executor has drained is decided by one count alone. It is raised before a job can be
// taken and lowered after the job's destroy procedure has returned; all other figures are only
// statistics.
#include "zrt/executor.h"

#include <optional>
#include <span>

#include "zrt/async/worker_threads.h"
#include "zrt/core/lock.h"
#include "zrt/temp.h"

namespace zrt::async {

struct ExecutorWorker {
  // Guards `ring` and `oldest`, and is held for writes to `queued`, which others may read without
  // it.
  Mutex mutex;
  std::span<zexecutoritem> ring;
  size_t oldest = 0;
  std::atomic<size_t> queued = 0;  // Written with the mutex held, like the next.
  std::atomic<uint64> submitted = 0;

  // Written only by the worker's thread.
  std::atomic<uint64> executed = 0, stolen = 0;
  std::atomic<bool> running = false;
  char apart[64];  // Keeps the next worker out of these cache lines.

  // The job that has `age` older ones before it.
  zexecutoritem& at(size_t age) {
    // Both terms are below the ring's size, so one subtraction is enough to wrap. In a ring of 4
    // with `oldest` at 3, age 2 gives 5 and so slot 1.
    size_t index = oldest + age;
    return ring[index < ring.size() ? index : index - ring.size()];
  }
};

}  // namespace zrt::async

// The workers follow it in the same block, and then their rings.
struct zexecutor {
  std::span<zrt::async::ExecutorWorker> workers;
  // The limit of each worker's ring, not of the executor as a whole.
  size_t queueLimit;
  // `closed` turns new jobs away while the workers go on, `cancelling` is merely reported, and
  // `stopping` makes the threads leave.
  std::atomic<bool> closed = false, cancelling = false, stopping = false;
  zrt::async::WorkerThreads threads;

  zrt::async::IdleWorkers idle;
  std::atomic<uint64> unfinished = 0;
  std::atomic<uint32> rotation = 0;
  std::atomic<uint64> cancelled = 0, rejected = 0;
  zrt::Mutex mutex;  // Only for `drained`.
  zrt::Condition drained;
};

namespace zrt::async {
namespace {

using Worker = ExecutorWorker;
using Jobs = std::span<const zexecutoritem>;
constexpr auto kRelaxed = std::memory_order_relaxed;

// For a figure with one writer at a time.
void addTo(std::atomic<uint64>& figure, uint64 amount) {
  // A load and a store in place of an atomic addition lose nothing while writers take turns:
  // `submitted` changes under the worker's mutex, `executed` and `stolen` on the worker's own
  // thread.
  figure.store(figure.load(kRelaxed) + amount, kRelaxed);
}

// Wraps once, so `index` and `distance` must both be below the number of workers. With 3 workers,
// distance 2 from index 2 gives 4 and so worker 1.
Worker& workerAfter(zexecutor* executor, size_t index, size_t distance) {
  index += distance;
  size_t count = executor->workers.size();
  return executor->workers[index < count ? index : index - count];
}

// Puts the whole batch into one ring or leaves the ring as it was. AGAIN means that this ring
// lacks room, which another may have; CLOSED holds for them all.
zerrkind offer(zexecutor* executor, Worker& worker, Jobs jobs) {
  IdleWorkers::Roused roused;
  {
    Lock lock(worker.mutex);
    size_t queued = worker.queued.load(kRelaxed);
    // Read under the mutex because a close sets the flag with every worker's mutex held. Once the
    // close has returned, nothing more can get in here.
    if (executor->closed) return ZERR_CLOSED;
    if (jobs.size() > worker.ring.size() - queued) return ZERR_AGAIN;
    // Raised while the mutex still keeps takers out. Otherwise a job could finish first and take
    // the count below zero.
    executor->unfinished += jobs.size();
    addTo(worker.submitted, jobs.size());
    for (const zexecutoritem& job : jobs) worker.at(queued++) = job;
    worker.queued = queued;
    roused = executor->idle.rouse(jobs.size());
  }
  // After the mutex is released, so that the woken workers do not run straight into it.
  roused.wake();
  return ZERR_NONE;
}

zerrkind submit(zexecutor* executor, Jobs jobs) {
  // No ring could ever hold such a batch, so none is tried.
  if (jobs.size() > executor->queueLimit) return ZERR_AGAIN;
  uint32 count = executor->workers.size();
  // A worker starts with its own ring, where it will find the jobs first. Other callers start one
  // worker further each time to spread the load.
  size_t first = executor->threads.includeCaller()
                     ? WorkerThreads::callerIndex()
                     : executor->rotation.fetch_add(1, kRelaxed) % count;
  zerrkind refusal = ZERR_AGAIN;
  for (size_t i = 0; i < count && refusal == ZERR_AGAIN; ++i) {
    refusal = offer(executor, workerAfter(executor, first, i), jobs);
  }
  return refusal;
}

enum class End { kNewest, kOldest };

std::optional<zexecutoritem> take(Worker& worker, End end) {
  // A glance without the mutex keeps searches of empty rings cheap. The count is read again under
  // the mutex because another thread may have taken the last job.
  if (worker.queued == 0) return {};
  Lock lock(worker.mutex);
  size_t queued = worker.queued.load(kRelaxed);
  if (queued == 0) return {};
  worker.queued.store(--queued, kRelaxed);
  // The count is already lowered, so it is the age of the newest job: with 3 queued it is now 2,
  // and at(2) is the last one added.
  if (end == End::kNewest) return worker.at(queued);
  zexecutoritem job = worker.at(0);
  if (++worker.oldest == worker.ring.size()) worker.oldest = 0;
  return job;
}

// Its own newest job comes first, then the oldest of the others, beginning with the next worker.
// The thief's own figure counts the theft.
std::optional<zexecutoritem> findJob(zexecutor* executor, size_t index) {
  Worker& self = executor->workers[index];
  if (auto job = take(self, End::kNewest)) return job;
  for (size_t i = 1; i < executor->workers.size(); ++i) {
    if (auto job = take(workerAfter(executor, index, i), End::kOldest)) {
      addTo(self.stolen, 1);
      return job;
    }
  }
  return {};
}

void markFinished(zexecutor* executor, uint64 jobs) {
  // Before the close nobody can be waiting, since zrtExecutorWaitUntil refuses an open executor. A
  // wait that begins later sees the zero for itself.
  if ((executor->unfinished -= jobs) != 0 || !executor->closed) return;
  // A waiter tests the count with this mutex held. Taking it here keeps the notification from
  // falling between that test and the waiter's sleep, where it would be lost.
  Lock lock(executor->mutex);
  executor->drained.notifyAll();
}

void run(Worker& self, const zexecutoritem& job) {
  self.running.store(true, kRelaxed);
  job.Proc(job.Data);
  if (job.Destroy) job.Destroy(job.Data, job.DestroyContext);
  // After the destroy procedure, so that what either procedure left in temporary memory or as an
  // error does not reach the next job.
  zrtTempClear();
  zrtClearError();
  self.running.store(false, kRelaxed);
  addTo(self.executed, 1);
}

void work(void* owner, uint32 index) {
  auto* executor = static_cast<zexecutor*>(owner);
  auto hasWork = [executor] {
    auto hasJobs = [](const Worker& worker) { return worker.queued != 0; };
    return executor->stopping ||
           std::any_of(executor->workers.begin(), executor->workers.end(), hasJobs);
  };
  while (!executor->stopping) {
    // Nobody can be done waiting while there is still a job to find, so they are booked together.
    uint64 done = 0;
    for (; auto job = findJob(executor, index); ++done) run(executor->workers[index], *job);
    if (done) markFinished(executor, done);
    // `hasWork` looks at every ring again, so a job that came in after findJob gave up is not
    // slept through.
    executor->idle.sleep(hasWork);
  }
}

// Takes the whole queue at once, so that no job starts while another is being destroyed. The ring
// is safe to read afterwards because a closed executor accepts nothing.
void cancelQueue(zexecutor* executor, Worker& worker) {
  size_t count;
  {
    Lock lock(worker.mutex);
    count = worker.queued.exchange(0);
  }
  if (count == 0) return;
  for (size_t age = 0; age < count; ++age) {
    const zexecutoritem& job = worker.at(age);
    if (job.Destroy) job.Destroy(job.Data, job.DestroyContext);
  }
  // Counted before the jobs are booked as finished, so that whoever waits for the drain then finds
  // them in the statistics.
  executor->cancelled += count;
  markFinished(executor, count);
}

void stopAndFree(zexecutor* executor) {
  // Set before the workers are roused, or they could find no reason to stay awake. They use the
  // executor until they end, so it is freed after the join.
  executor->stopping = true;
  executor->idle.rouse(SIZE_MAX).wake();
  executor->threads.join();
  destroy(executor);
}

// One block holds the executor, its workers and their rings. With 2 threads and a limit of 4, the
// second ring starts 4 items after the first. The caller has bounded both numbers, which keeps the
// size from overflowing.
zexecutor* allocate(size_t threads, size_t queueLimit) {
  size_t extra = threads * (sizeof(Worker) + queueLimit * sizeof(zexecutoritem));
  auto* executor = new (onHeap(extra)) zexecutor{{}, queueLimit};
  if (!executor) return nullptr;
  auto* workers = reinterpret_cast<Worker*>(executor + 1);
  auto* rings = reinterpret_cast<zexecutoritem*>(workers + threads);
  for (size_t i = 0; i < threads; ++i) {
    new (workers + i) Worker{.ring = {rings + i * queueLimit, queueLimit}};
  }
  executor->workers = {workers, threads};
  return executor;
}

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zexecutor* zrtExecutorCreate(const zexecutorconfig* given) {
  zexecutorconfig config = given ? *given : zexecutorconfig{};
  if (!config.Threads) config.Threads = platform::processorCount();
  if (!config.QueueLimit) config.QueueLimit = ZRT_EXECUTOR_QUEUE_LIMIT_DEFAULT;
  if (config.Threads > ZRT_EXECUTOR_THREAD_LIMIT || config.QueueLimit > UINT32_MAX) {
    return fail(ZERR_ARGUMENT);
  }
  // If the threads fail to start, the handle stops and joins those that did before it frees the
  // block.
  Handle<zexecutor, stopAndFree> executor(allocate(config.Threads, config.QueueLimit));
  if (!executor ||
      !executor->threads.start(config.Threads, config.StackSize, work, executor.get())) {
    return nullptr;
  }
  return executor.release();
}

// Jobs still in the queues are run, not dropped, so this may block for long; cancel first to avoid
// that. A worker may not call it, because it would wait for its own job and join itself.
bool zrtExecutorDestroy(zexecutor* executor) {
  if (!executor) return true;
  if (executor->threads.includeCaller()) return fail(ZERR_STATE);
  zrtExecutorClose(executor);
  zrtExecutorWait(executor);
  stopAndFree(executor);
  return true;
}

bool zrtExecutorGet(const zexecutor* executor, zexecutorstats* out) {
  if (!executor || !out) return fail(ZERR_ARGUMENT);
  zexecutorstats stats{.Threads = static_cast<uint32>(executor->workers.size()),
                       .QueueLimit = executor->queueLimit,
                       .Cancelled = executor->cancelled,
                       .Rejected = executor->rejected,
                       .Closed = executor->closed,
                       .Cancelling = executor->cancelling};
  // The figures are read one after another without a mutex, so they need not agree with each other
  // while jobs are moving.
  for (const Worker& worker : executor->workers) {
    stats.Queued += worker.queued;
    stats.Running += worker.running;
    stats.Submitted += worker.submitted;
    stats.Executed += worker.executed;
    stats.Stolen += worker.stolen;
  }
  stats.Completed = stats.Executed + stats.Cancelled;
  *out = stats;
  return true;
}

bool zrtExecutorSubmit(zexecutor* executor, zexecutorproc procedure, ptr data,
                       zexecutorfreeproc destroy, ptr context) {
  zexecutoritem job{procedure, data, destroy, context};
  return zrtExecutorSubmitBatch(executor, &job, 1);
}

// A batch is accepted whole or not at all. After a failure neither procedure of any item is
// called, so the data remains the caller's.
bool zrtExecutorSubmitBatch(zexecutor* executor, const zexecutoritem* items, size_t count) {
  auto lacksProcedure = [](const zexecutoritem& job) { return !job.Proc; };
  if (!executor || count == 0 || count > UINT32_MAX ||
      !zrtMemRangeValid(items, count * sizeof *items) ||
      std::any_of(items, items + count, lacksProcedure)) {
    return fail(ZERR_ARGUMENT);
  }
  zerrkind refusal = submit(executor, {items, count});
  if (!refusal) return true;
  // Counts jobs, not calls, and includes those refused after a close. Invalid arguments are not
  // counted.
  executor->rejected += count;
  return fail(refusal);
}

// Closing twice does no harm. Two closes at once cannot block each other for good, because both
// lock the workers in the same order.
UNCHECKED_LOCKING bool zrtExecutorClose(zexecutor* executor) {
  if (!executor) return fail(ZERR_ARGUMENT);
  // With every mutex held, so that whoever sees the flag also sees all that was accepted.
  for (Worker& worker : executor->workers) worker.mutex.lock();
  executor->closed = true;
  for (Worker& worker : executor->workers) worker.mutex.unlock();
  return true;
}

// Destroys the waiting jobs on the caller's thread. Jobs that have started run to their end, so a
// wait may still be needed. The close must come first, since cancelQueue reads rings that nobody
// may refill.
bool zrtExecutorCancel(zexecutor* executor) {
  if (!zrtExecutorClose(executor)) return false;
  executor->cancelling = true;
  for (Worker& worker : executor->workers) cancelQueue(executor, worker);
  return true;
}

zwaitresult zrtExecutorWait(zexecutor* executor) {
  return zrtExecutorWaitUntil(executor, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtExecutorWaitFor(zexecutor* executor, uint64 timeout) {
  return zrtExecutorWaitUntil(executor, zrtDeadlineAfter(timeout));
}

zwaitresult zrtExecutorWaitUntil(zexecutor* executor, zdeadline deadline) {
  if (!executor) return fail(ZERR_ARGUMENT).as(ZWAIT_ERROR);
  // A worker would wait for the very job it is running. With the executor still open, the count
  // could reach zero and rise again, so zero would mean nothing.
  if (executor->threads.includeCaller() || !executor->closed) {
    return fail(ZERR_STATE).as(ZWAIT_ERROR);
  }
  Lock lock(executor->mutex);
  auto over = [executor] { return executor->unfinished == 0; };
  return executor->drained.waitUntil(executor->mutex, deadline, over) ? ZWAIT_OK : ZWAIT_TIMEOUT;
}
