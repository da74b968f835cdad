// A counted iterator.
#pragma once

#include "zrt/value/backing.h"

struct zvaluecursor {
  zrt::RefCount refs;
  zvalueiter iterator{};
  bool cleared = false;  // This and the claim belong to a collector.
  const void* claim = nullptr;
};

namespace zrt::value {

// Whether the caller's record is an iterator that has begun and not ended.
bool isActive(const zvalueiter& iterator);

}  // namespace zrt::value
