// ECDSA on P-256 and P-384 (FIPS 186), with the deterministic nonces of RFC 6979.
#include "zrt/crypto/nist_curve.h"
#include "zrt/crypto/private_key.h"
#include "zrt/crypto_curve.h"
#include "zrt/crypto_hash.h"

namespace zrt::crypto {
namespace {

using HmacFunction = decltype(&zrtHmacSha256);

// Null for a hash without an HMAC here. Nonces calls the result without a check, so sign() refuses
// such a hash first.
HmacFunction hmacOf(zcryptohash hash) {
  switch (hash) {
    case ZCRYPTO_HASH_SHA256:
      return zrtHmacSha256;
    case ZCRYPTO_HASH_SHA384:
      return zrtHmacSha384;
    case ZCRYPTO_HASH_SHA512:
      return zrtHmacSha512;
    default:
      return nullptr;
  }
}

// The generator of RFC 6979, 3.2. Its seed is the private key followed by the reduced digest.
class Nonces {
 public:
  // The key starts as zeros and the value as bytes of 1. The seed is then mixed in twice, with
  // separators 0 and 1 in this order; another order would give other nonces than the RFC.
  Nonces(zcryptohash hash, ByteSpan seed) : hmac_(hmacOf(hash)), size_(zrtCryptoHashSize(hash)) {
    std::fill_n(value_, size_, 1);
    rekey(0, seed);
    rekey(1, seed);
  }

  void draw(uint8* out, size_t size) {
    // The first draw uses the state as the constructor left it. Each later one means that the last
    // nonce was refused, and the RFC then renews the key without the seed.
    if (std::exchange(drawn_, true)) rekey(0, {});
    // Joins as many HMAC values as needed and cuts the last one: 48 bytes with SHA-256 are 32 +
    // 16, while 32 bytes with SHA-512 are the front half of one value.
    for (size_t done = 0; done < size; done += size_) {
      step();
      std::copy_n(value_, std::min(size_, size - done), out + done);
    }
  }

 private:
  // The value is replaced by its own HMAC, so input and output are the same buffer.
  void step() { hmac_(key_, size_, value_, size_, value_); }

  void rekey(uint8 separator, ByteSpan seed) {
    // Holds the longest case, 64 + 1 + 2 * 48 bytes: a SHA-512 value, the separator, and a P-384
    // key with its digest.
    uint8 input[ZRT_SHA512_SIZE + 1 + 2 * ZRT_P384_PRIVATE_SIZE];
    uint8* end = std::copy_n(value_, size_, input);
    *end++ = separator;
    end = std::copy(seed.begin(), seed.end(), end);
    // The new key has to be in place before step() computes the next value with it.
    hmac_(key_, size_, input, end - input, key_);
    step();
  }

  HmacFunction hmac_;
  size_t size_;
  uint8 key_[ZRT_SHA512_SIZE] = {};
  uint8 value_[ZRT_SHA512_SIZE];
  bool drawn_ = false;
};

template <class Curve>
class Ecdsa {
 public:
  // The digest must be as long as the output of `hash`, because no size is passed. After the
  // argument checks the only failure left is a private key out of range, so every false from
  // signChecked() is reported as that.
  static bool sign(zcryptohash hash, const void* digest, const void* privateKey, void* signature) {
    if (zrtCryptoHashSize(hash) == 0 || !digest || !privateKey || !signature) {
      return fail(ZERR_ARGUMENT);
    }
    // A known hash that has no HMAC here is unsupported, while an unknown one was already refused
    // above as a wrong argument.
    if (!hmacOf(hash)) return fail(ZERR_UNSUPPORTED);
    return onWipedStack([&] {
             return signChecked(hash, digest, privateKey, static_cast<bytes>(signature));
           }) ||
           kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY,
                              kIsP256 ? "ecdsa-p256-sign" : "ecdsa-p384-sign",
                              "the ECDSA private key is invalid");
  }

  static bool signDer(zcryptohash hash, const void* digest, const void* privateKey, void* der,
                      size_t capacity, size_t* size) {
    // Checked before signing, since the encoder would notice it only after the work is done.
    if (!size) return fail(ZERR_ARGUMENT);
    uint8 raw[2 * kSize];
    return sign(hash, digest, privateKey, raw) &&
           zrtEcdsaDerEncode(raw, kSize, der, capacity, size);
  }

  static bool verify(const void* digest, size_t digestSize, const void* signature,
                     const void* publicKey) {
    if (!digest || digestSize == 0 || !signature || !publicKey) return fail(ZERR_ARGUMENT);
    Plain plainR = Plain::fromBigEndian(signature);
    Plain plainS = Plain::fromBigEndian(static_cast<cbytes>(signature) + kSize);
    std::optional<Point> key = Point::decode(publicKey);
    // All three are checked before any arithmetic, as s must have an inverse and a decoded point
    // is needed below.
    if (!key || !Point::isScalar(plainR) || !Point::isScalar(plainS)) {
      return failVerify("the ECDSA signature or public key is invalid");
    }
    Scalar r = Scalar::from(plainR), w = Scalar::from(plainS).inverse();
    // With w = 1/s this is (e * w) * G + (r * w) * Q. For a genuine signature it equals the nonce
    // times G, the point whose x gave r.
    Point sum = Point::generatorTimes((scalarOf(digest, digestSize) * w).plain()) +
                key->times((r * w).plain());
    // The identity has no affine x, so it is ruled out first. The x is reduced by the group order
    // before the comparison, as it was in signing, because a coordinate can be larger than the
    // order.
    return (!sum.isIdentity() && (Scalar::from(sum.affineX()) - r).isZero()) ||
           failVerify("the ECDSA signature verification failed");
  }

