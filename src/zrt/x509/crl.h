// What validating a revocation list shares with using it.
#pragma once

#include "zrt/x509/der_call.h"
#include "zrt/x509_crl.h"

namespace zrt::x509 {

inline constexpr DerCall kCrlPolicy{"x509-crl-policy"};

inline bool isFilled(const zx509crlvalid* valid) { return valid && valid->Crl && valid->Issuer; }

// Turns an extension's three answers into a flag. False for an error.
[[nodiscard]] inline bool noteIfPresent(zx509result answer, bool& present) {
  present = answer == X509_VALUE;
  return answer != X509_ERROR;
}

// Of two list numbers, which have any length.
inline bool isBelow(zbytesview left, zbytesview right) {
  auto key = [](zbytesview number) {
    std::string_view digits = asText(number);
    while (digits.starts_with('\0')) digits.remove_prefix(1);
    return std::pair(digits.size(), digits);
  };
  return key(left) < key(right);
}

}  // namespace zrt::x509
