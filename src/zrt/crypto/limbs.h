// Arithmetic on unsigned integers held as 64-bit limbs, least significant first: what RSA and all
// the curves stand on.
//
// Sizes are public, values are not: no branch and no address here depends on a limb. The functions
// are always inlined, so that a curve's fixed size and modulus turn each into straight-line code,
// while RSA gets loops from the same text. An output may be the very array of an input.
#pragma once

#include <immintrin.h>

#include <algorithm>
#include <type_traits>
#include <utility>

#include "zrt/core/bytes.h"
#include "zrt/core/view.h"
#include "zrt/crypto/secret.h"

#define LIMB_INLINE [[gnu::always_inline]] inline
// Unrolls completely for the curves, whose largest field has seven limbs.
#ifdef __clang__  // It builds only the fuzzers, and takes many minutes over these loops unrolled.
#define LIMB_UNROLL
#else
#define LIMB_UNROLL _Pragma("GCC unroll 8")
#endif

namespace zrt::crypto::limbs {

using Limb = unsigned long long;  // The type that the carry intrinsics insist on.
using Mask = Limb;                // All ones or all zeros.

constexpr size_t countFor(size_t bytes) { return (bytes + 7) / 8; }

LIMB_INLINE constexpr Mask maskOf(Limb bit) {
  return std::is_constant_evaluated() ? -bit : maskOfBit(bit);
}

LIMB_INLINE Mask isZero(const Limb* a, size_t size) {
  Limb any = 0;
  LIMB_UNROLL for (size_t i = 0; i < size; i++) any |= a[i];
  return maskIfZero(any);
}

LIMB_INLINE Mask isEqual(const Limb* a, const Limb* b, size_t size) {
  Limb difference = 0;
  LIMB_UNROLL for (size_t i = 0; i < size; i++) difference |= a[i] ^ b[i];
  return maskIfZero(difference);
}

// out = mask ? a : b
LIMB_INLINE constexpr void select(Limb* out, Mask mask, const Limb* a, const Limb* b, size_t size) {
  LIMB_UNROLL for (size_t i = 0; i < size; i++) out[i] = b[i] ^ (mask & (a[i] ^ b[i]));
}

// Copies one of `count` entries of `size` limbs, and reads them all to hide which.
LIMB_INLINE void lookUp(Limb* __restrict out, const Limb* table, size_t count, Limb index,
                        size_t size) {
  std::fill_n(out, size, 0);
  for (size_t entry = 0; entry < count; entry++, table += size) {
    Mask wanted = maskIfEqual(entry, index);
    LIMB_UNROLL for (size_t i = 0; i < size; i++) out[i] |= table[i] & wanted;
  }
}

// The `width` bits from bit `position` on, which must lie in one limb.
LIMB_INLINE constexpr Limb bitsAt(const Limb* a, size_t position, size_t width) {
  return a[position / 64] >> position % 64 & ((Limb{1} << width) - 1);
}

// ---- Addition and subtraction ----

LIMB_INLINE constexpr Limb addWithCarry(Limb a, Limb b, uint8& carry) {
  Limb sum = 0;
  if (std::is_constant_evaluated()) {
    sum = a + b + carry;
    carry = (uint128{a} + b + carry) >> 64;
  } else {
    carry = _addcarry_u64(carry, a, b, &sum);
  }
  return sum;
}

LIMB_INLINE constexpr Limb subtractWithBorrow(Limb a, Limb b, uint8& borrow) {
  Limb difference = 0;
  if (std::is_constant_evaluated()) {
    difference = a - b - borrow;
    borrow = (uint128{a} - b - borrow) >> 127;
  } else {
    borrow = _subborrow_u64(borrow, a, b, &difference);
  }
  return difference;
}

// Returns the carry.
LIMB_INLINE constexpr Limb add(Limb* out, const Limb* a, const Limb* b, size_t size) {
  uint8 carry = 0;
  LIMB_UNROLL for (size_t i = 0; i < size; i++) out[i] = addWithCarry(a[i], b[i], carry);
  return carry;
}

// Returns the borrow.
LIMB_INLINE constexpr Limb subtract(Limb* out, const Limb* a, const Limb* b, size_t size) {
  uint8 borrow = 0;
  LIMB_UNROLL for (size_t i = 0; i < size; i++) out[i] = subtractWithBorrow(a[i], b[i], borrow);
  return borrow;
}

LIMB_INLINE Mask isLess(const Limb* a, const Limb* b, size_t size) {
  uint8 borrow = 0;
  LIMB_UNROLL for (size_t i = 0; i < size; i++) subtractWithBorrow(a[i], b[i], borrow);
  return maskOf(borrow);
}

// ---- Multiplication ----

// One column of a long multiplication: the sum of the limb products of equal weight.
class Column {
 public:
  LIMB_INLINE void add(Limb a, Limb b) {
    if (__builtin_constant_p(b) && b == 0) return;  // The curves' primes have such limbs.
    uint128 product = uint128{a} * b;
    // Written in C++, the carry into the third limb would be the compiler's to branch on.
    asm("addq %3, %0; adcq %4, %1; adcq $0, %2"
        : "+&r"(low_), "+&r"(middle_), "+r"(high_)
        : "r"(Limb(product)), "r"(Limb(product >> 64))
        : "cc");
  }

