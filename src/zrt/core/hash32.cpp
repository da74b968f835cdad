// The 32-bit hash. It has four paths, chosen by length; stored values depend on every constant.
#include <algorithm>
#include <bit>

#include "zrt/core/error.h"
#include "zrt/core/hash.h"

namespace zrt {
namespace {

constexpr auto read32 = loadLittle<uint32>;

constexpr uint32 shiftMix(uint32 value, int shift) { return value ^ value >> shift; }

// All three multipliers are odd and every shift step can be undone, so for a fixed `other` two
// different values never give the same result.
constexpr uint32 laneStep(uint32 value, uint32 other) {
  value = shiftMix(value * 0x11049A7D, 23) * 0xBCCCDC7B;
  return shiftMix(value ^ other, 12) * 0x065E9DAD;
}

constexpr uint32 fold(uint32 value) {
  return shiftMix(shiftMix(value, 16) * 0xA52FB2CD, 15) * 0x551E4D49;
}

uint32 hashUpTo4(const uint8* input, size_t size, uint32 seed) {
  // Indexed by length, so `size` must not exceed 4. One zero byte and two zero bytes both give the
  // word 0, but they start from different values.
  static constexpr uint32 kOffsets[] = {0x7A143589, 0x79143587, 0x78143585, 0x77143583, 0x61C8864F};
  uint32 start = seed - kOffsets[size], word = 0;
  // Goes byte by byte so as not to read past the input: bytes 01 02 03 give 0x030201.
  for (size_t i = 0; i < size; i++) word |= uint32{input[i]} << 8 * i;
  uint32 hash = (start ^ word) * 0xBDAB1EA9 + std::rotr(start, 1);
  return shiftMix(shiftMix(shiftMix(hash, 18) * 0xA7896A1B, 12) * 0x83796A2D, 16);
}

// The two reads overlap below 8 bytes: of 5 bytes they take 0 to 3 and 1 to 4. The length itself
// enters as a shift count.
uint32 hashUpTo8(const uint8* input, size_t size, uint32 seed) {
  uint32 last = seed ^ read32(input + size - 4);
  uint32 sum = (read32(input) ^ 0xC2B2AE3D) + last;
  return shiftMix(laneStep(shiftMix(sum, size), std::rotl(last, 3)), 12);
}

// Two words of state that take eight bytes a step.
struct Lane {
  uint32 carry, mixed;

