/*
 * Runs the worker and settles who may wait for it. Other threads hand over records through
 * enqueue, and flushes as barriers on which they sleep until serve wakes them. The worker is known
 * by tServed, so a call from inside the target is turned away or, for the last release, finished
 * later. Freeing comes last, after writers and flushers have left.
 */
#include "zrt/log/wrapper.h"

#include "platform/thread.h"

namespace zrt::log {
namespace {

// The wrapper whose worker this thread is.
thread_local constinit const Wrapper* tServed = nullptr;

}  // namespace

bool Wrapper::start(zlogsink* target, size_t stackSize) {
  target_.reset(zrtLogSinkRef(target));
  if (target_) worker_.reset(zrtThreadCreate(run, this, stackSize));
  return worker_ != nullptr;
}

int32 Wrapper::run(ptr wrapper) {
  auto* self = static_cast<Wrapper*>(wrapper);
  tServed = self;
  self->work();
  self->flushTarget(self->errors_.shutdownFailed);
  // Only this thread sets the flag, in a drop called from the target. Any other dropping thread
  // waits for this one to end, so `self` is still alive here.
  if (self->droppedByWorker_) self->finish();
  return 0;
}

zlogresult Wrapper::onWrite(const zlogrecord& record) {
  if (tServed != this) return enqueue(record);
  ++reentrant_;
  return ZLOG_RESULT_DROPPED;
}

void Wrapper::deliver(const zlogrecord& record) {
  switch (target_->submit(record)) {
    case ZLOG_RESULT_WRITTEN:
      ++written_;
      break;
    case ZLOG_RESULT_SKIPPED:
      ++skipped_;
      break;
    case ZLOG_RESULT_DROPPED:
      ++targetDropped_;
      break;
    case ZLOG_RESULT_ERROR:
      remember(errors_.rejected);
      ++rejected_;
  }
}

bool Wrapper::onFlush() {
  if (tServed == this) return errors_.ownFlush.call.fail(ZERR_STATE, errors_.ownFlush.message);
  // Counted before the mutex is touched and until the barrier is gone, because finish frees the
  // wrapper once this is 0.
  ++flushers_;
  Defer leave([&] { --flushers_; });
  Barrier barrier;
  bool queued;
  {
    Lock lock(mutex_);
    queued = enqueueBarrier(&barrier);
    while (queued && barrier.state == Barrier::kWaiting) served_.wait(mutex_);
  }
  if (barrier.state != Barrier::kDone) {
    return errors_.closed.call.fail(ZERR_CLOSED,
                                    queued ? errors_.abandoned : errors_.closed.message);
  }
  if (!barrier.error) return true;
  // The flush failed on the worker, so its error has to be handed to this thread.
  zrtSetErrorTake(barrier.error.release());
  return false;
}

void Wrapper::serve(Barrier* barrier) {
  barrier->error = flushTarget(errors_.flushFailed);
  Lock lock(mutex_);
  // The error must be in place before this: once the waiter sees the state, the barrier on its
  // stack may vanish.
  barrier->state = Barrier::kDone;
  served_.notifyAll();
}

// Null for success.
ErrorPtr Wrapper::flushTarget(const WrapperErrors::Text& failure) {
  ErrorPtr error = target_->flush() ? nullptr : remember(failure);
  if (error) ++failedFlushes_;
  ++flushes_;
  return error;
}

// Takes the target's error as the cause of the wrapper's last one, and returns that.
ErrorPtr Wrapper::remember(const WrapperErrors::Text& failure) {
  failure.call.wrapAs(ZERR_IO, failure.message);
  // One reference is returned and one kept. After the swap, `kept` holds the previous error, and
  // is released after the lock because it was declared before it.
  ErrorPtr error(zrtTakeError()), kept(zrtErrorRef(error.get()));
  Lock lock(mutex_);
  lastError_.swap(kept);
  return error;
}

zerror* Wrapper::lastError() {
  MutationScope scope;
  Lock lock(mutex_);
  return zrtErrorRef(lastError_.get());
}

void Wrapper::drop() {
  close();
  if (tServed == this) {
    droppedByWorker_ = true;
  } else {
    zrtThreadWait(worker_.get());
    finish();
  }
}

void Wrapper::awaitWriters() const {
  while (!settled()) platform::yieldThread();
}

void Wrapper::finish() {
  awaitWriters();
  while (flushers_) platform::yieldThread();
  destroy(this);
}

}  // namespace zrt::log