  Limb low() const { return low_; }

  // Gives up the finished limb and keeps the carry as the start of the next column.
  LIMB_INLINE Limb next() {
    return std::exchange(low_, std::exchange(middle_, std::exchange(high_, 0)));
  }

 private:
  Limb low_ = 0, middle_ = 0, high_ = 0;
};

// The whole product, of twice the size. Here `out` is neither operand.
inline void multiply(Limb* out, const Limb* a, const Limb* b, size_t size) {
  Column column;
  for (size_t i = 0; i < 2 * size; i++) {
    for (size_t j = i < size ? 0 : i - size + 1; j <= i && j < size; j++) {
      column.add(a[j], b[i - j]);
    }
    out[i] = column.next();
  }
}

// ---- Arithmetic modulo an odd m, with R = 2^(64 size) ----

// -1/m modulo 2^64.
constexpr Limb negatedInverse(Limb m) {
  Limb inverse = m;  // Right in three bits, and each of Newton's steps doubles that.
  for (int bits = 3; bits < 64; bits *= 2) inverse *= 2 - m * inverse;
  return -inverse;
}

// `kCapacity` is the largest size, for which the operations keep scratch space.
template <size_t kCapacity>
struct Modulus {
  const Limb* m;
  size_t size;
  Limb factor = negatedInverse(m[0]);

  // The operands of an addition or a subtraction are below m.
  LIMB_INLINE constexpr void add(Limb* out, const Limb* a, const Limb* b) const {
    Limb sum[kCapacity];
    reduceOnce(out, sum, limbs::add(sum, a, b, size));
  }

  LIMB_INLINE constexpr void subtract(Limb* out, const Limb* a, const Limb* b) const {
    Limb difference[kCapacity];
    Mask negative = maskOf(limbs::subtract(difference, a, b, size));
    limbs::add(out, difference, m, size);
    select(out, negative, out, difference, size);
  }

  // Montgomery's product a b / R, fully reduced. Only one of the operands need be below m.
  LIMB_INLINE void multiply(Limb* out, const Limb* a, const Limb* b) const {
    // Sums a b + q m by columns, choosing each limb of q so that its column ends in zero. The upper
    // half is the result, and takes the places of the limbs of q as they fall out of use.
    Limb q[kCapacity];
    Column column;
    LIMB_UNROLL for (size_t i = 0; i < size; i++) {
      LIMB_UNROLL for (size_t j = 0; j < i; j++) {
        column.add(a[j], b[i - j]);
        column.add(q[j], m[i - j]);
      }
      column.add(a[i], b[0]);
      q[i] = column.low() * factor;
      column.add(q[i], m[0]);
      column.next();
    }
    LIMB_UNROLL for (size_t i = 0; i < size; i++) {
      LIMB_UNROLL for (size_t j = i + 1; j < size; j++) {
        column.add(a[j], b[size + i - j]);
        column.add(q[j], m[size + i - j]);
      }
      q[i] = column.next();
    }
    reduceOnce(out, q, column.low());
  }

 private:
  // For a + carry R below 2 m. Here `out` is not `a`.
  LIMB_INLINE constexpr void reduceOnce(Limb* out, const Limb* a, Limb carry) const {
    Limb borrow = limbs::subtract(out, a, m, size);
    select(out, maskOf(borrow - carry), a, out, size);
  }
};

// ---- Bytes ----

// The bytes must fit; limbs beyond them become zero.
inline void fromBigEndian(Limb* out, size_t size, ByteSpan data) {
  std::fill_n(out, size, 0);
  for (size_t i = 0; i < data.size(); i++) {
    out[i / 8] |= Limb{data[data.size() - 1 - i]} << i % 8 * 8;
  }
}

// Writes the lowest `count` bytes.
inline void toBigEndian(uint8* out, size_t count, const Limb* a) {
  for (size_t i = 0; i < count; i++) out[count - 1 - i] = bitsAt(a, 8 * i, 8);
}

}  // namespace zrt::crypto::limbs
