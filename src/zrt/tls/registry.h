// The sizes of the registry's tables, and lookups by the plain numbers that a peer sends.
#pragma once

#include "zrt/tls_registry.h"

namespace zrt::tls {

constexpr size_t kVersionCount = 2;
constexpr size_t kCipherCount = 9;
constexpr size_t kGroupCount = 4;
constexpr size_t kSignatureCount = 14;

// The largest of any suite or group, in bytes.
constexpr size_t kMaxHashSize = 48;
constexpr size_t kMaxPrivateKeySize = 56;
constexpr size_t kMaxPublicKeySize = 97;
constexpr size_t kMaxSharedSecretSize = 56;

constexpr bool isVersion(uint32 version) {
  return version == ZTLS_VERSION_12 || version == ZTLS_VERSION_13;
}
constexpr bool isIdentityType(uint32 type) { return type <= ZTLS_IDENTITY_ED448; }
constexpr bool isEcdsa(ztlsidentitytype type) {
  return type >= ZTLS_IDENTITY_ECDSA_P256 && type <= ZTLS_IDENTITY_ECDSA_P521;
}
constexpr bool servesVersion(const ztlssignatureinfo& scheme, uint32 version) {
  return version >= scheme.Minimum && version <= scheme.Maximum;
}

// Null for what we don't support.
const ztlscipherinfo* findCipher(uint32 cipher);
const ztlssignatureinfo* findSignature(uint32 scheme);

}  // namespace zrt::tls
