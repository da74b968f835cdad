// The compile, ServiceInit or ServiceSwap under way, and the ServiceUnit. Starts and reloads wait
// for the one, and a stop for the other, however long it takes, so whoever has to wait with them is
// told.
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

// A script's start includes its compile and the ServiceSwap of the one before.
enum class Awaited : uint8 { kStart, kEnd };

// From any thread.
AwaitedCall awaitedCall(Awaited what);

// Notes the call for a scope. There is only one of either kind at a time: the main thread has
// started all servers before the reload thread may begin, and the reaper ends them.
class AwaitedScope {
 public:
  AwaitedScope(Awaited what, cstr procedure, cstr script);
  AwaitedScope(const AwaitedScope&) = delete;
  ~AwaitedScope();

 private:
  const Awaited what_;
};

}  // namespace cvn
