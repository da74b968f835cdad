// Carrying out one reload, on the reload thread.
//
// All that can fail (reading, checking, compiling, binding, allocating) comes first and touches
// nothing that runs. Then the scripts are initialised, and under the topology lock only pointers
// move. So there is nothing to roll back.
#pragma once

#include "server/config/problem.h"
#include "server/reload/snapshot.h"
#include "zrt/net_engine.h"

namespace cvn {

struct ReloadOrder {
  znetengine* engine;
  cstr configPath;
  cstr server;  // Null for all.
  cstr host;    // Null, or one that this server must have. The whole server is replaced even so.
  // Asked when nothing can fail any more and before any script runs. False ends the reload.
  bool (*mayCommit)();
};

// True once the new generations serve. It prints what it does, and most reasons for a failure.
[[nodiscard]] bool applyReload(const ReloadOrder& order, Snapshot& snapshot, Problem& problem);

}  // namespace cvn
