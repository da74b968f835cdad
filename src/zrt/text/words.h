// Looking at eight bytes of a text at once.
#pragma once

#include <bit>
#include <cstring>

#include "zrt/core.h"

namespace zrt::words {

static_assert(std::endian::native == std::endian::little);

inline constexpr size_t kSize = sizeof(uint64);

inline uint64 load(const char* text) {
  uint64 word;
  std::memcpy(&word, text, kSize);
  return word;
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
    if (uint64 marks = mark(load(at))) return at + std::countr_zero(marks) / 8;
  }
  while (at != end && !(mark(static_cast<uint8>(*at)) & 0x80)) at++;
  return at;
}

}  // namespace zrt::words
