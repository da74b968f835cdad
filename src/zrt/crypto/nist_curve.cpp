/*
 * Does the arithmetic of points on P-256 and P-384 in projective coordinates, so that only leaving
 * them costs an inversion. decode() admits a public point with z = 1, the sum and the doubling
 * serve the multiplications of point_multiply.h, and encode() or affineX() divides by z at the
 * end. Neither the sum nor the doubling branches on its operands, so equal points, opposite points
 * and the identity need no separate path.
 */
#include "zrt/crypto/nist_curve.h"

#include "zrt/crypto/point_multiply.h"

namespace zrt::crypto {
namespace {

constexpr uint8 kUncompressed = 0x04;

template <class Curve>
constexpr auto kB = Field<Curve::kPrime>::constant(Curve::kB);

}  // namespace

template <class Curve>
NistPoint<Curve> NistPoint<Curve>::generator() {
  constexpr auto x = Coordinate::constant(Curve::kX), y = Coordinate::constant(Curve::kY);
  return {x, y, Coordinate::one()};
}

template <class Curve>
bool NistPoint<Curve>::isScalar(const Plain& value) {
  // Both masks are computed and joined by `&`, so only the final verdict is revealed, not which
  // test failed.
  return declassified(~value.isZero() & Scalar::contains(value));
}

// Reads kEncodedSize bytes: 65 for P-256 and 97 for P-384. Coordinates from the prime up are
// refused and not reduced, so a point has a single accepted encoding.
template <class Curve>
std::optional<NistPoint<Curve>> NistPoint<Curve>::decode(const void* data) {
  auto encoded = static_cast<cbytes>(data);
  Plain plainX = Plain::fromBigEndian(encoded + 1);
  Plain plainY = Plain::fromBigEndian(encoded + 1 + kScalarSize);
  if (encoded[0] != kUncompressed || !Coordinate::contains(plainX) ||
      !Coordinate::contains(plainY)) {
    return std::nullopt;
  }
  Coordinate x = Coordinate::from(plainX), y = Coordinate::from(plainY);
  // The check matters because twice() never uses b: a point off the curve would be doubled on
  // another curve without notice.
  if (!(x.squared() * x - x.thrice() + kB<Curve> - y.squared()).isZero()) return std::nullopt;
  return NistPoint{x, y, Coordinate::one()};
}

template <class Curve>
void NistPoint<Curve>::encode(void* output) const {
  auto out = static_cast<bytes>(output);
  Coordinate scale = z.inverse();
  out[0] = kUncompressed;
  (x * scale).plain().toBigEndian(out + 1);
  (y * scale).plain().toBigEndian(out + 1 + kScalarSize);
}

template <class Curve>
auto NistPoint<Curve>::affineX() const -> Plain {
  return (x * z.inverse()).plain();
}

// The complete addition law for curves of prime order, after Renes, Costello and Batina (2016).
template <class Curve>
NistPoint<Curve> NistPoint<Curve>::operator+(const NistPoint& other) const {
  Coordinate xx = x * other.x, yy = y * other.y, zz = z * other.z;
  // Gives x y' + y x' with one multiplication, by taking away products already at hand. The next
  // two lines do the same.
  Coordinate xy = (x + y) * (other.x + other.y) - xx - yy;
  Coordinate yz = (y + z) * (other.y + other.z) - yy - zz;
  Coordinate xz = (x + z) * (other.x + other.z) - xx - zz;
  Coordinate u = (xz - kB<Curve> * zz).thrice();
  Coordinate v = (kB<Curve> * xz - xx - zz.thrice()).thrice();
  Coordinate w = (xx - zz).thrice();
  Coordinate plus = yy + u, minus = yy - u;
  // Adding the identity (0, 1, 0) makes u, v and w zero and leaves plus = minus = y, so the result
  // is (x y, y y, z y), the same point.
  return {xy * plus - yz * v, plus * minus + v * w, yz * minus + xy * w};
}

// The tangent rule, with the slope w/s. As no point has order two, only the identity has s = 0; it
// would come out as all zeros, which is no point, so it keeps its y.
template <class Curve>
NistPoint<Curve> NistPoint<Curve>::twice() const {
  // This is 3 (x^2 - z^2), which holds only for curves whose coefficient of x is -3.
  Coordinate w = ((x - z) * (x + z)).thrice();
  Coordinate s = (y * z).twice();
  Coordinate r = y * s;
  Coordinate b = (x * r).twice();
  Coordinate h = w.squared() - b.twice();
  Coordinate newY = w * (b - h) - r.squared().twice();
  return {h * s, Coordinate::select(isIdentity(), y, newY), s.squared() * s};
}

template <class Curve>
NistPoint<Curve> NistPoint<Curve>::times(const Plain& scalar) const {
  return multiplyPoint(*this, scalar);
}

template <class Curve>
NistPoint<Curve> NistPoint<Curve>::generatorTimes(const Plain& scalar) {
  return multiplyGenerator<NistPoint>(scalar);
}

// The member definitions are visible only here, so a further curve needs its own line or its users
// fail to link.
template struct NistPoint<P256>;
template struct NistPoint<P384>;

}  // namespace zrt::crypto
