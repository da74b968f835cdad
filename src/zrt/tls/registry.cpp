/*
 * Keeps the cipher suites, groups and signature schemes as constant tables and answers lookups and
 * compatibility questions from them. The internal finders and the public functions share one
 * search, findRow, and a number without a row gives null. Returned pointers refer to the tables
 * themselves, so callers don't free them. The compatibility functions first find the row, then
 * weigh its version and its authentication or identity against what the caller has.
 */
#include "zrt/tls/registry.h"

#include <iterator>

namespace zrt::tls {
namespace {

// A suite's sizes follow from its algorithms. Only GCM in TLS 1.2 sends a part of its nonce.
constexpr ztlscipherinfo suite(ztlscipher cipher, ztlscipherauth authentication, ztlsaead aead,
                               uint8 keySize, ztlshash hash) {
  // A TLS 1.3 suite doesn't fix the kind of certificate, so INDEPENDENT is enough to tell the
  // version. IV and explicit nonce together make 12 bytes: 4 + 8 for GCM in TLS 1.2, otherwise 12
  // + 0.
  bool tls13 = authentication == ZTLS_CIPHER_AUTH_INDEPENDENT;
  uint8 explicitNonceSize = !tls13 && aead == ZTLS_AEAD_AES_GCM ? 8 : 0;
  return {.Cipher = cipher,
          .Version = tls13 ? ZTLS_VERSION_13 : ZTLS_VERSION_12,
          .Hash = hash,
          .Aead = aead,
          .Authentication = authentication,
          .HashSize = uint8(hash == ZTLS_HASH_SHA256 ? 32 : 48),
          .KeySize = keySize,
          .IvSize = uint8(12 - explicitNonceSize),
          .ExplicitNonceSize = explicitNonceSize,
          .TagSize = 16};
}
constexpr ztlscipherinfo aes128(ztlscipher cipher, ztlscipherauth authentication) {
  return suite(cipher, authentication, ZTLS_AEAD_AES_GCM, 16, ZTLS_HASH_SHA256);
}
constexpr ztlscipherinfo aes256(ztlscipher cipher, ztlscipherauth authentication) {
  return suite(cipher, authentication, ZTLS_AEAD_AES_GCM, 32, ZTLS_HASH_SHA384);
}
constexpr ztlscipherinfo chacha(ztlscipher cipher, ztlscipherauth authentication) {
  return suite(cipher, authentication, ZTLS_AEAD_CHACHA20_POLY1305, 32, ZTLS_HASH_SHA256);
}

constexpr ztlscipherinfo kCiphers[] = {
    aes128(ZTLS_AES_128_GCM_SHA256, ZTLS_CIPHER_AUTH_INDEPENDENT),
    aes256(ZTLS_AES_256_GCM_SHA384, ZTLS_CIPHER_AUTH_INDEPENDENT),
    chacha(ZTLS_CHACHA20_POLY1305_SHA256, ZTLS_CIPHER_AUTH_INDEPENDENT),
    aes128(ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256, ZTLS_CIPHER_AUTH_ECDSA),
    aes128(ZTLS_ECDHE_RSA_AES_128_GCM_SHA256, ZTLS_CIPHER_AUTH_RSA),
    aes256(ZTLS_ECDHE_ECDSA_AES_256_GCM_SHA384, ZTLS_CIPHER_AUTH_ECDSA),
    aes256(ZTLS_ECDHE_RSA_AES_256_GCM_SHA384, ZTLS_CIPHER_AUTH_RSA),
    chacha(ZTLS_ECDHE_RSA_CHACHA20_POLY1305_SHA256, ZTLS_CIPHER_AUTH_RSA),
    chacha(ZTLS_ECDHE_ECDSA_CHACHA20_POLY1305_SHA256, ZTLS_CIPHER_AUTH_ECDSA),
};

// A public key on the two SECP curves is an uncompressed point, a prefix byte and two coordinates:
// 1 + 2 * 32 = 65 and 1 + 2 * 48 = 97.
constexpr ztlsgroupinfo kGroups[] = {
    {ZTLS_GROUP_X25519, ZTLS_GROUP_KIND_XDH, 32, 32, 32},
    {ZTLS_GROUP_X448, ZTLS_GROUP_KIND_XDH, 56, 56, 56},
    {ZTLS_GROUP_SECP256R1, ZTLS_GROUP_KIND_ECDH, 32, 65, 32},
    {ZTLS_GROUP_SECP384R1, ZTLS_GROUP_KIND_ECDH, 48, 97, 48},
};

constexpr ztlsversion k12 = ZTLS_VERSION_12, k13 = ZTLS_VERSION_13;

// The PKCS #1 v1.5 schemes stop at TLS 1.2, as TLS 1.3 doesn't allow them for handshake
// signatures. The size of 0 goes with the EdDSA schemes, which take the message itself and not a
// digest made beforehand.
constexpr ztlssignatureinfo kSignatures[] = {
    {ZTLS_SIGNATURE_RSA_PKCS1_SHA256, ZTLS_IDENTITY_RSA, 32, k12, k12},
    {ZTLS_SIGNATURE_RSA_PKCS1_SHA384, ZTLS_IDENTITY_RSA, 48, k12, k12},
    {ZTLS_SIGNATURE_RSA_PKCS1_SHA512, ZTLS_IDENTITY_RSA, 64, k12, k12},
    {ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256, ZTLS_IDENTITY_ECDSA_P256, 32, k12, k13},
    {ZTLS_SIGNATURE_ECDSA_SECP384R1_SHA384, ZTLS_IDENTITY_ECDSA_P384, 48, k12, k13},
    {ZTLS_SIGNATURE_ECDSA_SECP521R1_SHA512, ZTLS_IDENTITY_ECDSA_P521, 64, k12, k13},
    {ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA256, ZTLS_IDENTITY_RSA, 32, k12, k13},
    {ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA384, ZTLS_IDENTITY_RSA, 48, k12, k13},
    {ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA512, ZTLS_IDENTITY_RSA, 64, k12, k13},
    {ZTLS_SIGNATURE_ED25519, ZTLS_IDENTITY_ED25519, 0, k12, k13},
    {ZTLS_SIGNATURE_ED448, ZTLS_IDENTITY_ED448, 0, k12, k13},
    {ZTLS_SIGNATURE_RSA_PSS_PSS_SHA256, ZTLS_IDENTITY_RSA_PSS, 32, k12, k13},
    {ZTLS_SIGNATURE_RSA_PSS_PSS_SHA384, ZTLS_IDENTITY_RSA_PSS, 48, k12, k13},
    {ZTLS_SIGNATURE_RSA_PSS_PSS_SHA512, ZTLS_IDENTITY_RSA_PSS, 64, k12, k13},
};

// A new row needs its count in registry.h raised too, or the build stops here. The kMax sizes
// there are not covered by this check.
static_assert(std::size(kCiphers) == kCipherCount && std::size(kGroups) == kGroupCount &&
              std::size(kSignatures) == kSignatureCount);

// Compares plain numbers, so a value outside the enum simply matches nothing. `key` is a pointer
// to a member, which lets one loop serve all three tables.
template <class Row, size_t Count, class Key>
const Row* findRow(const Row (&rows)[Count], Key Row::*key, uint32 value) {
  for (const Row& row : rows) {
    if (row.*key == value) return &row;
  }
  return nullptr;
}

}  // namespace

const ztlscipherinfo* findCipher(uint32 cipher) {
  return findRow(kCiphers, &ztlscipherinfo::Cipher, cipher);
}

const ztlssignatureinfo* findSignature(uint32 scheme) {
  return findRow(kSignatures, &ztlssignatureinfo::Signature, scheme);
}

}  // namespace zrt::tls

