// PCG32 and the secure source. How many outputs each operation draws is part of the contract: a
// seed must give the same results everywhere.
#include "zrt/random.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstring>

#include "platform/random.h"
#include "zrt/core/checked.h"
#include "zrt/core/record.h"
#include "zrt/core/view.h"

namespace zrt {
namespace {

constexpr uint64 kMultiplier = 0x5851F42D4C957F2D;
constexpr uint32 kGuard = guardOf("RNG1");
// Holds 64 characters, and 64 divides both 2^32 and 256, so no draw is rejected: a seeded text
// takes exactly one output per character.
constexpr zstrview kDefaultAlphabet =
    strView("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_");

uint32 next32(zrng* rng) {
  uint64 old = std::exchange(rng->State, rng->State * kMultiplier + rng->Increment);
  return std::rotr(static_cast<uint32>((old >> 18 ^ old) >> 27), old >> 59);
}

uint64 next64(zrng* rng) {
  // Drawn in its own statement, because the operands of | have no fixed order and the first output
  // must be the low half.
  uint64 low = next32(rng);
  return low | uint64{next32(rng)} << 32;
}

// Rejects the lowest draws, which would favour the small results.
template <class Word>
Word below(zrng* rng, Word bound) {
  // The threshold is 2^32 or 2^64 modulo the bound, so the number of draws left is a multiple of
  // the bound. For a 32-bit bound of 10 it is 6: draws 0 to 5 are repeated. A bound of 0 would
  // divide by zero, so callers must exclude it.
  for (Word threshold = -bound % bound;;) {
    Word draw = sizeof(Word) == 4 ? next32(rng) : next64(rng);
    if (draw >= threshold) return draw % bound;
  }
}

// In [0, highest], from 32-bit draws where they reach.
uint64 upTo(zrng* rng, uint64 highest) {
  // The bound is highest + 1, which must not wrap to 0 in its word type, so the two full ranges
  // take raw outputs. A highest of 2^32 - 1 uses one output, 2^32 at least two.
  if (highest < UINT32_MAX) return below<uint32>(rng, highest + 1);
  if (highest == UINT32_MAX) return next32(rng);
  return highest < UINT64_MAX ? below<uint64>(rng, highest + 1) : next64(rng);
}

// A ready generator, and then the other arguments.
bool check(const zrng* rng, bool argumentsValid = true) {
  if (!zrtRngReady(rng)) return fail(rng ? ZERR_STATE : ZERR_ARGUMENT);
  return argumentsValid || fail(ZERR_ARGUMENT);
}

bool isWritable(const void* data, size_t size, const zrng* rng) {
  return zrtMemRangeValid(data, size) && !zrtMemRangesOverlap(data, size, rng, sizeof *rng);
}

bool checkAlphabet(zstrview alphabet) {
  if (!alphabet.Data || alphabet.Size == 0) return fail(ZERR_ARGUMENT);
  std::bitset<128> seen;
  for (char c : asText(alphabet)) {
    // The range test must come first, as it keeps the index within the bitset, also for a negative
    // char. With duplicates refused, an alphabet has at most 94 characters.
    if (c < '!' || c > '~' || seen[c]) return fail(ZERR_ARGUMENT);
    seen[c] = true;
  }
  return true;
}

bool checkText(zstrview alphabet, cstr output, size_t capacity, size_t length) {
  if (!checkAlphabet(alphabet)) return false;
  if (!output) return fail(ZERR_ARGUMENT);
  if (length == SIZE_MAX) return failSizeOverflow();
  if (length >= capacity) return fail(ZERR_RANGE);
  return !zrtMemRangesOverlap(output, length + 1, alphabet.Data, alphabet.Size) ||
         fail(ZERR_ARGUMENT);
}

Owned<char> newText(zstrview alphabet, size_t length) {
  size_t size;
  if (!checkAlphabet(alphabet) || !addSizes(length, 1, &size)) return nullptr;
  return Owned<char>(static_cast<char*>(zrtMalloc(size)));
}

}  // namespace
}  // namespace zrt

using namespace zrt;

void zrtRngSeed(zrng* rng, uint64 seed, uint64 stream) {
  if (!rng) return zrtSetErrorKind(ZERR_ARGUMENT);
  rng->Guard = kGuard;
  // The step needs an odd increment to reach all 2^64 states. Doubling drops the top bit of the
  // stream, so streams 0 and 2^63 are the same.
  rng->Increment = 2 * stream + 1;
  rng->State = (seed + rng->Increment) * kMultiplier + rng->Increment;
}

bool zrtRngReady(const zrng* rng) { return rng && rng->Guard == kGuard && (rng->Increment & 1); }

uint32 zrtRng32(zrng* rng) { return check(rng) ? next32(rng) : 0; }

uint64 zrtRng64(zrng* rng) { return check(rng) ? next64(rng) : 0; }

