// Lets a stop end although a script hangs. A callback that doesn't return keeps its worker from
// closing anything, and with it every ServiceUnit from being called; a ServiceInit keeps the thread
// that starts or reloads the servers.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/core/thread.h"
#include "zrt/net_engine.h"

namespace cvn {

// While it exists, ends the process once such a call has taken ten seconds, but not in the first
// ten of the stop.
class HangGuard {
 public:
  enum Phase { kStarting, kStopping };
  // While starting, a stop begins when somebody asks for one.
  HangGuard(znetengine* engine, Phase phase);
  HangGuard(const HangGuard&) = delete;
  ~HangGuard();

 private:
  void watch();

  znetengine* const engine_;
  uint64 stopBegan_;  // 0 before that. Only for the thread.
  zrt::Mutex mutex_;
  zrt::Condition changed_;
  bool done_ = false;
  zrt::ThreadPtr thread_;
};

}  // namespace cvn
