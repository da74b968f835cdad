// ChaCha20 (RFC 8439). The rounds are written once: for single words, which make one block, and
// for vectors of eight, which make a block in each lane.
#include <immintrin.h>

#include "platform/cpu.h"
#include "zrt/crypto/blocks.h"
#include "zrt/crypto_cipher.h"

namespace zrt::crypto {
namespace {

constexpr size_t kBlockSize = ZRT_CHACHA20_BLOCK_SIZE;
constexpr size_t kLanes = 8;
using Lanes [[gnu::vector_size(32)]] = uint32;

using State = std::array<uint32, 16>;
// Words 0 to 3 hold the constant, 4 to 11 the key, 12 the block counter and 13 to 15 the nonce.
constexpr size_t kKeyAt = 4, kCounterAt = 12, kNonceAt = 13;

// These are inlined so that they are compiled with the caller's instructions.
template <int Rotation, class Word>
[[gnu::always_inline]] inline void mix(Word& sum, const Word& addend, Word& rotated) {
  sum += addend;
  rotated ^= sum;
  rotated = rotated << Rotation | rotated >> (32 - Rotation);
}

template <class Word>
[[gnu::always_inline]] inline void quarterRound(Word& a, Word& b, Word& c, Word& d) {
  mix<16>(a, b, d);
  mix<12>(c, d, b);
  mix<8>(a, b, d);
  mix<7>(c, d, b);
}

template <class Word>
[[gnu::always_inline]] inline void twentyRounds(Word* x) {
  // Each pass is two rounds, the first four calls on the columns of the 4 by 4 state and the last
  // four on its diagonals, so ten passes make twenty.
  for (int round = 0; round < 20; round += 2) {
    quarterRound(x[0], x[4], x[8], x[12]);
    quarterRound(x[1], x[5], x[9], x[13]);
    quarterRound(x[2], x[6], x[10], x[14]);
    quarterRound(x[3], x[7], x[11], x[15]);
    quarterRound(x[0], x[5], x[10], x[15]);
    quarterRound(x[1], x[6], x[11], x[12]);
    quarterRound(x[2], x[7], x[8], x[13]);
    quarterRound(x[3], x[4], x[9], x[14]);
  }
}

void nextBlock(State& state, bytes stream) {
  Secret<State> x{state};
  twentyRounds(x.data());
  // The rounds alone can be undone; adding the starting state keeps them from being run backwards
  // to the key.
  for (size_t i = 0; i < x.size(); i++) storeLittle(stream + 4 * i, x[i] + state[i]);
  state[kCounterAt]++;
}

// Writes lane i of four vectors as four consecutive words of block i.
[[gnu::target("avx2")]] inline void scatter(const Lanes* words, bytes stream) {
  const auto a = __m256i(words[0]), b = __m256i(words[1]), c = __m256i(words[2]),
             d = __m256i(words[3]);
  // Unpacking works within each 128-bit half, so `abLow` is a0 b0 a1 b1 and a4 b4 a5 b5. The
  // second step turns that into a0 b0 c0 d0 and a4 b4 c4 d4, so each result serves blocks i and i
  // + 4.
  const __m256i abLow = _mm256_unpacklo_epi32(a, b), abHigh = _mm256_unpackhi_epi32(a, b);
  const __m256i cdLow = _mm256_unpacklo_epi32(c, d), cdHigh = _mm256_unpackhi_epi32(c, d);
  const __m256i pairs[] = {_mm256_unpacklo_epi64(abLow, cdLow), _mm256_unpackhi_epi64(abLow, cdLow),
                           _mm256_unpacklo_epi64(abHigh, cdHigh),
                           _mm256_unpackhi_epi64(abHigh, cdHigh)};
#pragma GCC unroll 4
  for (size_t i = 0; i < 4; i++) {
    storeLittle(stream + i * kBlockSize, _mm256_castsi256_si128(pairs[i]));
    storeLittle(stream + (i + 4) * kBlockSize, _mm256_extracti128_si256(pairs[i], 1));
  }
}

[[gnu::target("avx2")]] void nextEightBlocks(State& state, bytes stream) {
  constexpr Lanes kOffsets = {0, 1, 2, 3, 4, 5, 6, 7};
  Lanes x[16];
#pragma GCC unroll 16
  for (size_t i = 0; i < 16; i++) x[i] = Lanes{} + state[i];
  x[kCounterAt] += kOffsets;
  twentyRounds(x);
  // The final sum needs each lane's own starting counter, but `state` has only the first. With a
  // counter of 7, lane 3 starts the rounds at 10, then gets 3 here and 7 below.
  x[kCounterAt] += kOffsets;
#pragma GCC unroll 16
  for (size_t i = 0; i < 16; i++) x[i] += state[i];
#pragma GCC unroll 4
  // With i at 4, words 4 to 7 go to bytes 16 to 31 of each of the eight blocks.
  for (size_t i = 0; i < 16; i += 4) scatter(x + i, stream + 4 * i);
  state[kCounterAt] += kLanes;
}

}  // namespace
}  // namespace zrt::crypto

using namespace zrt;
using namespace zrt::crypto;

bool zrtChaCha20(const void* key, const void* nonce, uint32 counter, const void* input,
                 void* output, size_t size) {
  const Region from{input, size}, to{output, size};
  if (!key || !nonce || anyMissing({from, to}) || to.overlapsPartly(from) ||
      to.overlapsAny({{key, ZRT_CHACHA20_KEY_SIZE}, {nonce, ZRT_CHACHA20_NONCE_SIZE}})) {
    return fail(ZERR_ARGUMENT);
  }
  // The counter must not wrap within the data, or key stream would repeat: from 0xffffffff one
  // block is left, or 64 bytes. The sum is done in 64 bits because 2^32 doesn't fit in 32.
  if (size > ((uint64{1} << 32) - counter) * kBlockSize) return failSizeOverflow();

  Secret<State> state;
  std::memcpy(&state[0], "expand 32-byte k", 16);
  std::memcpy(&state[kKeyAt], key, ZRT_CHACHA20_KEY_SIZE);
  state[kCounterAt] = counter;
  std::memcpy(&state[kNonceAt], nonce, ZRT_CHACHA20_NONCE_SIZE);
  // Eight blocks at once take about as long as two in turn.
  if (size > 2 * kBlockSize && platform::cpuHas(platform::kCpuAvx2)) {
    // A short last batch still makes all eight blocks: 129 bytes use three of them. The counter
    // may wrap in the unused ones, which changes no output, as `state` is local to this call.
    applyStream<kLanes * kBlockSize>(from, output,
                                     [&](bytes stream) { nextEightBlocks(state, stream); });
  } else {
    applyStream<kBlockSize>(from, output, [&](bytes stream) { nextBlock(state, stream); });
  }
  return true;
}
