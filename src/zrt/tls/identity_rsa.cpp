// Identities with an RSA key. Both the key and its certificate may confine it to RSA-PSS.
#include "zrt/tls/identity.h"
#include "zrt/tls/key_scheme.h"
#include "zrt/x509/private_key.h"

namespace zrt::tls {
namespace {

constexpr Call kCreate = identityCall("create-tls-rsa-identity");

// A number counts as equal only in the same byte length, so one written with an extra leading zero
// would not match. The size test also comes first because the comparison reads `size` bytes from
// both sides.
bool sameNumber(const void* digits, size_t size, zbytesview other) {
  return size == other.Size && zrtConstTimeEqual(digits, other.Data, size);
}

class RsaIdentity final : public ztlsidentity {
 public:
  ~RsaIdentity() override {
    // The copy holds the private key, so it is wiped before the vector gives its memory back.
    if (!der_.empty()) zrtSecureZero(der_.data(), der_.size());
  }

  // The steps depend on their order. `key_` points into `der_`, so the copy is made before parsing
  // and must not grow afterwards. The leaf is compared before the size is checked, so a foreign
  // key is reported as a mismatch even if it is also too short. The first failing step sets the
  // error and ends the chain.
  bool setKey(zbytesview der) {
    if (!der_.append(asSpan(der))) return failIdentityAllocation();
    return x509::parseRsaPrivateKey(bytesView(der_), identityCall("parse-tls-rsa-key"), key_) &&
           readCertificateLimits() && checkAgainstLeaf() && tryKey() && checkSomeScheme();
  }

  // An RSA signature is as long as the modulus, so this bound is also the exact size that `sign`
  // reports.
  size_t sizeBound() const override { return key_.numbers.Public.ModulusSize; }

  // The output must have room for `sizeBound()` bytes. PSS takes the hash twice, for the message
  // and for the mask, since the TLS schemes use one hash for both.
  bool sign(const Request& request, std::span<uint8> output, size_t& size) const override {
    zx509signature scheme = x509SchemeOf(request.scheme);
    x509::Digest digest(scheme.Hash, request.message);
    size = sizeBound();
    return scheme.Type == X509_SIGNATURE_RSA_PSS
               ? zrtRsaPssSign(&key_.numbers, digest.hash, digest.hash, digest.bytes, output.data())
               : zrtRsaPkcs1Sign(&key_.numbers, digest.hash, digest.bytes, output.data());
  }

 private:
  // A scheme must pass the limits of the key and those of the certificate; an absent limit permits
  // everything. For the last test, a 1024-bit key has 128 bytes: SHA-384 needs 2 * 48 + 2 = 98 and
  // fits, SHA-512 needs 130 and does not.
  bool supports(ztlsversion, ztlssignature number) const override {
    zx509signature scheme = x509SchemeOf(number);
    auto permits = [&](const std::optional<zx509signature>& limits) {
      return !limits || x509::permitsPss(*limits, scheme);
    };
    // PSS needs room for the salt, a digest as long, and two bytes; 1024 bits lack it for SHA-512.
    return permits(key_.pssLimits) && permits(certificateLimits_) &&
           2 * scheme.SaltSize + 2 <= sizeBound();
  }

  // A plain RSA leaf, or a PSS leaf without parameters, leaves the limits unset, which means
  // unrestricted. Otherwise the optional is filled in place by the parser, and a failed parse ends
  // the creation.
  bool readCertificateLimits() {
    const zx509algorithm& algorithm = publicKey().Algorithm;
    return type() != ZTLS_IDENTITY_RSA_PSS || !algorithm.HasParameters ||
           zrtX509SignatureParse(&algorithm, &certificateLimits_.emplace()) == X509_VALUE ||
           kCreate.wrap("RSA-PSS certificate restrictions are malformed", ZERR_PROTOCOL);
  }

