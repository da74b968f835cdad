// The 64-bit hash, inline because every lookup in a hash table starts with it.
#pragma once

#include <cstring>

#include "zrt/core/bytes.h"
#include "zrt/hash.h"

namespace zrt {

// memcmp for equality, without the call for the usual short key.
inline bool equalBytes(const uint8* left, const uint8* right, size_t size) {
  auto endsEqual = [&]<class Word>(Word) {
    size_t last = size - sizeof(Word);
    return ((loadLittle<Word>(left) ^ loadLittle<Word>(right)) |
            (loadLittle<Word>(left + last) ^ loadLittle<Word>(right + last))) == 0;
  };
  if (size >= 8) return size <= 16 ? endsEqual(uint64{}) : std::memcmp(left, right, size) == 0;
  if (size >= 4) return endsEqual(uint32{});
  return size >= 2 ? endsEqual(uint16{}) : size == 0 || *left == *right;
}

// One member of the family of 64-bit hashes: a start value and eight constants.
struct Hash64 {
  uint64 start;
  uint64 secret[8];

  uint64 operator()(const void* data, size_t size) const {
    auto* input = static_cast<const uint8*>(data);
    if (size > 16) return hashLong(input, size);
    if (size >= 8) {
      return finish(loadLittle<uint64>(input), loadLittle<uint64>(input + size - 8), start ^ size,
                    size);
    }
    if (size >= 4) {
      return finish(loadLittle<uint32>(input), loadLittle<uint32>(input + size - 4), start ^ size,
                    size);
    }
    if (size == 0) return finish(0, 0, start, 0);
    return finish(uint64{input[0]} << 45 | input[size - 1], input[size / 2], start, size);
  }

  static constexpr uint64 mix(uint64 a, uint64 b) {
    __uint128_t product = __uint128_t{a} * b;
    return static_cast<uint64>(product) ^ static_cast<uint64>(product >> 64);
  }

  uint64 finish(uint64 a, uint64 b, uint64 state, size_t size) const {
    __uint128_t product = __uint128_t{a ^ secret[1]} * (b ^ state);
    return mix(static_cast<uint64>(product) ^ secret[7],
               static_cast<uint64>(product >> 64) ^ secret[1] ^ size);
  }

  uint64 hashLong(const uint8* input, size_t size) const;
};

// Draws the constants too, not only the start: input that equals a known constant zeroes a product,
// and such keys collide whatever the seed.
Hash64 drawSecretHash();

// The hash for tables whose keys a stranger may choose. It differs from process to process.
inline uint64 keyHash(const void* data, size_t size) {
  static const Hash64 hash = drawSecretHash();
  return hash(data, size);
}

}  // namespace zrt
