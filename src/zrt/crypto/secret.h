// Handling secrets: wiping them, and computing with them so that they steer no branch and no
// memory address. constant_time_test.py checks the second on the compiled code.
#pragma once

#include <array>
#include <concepts>

#include "zrt/memory.h"

namespace zrt::crypto {

template <class T>
void wipe(T& object) {
  static_assert(!std::is_pointer_v<T>);
  zrtSecureZero(&object, sizeof object);
}

// A local record that is wiped at the end of its scope: `Secret<zsha256> copy{state};`
template <class Record>
struct Secret : Record {
  ~Secret() { wipe<Record>(*this); }
};

template <class T, size_t N>
using SecretArray = Secret<std::array<T, N>>;
template <size_t N>
using SecretBytes = SecretArray<uint8, N>;

// Wipes the frames of the calls that have just returned, for code that has more secrets in flight
// than the processor has registers: the compiler parks them where no name reaches.
template <size_t kDepth = 2048>
[[gnu::noinline]] void wipeSpills() {
  uint8 frames[kDepth];
  wipe(frames);
}

// Hides a value from the optimiser, which would turn the use of a mask back into a branch.
template <std::unsigned_integral Word>
Word opaque(Word value) {
  asm("" : "+r"(value));
  return value;
}

// A mask is all ones for true and zero for false.
inline uint64 maskOfBit(uint64 bit) { return opaque(0 - bit); }
inline uint64 maskIfZero(uint64 value) { return maskOfBit((~value & (value - 1)) >> 63); }
inline uint64 maskIfEqual(uint64 left, uint64 right) { return maskIfZero(left ^ right); }

// Set by the constant-time probes alone, to tell valgrind what is no longer secret.
inline void (*gDeclassifyHook)(const void* data, size_t size) = nullptr;

// Marks what was computed from a secret but may be known, such as a verdict or a public key.
template <class T>
T declassified(T value) {
  if (gDeclassifyHook) gDeclassifyHook(&value, sizeof value);
  return value;
}

// Reads every byte, and gives away nothing but its result.
[[nodiscard]] bool equalSecrets(const void* left, const void* right, size_t size);

}  // namespace zrt::crypto
