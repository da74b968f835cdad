// The state that each thread and each coroutine has for itself.
//
// The set is fixed, so it is one struct behind one thread-local pointer, which a coroutine switch
// exchanges. Coroutines never change threads, so a reference to it stays good across a switch.
#pragma once

#include <utility>

#include "zrt/core/nesting.h"
#include "zrt/temp.h"

struct zcancel;
struct zfuture;

namespace zrt {

namespace value {
class BusyMark;
}
namespace async {
struct NotificationBatch;
}

struct FiberLocal {
  zerror* error = nullptr;
  zerror** errorRedirect = nullptr;  // When set, the current error lives there instead.
  bool inErrorHandler = false;
  ztemparena ownTempArena = {};
  ztemparena* tempArena = nullptr;  // When set, it stands in for the fiber's own.
  async::NotificationBatch* notifications = nullptr;
  Nesting<zcancel> cancellations;
  Nesting<zfuture> dyingFutures;
  const value::BusyMark* busyValues = nullptr;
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

// The state of the thread's own stack. Inside a coroutine it is that of the resumer, whose frames
// stay as they are until the coroutine yields.
FiberLocal& threadOwnLocal();

// Makes `next` the running fiber's state and returns the one before.
inline FiberLocal* exchangeFiberLocal(FiberLocal* next) {
  FiberLocal* previous = &fiberLocal();
  detail::tFiberLocal = next;
  return previous;
}

// Gives a unit of work a default temporary arena of its own, which is released at the end.
class IsolateTempArena {
 public:
  IsolateTempArena() : local_(fiberLocal()), outer_(std::exchange(local_.tempArena, &arena_)) {}
  IsolateTempArena(const IsolateTempArena&) = delete;
  ~IsolateTempArena() {
    local_.tempArena = outer_;
    if (arena_.Flags) zrtTempUnit(&arena_);
  }

 private:
  ztemparena arena_ = {};
  FiberLocal& local_;
  ztemparena* outer_;
};

}  // namespace zrt
