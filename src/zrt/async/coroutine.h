// The coroutine record, and what the scheduler needs of coroutines.
#pragma once

#include <atomic>

#include "platform/fiber.h"
#include "zrt/async/cancel.h"
#include "zrt/core/error.h"
#include "zrt/coroutine.h"

namespace zrt::async {
struct Scheduled;
}

// Other threads touch only the atomics and the token, and the outcome once the state is DONE.
struct zcoro {
  ~zcoro() { local.release(); }

  uint64 thread;  // The creator's serial.
  zcoroproc procedure;
  ptr data;
  zcorofinalproc finalize;
  ptr finalizeData;
  zrt::async::CancelPtr token;
  zrt::async::Scheduled* scheduled =
      nullptr;  // The record around this one, if a scheduler made it.

  std::atomic<zcorostate> state = ZCORO_READY;
  zcoroterm term = ZCORO_TERM_NONE;
  ptr result = nullptr;
  zcocleanup* cleanups = nullptr;
  bool cleaningUp = false;  // Inside a clean-up or the finaliser.
  bool cancelConfirmed = false;

  zrt::FiberLocal local;  // Kept to the last: the result may lie in its arena.
  zrt::platform::Fiber fiber;

  bool stopping() const { return zrtCancelRequested(token.get()); }
};

namespace zrt::async {

// Unlike a thread's id it is never reused, so nobody inherits what an ended thread left behind.
uint64 threadSerial();

// Fills in a new record.
bool setUp(zcoro* coroutine, zcoroproc procedure, ptr data, const zcoroargs* args);

// The running coroutine, unless it is cleaning up. Otherwise null with the STATE error.
zcoro* yieldableCoroutine();

// Runs a ready or suspended coroutine of this thread, from outside any coroutine.
void resume(zcoro* coroutine);
// Leaves the running coroutine until it is resumed.
void suspend(zcoro* coroutine);
// Ends a coroutine that never ran.
void finishUnstarted(zcoro* coroutine);

}  // namespace zrt::async
