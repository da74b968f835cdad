// Consecutive items of a table. They are known by index, so the table may still grow.
#pragma once

#include "zrt/core/vector.h"

namespace zrt {

struct Range {
  template <class T>
  std::span<const T> of(const Vector<T>& table) const {
    return {table.data() + first, count};
  }

  uint32 first = 0, count = 0;
};

}  // namespace zrt
