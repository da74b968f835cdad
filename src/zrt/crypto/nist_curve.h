// The curves P-256 and P-384 of FIPS 186, y^2 = x^3 - 3 x + b, and their points.
#pragma once

#include <optional>

#include "zrt/crypto/field.h"

namespace zrt::crypto {

struct P256 {
  static constexpr auto kPrime =
      Integer<4>::fromHex("ffffffff00000001000000000000000000000000ffffffffffffffffffffffff");
  static constexpr auto kOrder =
      Integer<4>::fromHex("ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551");
  static constexpr cstr kB = "5ac635d8aa3a93e7b3ebbd55769886bc651d06b0cc53b0f63bce3c3e27d2604b";
  static constexpr cstr kX = "6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296";
  static constexpr cstr kY = "4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5";
};

struct P384 {
  static constexpr auto kPrime = Integer<6>::fromHex(
      "ffffffffffffffffffffffffffffffffffffffffffffffff"
      "fffffffffffffffeffffffff0000000000000000ffffffff");
  static constexpr auto kOrder = Integer<6>::fromHex(
      "ffffffffffffffffffffffffffffffffffffffffffffffff"
      "c7634d81f4372ddf581a0db248b0a77aecec196accc52973");
  static constexpr cstr kB =
      "b3312fa7e23ee7e4988e056be3f82d19181d9c6efe814112"
      "0314088f5013875ac656398d8a2ed19d2a85c8edd3ec2aef";
  static constexpr cstr kX =
      "aa87ca22be8b05378eb1c71ef320ad746e1d3b628ba79b98"
      "59f741e082542a385502f25dbf55296c3a545e3872760ab7";
  static constexpr cstr kY =
      "3617de4a96262c6f5d9e98bf9292dc29f8f41dbd289a147c"
      "e9da3113b5f0b8c00a60b1ce1d7e819d7a431d7c90ea0e5f";
};

// The point (x/z, y/z). The identity, the point at infinity, has z = 0.
template <class Curve>
struct NistPoint {
  using Coordinate = Field<Curve::kPrime>;
  using Scalar = Field<Curve::kOrder>;
  using Plain = typename Scalar::Plain;

  static constexpr size_t kScalarSize = Plain::kBytes;
  static constexpr size_t kEncodedSize = 1 + 2 * kScalarSize;

  static NistPoint identity() { return {{}, Coordinate::one(), {}}; }
  static NistPoint generator();

  // Whether 0 < value < order, which is taken to be no secret.
  static bool isScalar(const Plain& value);

  // The uncompressed form of SEC 1, 04 x y, of a public point on the curve and nothing else.
  static std::optional<NistPoint> decode(const void* encoded);

  // Not for the identity.
  void encode(void* out) const;
  Plain affineX() const;

  limbs::Mask isIdentity() const { return z.isZero(); }

  NistPoint operator+(const NistPoint& other) const;
  NistPoint twice() const;
  NistPoint times(const Plain& scalar) const;
  static NistPoint generatorTimes(const Plain& scalar);

  Coordinate x, y, z;
};

}  // namespace zrt::crypto
