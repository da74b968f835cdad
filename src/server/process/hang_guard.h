// Lets a stop end although a script hangs: a callback that doesn't return keeps its worker from
// closing anything, and with it every ServiceUnit from being called.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/core/thread.h"
#include "zrt/net_engine.h"

namespace cvn {

// While it exists, ends the process once a worker has been in one callback for ten seconds, but not
// in the first ten.
class HangGuard {
 public:
  explicit HangGuard(znetengine* engine);
  HangGuard(const HangGuard&) = delete;
  ~HangGuard();

 private:
  void watch();

  znetengine* const engine_;
  zrt::Mutex mutex_;
  zrt::Condition changed_;
  bool done_ = false;
  zrt::ThreadPtr thread_;
};

}  // namespace cvn
