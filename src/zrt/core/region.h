// Memory that a caller has named, for the checks that it exists and that two pieces are apart. An
// empty region is always valid and overlaps nothing.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "zrt/core.h"

namespace zrt {

struct Region {
  constexpr Region() = default;
  constexpr Region(const void* data, size_t size) : data(data), size(size) {}
  template <class View>
  requires requires(View view) { view.Data[view.Size]; }
  constexpr Region(View view) : Region(view.Data, view.Size * sizeof(*view.Data)) {}
  // The object that a pointer points to; nothing for null.
  template <class T>
  static constexpr Region of(T* object) {
    return {object, object ? sizeof(T) : 0};
  }

  cbytes begin() const { return static_cast<cbytes>(data); }

  bool missing() const { return !data && size != 0; }
  // Not missing, and not reaching beyond the last address.
  bool valid() const { return zrtMemRangeValid(data, size); }

  // By the distance of the starts, so that neither need be valid.
  bool overlaps(Region other) const {
    auto here = reinterpret_cast<uintptr_t>(data), there = reinterpret_cast<uintptr_t>(other.data);
    return size && other.size && (here < there ? there - here < size : here - there < other.size);
  }
  bool overlapsAny(std::initializer_list<Region> others) const {
    return std::any_of(others.begin(), others.end(), [&](Region other) { return overlaps(other); });
  }
  // For an input and an output that may be one buffer.
  bool overlapsPartly(Region other) const { return data != other.data && overlaps(other); }

  const void* data = nullptr;
  size_t size = 0;
};

}  // namespace zrt