// Each output gives four bytes, the lowest first, and a call starts with a new one. So 5 bytes
// take two outputs, and two calls for 2 bytes don't give what one call for 4 does.
bool zrtRngBytes(zrng* rng, ptr buffer, size_t size) {
  if (!check(rng, isWritable(buffer, size, rng))) return false;
  uint32 word = 0;
  for (size_t i = 0; i < size; ++i) {
    word = i % 4 ? word >> 8 : next32(rng);
    static_cast<bytes>(buffer)[i] = word;
  }
  return true;
}

uint32 zrtRngBelow32(zrng* rng, uint32 bound) { return check(rng, bound) ? below(rng, bound) : 0; }

uint64 zrtRngBelow64(zrng* rng, uint64 bound) { return check(rng, bound) ? below(rng, bound) : 0; }

int64 zrtRngRange(zrng* rng, int64 min, int64 max) {
  return check(rng, min < max) ? zrtRngRangeClosed(rng, min, max - 1) : 0;
}

int64 zrtRngRangeClosed(zrng* rng, int64 min, int64 max) {
  // The distance is taken unsigned, since it may exceed INT64_MAX. From -5 to 4 it is 9, and
  // adding the draw to min wraps back into the range.
  return check(rng, min <= max) ? min + upTo(rng, static_cast<uint64>(max) - min) : 0;
}

// A double holds 53 bits exactly, so the results are multiples of 2^-53, from 0 to just below 1.
double zrtRngReal(zrng* rng) { return (zrtRng64(rng) >> 11) * 0x1p-53; }

bool zrtRngShuffle(zrng* rng, ptr items, size_t count, size_t itemSize) {
  size_t size;
  if (!check(rng, count == 0 || (items && itemSize)) || !multiplySizes(count, itemSize, &size)) {
    return false;
  }
  if (!isWritable(items, size, rng)) return fail(ZERR_ARGUMENT);
  auto item = [&](size_t index) { return static_cast<bytes>(items) + index * itemSize; };
  // Item i trades places with one from 0 to i and then stays. Counts of 0 and 1 draw nothing.
  for (size_t i = count; i-- > 1;) {
    // The draw is made even when j turns out to be i. Only the swap is left out, as swap_ranges
    // needs separate ranges.
    if (size_t j = upTo(rng, i); j != i) std::swap_ranges(item(i), item(i + 1), item(j));
  }
  return true;
}

bool zrtRngText(zrng* rng, zstrview alphabet, str output, size_t capacity, size_t length) {
  if (!check(rng) || !checkText(alphabet, output, capacity, length)) return false;
  if (!isWritable(output, length + 1, rng)) return fail(ZERR_ARGUMENT);
  for (size_t i = 0; i < length; ++i) output[i] = alphabet.Data[below<uint32>(rng, alphabet.Size)];
  output[length] = 0;
  return true;
}

str zrtRngStringFrom(zrng* rng, zstrview alphabet, size_t length) {
  if (!check(rng)) return nullptr;
  Owned<char> text = newText(alphabet, length);
  return text && zrtRngText(rng, alphabet, text.get(), length + 1, length) ? text.release()
                                                                           : nullptr;
}

str zrtRngString(zrng* rng, size_t length) {
  return zrtRngStringFrom(rng, kDefaultAlphabet, length);
}

bool zrtSecureRandom(ptr buffer, size_t size) {
  if (!zrtMemRangeValid(buffer, size)) return fail(ZERR_ARGUMENT);
  int code = platform::fillRandom(buffer, size);
  if (code == 0) return true;
  zrtSecureZero(buffer, size);
  return ErrorDomain{"zrt.random"}.failSystem(ZRANDOM_ERROR_SYSTEM, "secure-random", code,
                                              "secure random generation failed");
}

bool zrtSecureText(zstrview alphabet, str output, size_t capacity, size_t length) {
  if (!checkText(alphabet, output, capacity, length)) return false;
  uint8 block[256];
  Defer wipe([&] { zrtSecureZero(block, sizeof block); });
  // Bytes from here up are skipped. With 10 characters it is 250, so each character gets 25 of the
  // byte values.
  const size_t unbiased = 256 - 256 % alphabet.Size;
  for (size_t done = 0; done < length;) {
    if (!zrtSecureRandom(block, sizeof block)) {
      // Clears the characters from earlier blocks too, which leaves an empty string.
      zrtSecureZero(output, length + 1);
      return false;
    }
    for (uint8 byte : block) {
      if (byte < unbiased && done < length) output[done++] = alphabet.Data[byte % alphabet.Size];
    }
  }
  output[length] = 0;
  return true;
}

str zrtSecureStringFrom(zstrview alphabet, size_t length) {
  Owned<char> text = newText(alphabet, length);
  return text && zrtSecureText(alphabet, text.get(), length + 1, length) ? text.release() : nullptr;
}

str zrtSecureString(size_t length) { return zrtSecureStringFrom(kDefaultAlphabet, length); }
