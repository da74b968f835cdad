// Integers of a fixed size, and the prime fields of the curves and their scalars, as value types.
//
// One template serves all primes but 2^255 - 19. An element x is held fully reduced in
// Montgomery's form x R mod p, so equal elements have equal limbs. Everything takes constant time;
// only the exponent of `power` is public.
#pragma once

#include "zrt/crypto/limbs.h"

namespace zrt::crypto {

template <size_t N>
struct Integer {
  static constexpr size_t kLimbs = N, kBytes = 8 * N, kBits = 64 * N;

  static constexpr Integer fromHex(std::string_view digits) {
    Integer result = {};
    for (size_t i = 0; i < digits.size(); i++) {
      limbs::Limb digit = std::string_view("0123456789abcdef").find(digits.rbegin()[i]);
      result.limb[i / 16] |= digit << i % 16 * 4;
    }
    return result;
  }
  static Integer fromBigEndian(const void* data, size_t size = kBytes) {
    Integer result;
    limbs::fromBigEndian(result.limb, N, {static_cast<cbytes>(data), size});
    return result;
  }
  static Integer fromLittleEndian(const void* data) { return loadLittle<Integer>(data); }
  void toBigEndian(void* out) const { limbs::toBigEndian(static_cast<bytes>(out), kBytes, limb); }
  void toLittleEndian(void* out) const { storeLittle(out, *this); }

  constexpr limbs::Limb bitsAt(size_t position, size_t width) const {
    return limbs::bitsAt(limb, position, width);
  }
  limbs::Mask isZero() const { return limbs::isZero(limb, N); }
  limbs::Mask isLess(const Integer& other) const { return limbs::isLess(limb, other.limb, N); }

  limbs::Limb limb[N];
};

template <class Element, size_t N>
Element power(const Element& base, const Integer<N>& exponent) {
  Element powers[16] = {Element::one()};
  for (size_t i = 1; i < 16; i++) powers[i] = powers[i - 1] * base;
  Element result = Element::one();
  for (size_t position = exponent.kBits; position > 0;) {
    result = result.squared().squared().squared().squared();
    if (size_t digit = exponent.bitsAt(position -= 4, 4)) result = result * powers[digit];
  }
  return result;
}

// By Fermat's little theorem, which leaves zero as it is.
template <const auto& kPrime, class Element>
Element inverseModulo(const Element& element) {
  auto exponent = kPrime;
  static_assert(kPrime.limb[0] >= 2);
  exponent.limb[0] -= 2;
  return power(element, exponent);
}

template <const auto& kPrime>
class Field {
 public:
  using Plain = std::remove_cvref_t<decltype(kPrime)>;

  Field() = default;  // Zero as `Field{}`.

  // Of a value below the prime. Slow, and meant for the compiler to work out.
  static constexpr Field constant(Plain value) { return Field(timesR(value)); }
  static constexpr Field constant(std::string_view hex) { return constant(Plain::fromHex(hex)); }
  static constexpr Field one() { return Field(kR); }

  static limbs::Mask contains(const Plain& value) { return value.isLess(kPrime); }
  // These take any value and reduce it. The second is low + high R.
  static Field from(const Plain& value) { return Field(value) * Field(kRSquared); }
  static Field from(const Plain& low, const Plain& high) {
    return from(low) + from(high) * Field(kRSquared);
  }
  Plain plain() const { return (*this * Field(Plain{1})).value_; }

  limbs::Mask isZero() const { return value_.isZero(); }
  static Field select(limbs::Mask mask, const Field& set, const Field& clear) {
    Field result;
    limbs::select(result.value_.limb, mask, set.value_.limb, clear.value_.limb, Plain::kLimbs);
    return result;
  }

  Field operator+(const Field& other) const {
    Field sum;
    kModulus.add(sum.value_.limb, value_.limb, other.value_.limb);
    return sum;
  }
  Field operator-(const Field& other) const {
    Field difference;
    kModulus.subtract(difference.value_.limb, value_.limb, other.value_.limb);
    return difference;
  }
  [[gnu::noinline]] Field operator*(const Field& other) const {
    Field product;
    kModulus.multiply(product.value_.limb, value_.limb, other.value_.limb);
    return product;
  }
  Field operator-() const { return Field{} - *this; }
  Field twice() const { return *this + *this; }
  Field thrice() const { return twice() + *this; }
  Field squared() const { return *this * *this; }

  Field inverse() const { return inverseModulo<kPrime>(*this); }

 private:
  constexpr explicit Field(const Plain& value) : value_(value) {}

  static constexpr Plain timesR(Plain value) {
    for (size_t i = 0; i < Plain::kBits; i++) kModulus.add(value.limb, value.limb, value.limb);
    return value;
  }

  static constexpr limbs::Modulus<Plain::kLimbs> kModulus = {kPrime.limb, Plain::kLimbs};
  static constexpr Plain kR = timesR(Plain{1});
  static constexpr Plain kRSquared = timesR(kR);

  Plain value_;
};

}  // namespace zrt::crypto
