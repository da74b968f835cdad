// Cancel tokens for the runtime's own code.
#pragma once

#include "zrt/cancel.h"
#include "zrt/core/owned.h"

namespace zrt::async {

using CancelPtr = Handle<zcancel, zrtCancelDestroy>;
using CancelWatchPtr = Handle<zcancelwatch, zrtCancelUnwatch>;

// Grows with every request in the process, after the token has been marked. While it stands still,
// there is no need to look at any token again.
uint64 cancelRequestCount();

// Watches a token, which may be null, for a scope: `OnCancel wake(token, [&] { … });`
// Declare it before any lock that the step takes, so that the lock is gone when it unwatches.
template <class Step>
class OnCancel {
 public:
  OnCancel(zcancel* token, Step step)
      : step_(std::move(step)),
        watch_(token ? zrtCancelWatch(token, run, &step_) : nullptr),
        failed_(token && !watch_) {}
  OnCancel(const OnCancel&) = delete;

  // With the current error set.
  bool failed() const { return failed_; }

 private:
  static void run(ptr step) { (*static_cast<Step*>(step))(); }

  Step step_;
  CancelWatchPtr watch_;
  bool failed_;
};

}  // namespace zrt::async
