// Looking at eight bytes of a text at once.
#pragma once

#include <algorithm>
#include <bit>

#include "zrt/core/bytes.h"

namespace zrt::text::words {

inline constexpr size_t kSize = sizeof(uint64);

// 1 to 7 bytes followed by zeros, from loads that overlap instead of a loop.
inline uint64 loadShort(const char* text, size_t size) {
  if (size >= 4)
    return loadLittle<uint64, 4>(text) | loadLittle<uint64, 4>(text + size - 4) << 8 * (size - 4);
  auto byteAt = [&](size_t index) { return loadLittle<uint64, 1>(text + index) << 8 * index; };
  return byteAt(0) | byteAt(size / 2) | byteAt(size - 1);
}

constexpr uint64 repeated(uint8 byte) { return 0x0101010101010101u * byte; }

// These mark bytes by their top bit. Only the first mark of a word can be trusted, because a
// subtraction borrows from the byte behind.
constexpr uint64 markNonAscii(uint64 word) { return word & repeated(0x80); }
constexpr uint64 markBelow(uint64 word, uint8 limit) {
  return markNonAscii((word - repeated(limit)) & ~word);
}
constexpr uint64 markEqual(uint64 word, uint8 byte) { return markBelow(word ^ repeated(byte), 1); }

// The first byte from `at` on that `mark` marks, or `end`.
inline const char* findMarked(const char* at, const char* end, auto mark) {
  for (; static_cast<size_t>(end - at) >= kSize; at += kSize) {
    if (uint64 marks = mark(loadLittle<uint64>(at))) return at + std::countr_zero(marks) / 8;
  }
  if (at == end) return end;
  size_t left = end - at;
  return at + std::min<size_t>(left, std::countr_zero(mark(loadShort(at, left))) / 8);
}

}  // namespace zrt::text::words
