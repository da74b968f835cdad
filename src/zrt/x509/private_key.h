// Unencrypted private keys in DER: PKCS#8 (RFC 5208), and the forms that it wraps, which may also
// stand alone. The views in the results are of the input, which its owner wipes. Keys belong to
// other modules, so errors are reported in the name of the caller's `Call`.
#pragma once

#include <optional>

#include "zrt/crypto/secret.h"
#include "zrt/crypto_rsa.h"
#include "zrt/x509/signature.h"

namespace zrt::x509 {

struct RsaPrivateKey {
  zrsaprivatekey numbers;  // Positive, but not checked against each other.
  bool pssOnly;
  std::optional<zx509signature> pssLimits;
};

struct EcPrivateKey {
  // As many bytes as the curve's scalars have, but not checked against its order.
  crypto::SecretBytes<ZRT_P384_PRIVATE_SIZE> scalar;
  zbytesview point;  // Empty, or what the key claims to be its public half.
};

// PKCS#8 or two-prime PKCS#1.
[[nodiscard]] bool parseRsaPrivateKey(zbytesview der, const Call& call, RsaPrivateKey& key);
// PKCS#8, SEC 1, or the bare scalar.
[[nodiscard]] bool parseEcPrivateKey(zbytesview der, const Curve& curve, const Call& call,
                                     EcPrivateKey& key);
// PKCS#8 (RFC 8410), or the seed: bare, or in one or two OCTET STRINGs.
[[nodiscard]] bool parseEd25519Seed(zbytesview der, const Call& call, zbytesview& seed);

}  // namespace zrt::x509
