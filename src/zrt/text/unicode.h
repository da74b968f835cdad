// One step of decoding or encoding in each of the three Unicode forms, and the scans built on them.
// Nothing here checks its arguments or sets an error, apart from the two fail functions.
#pragma once

#include <string_view>

#include "zrt/charset.h"
#include "zrt/core/error.h"

namespace zrt::text {

inline constexpr uint32 kReplacementScalar = 0xFFFD;

constexpr bool isSurrogate(uint32 unit) { return unit >= 0xD800 && unit <= 0xDFFF; }
constexpr bool isHighSurrogate(uint32 unit) { return unit >= 0xD800 && unit <= 0xDBFF; }
constexpr bool isLowSurrogate(uint32 unit) { return unit >= 0xDC00 && unit <= 0xDFFF; }
constexpr bool isScalar(uint32 value) { return value <= 0x10FFFF && !isSurrogate(value); }
constexpr bool isContinuation(char byte) { return (byte & 0xC0) == 0x80; }

constexpr uint32 joinSurrogates(uint32 high, uint32 low) {
  return 0x10000 + ((high - 0xD800) << 10) + (low - 0xDC00);
}

// With MORE and INVALID the length is that of the longest prefix which could begin a sequence, and
// at least 1 unless the input is empty: one replacement stands for so many units.
struct Decoded {
  zutfstatus status;
  uint32 scalar;
  size_t length;
};

inline Decoded decodeScalar(const char* text, size_t size) {
  if (size == 0) return {ZUTF_MORE, 0, 0};
  uint8 lead = text[0];
  if (lead < 0x80) return {ZUTF_OK, lead, 1};
  if (lead < 0xC2 || lead > 0xF4) return {ZUTF_INVALID, 0, 1};

  // Narrowing the second byte rules out overlong forms, surrogates and values above U+10FFFF.
  uint8 lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  uint8 highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  uint32 scalar = lead & (0x7F >> length);
  for (size_t i = 1; i < length; i++, lowest = 0x80, highest = 0xBF) {
    if (i == size) return {ZUTF_MORE, 0, i};
    uint8 byte = text[i];
    if (byte < lowest || byte > highest) return {ZUTF_INVALID, 0, i};
    scalar = scalar << 6 | (byte & 0x3F);
  }
  return {ZUTF_OK, scalar, length};
}

inline Decoded decodeScalar(std::string_view text) {
  return decodeScalar(text.data(), text.size());
}

inline Decoded decodeScalar(const uint16* text, size_t size) {
  if (size == 0) return {ZUTF_MORE, 0, 0};
  if (!isSurrogate(text[0])) return {ZUTF_OK, text[0], 1};
  if (isLowSurrogate(text[0])) return {ZUTF_INVALID, 0, 1};
  if (size == 1) return {ZUTF_MORE, 0, 1};
  if (!isLowSurrogate(text[1])) return {ZUTF_INVALID, 0, 1};
  return {ZUTF_OK, joinSurrogates(text[0], text[1]), 2};
}

inline Decoded decodeScalar(const uint32* text, size_t size) {
  if (size == 0) return {ZUTF_MORE, 0, 0};
  return {isScalar(text[0]) ? ZUTF_OK : ZUTF_INVALID, text[0], 1};
}

// These write a scalar as at most four bytes and return the number of units.
inline size_t encodeScalar(uint32 scalar, char* out) {
  if (scalar < 0x80) {
    out[0] = scalar;
    return 1;
  }
  size_t length = scalar < 0x800 ? 2 : scalar < 0x10000 ? 3 : 4;
  for (size_t i = length - 1; i > 0; i--, scalar >>= 6) out[i] = 0x80 | (scalar & 0x3F);
  out[0] = (0xFF00 >> length) | scalar;
  return length;
}

inline size_t encodeScalar(uint32 scalar, uint16* out) {
  if (scalar < 0x10000) {
    out[0] = scalar;
    return 1;
  }
  out[0] = 0xD800 + ((scalar - 0x10000) >> 10);
  out[1] = 0xDC00 + (scalar & 0x3FF);
  return 2;
}

inline size_t encodeScalar(uint32 scalar, uint32* out) {
  out[0] = scalar;
  return 1;
}

// The offset of the first sequence that is bad or cut short, or ZRT_NPOS.
size_t findInvalidUtf8(std::string_view text);
inline bool isUtf8(std::string_view text) { return findInvalidUtf8(text) == ZRT_NPOS; }

// For a text that is known to be UTF-8.
size_t countScalars(std::string_view text);

// The errors of the domain "zrt.unicode".
[[gnu::cold]] Failed failInvalidUnicode(cstr operation, uint64 offset);
[[gnu::cold]] Failed failUnicodeOverflow(cstr operation);

// Whether the text is a valid view of UTF-8. If not, the fitting error is set.
bool requireUtf8(zstrview text, cstr operation);

}  // namespace zrt::text
