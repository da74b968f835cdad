// X25519 and X448 (RFC 7748): key agreement by the Montgomery ladder on u-coordinates alone.
#include "zrt/crypto/edwards_curve.h"
#include "zrt/crypto/private_key.h"
#include "zrt/crypto_curve.h"

namespace zrt::crypto {
namespace {

// The u-coordinate x/z.
template <class Coordinate>
struct LadderPoint {
  // Decides both coordinates by one mask, all ones for `set` and zero for `clear`, so the choice
  // itself needs no branch on the scalar's bits.
  static LadderPoint select(limbs::Mask mask, const LadderPoint& set, const LadderPoint& clear) {
    return {Coordinate::select(mask, set.x, clear.x), Coordinate::select(mask, set.z, clear.z)};
  }

  Coordinate x, z;
};

// Returns the u-coordinate of scalar times the point at u. The two points carried always differ by
// P, and the addition needs only that known difference, so no other coordinate of P takes part.
// The scalar must be even, as the last line relies on it.
template <class Curve, class Coordinate = typename Curve::Coordinate>
Coordinate ladder(const typename Coordinate::Plain& scalar, const Coordinate& u) {
  using Point = LadderPoint<Coordinate>;
  // k P and (k + 1) P for the bits k read so far, in either order. Each step doubles the first and
  // adds it to the second, so `swapped` follows the bit.
  Point first = {Coordinate::one(), {}}, second = {u, Coordinate::one()};
  // Starting at zero, the swap is the difference of neighbouring bits: for the bits 1, 1, 0 it
  // happens, does not happen, then happens again.
  limbs::Limb swapped = 0;
  // The count of steps is the curve's, 255 or 448, and not the scalar's length, so leading zero
  // bits cost the same time as others.
  for (size_t position = Curve::kBits; position-- > 0;) {
    limbs::Limb bit = scalar.bitsAt(position, 1);
    limbs::Mask swap = maskOfBit(bit ^ std::exchange(swapped, bit));
    Point p = Point::select(swap, second, first), q = Point::select(swap, first, second);
    Coordinate a = p.x + p.z, b = p.x - p.z;
    Coordinate aa = a.squared(), bb = b.squared(), e = aa - bb;
    Coordinate da = (q.x - q.z) * a, cb = (q.x + q.z) * b;
    // Here e = (x + z)^2 - (x - z)^2 = 4 x z, so the doubling needs no separate product of x and
    // z.
    first = {aa * bb, e * (aa + e * Curve::kA24)};
    // The difference of the two points is u/1, so u multiplies the new z alone and the new x goes
    // without a factor.
    second = {(da + cb).squared(), u * (da - cb).squared()};
  }
  // For a point of small order z ends as zero. shared() detects that case by a zero result, so the
  // inverse of zero has to come out as zero.
  return first.x * first.z.inverse();  // A clamped scalar is even, so they end unswapped.
}

struct Curve25519 {
  using Coordinate = EdwardsPoint::Coordinate;
  static constexpr size_t kBits = 255;
  static constexpr uint32 kA24 = 121665;
  static constexpr cstr kOperation = "x25519-shared";
  static constexpr cstr kAllZero = "the peer X25519 public key produced an all-zero shared secret";

  static void clamp(uint8* scalar) { EdwardsPoint::clamp(scalar); }

  // The Edwards curve is this one in other coordinates, and has a table for its generator.
  static Coordinate generatorTimes(const Integer<4>& scalar) {
    // The map is u = (1 + y)/(1 - y), with y standing for y/z. The divisor vanishes only for the
    // identity, which a clamped scalar cannot reach: it is a nonzero multiple of 8 below 2^255,
    // and 8 times the generator's order is larger.
    EdwardsPoint point = EdwardsPoint::generatorTimes(scalar);
    return (point.z + point.y) * (point.z - point.y).inverse();
  }
};

struct Curve448 {
  static constexpr auto kPrime = Integer<7>::fromHex(
      "fffffffffffffffffffffffffffffffffffffffffffffffffffffffe"
      "ffffffffffffffffffffffffffffffffffffffffffffffffffffffff");
  using Coordinate = Field<kPrime>;
  static constexpr size_t kBits = 448;
  static constexpr Coordinate kA24 = Coordinate::constant(Integer<7>{39081});
  static constexpr cstr kOperation = "x448-shared";
  static constexpr cstr kAllZero = "the peer X448 public key produced an all-zero shared secret";

  // The bytes are little-endian. Clearing two bits makes the scalar a multiple of 4, which takes
  // points of small order to the identity, and setting bit 447 keeps it from being zero. A first
  // byte of 0xFF becomes 0xFC.
  static void clamp(uint8* scalar) {
    scalar[0] &= 0xFC;
    scalar[55] |= 0x80;
  }

