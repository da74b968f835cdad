// Numbers and text for the runtime's own readers and writers: no argument checks and no errors.
// Integers in base 10 need nothing beyond std::from_chars and std::to_chars.
#pragma once

#include <string_view>

#include "zrt/core/error.h"
#include "zrt/number.h"

namespace zrt::text {

inline constexpr ErrorDomain kNumberErrors{"zrt.number"};

// Reads "[-]digits[.digits][e[+-]digits]". False if the text is anything else or its value is too
// large for a double; one that is too small is zero.
bool parseDouble(std::string_view text, double* value);

inline constexpr size_t kMaxShortestDouble = 25;

// Writes what zrtNumWrite writes, without a terminator, and returns its end.
char* putShortest(char* out, double value, bool compact = false);

inline constexpr size_t kMaxIntegerText = 67;  // A sign, a prefix and 64 binary digits.

// Writes the prefix and digits that a valid base and valid ZNUMBER_ flags ask for, and no sign.
char* putMagnitude(char* out, uint64 magnitude, uint32 base, uint32 flags);

constexpr uint64 magnitudeOf(int64 value) { return value < 0 ? 0 - uint64(value) : value; }

// The letter of a base's prefix, or 0 if it has none.
constexpr char prefixLetter(uint32 base) {
  return base == 2 ? 'b' : base == 8 ? 'o' : base == 16 ? 'x' : 0;
}

}  // namespace zrt::text
