// What the cryptographic functions check before they write anything, and their errors.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "zrt/core/error.h"
#include "zrt/crypto_core.h"

namespace zrt {

inline constexpr ErrorDomain kCryptoErrors{"zrt.crypto"};

// The Guard of a state record: four characters, the first in the highest byte.
consteval uint32 guardOf(const char (&name)[5]) {
  return name[0] << 24 | name[1] << 16 | name[2] << 8 | name[3];
}

// A caller's memory, not yet checked. An empty region is never missing and overlaps nothing.
struct Region {
  const void* data;
  size_t size;

  cbytes begin() const { return static_cast<cbytes>(data); }
  bool missing() const { return !data && size != 0; }
  // By the distance of the starts, since an end may lie beyond the last address.
  bool overlaps(Region other) const {
    auto here = reinterpret_cast<uintptr_t>(data), there = reinterpret_cast<uintptr_t>(other.data);
    return size && other.size && (here < there ? there - here < size : here - there < other.size);
  }
  bool overlapsAny(std::initializer_list<Region> others) const {
    return std::any_of(others.begin(), others.end(), [&](Region other) { return overlaps(other); });
  }
  // For an input and an output that may be one buffer.
  bool overlapsPartly(Region other) const { return data != other.data && overlaps(other); }
};

template <class Record>
Region regionOf(const Record* record) {
  return {record, sizeof *record};
}

inline bool anyMissing(std::initializer_list<Region> regions) {
  return std::any_of(regions.begin(), regions.end(), [](Region one) { return one.missing(); });
}

}  // namespace zrt
