// Words in memory of any alignment, in a stated byte order.
#pragma once

#include <bit>
#include <cstring>

#include "zrt/core.h"

namespace zrt {

// `loadLittle` and `storeLittle` copy bytes as they lie, which is little-endian only on such a
// processor; the big-endian pair swaps on top of that.
static_assert(std::endian::native == std::endian::little);

using uint128 = unsigned __int128;

inline uint32 swapBytes(uint32 word) { return __builtin_bswap32(word); }
inline uint64 swapBytes(uint64 word) { return __builtin_bswap64(word); }
// Swaps the bytes in each half and exchanges the halves, so the lowest byte becomes the highest.
inline uint128 swapBytes(uint128 word) {
  return uint128{swapBytes(uint64(word))} << 64 | swapBytes(uint64(word >> 64));
}

template <class Word>
Word loadLittle(const void* from) {
  Word word;
  // A copy works at any address, where reading through a cast pointer would need alignment.
  std::memcpy(&word, from, sizeof word);
  return word;
}
template <class Word>
Word loadBig(const void* from) {
  return swapBytes(loadLittle<Word>(from));
}

template <class Word>
void storeLittle(void* to, Word word) {
  std::memcpy(to, &word, sizeof word);
}
template <class Word>
void storeBig(void* to, Word word) {
  storeLittle(to, swapBytes(word));
}

}  // namespace zrt
