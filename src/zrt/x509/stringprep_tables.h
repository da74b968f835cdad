// Unicode 3.2 as string preparation needs it. tools/stringprep_tables.py writes the definitions at
// build time. Each table is sorted by its leading fields.
#pragma once

#include <span>

#include "zrt/core.h"

namespace zrt::x509 {

// What a scalar becomes when it is mapped, case folded and fully decomposed, if that is not itself:
// a stretch of the pool, perhaps an empty one. Hangul syllables are left out.
struct Expansion {
  uint32 scalar;
  uint16 start;
  uint16 length;
};
extern const std::span<const Expansion> kExpansions;
extern const std::span<const uint32> kExpansionPool;

// Those other than 0.
struct CombiningClass {
  uint32 scalar;
  uint8 value;
};
extern const std::span<const CombiningClass> kCombiningClasses;

struct Composition {
  uint32 first;
  uint32 second;
  uint32 composite;
};
extern const std::span<const Composition> kCompositions;

struct ScalarRange {
  uint32 first;
  uint32 last;
};
extern const std::span<const ScalarRange> kCombiningMarks;
extern const std::span<const ScalarRange> kProhibited;

}  // namespace zrt::x509
