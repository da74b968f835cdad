// Lets a stop end although a script hangs. A callback that doesn't return keeps its worker from
// closing anything, and with it every ServiceUnit from being called; a ServiceInit keeps the thread
// that starts or reloads the servers. A ServiceUnit that hangs is only named.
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
  void nameAwaitedEnd();
  uint64 timeInStop(uint64 time) const;

  znetengine* const engine_;
  uint64 stopBegan_;     // 0 before that. As the next, only for the thread.
  uint64 namedEnd_ = 0;  // When the ServiceUnit that was named last had begun.
  zrt::Mutex mutex_;
  zrt::Condition changed_;
  bool done_ GUARDED_BY(mutex_) = false;
  zrt::ThreadPtr thread_;
};

}  // namespace cvn
