// What the runtime's other layers need of threads.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/thread.h"

namespace zrt {

using ThreadPtr = Handle<zthread, zrtThreadDestroy>;

// The coroutine layer's hook: every runtime thread calls it first when its procedure has returned.
void setCoroutineDetach(bool (*detach)());

}  // namespace zrt
