// The record of a child process.
//
// Each child has a waiter thread, which publishes its exit. Signals are sent, and the child is
// reaped, only under the mutex: so no signal can reach another process that was given its id, and
// the status can't miss the request that ended it.
#pragma once

#include <span>

#include "zrt/async/future.h"
#include "zrt/core/ownership.h"
#include "zrt/process.h"
#include "zrt/process/parent_end.h"

struct zprocess {
  zrt::RefCount callers;
  zrt::RefCount holders;  // The waiter, and all callers as one.
  int id = 0;
  bool newGroup = false;
  bool hasTerminal = false;
  zrt::platform::Descriptor handle;
  zrt::process::ParentEnd ends[3];  // By zprocessstream.

  // Guards all below. After the exit, the status and the error never change and need no lock.
  mutable zrt::Mutex mutex;
  zrt::Condition exited;
  zprocessstatus status{.Kind = ZPROCESS_EXIT_NONE, .Code = -1};
  zrt::ErrorPtr error;  // Why the exit is LOST.
  zrt::platform::Descriptor terminal;
  bool reapLater = false;
  zrt::async::FuturePair exit;          // Made on demand. Whoever completes it takes the promise.
  zrt::Owned<zprocessstatus> snapshot;  // The promise's value to be.

  bool running() const { return status.Kind == ZPROCESS_EXIT_NONE; }
};

namespace zrt::process {

using ProcessPtr = Handle<zprocess, zrtProcessDestroy>;

// zrtProcessSpawn. With `reapLater` the child stays a zombie until `sweepAndReap`, so that its
// session can still be signalled safely after its exit.
ProcessPtr spawn(const zprocessconfig* config, bool reapLater);
// If the child had to be stopped, kills what is left of its session. Call it once.
void sweepAndReap(zprocess& process);

// For a child that has just been started. After a failure it has been killed and reaped.
[[nodiscard]] bool startWaiter(zprocess& process);

// Interrupts, terminates and kills the children that are running, with `grace` microseconds in
// between, and waits for them. False when one can't be killed.
[[nodiscard]] bool stopGradually(std::span<const ProcessPtr> processes, uint64 grace);

[[nodiscard]] bool checkTerminalSize(uint32 columns, uint32 rows, cstr operation);

}  // namespace zrt::process
