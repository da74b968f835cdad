// The compression functions of SHA-2 (FIPS 180-4): one algorithm over words of 32 or 64 bits, and
// the first again with the processor's instructions for it.
#include <immintrin.h>

#include "platform/cpu.h"
#include "zrt/crypto/hash.h"

namespace zrt::crypto {
namespace {

// The fractions of the cube roots of the first primes.
constexpr uint64 kCubeRoots[80] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc,
    0x3956c25bf348b538, 0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118,
    0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694,
    0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5,
    0x983e5152ee66dfab, 0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4,
    0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70,
    0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df,
    0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30,
    0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8,
    0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8,
    0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3,
    0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b,
    0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b,
    0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc, 0x431d67c49c100d4c,
    0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817};

template <class Word>
struct Parameters;

template <>
struct Parameters<uint32> {
  static constexpr int kSum0[] = {2, 13, 22}, kSum1[] = {6, 11, 25};
  static constexpr int kSigma0[] = {7, 18, 3}, kSigma1[] = {17, 19, 10};
  // The constants for 32-bit words are the upper halves of the first 64 entries:
  // 0x428a2f98d728ae22 gives 0x428a2f98. The array's size also sets the number of rounds, 64 here
  // and 80 for 64-bit words.
  static constexpr auto kConstants = [] {
    std::array<uint32, 64> upperHalves;
    for (size_t i = 0; i < upperHalves.size(); i++) upperHalves[i] = kCubeRoots[i] >> 32;
    return upperHalves;
  }();
};

template <>
struct Parameters<uint64> {
  static constexpr int kSum0[] = {28, 34, 39}, kSum1[] = {14, 18, 41};
  static constexpr int kSigma0[] = {1, 8, 7}, kSigma1[] = {19, 61, 6};
  static constexpr auto& kConstants = kCubeRoots;
};

auto sum(auto x, const int (&by)[3]) {
  return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]);
}
auto sigma(auto x, const int (&by)[3]) {
  return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ x >> by[2];
}

template <class Word>
void compressPortably(Word (&state)[8], cbytes blocks, size_t count) {
  using P = Parameters<Word>;
  constexpr size_t kRounds = std::size(P::kConstants);
  SecretArray<Word, 16> schedule;
  auto word = [&](size_t index) -> Word& { return schedule[index % 16]; };
  for (; count > 0; count--, blocks += sizeof schedule) {
    auto [a, b, c, d, e, f, g, h] = state;
#pragma GCC unroll 80
    for (size_t i = 0; i < kRounds; i++) {
      word(i) = i < 16 ? loadBig<Word>(blocks + i * sizeof(Word))
                       : sigma(word(i - 2), P::kSigma1) + word(i - 7) +
                             sigma(word(i - 15), P::kSigma0) + word(i - 16);
      // g ^ (e & (f ^ g)) takes the bit of f where e has a 1 and the bit of g elsewhere.
      Word first = h + P::kConstants[i] + word(i) + (g ^ (e & (f ^ g))) + sum(e, P::kSum1);
      // The last term is the majority of a, b and c: b is flipped only where it differs from both
      // others. Bits 1, 0, 1 give 0 ^ (1 & 1) = 1.
      Word second = sum(a, P::kSum0) + (b ^ ((a ^ b) & (b ^ c)));
      // Runs from h to a, so that each variable takes its neighbour's old value before that is
      // overwritten. e must get d + first before d becomes c.
      h = g, g = f, f = e, e = d + first, d = c, c = b, b = a, a = first + second;
    }
    Word* chain = state;
    for (Word value : {a, b, c, d, e, f, g, h}) *chain++ += value;
  }
}

// The instructions keep the eight variables in two registers and take the schedule four words at a
// time.
[[gnu::target("sha,sse4.1")]] void compressWithInstructions(uint32 (&state)[8], cbytes blocks,
                                                            size_t count) {
  // Reverses the bytes within each 32-bit lane and leaves the lanes in place: byte 0 comes from
  // byte 3.
  const __m128i bigEndian = _mm_set_epi32(0x0c0d0e0f, 0x08090a0b, 0x04050607, 0x00010203);
  // Lanes are given from the highest down: a lies in the top lane and f in the lowest, the order
  // that the round instruction expects.
  __m128i abef = _mm_set_epi32(state[0], state[1], state[4], state[5]);
  __m128i cdgh = _mm_set_epi32(state[2], state[3], state[6], state[7]);
  for (; count > 0; count--, blocks += Sha256::kBlockSize) {
    const __m128i abefBefore = abef, cdghBefore = cdgh;
    __m128i back16{}, back12{}, back8{}, back4{};
#pragma GCC unroll 16
    for (int i = 0; i < 64; i += 4) {
      __m128i words;
      if (i < 16) {
        words = _mm_shuffle_epi8(loadLittle<__m128i>(blocks + 4 * i), bigEndian);
      } else {
        // msg1 adds sigma0 of words i - 15 to i - 12 to words i - 16 to i - 13, and alignr cuts
        // out words i - 7 to i - 4. msg2 then adds sigma1, for the upper two lanes from words it
        // has just finished itself.
        words =
            _mm_add_epi32(_mm_sha256msg1_epu32(back16, back12), _mm_alignr_epi8(back4, back8, 4));
        words = _mm_sha256msg2_epu32(words, back4);
      }
      back16 = back12, back12 = back8, back8 = back4, back4 = words;
      // The constants are added only after back4 has kept the plain words, which later schedule
      // steps need.
      words = _mm_add_epi32(words, loadLittle<__m128i>(&Parameters<uint32>::kConstants[i]));
      // Each instruction does two rounds with the lower two lanes of words and returns the new
      // abef, while the old abef serves as the new cdgh. The names are swapped after the first
      // call and right again after the second, which gets the upper lanes by the shuffle.
      cdgh = _mm_sha256rnds2_epu32(cdgh, abef, words);
      abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(words, 0x0e));
    }
    abef = _mm_add_epi32(abef, abefBefore);
    cdgh = _mm_add_epi32(cdgh, cdghBefore);
  }
  // unpackhi gathers d, c, b, a from the lowest lane up, and 0x1b reverses the lanes, so a lands
  // in state[0]. The lower halves give e to h likewise.
  storeLittle(state, _mm_shuffle_epi32(_mm_unpackhi_epi64(cdgh, abef), 0x1b));
  storeLittle(state + 4, _mm_shuffle_epi32(_mm_unpacklo_epi64(cdgh, abef), 0x1b));
}

}  // namespace

void compress(zsha256& state, cbytes blocks, size_t count) {
  // The instructions fault on a processor without them, so the check must come first.
  if (platform::cpuHas(platform::kCpuSha)) {
    return compressWithInstructions(state.State, blocks, count);
  }
  compressPortably(state.State, blocks, count);
}

void compress(zsha512& state, cbytes blocks, size_t count) {
  compressPortably(state.State, blocks, count);
}

}  // namespace zrt::crypto
