// Empty jobs a second through the task pool and the executor, beside a pool of the usual kind made
// of the standard library's parts. One thread submits; a pool's jobs each come with a future.
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <future>
#include <thread>
#include <vector>

#include "measure.h"
#include "zrt/executor.h"
#include "zrt/task.h"

namespace {

// Measures how many million empty jobs a second get through StandardPool, zrt's task pool and
// zrt's executor, the last singly and in batches of 50, on 1 to 8 threads. A run creates its pool,
// submits from the calling thread and destroys the pool, so starting and stopping the threads
// counts too.
constexpr int kJobs = 300'000;

class StandardPool {
 public:
  explicit StandardPool(uint32 threads) {
    while (workers_.size() < threads) workers_.emplace_back([this] { work(); });
  }
  // Only announces the end. The workers are joined afterwards, when workers_ is destroyed and the
  // lock has been released.
  ~StandardPool() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    work_.notify_all();
  }

  std::future<void> submit(std::packaged_task<void()> task) {
    std::future<void> future = task.get_future();
    std::unique_lock lock(mutex_);
    // Holds the submitter back while the queue is full, until a worker has taken a job.
    room_.wait(lock, [this] { return queue_.size() < ZRT_TASK_POOL_QUEUE_LIMIT_DEFAULT; });
    queue_.push_back(std::move(task));
    lock.unlock();
    work_.notify_one();
    return future;
  }

 private:
  void work() {
    for (;;) {
      std::unique_lock lock(mutex_);
      work_.wait(lock, [this] { return closed_ || !queue_.empty(); });
      // An empty queue here means that the pool is closed, so jobs still waiting at that time are
      // run first.
      if (queue_.empty()) return;
      std::packaged_task<void()> task = std::move(queue_.front());
      queue_.pop_front();
      // Unlocked before the job runs, so that other workers can take theirs meanwhile.
      lock.unlock();
      room_.notify_one();
      task();
    }
  }

  std::mutex mutex_;
  std::condition_variable work_, room_;
  std::deque<std::packaged_task<void()>> queue_;
  bool closed_ = false;
  // Declared last and so destroyed first: the threads still use the mutex, the conditions and the
  // queue until they are joined.
  std::vector<std::jthread> workers_;
};

void throughStandardPool(uint32 threads) {
  StandardPool pool(threads);
  // Dropping the future does not wait for the job, as it would with one from std::async.
  for (int i = 0; i < kJobs; ++i) pool.submit(std::packaged_task<void()>([] {}));
}

void throughTaskPool(uint32 threads) {
  ztaskpoolconfig config{threads};
  ztaskpool* pool = zrtTaskPoolCreate(&config);
  auto nothing = [](zcancel*, ptr, ztaskvalue*) { return ZTASK_SUCCESS; };
  for (int i = 0; i < kJobs; ++i) zrtFutureDestroy(zrtTaskSubmitWait(pool, nothing, 0, nullptr));
  zrtTaskPoolDestroy(pool);
}

template <size_t kBatch>
void throughExecutor(uint32 threads) {
  zexecutorconfig config{threads};
  zexecutor* executor = zrtExecutorCreate(&config);
  std::vector<zexecutoritem> batch(kBatch, {[](ptr) {}});
  // The batch size must divide kJobs: 50 makes 6000 batches. A refused batch is offered again
  // whole.
  for (int i = 0; i < kJobs; i += kBatch) {
    while (!zrtExecutorSubmitBatch(executor, batch.data(), kBatch)) std::this_thread::yield();
  }
  zrtExecutorDestroy(executor);
}

}  // namespace

int main() {
  std::printf("million jobs a second\nthreads   standard  task pool   executor  batches of 50\n");
  for (uint32 threads : {1, 2, 4, 8}) {
    std::printf("%7u", threads);
    for (auto run :
         {throughStandardPool, throughTaskPool, throughExecutor<1>, throughExecutor<50>}) {
      std::printf("%11.2f", kJobs / bench::bestSeconds([&] { run(threads); }, 3) / 1e6);
    }
    std::printf("\n");
  }
}
