// Comparing what two views show, whether or not they show the same memory.
#pragma once

#include "zrt/core/view.h"

namespace zrt {

inline bool sameBytes(zbytesview left, zbytesview right) { return asText(left) == asText(right); }

}  // namespace zrt
