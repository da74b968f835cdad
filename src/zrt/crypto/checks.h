// What the cryptographic functions check before they write anything, and their errors.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "zrt/core/error.h"
#include "zrt/core/record.h"
#include "zrt/core/region.h"
#include "zrt/crypto_core.h"

namespace zrt::crypto {

inline constexpr ErrorDomain kCryptoErrors{"zrt.crypto"};

inline bool anyMissing(std::initializer_list<Region> regions) {
  return std::any_of(regions.begin(), regions.end(), [](Region one) { return one.missing(); });
}

}  // namespace zrt::crypto
