/*
 * Holds the supported algorithms in one table, which is searched by id or by exact name.
 * computeMac() picks its HMAC function by the hash of the entry it is given, and the C functions
 * at the end put the same searches behind plain ids and strings.
 */
#include "jwt/algorithm.h"

#include "zrt/crypto_hash.h"

namespace zrt::jwt {
namespace {

constexpr Algorithm kAlgorithms[] = {
    {ZJWT_ALG_HS256, "HS256", Family::kHmac, X509_HASH_SHA256},
    {ZJWT_ALG_HS384, "HS384", Family::kHmac, X509_HASH_SHA384},
    {ZJWT_ALG_HS512, "HS512", Family::kHmac, X509_HASH_SHA512},
    {ZJWT_ALG_RS256, "RS256", Family::kRsa, X509_HASH_SHA256},
    {ZJWT_ALG_RS384, "RS384", Family::kRsa, X509_HASH_SHA384},
    {ZJWT_ALG_RS512, "RS512", Family::kRsa, X509_HASH_SHA512},
    {ZJWT_ALG_ES256, "ES256", Family::kEc, X509_HASH_SHA256},
};

}  // namespace

const Algorithm* algorithmWithId(int id) {
  for (const Algorithm& algorithm : kAlgorithms) {
    if (algorithm.id == id) return &algorithm;
  }
  return nullptr;
}

// The whole length counts: a name from a header with a NUL after "HS256" is longer than the
// entry's and finds nothing.
const Algorithm* algorithmNamed(std::string_view name) {
  for (const Algorithm& algorithm : kAlgorithms) {
    if (algorithm.name == name) return &algorithm;
  }
  return nullptr;
}

// The family isn't looked at, so the caller must have settled that it is HMAC. HS256 yields 32
// bytes.
size_t computeMac(const Algorithm& algorithm, std::string_view secret, std::string_view input,
                  uint8* mac) {
  auto hmac = algorithm.hash == X509_HASH_SHA256   ? zrtHmacSha256
              : algorithm.hash == X509_HASH_SHA384 ? zrtHmacSha384
                                                   : zrtHmacSha512;
  if (!hmac(secret.data(), secret.size(), input.data(), input.size(), mac)) return 0;
  return zrtCryptoHashSize(zcryptohash(algorithm.hash));
}

}  // namespace zrt::jwt

using namespace zrt::jwt;

cstr zjwtAlgName(int id) {
  const Algorithm* algorithm = algorithmWithId(id);
  return algorithm ? algorithm->name : nullptr;
}

// A null name and an unknown one both give ZJWT_ALG_INVALID.
int zjwtAlgParse(cstr name) { return idOf(name ? algorithmNamed(name) : nullptr); }
