// Arithmetic modulo an odd number that is known only at run time: an RSA modulus or one of its
// primes. The modulus may be secret, though its length is not.
#pragma once

#include "platform/cpu.h"
#include "zrt/crypto/limbs.h"
#include "zrt/crypto/wide_power.h"

namespace zrt::crypto {

// Limbs beyond those in use are zero.
template <size_t kCapacity>
struct BigNumber {
  BigNumber() = default;
  explicit BigNumber(ByteSpan bigEndian) { limbs::fromBigEndian(limb, kCapacity, bigEndian); }

  limbs::Mask isLess(const BigNumber& other) const {
    return limbs::isLess(limb, other.limb, kCapacity);
  }
  limbs::Mask isEqual(const BigNumber& other) const {
    return limbs::isEqual(limb, other.limb, kCapacity);
  }
  limbs::Mask isZero() const { return limbs::isZero(limb, kCapacity); }

  limbs::Limb limb[kCapacity] = {};
};

// The operations work in place, on numbers in Montgomery's form x R mod m unless they say
// otherwise.
template <size_t kCapacity>
class BigModulus {
 public:
  using Number = BigNumber<kCapacity>;

  // The modulus is above 1, starts with a byte that isn't zero, and fits `size` limbs.
  BigModulus(ByteSpan bigEndian, size_t size) : value_(bigEndian), modulus_{value_.limb, size} {
    // Doubles a power of two below the modulus up to 2^size R. That is 2^size in Montgomery's form,
    // and six squarings make it 2^(64 size), or R.
    size_t bit = 8 * (bigEndian.size() - 1);
    rSquared_.limb[bit / 64] = limbs::Limb{1} << bit % 64;
    for (; bit < 65 * size; bit++) add(rSquared_, rSquared_);
    for (int i = 0; i < 6; i++) multiply(rSquared_, rSquared_);
  }
  BigModulus(const BigModulus&) = delete;

  const Number& value() const { return value_; }
  size_t size() const { return modulus_.size; }

  // Into Montgomery's form, from any number of size() limbs, and back.
  void enter(Number& x) const { multiply(x, rSquared_); }
  void leave(Number& x) const {
    Number one;
    one.limb[0] = 1;
    multiply(x, one);
  }

  // Into Montgomery's form from any number of 2 size() limbs.
  void enterWide(Number& x, const limbs::Limb* wide) const {
    Number low;
    std::copy_n(wide, size(), low.limb);
    std::copy_n(wide + size(), size(), x.limb);
    enter(low);
    enter(x);
    enter(x);
    add(x, low);
  }

  void add(Number& x, const Number& y) const { modulus_.add(x.limb, x.limb, y.limb); }
  void subtract(Number& x, const Number& y) const { modulus_.subtract(x.limb, x.limb, y.limb); }
  // With one operand plain, the product is plain.
  [[gnu::noinline]] void multiply(Number& x, const Number& y) const {
    modulus_.multiply(x.limb, x.limb, y.limb);
  }

  // To a secret exponent of size() limbs, by a fixed window.
  void raise(Number& x, const Number& exponent) const {
    if (size() <= kMaxWideLimbs && platform::cpuHas(platform::kCpuWideMultiply)) {
      raiseWide(x, exponent);
    } else {
      raisePortably(x, exponent);
    }
  }

  // To an exponent above zero, in a time that gives the exponent away.
  void raisePublic(Number& x, const Number& exponent) const {
    size_t position = 64 * size() - 1;
    while (!limbs::bitsAt(exponent.limb, position, 1)) position--;
    Number base = x;
    while (position-- > 0) {
      multiply(x, x);
      if (limbs::bitsAt(exponent.limb, position, 1)) multiply(x, base);
    }
  }

  // Whether x has no factor in common with the modulus, by the binary gcd. Both must be public.
  bool isCoprime(Number x) const {
    Number odd = value_;
    while (!x.isZero()) {
      if (x.limb[0] & 1) {
        if (x.isLess(odd)) std::swap_ranges(x.limb, x.limb + size(), odd.limb);
        limbs::subtract(x.limb, x.limb, odd.limb, size());
      }
      for (size_t i = 0; i < size(); i++) {
        x.limb[i] = x.limb[i] >> 1 | (i + 1 < size() ? x.limb[i + 1] << 63 : 0);
      }
    }
    odd.limb[0] ^= 1;
    return odd.isZero();
  }

 private:
  [[gnu::noinline]] void raisePortably(Number& x, const Number& exponent) const {
    constexpr size_t kWindow = kCapacity <= 64 ? 4 : 2;  // Keeps the table within 8 KiB.
    constexpr size_t kCount = 1 << kWindow;
    limbs::Limb table[kCount * kCapacity];
    Number power = rSquared_;
    leave(power);
    for (size_t i = 0; i < kCount; i++) {
      if (i > 0) multiply(power, x);
      std::copy_n(power.limb, size(), table + i * size());
    }
    std::copy_n(table, size(), x.limb);
    for (size_t position = 64 * size(); position > 0;) {
      for (size_t i = 0; i < kWindow; i++) multiply(x, x);
      limbs::Limb digit = limbs::bitsAt(exponent.limb, position -= kWindow, kWindow);
      limbs::lookUp(power.limb, table, kCount, digit, size());
      multiply(x, power);
    }
  }

  [[gnu::noinline]] void raiseWide(Number& x, const Number& exponent) const {
    Number one = rSquared_;
    leave(one);
    for (size_t bit = 64 * size(); bit < wideBits(size()); bit++) add(one, one);
    multiply(x, one);
    limbs::Limb power[2 * kMaxWideLimbs] = {};
    widePower(power, one.limb, x.limb, exponent.limb, value_.limb, size());
    enterWide(x, power);
  }

  Number value_;
  limbs::Modulus<kCapacity> modulus_;
  Number rSquared_;
};

}  // namespace zrt::crypto
