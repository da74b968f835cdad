// Integers in any base and the shortest text of a double. The digits come from std::to_chars.
#include <charconv>
#include <cmath>

#include "zrt/core/ascii.h"
#include "zrt/core/output.h"
#include "zrt/text/number.h"

namespace zrt::text {
namespace {

// Writes integers and doubles as text. `writeInteger` and `writeDouble` check the flags, build the
// text in a buffer on the stack and hand it to the output in one piece. `putShortest` and
// `putMagnitude`, which display formats use too, check nothing: the caller must provide the room
// and valid arguments. The `put` functions return the new end, so that calls can be chained.
constexpr int kRoom = kMaxShortestDouble - 1;  // What is left behind a sign.

// Turns "d.ddde+XX" into its digits and as many zeros as the exponent asks for.
char* expandExponent(char* out, char* end) {
  // Relies on an exponent of exactly two digits. The caller passes values from 2^53 to below 1e21,
  // so it is between 15 and 20.
  int exponent = (end[-2] - '0') * 10 + (end[-1] - '0');
  // std::size counts the terminator, so adding 1 leads back to the "e". Removing the point closes
  // the gap in the digits.
  char* digitsEnd = std::remove(out, end - std::size("e+XX") + 1, '.');
  // Overwrites the old exponent: "1e+20" becomes a 1 and 20 zeros.
  std::fill(digitsEnd, out + exponent + 1, '0');
  return out + exponent + 1;
}

char* putScientific(char* out, double magnitude) {
  return std::to_chars(out, out + kRoom, magnitude, std::chars_format::scientific).ptr;
}

char* putFinite(char* out, double magnitude, bool compact) {
  // Zero is excluded so that it gets the plain form "0.0".
  if (magnitude >= 1e21 || (magnitude < 1e-6 && magnitude != 0)) {
    char* end = putScientific(out, magnitude);
    // Only a negative exponent with a leading zero is shortened. In "e-10" the second last
    // character is not '0', and in "e-100" the third last is not the minus.
    if (end[-3] != '-' || end[-2] != '0') return end;
    end[-2] = end[-1];  // "e-07" becomes "e-7".
    return end - 1;
  }
  if (magnitude >= 0x1p53) {
    // The fixed format would give all the exact digits here, not the fewest.
    out = expandExponent(out, putScientific(out, magnitude));
  } else if (auto whole = static_cast<int64>(magnitude); whole == magnitude) {
    // Whole numbers below 2^53 fit an int64 exactly and need no floating-point layout.
    out = std::to_chars(out, out + kRoom, whole).ptr;
  } else {
    // Returns at once because the text already has a fraction, so `compact` makes no difference.
    return std::to_chars(out, out + kRoom, magnitude, std::chars_format::fixed).ptr;
  }
  return compact ? out : put(out, ".0");
}

cstr integerMistake(uint32 base, uint32 flags) {
  if (flags & ~(ZNUMBER_UPPER | ZNUMBER_PREFIX | ZNUMBER_PLUS)) {
    return "invalid integer write flags";
  }
  if (base < 2 || base > 36) return "integer output base must be between 2 and 36";
  if ((flags & ZNUMBER_PREFIX) && !prefixLetter(base)) {
    return "integer prefix is only defined for base 2, 8 or 16";
  }
  return nullptr;
}

template <class Integer, class Output>
ResultOf<Output> writeInteger(Integer value, uint32 base, uint32 flags, Output output) {
  constexpr bool kSigned = std::is_signed_v<Integer>;
  if (!output.accepts()) return fail(ZERR_ARGUMENT);
  if (cstr mistake = integerMistake(base, flags)) {
    return kNumberErrors.fail(ZERR_VALUE, ZNUMBER_ERROR_CONFIG,
                              kSigned ? "int-write" : "uint-write", mistake);
  }
  char text[kMaxIntegerText], *end = text;
  // std::cmp_less also works for unsigned values, where it is false. With the plus flag zero gets
  // a sign too.
  if (bool negative = std::cmp_less(value, 0); negative || (flags & ZNUMBER_PLUS)) {
    *end++ = negative ? '-' : '+';
  }
  // `magnitudeOf` is used for the signed type only. An unsigned value above INT64_MAX would not
  // survive the conversion to int64.
  end = putMagnitude(end, kSigned ? magnitudeOf(value) : value, base, flags);
  return deliverText(output, {text, end});
}

template <class Output>
ResultOf<Output> writeDouble(double value, uint32 flags, Output output) {
  if (!output.accepts()) return fail(ZERR_ARGUMENT);
  if (flags & ~ZNUMBER_FLOAT_COMPACT) {
    return kNumberErrors.fail(ZERR_VALUE, ZNUMBER_ERROR_CONFIG, "num-write",
                              "invalid floating-point write flags");
  }
  // The longest text is like "-0.0000012345678901234567": a sign, "0.", five zeros and 17 digits,
  // 25 characters.
  char text[kMaxShortestDouble];
  return deliverText(output, {text, putShortest(text, value, flags & ZNUMBER_FLOAT_COMPACT)});
}

}  // namespace

char* putShortest(char* out, double value, bool compact) {
  if (std::isnan(value)) return put(out, "nan");
  // signbit also sees the minus of -0.0, which a comparison with zero would miss.
  if (std::signbit(value)) *out++ = '-';
  return std::isinf(value) ? put(out, "inf") : putFinite(out, std::fabs(value), compact);
}

char* putMagnitude(char* out, uint64 magnitude, uint32 base, uint32 flags) {
  char* end = out;
  if (flags & ZNUMBER_PREFIX) {
    *end++ = '0';
    *end++ = prefixLetter(base);
  }
  // Base 2 needs the most room, 64 digits for the largest value.
  end = std::to_chars(end, end + 64, magnitude, base).ptr;
  // Runs over the prefix as well, so 255 in base 16 becomes "0XFF".
  if (flags & ZNUMBER_UPPER) std::transform(out, end, out, ascii::toUpper);
  return end;
}

}  // namespace zrt::text

using namespace zrt;
using namespace zrt::text;

bool zrtUIntWrite(uint64 value, uint32 base, char* output, size_t capacity, size_t* size,
                  uint32 flags) {
  return writeInteger(value, base, flags, CallerBuffer(output, capacity, size));
}

bool zrtIntWrite(int64 value, uint32 base, char* output, size_t capacity, size_t* size,
                 uint32 flags) {
  return writeInteger(value, base, flags, CallerBuffer(output, capacity, size));
}

str zrtUIntString(uint64 value, uint32 base, uint32 flags) {
  return writeInteger(value, base, flags, NewBlock());
}

str zrtIntString(int64 value, uint32 base, uint32 flags) {
  return writeInteger(value, base, flags, NewBlock());
}

bool zrtNumWrite(double value, char* output, size_t capacity, size_t* size, uint32 flags) {
  return writeDouble(value, flags, CallerBuffer(output, capacity, size));
}

str zrtNumString(double value, uint32 flags) { return writeDouble(value, flags, NewBlock()); }
