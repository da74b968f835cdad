// The algorithms of RFC 7518 that tokens may use. "none" is not among them.
#pragma once

#include "zjwt.h"
#include "zrt/core/view.h"
#include "zrt/x509.h"

namespace zrt::jwt {

// Each family has its own kind of key.
enum class Family { kHmac, kRsa, kEc };

struct Algorithm {
  int id;
  cstr name;
  Family family;
  zx509hash hash;
};

// Null for an unknown one.
const Algorithm* algorithmWithId(int id);
const Algorithm* algorithmNamed(std::string_view name);

inline int idOf(const Algorithm* algorithm) { return algorithm ? algorithm->id : ZJWT_ALG_INVALID; }

// For the HMAC family. `mac` has room for the largest hash. Returns the size, or 0 with an error.
size_t computeMac(const Algorithm& algorithm, std::string_view secret, std::string_view input,
                  uint8* mac);

}  // namespace zrt::jwt
