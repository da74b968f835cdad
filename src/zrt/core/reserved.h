// The last step of checking a configuration.
#pragma once

#include <algorithm>

namespace zrt {

template <class Word, size_t kCount>
constexpr bool reservedAreZero(const Word (&words)[kCount]) {
  return std::ranges::count(words, 0) == kCount;
}

}  // namespace zrt
