// Identities with a key on P-256, P-384 or Ed25519.
#include "zrt/crypto/secret.h"
#include "zrt/tls/identity.h"
#include "zrt/tls/key_scheme.h"
#include "zrt/x509/private_key.h"

namespace zrt::tls {
namespace {

// Signs with ECDSA on either curve. newEcdsaIdentity sets the curve and the scalar once the chain
// is accepted, and nothing may sign before that.
struct EcdsaIdentity final : ztlsidentity {
  // Shared by both curves, so a buffer of 72 bytes, enough for P-256, is still below the bound and
  // gets measured first.
  size_t sizeBound() const override { return ZRT_ECDSA_P384_DER_MAX_SIZE; }
  // Signing is deterministic, so the next signature has the size of this one.
  bool measure(const Request& request, size_t& size) const override {
    return sign(request, {}, size);
  }
  bool sign(const Request& request, std::span<uint8> output, size_t& size) const override {
    // The hash follows the scheme and not the curve: under TLS 1.2 a P-256 key may sign with
    // SHA-384.
    x509::Digest digest(x509SchemeOf(request.scheme).Hash, request.message);
    return curve->sign(digest.hash, digest.bytes, scalar.data(), output.data(), output.size(),
                       &size);
  }

  const x509::Curve* curve;
  crypto::SecretBytes<ZRT_P384_PRIVATE_SIZE> scalar;
};

// Its signature has one fixed size, so the inherited measure is exact and costs no signing.
struct Ed25519Identity final : ztlsidentity {
  size_t sizeBound() const override { return ZRT_ED25519_SIGNATURE_SIZE; }
  bool sign(const Request& request, std::span<uint8> output, size_t& size) const override {
    size = sizeBound();
    // Takes no capacity, so it relies on the caller having checked the room.
    return zrtEd25519SignKey(&key, request.message.Data, request.message.Size, output.data());
  }

  crypto::Secret<zed25519key> key;
};

struct EcdsaKind {
  const x509::Curve& curve;
  ztlsidentitytype type;
  cstr operation;
  cstr badKey;
  cstr foreignKey;
};

// Checks the key before it builds the chain, then ties the two together. The type check in
// setChain cannot tell apart two keys on the same curve, so the derived point is compared with the
// leaf's key as well.
ztlsidentity* newEcdsaIdentity(const EcdsaKind& kind, const zbytesview* certificates, size_t count,
                               zbytesview der) {
  const Call create = identityCall(kind.operation);
  x509::EcPrivateKey key;
  uint8 derived[ZRT_P384_PUBLIC_SIZE];
  if (!x509::parseEcPrivateKey(der, kind.curve, identityCall("parse-tls-ec-key"), key) ||
      !kind.curve.derivePoint(key.scalar.data(), derived)) {
    return create.wrap(kind.badKey, ZERR_PROTOCOL);
  }
  zbytesview point{derived, kind.curve.pointSize};
  // SEC1 lets the public point be left out, and then there is nothing to compare.
  if (key.point.Size != 0 && !sameBytes(key.point, point)) {
    return create.fail(ZERR_VALUE, "SEC1 public point does not match the private scalar");
  }
  auto identity = newIdentity<EcdsaIdentity>(certificates, count, kind.type);
  if (!identity) return nullptr;
  if (!sameBytes(identity->publicKey().Key, point)) {
    return create.fail(ZERR_VALUE, kind.foreignKey);
  }
  // Points at the curve constant itself and not into `kind`, which is a temporary of the caller.
  identity->curve = &kind.curve;
  identity->scalar = key.scalar;
  return identity.release();
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

ztlsidentity* zrtTlsIdentityP256(const zbytesview* certificates, size_t count, zbytesview key) {
  return newEcdsaIdentity({x509::kP256, ZTLS_IDENTITY_ECDSA_P256, "create-tls-p256-identity",
                           "P-256 private key parsing or public derivation failed",
                           "P-256 private key does not match the leaf certificate"},
                          certificates, count, key);
}

ztlsidentity* zrtTlsIdentityP384(const zbytesview* certificates, size_t count, zbytesview key) {
  return newEcdsaIdentity({x509::kP384, ZTLS_IDENTITY_ECDSA_P384, "create-tls-p384-identity",
                           "P-384 private key parsing or public derivation failed",
                           "P-384 private key does not match the leaf certificate"},
                          certificates, count, key);
}

ztlsidentity* zrtTlsIdentityEd25519(const zbytesview* certificates, size_t count, zbytesview der) {
  constexpr Call kCreate = identityCall("create-tls-ed25519-identity");
  zbytesview seed;
  crypto::Secret<zed25519key> key;
  // The seed is a view without storage of its own. It is read only if parsing succeeded, and
  // expanded at once into the key that is kept.
  if (!x509::parseEd25519Seed(der, identityCall("parse-tls-ed25519-key"), seed) ||
      !zrtEd25519KeyInit(&key, seed.Data)) {
    return kCreate.wrap("Ed25519 private key parsing or expansion failed", ZERR_PROTOCOL);
  }
  auto identity = newIdentity<Ed25519Identity>(certificates, count, ZTLS_IDENTITY_ED25519);
  if (!identity) return nullptr;
  // Catches a certificate for another Ed25519 key, which the type check lets through.
  if (!sameBytes(identity->publicKey().Key, {key.Public, sizeof key.Public})) {
    return kCreate.fail(ZERR_VALUE, "Ed25519 private key does not match the leaf certificate");
  }
  identity->key = key;
  return identity.release();
}
