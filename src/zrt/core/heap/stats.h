// The optional traffic counters. While they are off, counting is the test of one flag.
#pragma once

#include "zrt/core/heap/block.h"

namespace zrt::heap {

using Counter = uint64 zmemstats::*;

namespace detail {
extern constinit Published<bool> gCounting;
[[gnu::cold]] void count(Counter calls, Counter byteCount, size_t size);
[[gnu::cold]] void countNewBlock(size_t size);
}  // namespace detail

inline void count(Counter calls, Counter byteCount = nullptr, size_t size = 0) {
  if (detail::gCounting) detail::count(calls, byteCount, size);
}

inline void countNewBlock(size_t size) {
  if (detail::gCounting) detail::countNewBlock(size);
}

}  // namespace zrt::heap
