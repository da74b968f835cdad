/*
 * Does the arithmetic of curve points in extended coordinates, where sums and doublings need no
 * division and only encoding inverts. Both work out four values and hand them to fromRatios, while
 * decoding recovers x from y through rootOfRatio. Scalar multiplication is left to the routines of
 * point_multiply.h.
 */
#include "zrt/crypto/edwards_curve.h"

#include "zrt/crypto/point_multiply.h"

namespace zrt::crypto {
namespace {

using Coordinate = EdwardsPoint::Coordinate;
using Plain = EdwardsPoint::Plain;

constexpr auto kD =
    Coordinate::constant("52036cee2b6ffe738cc740797779e89800700a4d4141d8ab75eb4dca135978a3");
constexpr auto kRootOfMinusOne =
    Coordinate::constant("2b8324804fc1df0b2b4d00993dfbd7a72f431806ad2fe478c4ee1b274a0ea0b0");

// A square root of u/v, if there is one (RFC 8032, 5.1.3).
std::optional<Coordinate> rootOfRatio(const Coordinate& u, const Coordinate& v) {
  constexpr Plain kExponent =  // (p - 5) / 8
      Plain::fromHex("0ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffd");
  // As p = 5 mod 8, u v^3 (u v^7)^((p - 5) / 8) squares to u/v or -u/v if u/v is a square, without
  // inverting v. In the second case the root of -1 corrects the sign.
  Coordinate cube = v.squared() * v;
  Coordinate root = u * cube * power(u * cube.squared() * v, kExponent);
  Coordinate check = v * root.squared();
  if ((check - u).isZero()) return root;
  if ((check + u).isZero()) return root * kRootOfMinusOne;
  return std::nullopt;
}

// The last step of both addition and doubling: the point (e/g, h/f).
EdwardsPoint fromRatios(const Coordinate& e, const Coordinate& g, const Coordinate& h,
                        const Coordinate& f) {
  // Over the common denominator z = f g, e/g becomes e f and h/f becomes g h; t = x y / z then
  // reduces to e h.
  return {e * f, g * h, f * g, e * h};
}

}  // namespace

EdwardsPoint EdwardsPoint::generator() {
  constexpr auto x =
      Coordinate::constant("216936d3cd6e53fec0a4e231fdd6dc5c692cc7609525a7b2c9562d608f25d51a");
  constexpr auto y =
      Coordinate::constant("6666666666666666666666666666666666666666666666666666666666666658");
  return {x, y, Coordinate::one(), x * y};
}

std::optional<EdwardsPoint> EdwardsPoint::decode(const void* encoded) {
  Plain plainY = Plain::fromLittleEndian(encoded);
  limbs::Limb odd = plainY.bitsAt(255, 1);
  // The top bit is the parity of x, cleared here so that y alone is compared with p. Without that
  // check, p + 1 would be a second encoding of y = 1.
  plainY.limb[3] ^= odd << 63;
  if (!Coordinate::contains(plainY)) return std::nullopt;

  Coordinate y = Coordinate::from(plainY), one = Coordinate::one();
  std::optional<Coordinate> root = rootOfRatio(y.squared() - one, kD * y.squared() + one);
  // Zero is its own negative, so it has no odd form and a set parity bit is refused.
  if (!root || (odd && root->isZero())) return std::nullopt;
  Coordinate x = root->plain().bitsAt(0, 1) == odd ? *root : -*root;
  return EdwardsPoint{x, y, one, x * y};
}

void EdwardsPoint::encode(void* out) const {
  Coordinate scale = z.inverse();
  Plain encoded = (y * scale).plain();
  encoded.limb[3] |= (x * scale).plain().limb[0] << 63;
  encoded.toLittleEndian(out);
}

// The formulas of RFC 8032, 5.1.4, which hold for all points.
EdwardsPoint EdwardsPoint::operator+(const EdwardsPoint& other) const {
  Coordinate a = (y - x) * (other.y - other.x);
  Coordinate b = (y + x) * (other.y + other.x);
  Coordinate c = (t * other.t * kD).twice();
  Coordinate d = (z * other.z).twice();
  return fromRatios(b - a, d + c, b + a, d - c);
}

EdwardsPoint EdwardsPoint::twice() const {
  Coordinate xx = x.squared(), yy = y.squared();
  Coordinate g = xx - yy, h = xx + yy;
  // The last argument is a sum of three results, within the seven that a factor may hold.
  return fromRatios(h - (x + y).squared(), g, h, z.squared().twice() + g);
}

EdwardsPoint EdwardsPoint::times(const Plain& scalar) const { return multiplyPoint(*this, scalar); }

EdwardsPoint EdwardsPoint::generatorTimes(const Plain& scalar) {
  return multiplyGenerator<EdwardsPoint>(scalar);
}

}  // namespace zrt::crypto
