#include "zrt/core/fiber_local.h"

#include <utility>

#include "platform/thread.h"

namespace zrt {

void FiberLocal::release() {
  zrtErrorFree(std::exchange(error, nullptr));
  zrtTempUnit(&ownTempArena);
}

namespace detail {

thread_local constinit FiberLocal* tFiberLocal = nullptr;

FiberLocal& attachThread() {
  thread_local constinit FiberLocal own;
  tFiberLocal = &own;
  platform::atThreadEnd([] {
    own.release();
    tFiberLocal = nullptr;  // A later use attaches again, and so is released again.
  });
  return own;
}

}  // namespace detail
}  // namespace zrt
