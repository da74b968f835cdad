// Waiting for a future.
#include "zrt/async/future_core.h"

using namespace zrt;
using namespace zrt::async;

zwaitresult zrtFutureWait(zfuture* future) {
  return zrtFutureWaitUntil(future, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtFutureWaitFor(zfuture* future, uint64 timeout) {
  return zrtFutureWaitUntil(future, zrtDeadlineAfter(timeout));
}

zwaitresult zrtFutureWaitUntil(zfuture* future, zdeadline deadline) {
  return zrtFutureWaitUntilCancel(future, deadline, nullptr);
}

zwaitresult zrtFutureWaitUntilCancel(zfuture* future, zdeadline deadline, zcancel* cancel) {
  // Keeps the future alive for the whole wait, even if the caller's reference is dropped
  // meanwhile.
  FuturePtr held(zrtFutureRef(future));
  if (!held) return ZWAIT_ERROR;
  // Of the completion and the cancellation, the first to take the mutex decides.
  bool cancelled = false;
  OnCancel wake(cancel, [&] {
    Lock lock(future->mutex);
    // A result that came first wins: if the future is already resolved when the token is
    // requested, cancelled stays false and the wait returns ZWAIT_OK.
    cancelled = future->pending();
    future->changed.notifyAll();
  });
  if (wake.failed()) return ZWAIT_ERROR;
  // Declared after wake, so it unlocks before wake goes away. The procedure above takes the same
  // mutex.
  Lock lock(future->mutex);
  auto over = [&] { return cancelled || !future->pending(); };
  if (!future->changed.waitUntil(future->mutex, deadline, over)) return ZWAIT_TIMEOUT;
  return cancelled ? ZWAIT_CANCELLED : ZWAIT_OK;
}

zwaitresult zrtFutureAwait(zfuture* future) {
  return zrtFutureAwaitUntil(future, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtFutureAwaitFor(zfuture* future, uint64 timeout) {
  return zrtFutureAwaitUntil(future, zrtDeadlineAfter(timeout));
}

zwaitresult zrtFutureAwaitUntil(zfuture* future, zdeadline deadline) {
  FuturePtr held(zrtFutureRef(future));
  Scheduled* self = held ? runningScheduled() : nullptr;
  if (!self) return ZWAIT_ERROR;
  Lock lock(future->mutex);
  // The state is checked under the mutex that is handed to wait, so a completion can't slip in
  // between.
  return future->pending() ? future->coroutines.wait(self, future->mutex, deadline) : ZWAIT_OK;
}
