// Ed25519, Ed25519ctx and Ed25519ph (RFC 8032). A signature is a point R and a scalar S.
#include "zrt/crypto/edwards_curve.h"
#include "zrt/crypto/hash.h"
#include "zrt/crypto/private_key.h"
#include "zrt/crypto_curve.h"

namespace zrt::crypto {
namespace {

using Plain = EdwardsPoint::Plain;
using Scalar = EdwardsPoint::Scalar;

// Marks a key that expand() has completed. zrtEd25519SignMode() refuses a key without it, such as
// one that was wiped.
constexpr uint32 kKeyGuard = guardOf("ED25");
constexpr size_t kSize = 32;  // Of a seed, a scalar and a point.

// What is signed, with the mode and context that set it apart from equal bytes in other uses.
struct Message {
  zed25519mode mode;
  Region context;
  Region text;

  bool isValid() const {
    // The limit on the context also lets its size fit the single byte that hashedAfter() gives it.
    if (anyMissing({context, text}) || context.size > ZRT_ED25519_CONTEXT_MAX_SIZE) return false;
    // Pure mode has no place for a context, so one given there is refused rather than ignored. In
    // prehash mode the text is the finished digest, not the message.
    return (mode == ZED25519_PURE && context.size == 0) || mode == ZED25519_CONTEXT ||
           (mode == ZED25519_PREHASH && text.size == ZRT_ED25519_PREHASH_SIZE);
  }