  static bool verifyDer(const void* digest, size_t digestSize, const void* der, size_t derSize,
                        const void* publicKey) {
    uint8 raw[2 * kSize];
    return zrtEcdsaDerDecode(der, derSize, raw, kSize) &&
           verify(digest, digestSize, raw, publicKey);
  }

 private:
  using Point = NistPoint<Curve>;
  using Scalar = typename Point::Scalar;
  using Plain = typename Point::Plain;

  static constexpr size_t kSize = Point::kScalarSize;
  static constexpr bool kIsP256 = std::is_same_v<Curve, P256>;

  static bool failVerify(cstr message) {
    return kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_SIGNATURE,
                              kIsP256 ? "ecdsa-p256-verify" : "ecdsa-p384-verify", message);
  }

  // Of a longer digest the leftmost bits count.
  static Scalar scalarOf(const void* digest, size_t size) {
    // P-256 takes the first 32 bytes of a SHA-512 digest. A digest shorter than the scalar is used
    // whole, as a number without padding on the right.
    return Scalar::from(Plain::fromBigEndian(digest, std::min(size, kSize)));
  }

  // False for a private key that is out of range.
  static bool signChecked(zcryptohash hash, const void* digest, const void* privateKey,
                          uint8* signature) {
    Plain key = Plain::fromBigEndian(privateKey);
    if (!Point::isScalar(key)) return false;
    Scalar e = scalarOf(digest, zrtCryptoHashSize(hash));
    // Key and reduced digest at full width, 64 bytes for P-256 and 96 for P-384. The nonce depends
    // on nothing else but the hash, so signing the same digest again gives the same signature.
    uint8 seed[2 * kSize], nonce[kSize];
    key.toBigEndian(seed);
    e.plain().toBigEndian(seed + kSize);
    Nonces nonces(hash, seed);
    do {
      nonces.draw(nonce, kSize);
    } while (!signWithNonce(Plain::fromBigEndian(nonce), Scalar::from(key), e, signature));
    return true;
  }

  // False for the rare nonce that is of no use.
  static bool signWithNonce(const Plain& nonce, const Scalar& key, const Scalar& e,
                            uint8* signature) {
    // A nonce out of range is dropped and not reduced, since reducing would make some nonces
    // likelier than others, and such a bias can reveal the key.
    if (!Point::isScalar(nonce)) return false;
    // r is part of the signature and may be seen, so the test for zero below may branch on it. The
    // nonce stays secret.
    Scalar r = declassified(Scalar::from(Point::generatorTimes(nonce).affineX()));
    Scalar s = Scalar::from(nonce).inverse() * (r * key + e);
    // Both s and -s verify, and the smaller is taken: modulo 13, 9 would become 4. The choice is
    // made before s is declassified, so that it doesn't show which of the two was computed.
    // verify() accepts either.
    s = declassified(Scalar::select(s.plain().isLess((-s).plain()), s, -s));
    // A zero here would make a signature that verify() refuses, so the caller draws another nonce.
    if (r.isZero() || s.isZero()) return false;
    r.plain().toBigEndian(signature);
    s.plain().toBigEndian(signature + kSize);
    return true;
  }
};

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtEcdsaP256Sign(zcryptohash hash, const void* digest, const void* privateKey,
                      void* signature) {
  return Ecdsa<P256>::sign(hash, digest, privateKey, signature);
}
// The encoding takes at most 71 bytes: 2 for the header, 35 for r with a sign byte, and 34 for s,
// whose top bit is clear because the smaller s is chosen.
bool zrtEcdsaP256SignDer(zcryptohash hash, const void* digest, const void* privateKey, void* der,
                         size_t capacity, size_t* size) {
  return Ecdsa<P256>::signDer(hash, digest, privateKey, der, capacity, size);
}
// Takes the digest with its size and not a hash, so digests of any length but zero can be checked.
bool zrtEcdsaP256Verify(const void* digest, size_t digestSize, const void* signature,
                        const void* publicKey) {
  return Ecdsa<P256>::verify(digest, digestSize, signature, publicKey);
}
bool zrtEcdsaP256VerifyDer(const void* digest, size_t digestSize, const void* der, size_t derSize,
                           const void* publicKey) {
  return Ecdsa<P256>::verifyDer(digest, digestSize, der, derSize, publicKey);
}

bool zrtEcdsaP384Sign(zcryptohash hash, const void* digest, const void* privateKey,
                      void* signature) {
  return Ecdsa<P384>::sign(hash, digest, privateKey, signature);
}
// At most 103 bytes: 2 for the header, 51 for r and 50 for s.
bool zrtEcdsaP384SignDer(zcryptohash hash, const void* digest, const void* privateKey, void* der,
                         size_t capacity, size_t* size) {
  return Ecdsa<P384>::signDer(hash, digest, privateKey, der, capacity, size);
}
bool zrtEcdsaP384Verify(const void* digest, size_t digestSize, const void* signature,
                        const void* publicKey) {
  return Ecdsa<P384>::verify(digest, digestSize, signature, publicKey);
}
bool zrtEcdsaP384VerifyDer(const void* digest, size_t digestSize, const void* der, size_t derSize,
                           const void* publicKey) {
  return Ecdsa<P384>::verifyDer(digest, digestSize, der, derSize, publicKey);
}
