#include "zrt/net/future_wait.h"

#include "zrt/net/error.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// Cancels a future that is no longer waited for. True if it has a value all the same.
bool resolvedRegardless(zfuture* future) {
  IsolateError isolated;
  zrtFutureCancel(future);
  zrtFutureWait(future);
  return zrtFutureState(future) == ZFUTURE_RESOLVED;
}

}  // namespace

bool zrtNetFutureWait(zfuture* future, znetworker* worker, zdeadline deadline, zcancel* cancel,
                      Call call, cstr message, zfutureresult* result) {
  if (zrtNetWorkerIsCurrent(worker) && zrtFutureState(future) == ZFUTURE_PENDING) {
    zrtFutureCancel(future);
    return net::failBlockingWorker(call);
  }
  zwaitresult waited = zrtFutureWaitUntilCancel(future, deadline, cancel);
  if (waited != ZWAIT_OK && !resolvedRegardless(future)) {
    if (waited == ZWAIT_ERROR) return false;
    return call.fail(waited == ZWAIT_TIMEOUT ? ZERR_TIMEOUT : ZERR_CANCELLED, message);
  }
  if (!zrtFutureResult(future, result)) return false;
  switch (result->State) {
    case ZFUTURE_RESOLVED:
      return true;
    case ZFUTURE_FAILED:
      if (!result->Error) return call.fail(ZERR_IO, "network Future failed without an error");
      zrtSetError(result->Error);
      return false;
    default:
      return call.fail(result->State == ZFUTURE_CLOSED ? ZERR_CLOSED : ZERR_CANCELLED, message);
  }
}
