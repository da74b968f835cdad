// The blocking form of a network operation that has a future.
#pragma once

#include "zrt/async/future.h"
#include "zrt/core/error.h"
#include "zrt/net_engine.h"

namespace zrt::net {

// True when the future was resolved. Otherwise the error is the future's own, or one with the given
// call and message. A null future failed when it was made, and leaves that error. `worker`, which
// may be null, is the one that completes the future and so must not wait for it.
//
// At the deadline, or on `cancel`, the future is cancelled and then awaited to its end: a value
// that was already on its way is returned instead of being lost. So the producer must answer a
// cancellation promptly.
bool await(const async::FuturePtr& future, znetworker* worker, zdeadline deadline, zcancel* cancel,
           Call call, cstr message);

inline Failed failBlockingWorker(Call call) {
  return call.fail(ZERR_STATE, "a network worker cannot block on its own operation");
}

}  // namespace zrt::net