using namespace zrt::tls;

const ztlscipherinfo* zrtTlsCipherInfo(ztlscipher cipher) { return findCipher(cipher); }

const ztlssignatureinfo* zrtTlsSignatureInfo(ztlssignature scheme) { return findSignature(scheme); }

const ztlsgroupinfo* zrtTlsGroupInfo(uint16 group) {
  return findRow(kGroups, &ztlsgroupinfo::Group, group);
}

bool zrtTlsGroupAvailable(uint16 group) { return zrtTlsGroupInfo(group) != nullptr; }

bool zrtTlsCipherCompatible(ztlsversion version, ztlscipher cipher, ztlsidentitytype identity) {
  const ztlscipherinfo* suite = findCipher(cipher);
  if (!suite || suite->Version != version || !isIdentityType(identity)) return false;
  if (suite->Authentication == ZTLS_CIPHER_AUTH_INDEPENDENT) return true;
  bool rsa = identity == ZTLS_IDENTITY_RSA || identity == ZTLS_IDENTITY_RSA_PSS;
  // An identity that is neither RSA nor RSA-PSS goes with the ECDSA suites, so Ed25519 does as
  // well.
  return identity != ZTLS_IDENTITY_NONE && rsa == (suite->Authentication == ZTLS_CIPHER_AUTH_RSA);
}

bool zrtTlsSignatureCompatible(ztlsversion version, ztlssignature signature,
                               ztlsidentitytype identity) {
  const ztlssignatureinfo* scheme = findSignature(signature);
  if (!scheme || !servesVersion(*scheme, version)) return false;
  // TLS 1.2 doesn't tie an ECDSA scheme to a curve: a P-384 key may use ECDSA_SECP256R1_SHA256
  // there, but in TLS 1.3 the curve must match.
  return scheme->Identity == identity ||
         (version == ZTLS_VERSION_12 && isEcdsa(identity) && isEcdsa(scheme->Identity));
}
