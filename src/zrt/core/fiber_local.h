// The state that each thread and each coroutine has for itself.
//
// The set is fixed, so it is one struct behind one thread-local pointer, which a coroutine switch
// exchanges. Coroutines never change threads, so a reference to it stays good across a switch.
#pragma once

#include "zrt/error.h"

struct ztemparena;

namespace zrt {

struct NotificationBatch;

struct FiberLocal {
  zerror* error = nullptr;
  zerror** errorRedirect = nullptr;  // When set, the current error lives there instead.
  bool inErrorHandler = false;
  ztemparena* tempArena = nullptr;
  NotificationBatch* notifications = nullptr;
  void* runningScript = nullptr;  // The server's: the script whose code is being called.

  // Frees what the fiber still owns. For its end; the struct is usable afterwards.
  void release();
};

namespace detail {
extern thread_local constinit FiberLocal* tFiberLocal;
FiberLocal& attachThread();
}  // namespace detail

inline FiberLocal& fiberLocal() {
  FiberLocal* local = detail::tFiberLocal;
  return local ? *local : detail::attachThread();
}

// Makes `next` the running fiber's state and returns the one before.
inline FiberLocal* exchangeFiberLocal(FiberLocal* next) {
  FiberLocal* previous = &fiberLocal();
  detail::tFiberLocal = next;
  return previous;
}

}  // namespace zrt
