// The curve edwards25519 of RFC 8032, -x^2 + y^2 = 1 + d x^2 y^2, and its points.
#pragma once

#include <optional>

#include "zrt/crypto/field25519.h"

namespace zrt::crypto {

// The point (x/z, y/z), with t = x y / z.
struct EdwardsPoint {
  using Plain = Integer<4>;

  // Of the generator. The whole curve has eight times as many points.
  static constexpr Plain kOrder =
      Plain::fromHex("1000000000000000000000000000000014def9dea2f79cd65812631a5cf5d3ed");

  using Coordinate = Field25519;
  using Scalar = Field<kOrder>;

  static EdwardsPoint identity() { return {{}, Coordinate::one(), Coordinate::one(), {}}; }
  static EdwardsPoint generator();

  // Makes 32 random bytes a private scalar: a multiple of eight whose highest bit is bit 254.
  static void clamp(uint8* scalar) {
    scalar[0] &= 0xF8;
    scalar[31] = (scalar[31] & 0x7F) | 0x40;
  }

  // The 32 bytes of a public point. Only what `encode` would write is accepted.
  static std::optional<EdwardsPoint> decode(const void* encoded);
  void encode(void* out) const;

  limbs::Mask isIdentity() const { return (y - z).isZero(); }

  EdwardsPoint operator+(const EdwardsPoint& other) const;
  EdwardsPoint twice() const;
  EdwardsPoint times(const Plain& scalar) const;
  static EdwardsPoint generatorTimes(const Plain& scalar);

  Coordinate x, y, z, t;
};

}  // namespace zrt::crypto
