// Where the calling thread's own stack lies.
#pragma once

#include <cstdint>

namespace zrt::platform {

// The address just above that stack, or 0 if `frame` is not on it.
uintptr_t threadStackEnd(uintptr_t frame);

}  // namespace zrt::platform
