/*
 * Translates between the key and signature descriptions of X.509 and those of TLS, with two
 * independent lookups that keep no state.
 */
#include "zrt/tls/key_scheme.h"

#include "zrt/crypto_core.h"
#include "zrt/tls/registry.h"

namespace zrt::tls {

ztlsidentitytype identityTypeOf(const zx509pubkey& key) {
  switch (key.Type) {
    case X509_KEY_RSA:
      return ZTLS_IDENTITY_RSA;
    case X509_KEY_RSA_PSS:
      return ZTLS_IDENTITY_RSA_PSS;
    case X509_KEY_EC:
      // The curve is part of the TLS identity, so an EC key on any other curve has none.
      return key.Curve == X509_CURVE_P256   ? ZTLS_IDENTITY_ECDSA_P256
             : key.Curve == X509_CURVE_P384 ? ZTLS_IDENTITY_ECDSA_P384
             : key.Curve == X509_CURVE_P521 ? ZTLS_IDENTITY_ECDSA_P521
                                            : ZTLS_IDENTITY_NONE;
    case X509_KEY_ED25519:
      return ZTLS_IDENTITY_ED25519;
    case X509_KEY_ED448:
      return ZTLS_IDENTITY_ED448;
    default:
      return ZTLS_IDENTITY_NONE;
  }
}

zx509signature x509SchemeOf(ztlssignature scheme) {
  const ztlssignatureinfo& info = *findSignature(scheme);
  // The Edwards schemes return before a hash is chosen, since their result carries none.
  if (info.Identity == ZTLS_IDENTITY_ED25519) return {X509_SIGNATURE_ED25519};
  if (info.Identity == ZTLS_IDENTITY_ED448) return {X509_SIGNATURE_ED448};
  // Any size other than 32 or 48 bytes falls through to SHA-512.
  zx509hash hash = info.HashSize == ZRT_SHA256_SIZE   ? X509_HASH_SHA256
                   : info.HashSize == ZRT_SHA384_SIZE ? X509_HASH_SHA384
                                                      : X509_HASH_SHA512;
  if (isEcdsa(info.Identity)) return {X509_SIGNATURE_ECDSA, hash};
  // The RSA schemes that TLS 1.3 dropped are those of PKCS#1.
  if (!servesVersion(info, ZTLS_VERSION_13)) return {X509_SIGNATURE_RSA_PKCS1, hash};
  // TLS fixes the PSS salt at the length of the digest, so a SHA-256 scheme gets a salt of 32
  // bytes.
  return {X509_SIGNATURE_RSA_PSS, hash, hash, info.HashSize, 1};
}

}  // namespace zrt::tls