  bool checkAgainstLeaf() const {
    const zrsapublickey& own = key_.numbers.Public;
    // The reverse is allowed: a key without the PSS mark may serve a PSS certificate.
    if (key_.pssOnly && type() != ZTLS_IDENTITY_RSA_PSS) {
      return kCreate.fail(ZERR_VALUE,
                          "restricted RSA-PSS private key requires an RSA-PSS certificate");
    }
    return (sameNumber(own.Modulus, own.ModulusSize, publicKey().Modulus) &&
            sameNumber(own.Exponent, own.ExponentSize, publicKey().Exponent)) ||
           kCreate.fail(ZERR_VALUE, "RSA private key does not match the leaf certificate");
  }

  // A private operation checks its own result, so a damaged key shows now and not in a handshake.
  bool tryKey() const {
    size_t size = sizeBound();
    // This must precede the lines below: the upper bound keeps the number inside its array, and
    // the lower one keeps `size - 1` from wrapping.
    if (size < ZRT_RSA_MODULUS_MIN_SIZE || size > ZRT_RSA_MAX_MODULUS_SIZE) {
      return kCreate.fail(ZERR_RANGE, "RSA identity modulus size is outside supported limits");
    }
    // The number 2, big-endian and padded to the modulus size. The operation overwrites it with a
    // result that nobody needs; just its success counts.
    uint8 number[ZRT_RSA_MAX_MODULUS_SIZE] = {};
    number[size - 1] = 2;
    return zrtRsaPrivate(&key_.numbers, number, size, number) ||
           kCreate.wrap("RSA identity private parameters are inconsistent", ZERR_VALUE);
  }

  // Key and certificate may each be valid and yet share no scheme, for instance if one is confined
  // to SHA-256 and the other to SHA-384. Such an identity could be created but could not sign.
  // `supports` reads the certificate's limits, so they must have been read by now.
  bool checkSomeScheme() const {
    return type() != ZTLS_IDENTITY_RSA_PSS ||
           canSign(ZTLS_VERSION_13, ZTLS_SIGNATURE_RSA_PSS_PSS_SHA256) ||
           canSign(ZTLS_VERSION_13, ZTLS_SIGNATURE_RSA_PSS_PSS_SHA384) ||
           canSign(ZTLS_VERSION_13, ZTLS_SIGNATURE_RSA_PSS_PSS_SHA512) ||
           kCreate.fail(
               ZERR_VALUE,
               "RSA-PSS certificate and private-key restrictions have no supported TLS scheme");
  }

  Vector<uint8> der_;  // What the key's numbers point into.
  x509::RsaPrivateKey key_{};
  std::optional<zx509signature> certificateLimits_;
};

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

ztlsidentity* zrtTlsIdentityRsa(const zbytesview* certificates, size_t count, zbytesview key) {
  if (key.Size == 0 || !isValid(key)) {
    return kCreate.refuse("RSA identity private key is empty or too large");
  }
  // The first certificate of the chain is taken as the leaf, so an empty chain has nothing to
  // match the key against.
  if (!certificates || count == 0) return kCreate.refuse("RSA identity certificate chain is empty");
  zx509cert leaf;
  zx509pubkey leafKey;
  if (!zrtX509Parse(certificates->Data, certificates->Size, &leaf) ||
      !zrtX509PublicKey(&leaf, &leafKey)) {
    return kCreate.wrap("RSA identity leaf certificate parsing failed", ZERR_PROTOCOL);
  }
  ztlsidentitytype type = identityTypeOf(leafKey);
  if (type != ZTLS_IDENTITY_RSA && type != ZTLS_IDENTITY_RSA_PSS) {
    return kCreate.fail(ZERR_VALUE, "RSA identity requires an RSA leaf certificate");
  }
  auto identity = newIdentity<RsaIdentity>(certificates, count, type);
  // If `setKey` fails, the identity is still owned here and is destroyed on return, which also
  // wipes its copy of the key.
  return identity && identity->setKey(key) ? identity.release() : nullptr;
}
