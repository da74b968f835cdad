// The ServiceInit or ServiceSwap under way. A start or a reload waits for it however long it takes,
// so whoever asks for another reload or a stop meanwhile is told.
#pragma once

#include "cvnbase.h"
#include "server/config/problem.h"
#include "zrt/wait.h"

namespace cvn {

struct AwaitedCall {
  uint64 time() const { return began ? zrtClock() - began : 0; }

  uint64 began = 0;   // 0 for none.
  uint32 thread = 0;  // The system's id.
  Problem problem;    // Such as "ServiceInit of site.c hasn't returned".
};

// From any thread.
AwaitedCall awaitedCall();

// Notes the call for a scope. There is only one at a time: the main thread has started all servers
// before the reload thread may begin.
class AwaitedScope {
 public:
  AwaitedScope(cstr procedure, cstr script);
  AwaitedScope(const AwaitedScope&) = delete;
  ~AwaitedScope();
};

}  // namespace cvn