  // Updates only `carry`; the caller decides whether the result goes into `mixed`.
  uint32 step(const uint8* pair, int rotation) {
    uint32 word = carry ^ read32(pair + 4);
    carry = std::rotl(word, rotation);
    return laneStep(read32(pair) ^ word ^ mixed, carry);
  }
};

uint32 hashUpTo255(const uint8* input, size_t size, uint32 seed) {
  Lane a{seed, 0xC2B2AE3D}, b{seed, 0x27D4EB2F};
  const uint8* end = input + size;
  // Stops with 1 to 16 bytes left, never 0, so that the tail below always has input.
  for (; end - input > 16; input += 16) {
    a.mixed = shiftMix(a.step(input, 4), 12);
    b.mixed = shiftMix(b.step(input + 8, 3), 12);
  }
  // The tail is read from both ends, and the reads may overlap. With 9 to 12 bytes left, `front`
  // takes the first 4 and `back` the last 8. With 1 to 4 left, only `back` reads, and it may reach
  // into bytes that the loop has taken; that needs the loop to have run, which `size` above 8
  // ensures.
  size_t restWords = (end - input + 3) / 4;
  uint32 front = restWords == 1   ? b.mixed
                 : restWords == 4 ? b.step(input, 4)
                                  : fold(b.mixed ^ (b.carry + read32(input)));
  uint32 back = restWords > 2 ? a.step(end - 8, 3) : fold((a.carry + read32(end - 4)) ^ a.mixed);
  return shiftMix(std::rotr(front, 5) ^ back ^ size, 14) * 0x141CC535;
}

// Long input goes through 32 independent lanes, four to a vector register.
using Words = uint32 __attribute__((vector_size(16)));
using Halves = uint16 __attribute__((vector_size(16)));
constexpr size_t kVectors = 8;
// 2 * 8 * 16 = 256 bytes, which is also the shortest input for hashLong.
constexpr size_t kStripeSize = 2 * kVectors * sizeof(Words);

constexpr Words kStartKeys[kVectors] = {{0xB8FE6C39, 0x23A44BBE, 0x7C01812C, 0xF721AD1C},
                                        {0xDED46DE9, 0x839097DB, 0x7240A4A4, 0xB7B3671F},
                                        {0xCB79E64E, 0xCCC0E578, 0x825AD07D, 0xCCFF7221},
                                        {0xB8084674, 0xF743248E, 0xE03590E6, 0x813A264C},
                                        {0x3C2852BB, 0x91C300CB, 0x88D0658B, 0x1B532EA3},
                                        {0x71644897, 0xA20DF94E, 0x3819EF46, 0xA9DEACD8},
                                        {0xA8FA763F, 0xE39C343F, 0xF9DCBBC7, 0xC70B4F1D},
                                        {0x8A51E04B, 0xCDB45931, 0xC89F7EC9, 0xD9787364}};

// Multiplies the 16-bit halves separately, with no carry between them: for 0xF0D9649B the low
// halves are multiplied by 0x649B and the high ones by 0xF0D9.
Words multiplyHalves(Words words, uint32 factor) {
  return Words(Halves(words) * Halves(Words{} + factor));
}

void absorbStripe(const uint8* stripe, Words* sums, Words* keys) {
  for (size_t i = 0; i < kVectors; i++, stripe += sizeof(Words)) {
    Words high = loadLittle<Words>(stripe + kStripeSize / 2) ^ sums[i];
    Words low = (loadLittle<Words>(stripe) ^ keys[i]) + high;
    sums[i] = high ^ low >> 1;
    Words key = multiplyHalves(low, 0xF0D9649B);
    // This uses the sum that was stored just above, not the old one; moving that assignment would
    // change every long hash.
    key = multiplyHalves(key ^ key >> 13 ^ key << 5, 0x29A7935D) ^ sums[i];
    key = multiplyHalves(key ^ key << 11 ^ key >> 9, 0x55D35831);
    keys[i] = key ^ key >> 10 ^ key >> 20;
  }
}

uint32 hashLong(const uint8* input, size_t size, uint32 seed) {
  Words sums[kVectors], keys[kVectors], total = {};
  std::fill_n(sums, kVectors, Words{} + seed);
  std::copy_n(kStartKeys, kVectors, keys);
  // The last stripe is aligned to the end and may overlap the one before. 600 bytes are absorbed
  // at 0, 256 and 344. The strict comparison below keeps 512 bytes from having their second stripe
  // absorbed twice.
  const uint8* lastStripe = input + size - kStripeSize;
  for (; input < lastStripe; input += kStripeSize) absorbStripe(input, sums, keys);
  absorbStripe(lastStripe, sums, keys);

  for (size_t i = 0; i < kVectors; i++) total += kStartKeys[i] ^ keys[i];
  // The high half of the length is added separately, because the conversion to 32 bits drops it
  // from the xor.
  uint32 hash = (total[0] + total[1] + total[2] + total[3] + (size >> 32)) ^ size;
  return shiftMix(shiftMix(shiftMix(hash, 15) * 0xD168AAAD, 15) * 0xAF723597, 15);
}

}  // namespace
}  // namespace zrt

using namespace zrt;

uint32 zrtHash32(const void* data, size_t size) { return zrtHash32Seed(data, size, 0); }

uint32 zrtHash32Seed(const void* data, size_t size, uint32 seed) {
  // A null pointer with size 0 is valid and hashes as empty input.
  if (!data && size) return fail(ZERR_ARGUMENT).as(0);
  auto* input = static_cast<const uint8*>(data);
  // The order of these tests gives each path the least length that its reads from the end rely on.
  if (size <= 4) return hashUpTo4(input, size, seed);
  if (size <= 8) return hashUpTo8(input, size, seed);
  return size < kStripeSize ? hashUpTo255(input, size, seed) : hashLong(input, size, seed);
}
