// What the runtime's other layers need of threads.
#pragma once

#include "zrt/core/owned.h"
#include "zrt/thread.h"

namespace zrt {

using ThreadPtr = Handle<zthread, zrtThreadDestroy>;

}  // namespace zrt
