// GCM numbers the bits of a block backwards. Instead of reversing them, blocks are read as
// big-endian numbers and multiplied in the mirrored field, as RFC 8452 describes in appendix A: the
// modulus is x^128 + x^127 + x^126 + x^121 + 1, each product is divided by x^128, and the key is
// multiplied by x once. That division is two folds, each of which cancels the lowest 64 bits.
#include "zrt/crypto/ghash.h"

#include <immintrin.h>

#include "platform/cpu.h"

namespace zrt::crypto {
namespace {

// The terms x^127, x^126 and x^121 of the modulus, divided by x^64.
constexpr uint64 kModulusHigh = 0xc200000000000000;

uint128 timesX(uint128 value) {
  const uint64 carried = maskOfBit(value >> 127);
  return (value << 1) ^ (uint128(kModulusHigh & carried) << 64) ^ (carried & 1);
}

namespace portable {

// Integer products of every fifth bit of each operand: at most 13 terms meet in one position, so
// their carries stay in the gaps, which are masked away.
uint128 carrylessProduct(uint64 left, uint64 right) {
  constexpr uint64 kFifths = 0x1084210842108421;
  constexpr uint128 kWideFifths = uint128{kFifths} << 65 | kFifths;
  uint128 product = 0;
#pragma GCC unroll 5
  for (int position = 0; position < 5; position++) {
    uint128 sum = 0;
#pragma GCC unroll 5
    for (int i = 0; i < 5; i++) {
      sum ^= uint128{left & kFifths << i} * (right & kFifths << (position + 5 - i) % 5);
    }
    product |= sum & kWideFifths << position;
  }
  return product;
}

uint128 fold(uint128 value) {
  const uint128 low = uint64(value);
  return value >> 64 ^ low << 64 ^ low << 63 ^ low << 62 ^ low << 57;
}

uint128 multiply(uint128 left, uint128 right) {
  const uint128 low = carrylessProduct(left, right),
                high = carrylessProduct(left >> 64, right >> 64);
  const uint128 middle = carrylessProduct(left ^ left >> 64, right ^ right >> 64) ^ low ^ high;
  return fold(fold(low) ^ middle) ^ high;
}

uint128 hashBlocks(uint128 hash, uint128 key, cbytes blocks, size_t count) {
  for (; count > 0; count--, blocks += 16) hash = multiply(hash ^ loadBig<uint128>(blocks), key);
  return hash;
}

}  // namespace portable

namespace instructions {

// So many blocks are each multiplied by their power of the key, and reduced together.
constexpr size_t kLanes = 8;

Block swapHalves(Block value) { return _mm_shuffle_epi32(value, 0x4e); }

[[gnu::target("pclmul")]] Block fold(Block value) {
  return swapHalves(value) ^ _mm_clmulepi64_si128(value, _mm_cvtsi64_si128(kModulusHigh), 0);
}

// A sum of products, each made from three of half the size (Karatsuba).
struct Products {
  Block low{}, crossed{}, high{};

  [[gnu::target("pclmul")]] void add(Block left, Block right) {
    low ^= _mm_clmulepi64_si128(left, right, 0x00);
    high ^= _mm_clmulepi64_si128(left, right, 0x11);
    crossed ^= _mm_clmulepi64_si128(left ^ swapHalves(left), right ^ swapHalves(right), 0x00);
  }
  [[gnu::target("pclmul")]] Block reduced() const {
    return fold(fold(low) ^ crossed ^ low ^ high) ^ high;
  }
};

[[gnu::target("pclmul")]] Block multiply(Block left, Block right) {
  Products product;
  product.add(left, right);
  return product.reduced();
}

[[gnu::target("ssse3")]] Block load(cbytes block) {
  return _mm_shuffle_epi8(loadLittle<Block>(block), kReverseBytes);
}

[[gnu::target("avx2")]] Block addLanes(__m256i pair) {
  return _mm256_castsi256_si128(pair) ^ _mm256_extracti128_si256(pair, 1);
}

// Hashes `rounds` times 2 kLanes blocks, two in each lane.
[[gnu::target("pclmul,avx2,vpclmulqdq")]] Block hashPairs(Block hash, Block key, cbytes blocks,
                                                          size_t rounds) {
  Block powers[2 * kLanes];  // The highest first, as the blocks need them.
  auto power = [&](size_t exponent) -> Block& { return powers[2 * kLanes - exponent]; };
  power(1) = key;
  for (size_t i = 2; i <= 2 * kLanes; i++) power(i) = multiply(power(i / 2), power(i - i / 2));

  const __m256i reverse = _mm256_broadcastsi128_si256(kReverseBytes);
  for (; rounds > 0; rounds--, blocks += sizeof powers) {
    __m256i low = {}, crossed = {}, high = {};
    for (size_t i = kLanes; i-- > 0;) {
      const __m256i right = _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(powers) + i);
      __m256i left = _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(blocks) + i);
      left = _mm256_shuffle_epi8(left, reverse);
      if (i == 0) left ^= _mm256_zextsi128_si256(hash);
      low ^= _mm256_clmulepi64_epi128(left, right, 0x00);
      high ^= _mm256_clmulepi64_epi128(left, right, 0x11);
      crossed ^= _mm256_clmulepi64_epi128(left ^ _mm256_shuffle_epi32(left, 0x4e),
                                          right ^ _mm256_shuffle_epi32(right, 0x4e), 0x00);
    }
    hash = Products{addLanes(low), addLanes(crossed), addLanes(high)}.reduced();
  }
  wipe(powers);
  return hash;
}

[[gnu::target("pclmul,ssse3")]] uint128 hashBlocks(uint128 start, uint128 key, cbytes blocks,
                                                   size_t count) {
  Block hash = std::bit_cast<Block>(start);
  // A single round would not pay for its powers.
  if (size_t rounds = count / (2 * kLanes);
      rounds > 1 && platform::cpuHas(platform::kCpuPairedBlocks)) {
    hash = hashPairs(hash, std::bit_cast<Block>(key), blocks, rounds);
    wipeSpills<512>();
    blocks += 16 * 2 * kLanes * rounds;
    count %= 2 * kLanes;
  }
  Block powers[kLanes + 1];  // By exponent.
  powers[1] = std::bit_cast<Block>(key);
  for (size_t i = 2; i <= std::min(count, kLanes); i++) {
    powers[i] = multiply(powers[i / 2], powers[i - i / 2]);
  }
  while (count > 0) {
    const size_t lanes = std::min(count, kLanes);
    Products sum;
    for (size_t i = 1; i < lanes; i++) sum.add(load(blocks + 16 * i), powers[lanes - i]);
    // Last, since it alone waits for the round before.
    sum.add(load(blocks) ^ hash, powers[lanes]);
    hash = sum.reduced();
    blocks += 16 * lanes;
    count -= lanes;
  }
  wipe(powers);
  return std::bit_cast<uint128>(hash);
}

}  // namespace instructions
}  // namespace

uint128 ghash(const zaesgcm& state, Region first, Region second) {
  const auto hashBlocks = state.Cipher.Backend & platform::kCpuCarrylessMultiply
                              ? instructions::hashBlocks
                              : portable::hashBlocks;
  const uint64 bitSizes[] = {swapBytes(first.size * 8), swapBytes(second.size * 8)};
  uint128 key = timesX(loadBig<uint128>(state.Hash)), hash = 0;
  forPaddedBlocks({first, second, Region::of(&bitSizes)}, [&](cbytes blocks, size_t count) {
    hash = hashBlocks(hash, key, blocks, count);
  });
  wipe(key);
  return hash;
}

}  // namespace zrt::crypto