  // There is no table here, so the generator u = 5 takes the full ladder. The scalar must be
  // clamped already.
  static Coordinate generatorTimes(const Integer<7>& scalar) {
    return ladder<Curve448>(scalar, Coordinate::from({5}));
  }
};

template <class Curve>
class KeyAgreement {
 public:
  // Succeeds even where the result is zero, which shared() refuses. The output may be one of the
  // inputs, as both are loaded before anything is written.
  static bool multiply(const void* scalar, const void* point, void* output) {
    if (!scalar || !point || !output) return fail(ZERR_ARGUMENT);
    onWipedStack([&] { product(scalar, point).toLittleEndian(output); });
    return true;
  }

  static bool publicKey(const void* privateKey, void* output) {
    if (!privateKey || !output) return fail(ZERR_ARGUMENT);
    onWipedStack(
        [&] { Curve::generatorTimes(clamped(privateKey)).plain().toLittleEndian(output); });
    return true;
  }

  static bool shared(const void* privateKey, const void* peer, void* output) {
    if (!privateKey || !peer || !output) return fail(ZERR_ARGUMENT);
    bool agreed = onWipedStack([&] {
      Plain secret = product(privateKey, peer);
      // Only the verdict is declassified, not the secret. It is reached before the write, so a
      // refused peer leaves the output as it was.
      if (declassified(secret.isZero())) return false;
      secret.toLittleEndian(output);
      return true;
    });
    return agreed || kCryptoErrors.fail(ZERR_PROTOCOL, ZCRYPTO_ERROR_KEY_AGREEMENT,
                                        Curve::kOperation, Curve::kAllZero);
  }

  // Clamps the drawn bytes in place, so the private key handed out is the clamped one. publicKey()
  // clamps once more, which changes nothing.
  static bool keyPair(void* privateOut, void* publicOut) {
    return generateKeyPair<kSize, kSize>(privateOut, publicOut, [](uint8* drawn, void* output) {
      Curve::clamp(drawn);
      return publicKey(drawn, output);
    });
  }

 private:
  using Coordinate = typename Curve::Coordinate;
  using Plain = typename Coordinate::Plain;
  static constexpr size_t kSize = Plain::kBytes;

  // Works on a copy, so the caller's key keeps its bytes.
  static Plain clamped(const void* scalar) {
    uint8 copy[kSize];
    std::memcpy(copy, scalar, kSize);
    Curve::clamp(copy);
    return Plain::fromLittleEndian(copy);
  }

  static Plain product(const void* scalar, const void* point) {
    Plain u = Plain::fromLittleEndian(point);
    // Drops the bits above the field: for X25519 the shift is 256 - 255 = 1 and bit 255 is
    // ignored, for X448 it is 0 and nothing changes. A u from the prime up is still accepted and
    // reduced, so u = p counts as 0.
    u.limb[Plain::kLimbs - 1] &= ~limbs::Limb{0} >> (Plain::kBits - Curve::kBits);
    return ladder<Curve>(clamped(scalar), Coordinate::from(u)).plain();
  }
};

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

// Scalars, points and secrets of X25519 are 32 bytes each. No lengths are passed, so the caller
// must provide full buffers.
bool zrtX25519(const void* scalar, const void* point, void* output) {
  return KeyAgreement<Curve25519>::multiply(scalar, point, output);
}
bool zrtX25519Public(const void* privateKey, void* publicKey) {
  return KeyAgreement<Curve25519>::publicKey(privateKey, publicKey);
}
bool zrtX25519Shared(const void* privateKey, const void* peer, void* shared) {
  return KeyAgreement<Curve25519>::shared(privateKey, peer, shared);
}
bool zrtX25519KeyPair(void* privateKey, void* publicKey) {
  return KeyAgreement<Curve25519>::keyPair(privateKey, publicKey);
}

// The same contracts with 56 bytes for each buffer.
bool zrtX448(const void* scalar, const void* point, void* output) {
  return KeyAgreement<Curve448>::multiply(scalar, point, output);
}
bool zrtX448Public(const void* privateKey, void* publicKey) {
  return KeyAgreement<Curve448>::publicKey(privateKey, publicKey);
}
bool zrtX448Shared(const void* privateKey, const void* peer, void* shared) {
  return KeyAgreement<Curve448>::shared(privateKey, peer, shared);
}
bool zrtX448KeyPair(void* privateKey, void* publicKey) {
  return KeyAgreement<Curve448>::keyPair(privateKey, publicKey);
}
