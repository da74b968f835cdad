// The field of p = 2^255 - 19, with the interface of Field at about twice its speed.
//
// An element is five limbs of weight 2^(51 i), so what a product has above 2^255 comes down again
// as 19 times itself. The spare bits of a limb save most carries: every operation but + leaves its
// limbs below 2^51 + 2^18, and takes limbs below 2^54. So an operand may be a sum of up to seven
// such results, and no more. Only `plain` reduces fully. Everything takes constant time.
#pragma once

#include "zrt/crypto/field.h"

namespace zrt::crypto {

class Field25519 {
 public:
  using Plain = Integer<4>;

  static constexpr Plain kPrime =
      Plain::fromHex("7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffed");

  Field25519() = default;  // Zero as `Field25519{}`.

  // Takes any value.
  static constexpr Field25519 from(const Plain& value) {
    const Limb* a = value.limb;
    return {(a[0] & kMask) + 19 * (a[3] >> 63), (a[0] >> 51 | a[1] << 13) & kMask,
            (a[1] >> 38 | a[2] << 26) & kMask, (a[2] >> 25 | a[3] << 39) & kMask,
            a[3] >> 12 & kMask};
  }
  static constexpr Field25519 constant(std::string_view hex) { return from(Plain::fromHex(hex)); }
  static constexpr Field25519 one() { return from({1}); }
  static limbs::Mask contains(const Plain& value) { return value.isLess(kPrime); }

  Plain plain() const {
    // The value is now below 2 p, and at least p exactly when 19 more reach 2^255.
    Field25519 x = carried();
    Limb* a = x.limb_;
    Limb excess = 19;
    for (Limb limb : x.limb_) excess = (limb + excess) >> 51;
    Limb carry = 19 & maskOfBit(excess);
    for (Limb& limb : x.limb_) {
      limb += carry;
      carry = limb >> 51;
      limb &= kMask;
    }
    return {a[0] | a[1] << 51, a[1] >> 13 | a[2] << 38, a[2] >> 26 | a[3] << 25,
            a[3] >> 39 | a[4] << 12};
  }

  limbs::Mask isZero() const { return plain().isZero(); }
  LIMB_INLINE static Field25519 select(limbs::Mask mask, const Field25519& set,
                                       const Field25519& clear) {
    return each([&](size_t i) { return clear[i] ^ (mask & (set[i] ^ clear[i])); });
  }

  LIMB_INLINE Field25519 operator+(const Field25519& other) const {
    return each([&](size_t i) { return limb_[i] + other[i]; });
  }
  // Adds 16 p, so that no limb becomes negative.
  LIMB_INLINE Field25519 operator-(const Field25519& other) const {
    return each([&](size_t i) { return limb_[i] + 16 * (i ? kMask : kMask - 18) - other[i]; })
        .carried();
  }
  Field25519 operator-() const { return Field25519{} - *this; }
  Field25519 twice() const { return *this + *this; }

  [[gnu::noinline]] Field25519 operator*(const Field25519& other) const {
    return fromColumns([&](size_t column) __attribute__((always_inline)) {
      uint128 sum = 0;
      LIMB_UNROLL for (size_t i = 0; i < 5; i++) sum +=
          uint128{limb_[i]} * other.partner(column, i);
      return sum;
    });
  }
  // Each product of two different limbs occurs twice, and is computed once.
  [[gnu::noinline]] Field25519 squared() const {
    return fromColumns([&](size_t column) __attribute__((always_inline)) {
      uint128 sum = 0;
      LIMB_UNROLL for (size_t i = 0; i < 5; i++) {
        size_t j = (column + 5 - i) % 5;
        if (i <= j) sum += uint128{limb_[i] << (i < j)} * partner(column, i);
      }
      return sum;
    });
  }
  LIMB_INLINE Field25519 operator*(uint32 factor) const {
    return fromColumns([&](size_t column) __attribute__((always_inline)) {
      return uint128{limb_[column]} * factor;
    });
  }

  Field25519 inverse() const { return inverseModulo<kPrime>(*this); }

 private:
  using Limb = limbs::Limb;
  static constexpr Limb kMask = (Limb{1} << 51) - 1;

  constexpr Field25519(Limb a, Limb b, Limb c, Limb d, Limb e) : limb_{a, b, c, d, e} {}
  Limb operator[](size_t i) const { return limb_[i]; }

  LIMB_INLINE static Field25519 each(auto limb) {
    return {limb(0), limb(1), limb(2), limb(3), limb(4)};
  }

  // Passes each limb's excess on by one place.
  LIMB_INLINE Field25519 carried() const {
    return each([&](size_t i) {
      return (limb_[i] & kMask) + (i ? limb_[i - 1] >> 51 : 19 * (limb_[4] >> 51));
    });
  }

  // What limb i of the other factor is multiplied by in a column of the product.
  LIMB_INLINE Limb partner(size_t column, size_t i) const {
    return i <= column ? limb_[column - i] : 19 * limb_[column + 5 - i];
  }

  // A column is below 77 * 2^108 and the last below 5 * 2^108, so each carry fits a limb, the last
  // even 19 times.
  LIMB_INLINE static Field25519 fromColumns(auto column) {
    Field25519 result = {};
    LIMB_UNROLL for (size_t i = 0; i < 5; i++) {
      uint128 sum = column(i);
      result.limb_[i] += Limb(sum) & kMask;
      result.limb_[(i + 1) % 5] += Limb(sum >> 51) * (i == 4 ? 19 : 1);
    }
    return result.carried();
  }

  Limb limb_[5];
};

}  // namespace zrt::crypto