  // The hash of the domain, one or two values and the text, as a scalar. SHA-512 can't fail here:
  // it takes more bytes than there are addresses.
  Scalar hashedAfter(Region first, Region second = {}) const {
    constexpr std::string_view kName = "SigEd25519 no Ed25519 collisions";
    uint8 flags[] = {mode == ZED25519_PREHASH, uint8(context.size)};
    // Pure Ed25519 hashes no domain at all. The name and flags then get size 0 and drop out, and
    // isValid() has made sure that the context is empty.
    bool pure = mode == ZED25519_PURE;
    uint8 digest[Sha512::kSize];
    Hash<Sha512>::of({{kName.data(), pure ? 0 : kName.size()},
                      {flags, pure ? 0 : sizeof flags},
                      context,
                      first,
                      second,
                      text},
                     digest);
    // The digest of 64 bytes is one little-endian number, passed as its low and high halves and
    // reduced by the group order.
    return Scalar::from(Plain::fromLittleEndian(digest), Plain::fromLittleEndian(digest + kSize));
  }
};

// The hash of the seed gives two secrets: the first 32 bytes, once clamped, are the scalar, and
// the other 32 are the prefix that sign() derives nonces from.
void expand(zed25519key& key, const void* seed) {
  uint8 digest[Sha512::kSize];
  Hash<Sha512>::of({{seed, kSize}}, digest);
  // Must come before the copy, so that the stored scalar and the public key made from it both use
  // the clamped value.
  EdwardsPoint::clamp(digest);
  std::memcpy(key.Scalar, digest, kSize);
  std::memcpy(key.Prefix, digest + kSize, kSize);
  EdwardsPoint::generatorTimes(Plain::fromLittleEndian(key.Scalar)).encode(key.Public);
  key.Guard = kKeyGuard;
}

void sign(const zed25519key& key, const Message& message, void* output) {
  uint8 signature[2 * kSize];
  // The nonce comes from the secret prefix and the message, so no random source is needed. Two
  // different messages under one nonce would reveal the scalar.
  Scalar nonce = message.hashedAfter({key.Prefix, kSize});
  EdwardsPoint::generatorTimes(nonce.plain()).encode(signature);
  // The encoded R comes first and the public key second, as verify() hashes them; any other order
  // gives another challenge.
  Scalar challenge = message.hashedAfter({signature, kSize}, {key.Public, kSize});
  Scalar s = nonce + challenge * Scalar::from(Plain::fromLittleEndian(key.Scalar));
  s.plain().toLittleEndian(signature + kSize);
  // Copied only at the end, because the text is read twice and `output` may lie over it.
  std::memcpy(output, signature, sizeof signature);
}

// A key of small or mixed order would let one signature fit several messages or keys.
std::optional<EdwardsPoint> decodeKey(const void* encoded) {
  std::optional<EdwardsPoint> key = EdwardsPoint::decode(encoded);
  // The order times a point is the identity just for points of the main subgroup. The identity
  // passes that test itself, so it is excluded separately.
  if (!key || key->isIdentity() || !key->times(EdwardsPoint::kOrder).isIdentity()) {
    return std::nullopt;
  }
  return key;
}

bool verify(const void* publicKey, const Message& message, cbytes signature) {
  constexpr cstr kOperation = "ed25519-verify";
  std::optional<EdwardsPoint> key = decodeKey(publicKey);
  if (!key) {
    return kCryptoErrors.fail(ZERR_VALUE, ZCRYPTO_ERROR_KEY, kOperation,
                              "the Ed25519 public key is not a canonical main-subgroup point");
  }
  Plain s = Plain::fromLittleEndian(signature + kSize);
  // S must be below the group order. Otherwise S plus the order would be a second valid signature
  // for the same message.
  if (Scalar::contains(s)) {
    Scalar challenge = message.hashedAfter({signature, kSize}, {publicKey, kSize});
    // Computes S * G - challenge * key, which is R for a genuine signature. Comparing encodings
    // saves decoding R and also refuses an R that is not canonical.
    uint8 expected[kSize];
    (EdwardsPoint::generatorTimes(s) + key->times((-challenge).plain())).encode(expected);
    if (std::memcmp(expected, signature, kSize) == 0) return true;
  }
  // An R that matches is canonical, so it is decoded only to name the failure.
  return kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE, kOperation,
                            Scalar::contains(s) && EdwardsPoint::decode(signature)
                                ? "the Ed25519 signature does not match the message and public key"
                                : "the Ed25519 signature encoding is invalid");
}

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtEd25519KeyInit(zed25519key* key, const void* seed) {
  if (!key || !seed) return fail(ZERR_ARGUMENT);
  onWipedStack([&] { expand(*key, seed); });
  return true;
}

void zrtEd25519KeyClear(zed25519key* key) {
  if (key) wipe(*key);
}

bool zrtEd25519Public(const void* seed, void* publicKey) {
  if (!publicKey) return fail(ZERR_ARGUMENT);
  Secret<zed25519key> key;
  // Also refuses a null seed, so only the output pointer is checked above.
  if (!zrtEd25519KeyInit(&key, seed)) return false;
  std::memcpy(publicKey, key.Public, kSize);
  return true;
}

bool zrtEd25519KeyPair(void* seed, void* publicKey) {
  return generateKeyPair<kSize, kSize>(seed, publicKey, zrtEd25519Public);
}

bool zrtEd25519SignMode(const zed25519key* key, zed25519mode mode, const void* context,
                        size_t contextSize, const void* text, size_t size, void* signature) {
  if (!key || !signature) return fail(ZERR_ARGUMENT);
  // Checked before the message, so an unusable key is reported as a wrong state even if the other
  // arguments are wrong too.
  if (key->Guard != kKeyGuard) return fail(ZERR_STATE);
  Message message{mode, {context, contextSize}, {text, size}};
  if (!message.isValid()) return fail(ZERR_ARGUMENT);
  onWipedStack([&] { sign(*key, message, signature); });
  return true;
}

bool zrtEd25519SignKey(const zed25519key* key, const void* text, size_t size, void* signature) {
  return zrtEd25519SignMode(key, ZED25519_PURE, nullptr, 0, text, size, signature);
}

bool zrtEd25519Sign(const void* seed, const void* text, size_t size, void* signature) {
  // Expands the seed on each call, which costs a multiplication of the generator. For many
  // signatures, prepare a zed25519key once and use zrtEd25519SignKey().
  Secret<zed25519key> key;
  return zrtEd25519KeyInit(&key, seed) && zrtEd25519SignKey(&key, text, size, signature);
}

bool zrtEd25519VerifyMode(const void* publicKey, zed25519mode mode, const void* context,
                          size_t contextSize, const void* text, size_t size,
                          const void* signature) {
  // Mode and context enter the challenge unless the mode is pure, so they must be the same as in
  // signing. In prehash mode the caller passes the digest as the text.
  Message message{mode, {context, contextSize}, {text, size}};
  if (!publicKey || !signature || !message.isValid()) return fail(ZERR_ARGUMENT);
  return verify(publicKey, message, static_cast<cbytes>(signature));
}

bool zrtEd25519Verify(const void* publicKey, const void* text, size_t size, const void* signature) {
  return zrtEd25519VerifyMode(publicKey, ZED25519_PURE, nullptr, 0, text, size, signature);
}
