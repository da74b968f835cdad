// The calling thread's default generator, under both of its names.
#include "platform/thread.h"
#include "zrt/random.h"
#include "zrt/time.h"

namespace {

// SplitMix64: close inputs give unrelated outputs.
uint64 scramble(uint64 value) {
  value += 0x9E3779B97F4A7C15;
  value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
  value = (value ^ value >> 27) * 0x94D049BB133111EB;
  return value ^ value >> 31;
}

// Seeds the record on a thread's first use, which shows by a Guard of 0. No lock is needed, since
// each thread reaches only its own record.
zrng* ownRng() {
  // constinit insists on an initial value fixed at compile time, so reaching the record needs no
  // hidden first-use check.
  thread_local constinit zrng rng = {};
  if (!rng.Guard) {
    // Two live threads never share this address, so they get different seeds even at the same
    // clock reading.
    uint64 place = reinterpret_cast<uintptr_t>(&rng);
    zrtRngSeed(&rng, scramble(zrtNow() ^ place), scramble(zrt::platform::threadId()));
  }
  return &rng;
}

}  // namespace

// On a thread's first call ownRng seeds the record, and this seed then replaces that one. Other
// threads keep theirs, so a repeatable run must seed each thread that draws.
void zrtRandSeed(uint64 seed, uint64 stream) { zrtRngSeed(ownRng(), seed, stream); }
uint32 zrtRand32() { return zrtRng32(ownRng()); }
uint64 zrtRand64() { return zrtRng64(ownRng()); }
bool zrtRandBytes(ptr buffer, size_t size) { return zrtRngBytes(ownRng(), buffer, size); }
uint64 zrtRandBelow(uint64 bound) { return zrtRngBelow64(ownRng(), bound); }
int64 zrtRandRange(int64 min, int64 max) { return zrtRngRange(ownRng(), min, max); }
int64 zrtRandRangeClosed(int64 min, int64 max) { return zrtRngRangeClosed(ownRng(), min, max); }
double zrtRandReal() { return zrtRngReal(ownRng()); }
bool zrtRandShuffle(ptr items, size_t count, size_t itemSize) {
  return zrtRngShuffle(ownRng(), items, count, itemSize);
}
bool zrtRandText(zstrview alphabet, str output, size_t capacity, size_t length) {
  return zrtRngText(ownRng(), alphabet, output, capacity, length);
}
str zrtRandStringFrom(zstrview alphabet, size_t length) {
  return zrtRngStringFrom(ownRng(), alphabet, length);
}
str zrtRandString(size_t length) { return zrtRngString(ownRng(), length); }

// These names have no state of their own: seeding or drawing here also moves the thread's zrtRand
// sequence.
void zrtFastRandSeed(uint64 seed, uint64 stream) { zrtRandSeed(seed, stream); }
uint32 zrtFastRand32() { return zrtRand32(); }
uint64 zrtFastRand64() { return zrtRand64(); }
bool zrtFastRandBytes(ptr buffer, size_t size) { return zrtRandBytes(buffer, size); }
uint64 zrtFastRandBelow(uint64 bound) { return zrtRandBelow(bound); }
int64 zrtFastRandRange(int64 min, int64 max) { return zrtRandRange(min, max); }
int64 zrtFastRandRangeClosed(int64 min, int64 max) { return zrtRandRangeClosed(min, max); }
double zrtFastRandReal() { return zrtRandReal(); }
bool zrtFastRandShuffle(ptr items, size_t count, size_t itemSize) {
  return zrtRandShuffle(items, count, itemSize);
}
