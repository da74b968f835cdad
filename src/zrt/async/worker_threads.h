// The threads of a task pool or an executor.
#pragma once

#include <atomic>

#include "platform/futex.h"
#include "platform/thread.h"
#include "zrt/core/thread.h"
#include "zrt/core/vector.h"

namespace zrt::async {

class WorkerThreads {
 public:
  using Body = void (*)(void* owner, uint32 index);

  // After a failure some threads may be running, and must be stopped and joined as usual.
  bool start(uint32 count, size_t stackSize, Body body, void* owner) {
    body_ = body;
    owner_ = owner;
    if (!threads_.reserve(count)) return false;
    while (threads_.size() < count) {
      ThreadPtr thread(zrtThreadCreate(run, this, stackSize));
      if (!thread) return false;
      ++working_;
      threads_.pushReserved(std::move(thread));
    }
    return true;
  }

  void join() {
    for (ThreadPtr& thread : threads_) zrtThreadWait(thread.get());
    threads_.clear();
  }

  // Whether every body has returned, so that a join is brief.
  bool haveEnded() const { return working_ == 0; }

  bool includeCaller() const { return callerSet_ == this; }
  // Only for one of these threads.
  static uint32 callerIndex() { return callerIndex_; }

 private:
  static int32 run(ptr set) {
    auto* self = static_cast<WorkerThreads*>(set);
    callerSet_ = self;
    callerIndex_ = self->started_++;
    self->body_(self->owner_, callerIndex_);
    --self->working_;
    return 0;
  }

  static inline thread_local constinit const WorkerThreads* callerSet_ = nullptr;
  static inline thread_local constinit uint32 callerIndex_ = 0;

  Vector<ThreadPtr> threads_;
  std::atomic<uint32> started_ = 0, working_ = 0;
  Body body_ = nullptr;
  void* owner_ = nullptr;
};

// Where workers without work sleep. Each sleeper is woken by one permit, so a burst of submissions
// costs a system call for each sleeper and not for each job.
class IdleWorkers {
 public:
  // Returns once there may be work. A submitter makes `hasWork` true, by a sequentially consistent
  // write, before it rouses: so either the submitter sees the sleeper or the sleeper sees the work.
  template <class HasWork>
  void sleep(HasWork hasWork) {
    // Work that comes in a stream is here sooner than a sleep and a wake-up would take.
    for (int look = 0; look < kLooks; ++look) {
      if (hasWork()) return;
      platform::yieldThread();
    }
    ++sleepers_;
    if (hasWork()) rouse(1).wake();
    for (uint32 permits = permits_;
         permits == 0 || !permits_.compare_exchange_weak(permits, permits - 1);
         permits = permits_) {
      platform::waitOnWord(permits_, 0);
    }
  }

  // The system call, apart so that it can follow an unlock. By then the owner may be gone.
  struct [[nodiscard]] Roused {
    const std::atomic<uint32>* word;
    uint32 count;

    void wake() const {
      if (count == 1) platform::wakeOne(word);
      if (count > 1) platform::wakeAll(word);
    }
  };

  Roused rouse(size_t wanted) {
    uint32 sleepers = sleepers_, count;
    do {
      count = std::min<size_t>(wanted, sleepers);
    } while (count && !sleepers_.compare_exchange_weak(sleepers, sleepers - count));
    if (count) permits_ += count;
    return {&permits_, count};
  }

 private:
  static constexpr int kLooks = 4;

  std::atomic<uint32> sleepers_ = 0;  // Those for whom no permit has been issued.
  std::atomic<uint32> permits_ = 0;
};

}  // namespace zrt::async
