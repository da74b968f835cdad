// The blocking form of a network operation that has a future.
#pragma once

#include "zrt/async/future.h"
#include "zrt/core/error.h"
#include "zrt/net/worker_object.h"

// True when the future was resolved, with its borrowed value in `result`. Otherwise the error is
// the future's own, or one with the given call and message. `worker`, which may be null,
// is the one that completes the future and so must not wait for it.
//
// At the deadline, or on `cancel`, the future is cancelled and then awaited to its end: a value
// that was already on its way is returned instead of being lost. So the producer must answer a
// cancellation promptly.
bool zrtNetFutureWait(zfuture* future, znetworker* worker, zdeadline deadline, zcancel* cancel,
                      zrt::Call call, cstr message, zfutureresult* result);

namespace zrt::net {

inline Failed failBlockingWorker(Call call) {
  return call.fail(ZERR_STATE, "a network worker cannot block on its own operation");
}

// zrtNetFutureWait for a future of `object`. The future is null if making it has failed.
inline bool await(const async::FuturePtr& future, const WorkerObject* object, zdeadline deadline,
                  zcancel* cancel, Call call, cstr message) {
  zfutureresult result;
  return future &&
         zrtNetFutureWait(future.get(), object->worker(), deadline, cancel, call, message, &result);
}

}  // namespace zrt::net
