// Operations that can only block, which is what reading and writing files is. A thread, started on
// first use, attempts them in order and hands them back to the proactor's owner.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/net/proactor.h"
#include "zrt/thread.h"

namespace zrt::net {

class FileQueue {
 public:
  explicit FileQueue(Proactor& proactor) : proactor_(proactor) {}
  // Waits for the operation that is running, and forgets the others.
  ~FileQueue();

  [[nodiscard]] bool start();
  // After start().
  void submit(Operation& operation, Outcome (*attempt)(Operation&));
  // Has no effect once the operation has begun.
  void cancel(Operation& operation);
  // Completes what has ended. To be called after every poll.
  void collect();

 private:
  void run();

  Proactor& proactor_;
  zthread* thread_ = nullptr;

  Mutex mutex_;
  Condition changed_;
  OperationList queued_ GUARDED_BY(mutex_);  // Only these have an `attempt`.
  OperationList ended_ GUARDED_BY(mutex_);
  bool stopping_ GUARDED_BY(mutex_) = false;
};

}  // namespace zrt::net
