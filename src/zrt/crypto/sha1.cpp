// The compression function of SHA-1 (FIPS 180-4).
#include "zrt/crypto/hash.h"

namespace zrt::crypto {

void compress(zsha1& state, cbytes blocks, size_t count) {
  SecretArray<uint32, 16> schedule;
  // Sixteen slots suffice because no step looks back further. word(i - 16) is the slot that
  // word(i) overwrites: step 16 reads words 13, 8, 2 and 0 and then replaces word 0.
  auto word = [&](int index) -> uint32& { return schedule[index % 16]; };
  for (; count > 0; count--, blocks += Sha1::kBlockSize) {
    // The binding copies the array, so state.State keeps the values from before the block, to
    // which the results are added below.
    auto [a, b, c, d, e] = state.State;
#pragma GCC unroll 80
    for (int i = 0; i < 80; i++) {
      word(i) = i < 16 ? loadBig<uint32>(blocks + 4 * i)
                       : std::rotl(word(i - 3) ^ word(i - 8) ^ word(i - 14) ^ word(i - 16), 1);
      uint32 mixed = i < 20   ? (d ^ (b & (c ^ d))) + 0x5a827999
                     : i < 40 ? (b ^ c ^ d) + 0x6ed9eba1
                     : i < 60 ? ((b & c) | (d & (b | c))) + 0x8f1bbcdc
                              : (b ^ c ^ d) + 0xca62c1d6;
      uint32 next = std::rotl(a, 5) + mixed + e + word(i);
      e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
    uint32* chain = state.State;
    for (uint32 value : {a, b, c, d, e}) *chain++ += value;
  }
}

}  // namespace zrt::crypto
