// A sink with a thread of its own, the worker, that passes records on to a target sink. How they
// wait for it is the subclass's business.
//
// Its end: the last reference closes it; the worker finishes the queue and flushes the target; the
// callers that the closing has turned away leave; and then it is freed. The thread that dropped the
// reference waits for all this, unless it is the worker, which then does the freeing itself.
//
// No error is set or freed under the mutex, because the error handler may log.
#pragma once

#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/core/thread.h"
#include "zrt/log/sink.h"

namespace zrt::log {

// The errors of one kind of wrapper.
struct WrapperErrors {
  struct Text {
    Call call;
    cstr message;
  };
  Text rejected, flushFailed, shutdownFailed, ownFlush, closed;
  cstr abandoned;  // In place of `closed`, for a flush that was queued and then discarded.
};

// What waits for the worker in a list.
struct Entry {
  Link<Entry> link;
  size_t size = 0;  // 0 marks a Barrier.
};
using Entries = LinkedList<Entry, &Entry::link>;

// A flush. It lives on the stack of the thread that waits for it.
struct Barrier : Entry {
  enum { kWaiting, kDone, kAbandoned } state = kWaiting;
  ErrorPtr error;
};

class Wrapper : public zlogsink {
 public:
  [[nodiscard]] bool start(zlogsink* target, size_t stackSize);

  zlogsink* target() const { return target_.get(); }
  zerror* lastError();

 protected:
  Wrapper(Kind kind, const WrapperErrors& errors) : zlogsink(kind), errors_(errors) {}

  // For the worker, without the mutex.
  void deliver(const zlogrecord& record);
  void serve(Barrier* barrier);

  // Returns when no thread is writing. Only for a closed wrapper, where writers don't stay.
  void awaitWriters() const;

  Mutex mutex_;
  Condition work_;                    // The worker sleeps here.
  Condition served_;                  // A barrier's state has changed.
  std::atomic<bool> closed_ = false;  // Set under the mutex.

  std::atomic<uint64> written_ = 0, skipped_ = 0, targetDropped_ = 0, rejected_ = 0;
  std::atomic<uint64> reentrant_ = 0, flushes_ = 0, failedFlushes_ = 0;

 private:
  // On any thread but the worker.
  virtual zlogresult enqueue(const zlogrecord& record) = 0;
  // False if the wrapper is closed.
  virtual bool enqueueBarrier(Barrier* barrier) REQUIRES(mutex_) = 0;
  // Sets `closed_` and wakes whoever must know.
  virtual void close() = 0;
  // The worker's loop. It returns when the wrapper is closed and nothing waits.
  virtual void work() = 0;

  zlogresult onWrite(const zlogrecord& record) final;
  bool onFlush() final;
  void drop() final;

  static int32 run(ptr wrapper);
  ErrorPtr flushTarget(const WrapperErrors::Text& failure);
  ErrorPtr remember(const WrapperErrors::Text& failure);
  void finish();

  const WrapperErrors& errors_;
  SinkPtr target_;
  ThreadPtr worker_;
  std::atomic<uint32> flushers_ = 0;  // The threads inside onFlush.
  bool droppedByWorker_ = false;
  ErrorPtr lastError_ GUARDED_BY(mutex_);
};

template <class Sink>
Owned<Sink> newWrapper(const zlogsink* target, const auto& config) {
  return newSink<Sink>(asText(config.Name.Size ? config.Name : target->name()), config.Level,
                       config);
}

}  // namespace zrt::log
