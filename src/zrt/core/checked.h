// Size arithmetic that reports the size-overflow error instead of wrapping.
#pragma once

#include "zrt/core/error.h"

namespace zrt {

[[nodiscard]] inline bool addSizes(size_t left, size_t right, size_t* sum) {
  return !__builtin_add_overflow(left, right, sum) || failSizeOverflow();
}

[[nodiscard]] inline bool multiplySizes(size_t left, size_t right, size_t* product) {
  return !__builtin_mul_overflow(left, right, product) || failSizeOverflow();
}

}  // namespace zrt
