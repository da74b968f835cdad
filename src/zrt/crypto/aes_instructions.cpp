// AES with the processor's round instructions.
#include <immintrin.h>

#include "platform/cpu.h"
#include "zrt/crypto/aes.h"

namespace zrt::crypto {
namespace {

// A round takes several cycles, during which the processor can start those of other blocks.
constexpr size_t kLanes = 8;
constexpr size_t kBatchSize = kLanes * sizeof(Block);

Block roundKey(const zaes& key, size_t round) {
  return loadLittle<Block>(key.RoundKey + round * sizeof(Block));
}

// With four equal columns and a key of zero, the last round is the S-box alone.
[[gnu::target("aes")]] uint32 substitute(uint32 word) {
  return _mm_cvtsi128_si32(_mm_aesenclast_si128(_mm_set1_epi32(word), Block{}));
}

// The lanes go through each round together, since a block's next round must wait for its last one
// while those of other blocks need not. `encrypt` uses one lane, `xorBatches` eight.
template <size_t Lanes>
[[gnu::target("aes"), gnu::always_inline]] inline void encryptAll(const zaes& key,
                                                                  Block (&blocks)[Lanes]) {
#pragma GCC unroll 8
  for (Block& block : blocks) block ^= roundKey(key, 0);
  for (size_t round = 1; round < key.Rounds; round++) {
#pragma GCC unroll 8
    for (Block& block : blocks) block = _mm_aesenc_si128(block, roundKey(key, round));
  }
#pragma GCC unroll 8
  for (Block& block : blocks) block = _mm_aesenclast_si128(block, roundKey(key, key.Rounds));
}

[[gnu::target("aes")]] void encrypt(const zaes& key, const void* input, void* output) {
  Block block[] = {loadLittle<Block>(input)};
  encryptAll(key, block);
  storeLittle(output, block[0]);
}

[[gnu::target("aes")]] void decrypt(const zaes& key, const void* input, void* output) {
  Block block = loadLittle<Block>(input) ^ roundKey(key, key.Rounds);
  for (size_t round = key.Rounds - 1; round > 0; round--) {
    // `aesdec` mixes the columns before it adds the key, so the middle round keys must go through
    // the inverse mixing first. The first and last keys are added where no such mixing comes
    // before, and are used as they are.
    block = _mm_aesdec_si128(block, _mm_aesimc_si128(roundKey(key, round)));
  }
  storeLittle(output, _mm_aesdeclast_si128(block, roundKey(key, 0)));
}

// Returns the counter of the last block.
[[gnu::target("aes,ssse3")]] Block xorBatches(const zaes& key, Block counter, cbytes input,
                                              bytes output, size_t count) {
  for (; count > 0; count--, input += kBatchSize, output += kBatchSize) {
    Block stream[kLanes];
#pragma GCC unroll 8
    for (Block& block : stream) {
      // The step comes before the use, so the first block takes the counter after the given one.
      // Only the lowest 32 bits count: from 0xffffffff they wrap to 0 without a carry into the
      // rest.
      counter = _mm_add_epi32(counter, Block{1, 0});
      // The register holds the counter as a little-endian number, while the cipher's input block
      // has it big-endian.
      block = _mm_shuffle_epi8(counter, kReverseBytes);
    }
    encryptAll(key, stream);
#pragma GCC unroll 8
    for (size_t i = 0; i < kLanes; i++) {
      storeLittle(output + i * sizeof(Block),
                  loadLittle<Block>(input + i * sizeof(Block)) ^ stream[i]);
    }
  }
  return counter;
}

// Like `xorBatches`, with two blocks in each lane and so batches of twice the size.
[[gnu::target("avx2,vaes")]] Block xorPairedBatches(const zaes& key, Block counter, cbytes input,
                                                    bytes output, size_t count) {
  const __m256i reverse = _mm256_broadcastsi128_si256(kReverseBytes);
  // The high half holds the last counter used and the low half the one before it, so that adding 2
  // to both gives the next pair in order. From 5, the halves 4 and 5 become 6 and 7.
  __m256i counters = _mm256_set_m128i(counter, _mm_sub_epi32(counter, Block{1, 0}));
  for (; count > 0; count--, input += 2 * kBatchSize, output += 2 * kBatchSize) {
    __m256i stream[kLanes], keys = _mm256_broadcastsi128_si256(roundKey(key, 0));
#pragma GCC unroll 8
    for (__m256i& pair : stream) {
      counters = _mm256_add_epi32(counters, __m256i{2, 0, 2, 0});
      pair = _mm256_shuffle_epi8(counters, reverse) ^ keys;
    }
    for (size_t round = 1; round < key.Rounds; round++) {
      keys = _mm256_broadcastsi128_si256(roundKey(key, round));
#pragma GCC unroll 8
      for (__m256i& pair : stream) pair = _mm256_aesenc_epi128(pair, keys);
    }
    keys = _mm256_broadcastsi128_si256(roundKey(key, key.Rounds));
#pragma GCC unroll 8
    for (size_t i = 0; i < kLanes; i++) {
      const __m256i text = _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(input) + i);
      _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(output) + i,
                          text ^ _mm256_aesenclast_epi128(stream[i], keys));
    }
  }
  // The high half is the later block of the last pair or, with a count of zero, the counter that
  // came in.
  return _mm256_extracti128_si256(counters, 1);
}

void counterMode(const zaes& key, uint128 counter, Region input, void* output) {
  const size_t rest = input.size % kBatchSize, whole = input.size - rest;
  const auto out = static_cast<bytes>(output);
  Block reached = std::bit_cast<Block>(counter);
  size_t done = 0;
  if (whole >= 2 * kBatchSize && platform::cpuHas(platform::kCpuPairedBlocks)) {
    // For 700 bytes, `rest` is 60 and `whole` is 640: two paired batches take 512, one plain batch
    // takes 128, and the last 60 use part of one more batch of key stream.
    done = whole - whole % (2 * kBatchSize);
    reached = xorPairedBatches(key, reached, input.begin(), out, done / (2 * kBatchSize));
    wipeSpills<256>();  // A counter made from a hashed nonce is a secret.
  }
  reached = xorBatches(key, reached, input.begin() + done, out + done, (whole - done) / kBatchSize);
  if (rest == 0) return;
  SecretBytes<kBatchSize> stream{};
  // Zeros XORed with the key stream are the key stream itself, so a full batch can be made without
  // reading or writing past the caller's `rest` bytes.
  xorBatches(key, reached, stream.data(), stream.data(), 1);
  xorBytes(input.begin() + whole, stream.data(), out + whole, rest);
}

}  // namespace

const AesBackend kAesInstructions = {substitute, encrypt, decrypt, counterMode};

}  // namespace zrt::crypto
