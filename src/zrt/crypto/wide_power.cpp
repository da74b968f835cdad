// A number is a row of 52-bit digits, eight to a vector. The 12 spare bits of each lane collect the
// carries of a whole multiplication.
//
// The modulus is not m but its multiple M = -1 mod 2^52. That is a digit longer, but the multiple
// of it that cancels a sum's lowest digit is that digit itself, which shortens what each step must
// wait for. As W > 4 M, products of numbers below 2 M stay below 2 M, and nothing is subtracted.
//
// valgrind can't run these instructions, so no probe sees this file: every branch and every address
// here must depend on the size alone.
#include "zrt/crypto/wide_power.h"

#define WIDE [[gnu::target("avx512f,avx512ifma")]]

namespace zrt::crypto {
namespace {

using limbs::Limb;
using Lanes [[gnu::vector_size(64)]] = Limb;

constexpr size_t kLanes = 8, kDigitBits = 52;
constexpr Limb kDigitMask = (Limb{1} << kDigitBits) - 1;

// sum + the low or the high half of a b, in each lane. Only 52 bits of a and b count.
WIDE LIMB_INLINE Lanes addLow(Lanes sum, Lanes a, Lanes b) {
  return Lanes(_mm512_madd52lo_epu64(__m512i(sum), __m512i(a), __m512i(b)));
}
WIDE LIMB_INLINE Lanes addHigh(Lanes sum, Lanes a, Lanes b) {
  return Lanes(_mm512_madd52hi_epu64(__m512i(sum), __m512i(a), __m512i(b)));
}

// At least the highest digit is zero.
template <size_t kVectors>
union alignas(64) Digits {
  static constexpr size_t kCount = kVectors * kLanes;

  static Digits from(const Limb* number, size_t size) {
    Digits result = {};
    for (size_t i = 0, bit = 0; bit < 64 * size; i++, bit += kDigitBits) {
      Limb above = bit / 64 + 1 < size ? number[bit / 64 + 1] : 0;
      result.digit[i] = (uint128{above} << 64 | number[bit / 64]) >> bit % 64 & kDigitMask;
    }
    return result;
  }

  void toLimbs(Limb* out, size_t size) const {
    std::fill_n(out, size, 0);
    for (size_t i = 0, bit = 0; bit < 64 * size; i++, bit += kDigitBits) {
      uint128 placed = uint128{digit[i]} << bit % 64;
      out[bit / 64] |= placed;
      if (bit / 64 + 1 < size) out[bit / 64 + 1] |= placed >> 64;
    }
  }

  // A vector of the number with its digits moved down, or up, by one place.
  WIDE LIMB_INLINE Lanes lowered(size_t v) const {
    Lanes above = v + 1 < kVectors ? vector[v + 1] : Lanes{};
    return __builtin_shufflevector(vector[v], above, 1, 2, 3, 4, 5, 6, 7, 8);
  }
  WIDE LIMB_INLINE Lanes raised(size_t v) const {
    Lanes below = v > 0 ? vector[v - 1] : Lanes{};
    return __builtin_shufflevector(below, vector[v], 7, 8, 9, 10, 11, 12, 13, 14);
  }

  Limb digit[kCount];
  Lanes vector[kVectors];
};

template <size_t kVectors>
class WideModulus {
 public:
  using Number = Digits<kVectors>;

  WideModulus(const Limb* m, size_t size)
      : steps_(wideBits(size) / kDigitBits), successor_(Number::from(m, size)) {
    const Limb factor = limbs::negatedInverse(m[0]) & kDigitMask;
    uint128 carry = 1;
    for (Limb& digit : successor_.digit) {
      carry += uint128{digit} * factor;
      digit = carry & kDigitMask;
      carry >>= kDigitBits;
    }
  }

  // x = x y / W. A step adds x times a digit of y, and then q M for the sum's lowest digit q, and
  // divides by 2^52. The last two are dropping that digit and adding q (M + 1) / 2^52.
  WIDE [[gnu::noinline]] void multiply(Number& x, const Number& y) const {
    Number sum = {};
    for (size_t i = 0; i < steps_; i++) {
      const Lanes factor = Lanes{} + y.digit[i];
      LIMB_UNROLL for (size_t v = 0; v < kVectors; v++) {
        sum.vector[v] += addHigh(addLow(Lanes{}, x.vector[v], factor), x.raised(v), factor);
      }
      const Lanes q = __builtin_shufflevector(sum.vector[0], Lanes{}, 0, 0, 0, 0, 0, 0, 0, 0);
      const Lanes carry = sum.vector[0] >> kDigitBits & Lanes{~Limb{0}};
      LIMB_UNROLL for (size_t v = 0; v < kVectors; v++) {
        sum.vector[v] = addLow(sum.lowered(v), successor_.lowered(v), q) +
                        addHigh(v == 0 ? carry : Lanes{}, successor_.vector[v], q);
      }
    }
    LIMB_UNROLL for (size_t v = 0; v < kVectors; v++) x.vector[v] = sum.vector[v];
    Limb carry = 0;
    for (size_t i = 0; i < steps_; i++) {
      carry += x.digit[i];
      x.digit[i] = carry & kDigitMask;
      carry >>= kDigitBits;
    }
  }

 private:
  size_t steps_;
  Number successor_;  // M + 1, whose lowest digit is zero.
};

// Reads every entry, to hide which is wanted.
template <size_t kVectors>
WIDE Digits<kVectors> lookUp(const Digits<kVectors> (&table)[16], Limb index) {
  Digits<kVectors> found = {};
  for (size_t entry = 0; entry < 16; entry++) {
    const Limb wanted = maskIfEqual(entry, index);
    LIMB_UNROLL for (size_t v = 0; v < kVectors; v++) {
      found.vector[v] |= table[entry].vector[v] & wanted;
    }
  }
  return found;
}

template <size_t kVectors>
WIDE [[gnu::noinline]] void raise(Limb* out, const Limb* one, const Limb* x, const Limb* exponent,
                                  const Limb* m, size_t size) {
  using Number = Digits<kVectors>;
  const WideModulus<kVectors> modulus(m, size);
  Number powers[16] = {Number::from(one, size), Number::from(x, size)};
  for (size_t i = 2; i < 16; i++) modulus.multiply(powers[i] = powers[i - 1], powers[1]);
  Number result = powers[0];
  for (size_t position = 64 * size; position > 0;) {
    for (int i = 0; i < 4; i++) modulus.multiply(result, result);
    modulus.multiply(result, lookUp(powers, limbs::bitsAt(exponent, position -= 4, 4)));
  }
  modulus.multiply(result, Number{{1}});
  result.toLimbs(out, size + 1);
}

constexpr size_t vectorsFor(size_t size) { return wideBits(size) / kDigitBits / kLanes + 1; }

}  // namespace

void widePower(Limb* out, const Limb* one, const Limb* x, const Limb* exponent, const Limb* m,
               size_t size) {
  // For the primes of RSA-2048, RSA-3072 and RSA-4096.
  auto fitting = size <= 16   ? raise<vectorsFor(16)>
                 : size <= 24 ? raise<vectorsFor(24)>
                              : raise<vectorsFor(kMaxWideLimbs)>;
  fitting(out, one, x, exponent, m, size);
}

}  // namespace zrt::crypto
