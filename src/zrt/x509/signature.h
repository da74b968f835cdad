// What signing and verifying share: digests, the curves of ECDSA, and the limits of a PSS key.
#pragma once

#include "zrt/crypto_curve.h"
#include "zrt/x509/der_call.h"
#include "zrt/x509/oid.h"

namespace zrt::x509 {

struct Digest {
  // `hash` is one of the five that signatures use.
  Digest(zx509hash hash, zbytesview content);
  ~Digest();

  zcryptohash hash;
  size_t size;
  uint8 bytes[ZRT_SHA512_SIZE];
};

// The functions take arrays of the curve's sizes.
struct Curve {
  zx509curve id;
  Oid oid;
  size_t scalarSize;
  size_t pointSize;
  decltype(&zrtP256Public) derivePoint;
  decltype(&zrtEcdsaP256SignDer) sign;
  decltype(&zrtEcdsaP256VerifyDer) verify;
};

inline constexpr Curve kP256{X509_CURVE_P256,      oid::kP256,    ZRT_P256_PRIVATE_SIZE,
                             ZRT_P256_PUBLIC_SIZE, zrtP256Public, zrtEcdsaP256SignDer,
                             zrtEcdsaP256VerifyDer};
inline constexpr Curve kP384{X509_CURVE_P384,      oid::kP384,    ZRT_P384_PRIVATE_SIZE,
                             ZRT_P384_PUBLIC_SIZE, zrtP384Public, zrtEcdsaP384SignDer,
                             zrtEcdsaP384VerifyDer};

// Whether a key whose algorithm has the parameters `limits` may make a signature of the scheme.
inline bool permitsPss(const zx509signature& limits, const zx509signature& scheme) {
  return limits.Type == scheme.Type && limits.Hash == scheme.Hash &&
         limits.MaskHash == scheme.MaskHash && limits.Trailer == scheme.Trailer &&
         limits.SaltSize <= scheme.SaltSize;
}

// Verifies a certificate or a CRL. An unknown algorithm is refused by `op` with the message.
[[nodiscard]] bool verifySigned(const auto* object, const zx509pubkey* key, const DerCall& op,
                                cstr unknownAlgorithm) {
  if (!object || !key || !hasBytes(object->Tbs) || !hasBytes(object->Signature)) {
    return refuse();
  }
  zx509signature scheme;
  zx509result parsed = zrtX509SignatureParse(&object->SignatureAlgorithm, &scheme);
  if (parsed == X509_DONE) return op.fail(ZERR_UNSUPPORTED, X509_ERROR_SIGNATURE, unknownAlgorithm);
  return parsed == X509_VALUE &&
         zrtX509SignatureVerify(&scheme, object->Tbs, object->Signature, key);
}

// The policy of paths and CRLs: the algorithm is known, and uses SHA-1 only by permission.
[[nodiscard]] bool checkSignaturePolicy(const DerCall& op, const zx509algorithm& algorithm,
                                        bool allowSha1, cstr unknownAlgorithm, cstr usesSha1);

}  // namespace zrt::x509
