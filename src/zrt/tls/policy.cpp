/*
 * Fills in a default TLS policy and tells whether a given one is consistent in itself. The check
 * goes list by list and stops at the first fault, which it leaves as the error. Versions come
 * first, because the cipher and signature checks search that list and rely on its pointer and
 * count. A default policy points at the constant arrays here and holds no copies, so a caller
 * changes a list by pointing its field elsewhere.
 */
#include "zrt/tls/policy.h"

#include "zrt/tls/error.h"
#include "zrt/tls/registry.h"

namespace zrt::tls {
namespace {

// The count that sizes each default list is also the most its check lets through. If a count is
// raised without a new entry, the list still compiles but ends in a zero.
constexpr ztlsversion kDefaultVersions[kVersionCount] = {ZTLS_VERSION_13, ZTLS_VERSION_12};

// Each default version needs at least one suite here, or `checkCiphers` would turn down the
// default policy.
constexpr ztlscipher kDefaultCiphers[kCipherCount] = {
    ZTLS_AES_128_GCM_SHA256,
    ZTLS_CHACHA20_POLY1305_SHA256,
    ZTLS_AES_256_GCM_SHA384,
    ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256,
    ZTLS_ECDHE_RSA_AES_128_GCM_SHA256,
    ZTLS_ECDHE_ECDSA_CHACHA20_POLY1305_SHA256,
    ZTLS_ECDHE_RSA_CHACHA20_POLY1305_SHA256,
    ZTLS_ECDHE_ECDSA_AES_256_GCM_SHA384,
    ZTLS_ECDHE_RSA_AES_256_GCM_SHA384,
};

constexpr uint16 kDefaultGroups[kGroupCount] = {ZTLS_GROUP_X25519, ZTLS_GROUP_SECP256R1,
                                                ZTLS_GROUP_SECP384R1, ZTLS_GROUP_X448};

constexpr ztlssignature kDefaultSignatures[kSignatureCount] = {
    ZTLS_SIGNATURE_ED25519,
    ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256,
    ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA256,
    ZTLS_SIGNATURE_RSA_PSS_PSS_SHA256,
    ZTLS_SIGNATURE_ECDSA_SECP384R1_SHA384,
    ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA384,
    ZTLS_SIGNATURE_RSA_PSS_PSS_SHA384,
    ZTLS_SIGNATURE_ED448,
    ZTLS_SIGNATURE_ECDSA_SECP521R1_SHA512,
    ZTLS_SIGNATURE_RSA_PSS_RSAE_SHA512,
    ZTLS_SIGNATURE_RSA_PSS_PSS_SHA512,
    ZTLS_SIGNATURE_RSA_PKCS1_SHA256,
    ZTLS_SIGNATURE_RSA_PKCS1_SHA384,
    ZTLS_SIGNATURE_RSA_PKCS1_SHA512,
};

constexpr Call kValidate{kErrors, "validate-tls-policy"};

// For a list whose contents are wrong; `tooMany` reports a range error instead. The result turns
// into false in the checks that return it.
Failed failValue(cstr message) {
  return kValidate.fail(ZERR_VALUE, ZTLS_ERROR_NEGOTIATION, message);
}
Failed tooMany(cstr message) { return kValidate.fail(ZERR_RANGE, ZTLS_ERROR_NEGOTIATION, message); }

bool checkVersions(const ztlspolicy& policy) {
  if (!policy.Versions || !policy.VersionCount) {
    return failValue("TLS policy requires at least one version");
  }
  // Comes before the walk, so that no more than this many items are read and the search for
  // repeats, which is quadratic, stays short.
  if (policy.VersionCount > kVersionCount) return tooMany("TLS policy contains too many versions");
  // Taken by reference because `isRepeat` finds the item's place by its address; a copy would lie
  // outside the list. In {1.3, 1.3} the second item is found at the first place, and so is a
  // repeat.
  for (const ztlsversion& version : versionsOf(policy)) {
    if (!isVersion(version)) return failValue("TLS policy contains an unsupported version");
    if (isRepeat(policy.Versions, version)) {
      return failValue("TLS policy contains a duplicate version");
    }
  }
  return true;
}

bool checkCiphers(const ztlspolicy& policy) {
  if (!policy.Ciphers || !policy.CipherCount) {
    return failValue("TLS policy requires at least one cipher");
  }
  if (policy.CipherCount > kCipherCount) return tooMany("TLS policy contains too many ciphers");
  for (const ztlscipher& cipher : ciphersOf(policy)) {
    const ztlscipherinfo* suite = findCipher(cipher);
    if (!suite) return failValue("TLS policy contains an unsupported cipher");
    // A list of only TLS 1.2 with ZTLS_AES_128_GCM_SHA256 fails here, since that suite belongs to
    // TLS 1.3.
    if (!contains(versionsOf(policy), suite->Version)) {
      return failValue("TLS policy cipher has no enabled version");
    }
    if (isRepeat(policy.Ciphers, cipher))
      return failValue("TLS policy contains a duplicate cipher");
  }
  // The same tie from the other side: versions 1.3 and 1.2 with only a TLS 1.3 suite would leave
  // 1.2 with nothing to negotiate.
  for (ztlsversion version : versionsOf(policy)) {
    // Needs no null test, as the loop above has returned for any cipher that isn't found.
    auto belongs = [&](ztlscipher cipher) { return findCipher(cipher)->Version == version; };
    if (std::ranges::none_of(ciphersOf(policy), belongs)) {
      return failValue("TLS policy version has no enabled cipher");
    }
  }
  return true;
}

bool checkGroups(const ztlspolicy& policy) {
  // Unlike versions and ciphers, groups may be left out: a null list with count 0 passes, and the
  // loop has nothing to walk.
  if (!policy.Groups && policy.GroupCount) {
    return kValidate.refuse("TLS policy group list is null");
  }
  if (policy.GroupCount > kGroupCount) return tooMany("TLS policy contains too many groups");
  for (const uint16& group : groupsOf(policy)) {
    if (!zrtTlsGroupAvailable(group)) return failValue("TLS policy contains an unsupported group");
    if (isRepeat(policy.Groups, group)) return failValue("TLS policy contains a duplicate group");
  }
  return true;
}

bool checkSignatures(const ztlspolicy& policy) {
  if (!policy.Signatures && policy.SignatureCount) {
    return kValidate.refuse("TLS policy signature list is null");
  }
  if (policy.SignatureCount > kSignatureCount) {
    return tooMany("TLS policy contains too many signatures");
  }
  for (const ztlssignature& signature : signaturesOf(policy)) {
    const ztlssignatureinfo* scheme = findSignature(signature);
    if (!scheme) return failValue("TLS policy contains an unsupported signature");
    // A scheme may serve more than one version, and one enabled version is enough. The reverse
    // isn't asked: a version without any signature passes, as does an empty list.
    auto served = [&](ztlsversion version) { return servesVersion(*scheme, version); };
    if (std::ranges::none_of(versionsOf(policy), served)) {
      return failValue("TLS policy signature has no enabled version");
    }
    if (isRepeat(policy.Signatures, signature)) {
      return failValue("TLS policy contains a duplicate signature");
    }
  }
  return true;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt::tls;

void zrtTlsPolicyInit(ztlspolicy* policy) {
  // The cast drops the failure value, which a void function can't return; the error stays set.
  // `*policy` is left untouched.
  if (!policy) return void(kValidate.refuse("TLS policy is null"));
  *policy = {.Versions = kDefaultVersions,
             .VersionCount = kVersionCount,
             .Ciphers = kDefaultCiphers,
             .CipherCount = kCipherCount,
             .Groups = kDefaultGroups,
             .GroupCount = kGroupCount,
             .Signatures = kDefaultSignatures,
             .SignatureCount = kSignatureCount,
             .KeySharePolicy = ZTLS_KEY_SHARE_PREFER_READY};
}

bool zrtTlsPolicyValid(const ztlspolicy* policy) {
  if (!policy) return kValidate.refuse("TLS policy is null");
  // As an unsigned number a negative mode becomes huge, -1 being 4294967295, so one comparison
  // covers both ends.
  if (uint32(policy->KeySharePolicy) > ZTLS_KEY_SHARE_PREFER_READY) {
    return failValue("TLS policy key-share mode is invalid");
  }
  return checkVersions(*policy) && checkCiphers(*policy) && checkGroups(*policy) &&
         checkSignatures(*policy);
}
