/*
 * Blocks a thread until a future ends, and reports every ending without a value as an error.
 * await() turns away the worker that would have to complete the future, then waits; after a
 * timeout or cancel, resolvedRegardless() settles whether a value came anyway. The public function
 * checks its arguments, and reads the result only after await() has succeeded.
 */
#include "zrt/net/future_wait.h"

#include "zrt/net/error.h"
#include "zrt/net_future.h"

namespace zrt::net {
namespace {

// Cancels a future that is no longer waited for. True if it has a value all the same.
bool resolvedRegardless(zfuture* future) {
  IsolateError isolated;
  zrtFutureCancel(future);
  // Has no deadline, since the state is final only once the future has ended.
  zrtFutureWait(future);
  return zrtFutureState(future) == ZFUTURE_RESOLVED;
}

}  // namespace

bool await(const async::FuturePtr& future, znetworker* worker, zdeadline deadline, zcancel* cancel,
           Call call, cstr message) {
  if (!future) return false;
  // A future that has already ended needs no waiting, so even its own worker may pass.
  if (zrtNetWorkerIsCurrent(worker) && zrtFutureState(future.get()) == ZFUTURE_PENDING) {
    zrtFutureCancel(future.get());
    return failBlockingWorker(call);
  }
  zwaitresult waited = zrtFutureWaitUntilCancel(future.get(), deadline, cancel);
  if (waited != ZWAIT_OK && !resolvedRegardless(future.get())) {
    // The wait itself failed, and its error is left in place.
    if (waited == ZWAIT_ERROR) return false;
    return call.fail(waited == ZWAIT_TIMEOUT ? ZERR_TIMEOUT : ZERR_CANCELLED, message);
  }
  zfutureresult result;
  if (!zrtFutureResult(future.get(), &result)) return false;
  switch (result.State) {
    case ZFUTURE_RESOLVED:
      return true;
    case ZFUTURE_FAILED:
      if (!result.Error) return call.fail(ZERR_IO, "network Future failed without an error");
      zrtSetError(result.Error);
      return false;
    default:
      return call.fail(result.State == ZFUTURE_CLOSED ? ZERR_CLOSED : ZERR_CANCELLED, message);
  }
}

}  // namespace zrt::net

bool zrtNetFutureWait(zfuture* future, znetworker* worker, zdeadline deadline, zcancel* cancel,
                      zneterror code, cstr operation, cstr message, zfutureresult* result) {
  using namespace zrt;
  Call call{net::kNetErrors, code, operation};
  if (!future || !result) return call.refuse("network Future wait argument is invalid");
  // A reference of its own keeps the future alive throughout the wait.
  async::FuturePtr shared(zrtFutureRef(future));
  return net::await(shared, worker, deadline, cancel, call, message) &&
         zrtFutureResult(future, result);
}
