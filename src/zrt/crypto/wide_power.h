// RSA's secret exponentiation with the 52-bit multiplications of AVX-512 (kCpuWideMultiply), which
// is most of the cost of a handshake with an RSA certificate.
#pragma once

#include "zrt/crypto/limbs.h"

namespace zrt::crypto {

inline constexpr size_t kMaxWideLimbs = 32;  // A prime of RSA-4096.

// The code works in a Montgomery form of its own, x W mod m with W = 2^wideBits(size).
constexpr size_t wideBits(size_t size) { return (64 * size + 54 + 51) / 52 * 52; }

// Takes W and x W modulo an odd m, all of `size` limbs like the exponent. Writes `size` + 1 limbs
// that are congruent to the plain power of x.
void widePower(limbs::Limb* out, const limbs::Limb* one, const limbs::Limb* x,
               const limbs::Limb* exponent, const limbs::Limb* m, size_t size);

}  // namespace zrt::crypto
