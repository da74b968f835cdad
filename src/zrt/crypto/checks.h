// What the cryptographic functions check before they write anything, and their errors.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "zrt/core/error.h"
#include "zrt/core/region.h"
#include "zrt/crypto_core.h"

namespace zrt {

inline constexpr ErrorDomain kCryptoErrors{"zrt.crypto"};

// The Guard of a state record: four characters, the first in the highest byte.
consteval uint32 guardOf(const char (&name)[5]) {
  return name[0] << 24 | name[1] << 16 | name[2] << 8 | name[3];
}

inline bool anyMissing(std::initializer_list<Region> regions) {
  return std::any_of(regions.begin(), regions.end(), [](Region one) { return one.missing(); });
}

}  // namespace zrt
