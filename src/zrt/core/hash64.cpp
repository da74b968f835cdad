// The 64-bit hash: wide multiplications, in seven independent lanes for long input.
#include <algorithm>

#include "zrt/core/error.h"
#include "zrt/core/hash.h"
#include "zrt/random.h"

namespace zrt {
namespace {

constexpr size_t kLanes = 7;
constexpr size_t kBlockSize = 16 * kLanes;

constexpr Hash64 publicHash(uint64 seed) {
  Hash64 hash{seed,
              {0x2D358DCCAA6C78A5, 0x8BB84B93962EACC9, 0x4B33A62ED433D4A3, 0x4D5A2DA51DE1AA47,
               0xA0761D6478BD642F, 0xE7037ED1A0B428DB, 0x90ED1765281C388C, 0xAAAAAAAAAAAAAAAA}};
  hash.start ^= Hash64::mix(seed ^ hash.secret[2], hash.secret[1]);
  return hash;
}

uint64 absorb(const uint8* pair, uint64 secret, uint64 state) {
  return Hash64::mix(loadLittle<uint64>(pair) ^ secret, loadLittle<uint64>(pair + 8) ^ state);
}

}  // namespace

uint64 Hash64::hashLong(const uint8* input, size_t size) const {
  uint64 state = start;
  if (size > kBlockSize) {
    uint64 lanes[kLanes];
    std::fill_n(lanes, kLanes, start);
    // Leaves 1 to 112 bytes, so the steps after it always have a remainder.
    for (; size > kBlockSize; size -= kBlockSize, input += kBlockSize) {
#pragma GCC unroll 7
      for (size_t i = 0; i < kLanes; i++) lanes[i] = absorb(input + 16 * i, secret[i], lanes[i]);
    }
    state = 0;
    for (uint64 lane : lanes) state ^= lane;
  }
  // Six entries are enough: a remainder of 112 bytes gives six pairs here, and its last 16 bytes
  // go to `finish`.
  static constexpr uint8 kSecretOfPair[] = {2, 2, 1, 1, 2, 1};
  for (size_t i = 0; 16 * (i + 1) < size; i++) {
    state = absorb(input + 16 * i, secret[kSecretOfPair[i]], state);
  }
  const uint8* end = input + size;
  // `size` is now only the remainder. These reads may reach back into a block already absorbed: of
  // 113 bytes one is left, and the last 16 are read. The whole input must therefore be longer than
  // 16 bytes.
  return finish(loadLittle<uint64>(end - 16) ^ size, loadLittle<uint64>(end - 8), state, size);
}

Hash64 drawSecretHash() {
  Hash64 hash;
  if (!zrtSecureRandom(&hash, sizeof hash)) panic("no secure random bytes for the hash tables");
  // An odd constant cannot be zero, whatever bytes were drawn.
  for (uint64& secret : hash.secret) secret |= 1;
  return hash;
}

}  // namespace zrt

using namespace zrt;

uint64 zrtHash64(const void* data, size_t size) { return zrtHash64Seed(data, size, 0); }

uint64 zrtHash64Seed(const void* data, size_t size, uint64 seed) {
  // Only a null pointer with a size is refused; for size 0 the hash returns before it reads
  // anything.
  if (!data && size) return fail(ZERR_ARGUMENT).as(0);
  return publicHash(seed)(data, size);
}
