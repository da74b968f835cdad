/*
 * Passes blocking operations to a single thread and back. run() takes them from `queued_`,
 * attempts each with the lock released and moves it to `ended_`; its wake then brings the
 * proactor's owner to collect(), which completes them. A cancel completes an operation itself, but
 * only while it is still queued.
 */
#include "zrt/net/file_queue.h"

namespace zrt::net {

FileQueue::~FileQueue() {
  if (!thread_) return;
  {
    Lock lock(mutex_);
    stopping_ = true;
    changed_.notifyOne();
  }
  // Outside the lock, which run() needs in order to see `stopping_`.
  zrtThreadWait(thread_);
  zrtThreadDestroy(thread_);
}

bool FileQueue::start() {
  if (thread_) return true;
  auto body = [](ptr self) {
    static_cast<FileQueue*>(self)->run();
    return 0;
  };
  thread_ = zrtThreadCreate(body, this, 0);
  return thread_ != nullptr;
}

void FileQueue::submit(Operation& operation, Outcome (*attempt)(Operation&)) {
  Lock lock(mutex_);
  operation.attempt = attempt;
  queued_.pushBack(&operation);
  changed_.notifyOne();
}

void FileQueue::cancel(Operation& operation) {
  Lock lock(mutex_);
  // Whoever takes an operation clears `attempt` under the lock, so null means that it has begun
  // and will end through collect().
  if (!std::exchange(operation.attempt, nullptr)) return;
  queued_.remove(&operation);
  proactor_.complete(operation, {ZNET_RESULT_CANCELLED});
}

void FileQueue::collect() {
  if (!thread_) return;
  Lock lock(mutex_);
  while (Operation* operation = ended_.popFront()) {
    proactor_.complete(*operation, operation->outcome);
  }
}

void FileQueue::run() {
  Lock lock(mutex_);
  for (;;) {
    while (!stopping_ && queued_.empty()) changed_.wait(mutex_);
    if (stopping_) return;
    Operation* operation = queued_.popFront();
    auto attempt = std::exchange(operation->attempt, nullptr);
    {
      Unlock unlock(mutex_);
      operation->outcome = attempt(*operation);
    }
    ended_.pushBack(operation);
    proactor_.wake();
  }
}

}  // namespace zrt::net
