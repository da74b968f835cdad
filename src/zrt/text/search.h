// The Two-Way search of Crochemore and Perrin, for what memmem can't do: folding case and going
// backwards. It needs no table and takes linear time, even when a stranger chooses both texts.
//
// The part is cut where its two halves have the least in common. A window is compared rightwards
// from the cut, where a mismatch moves it on by as much as has matched, and then leftwards, where a
// mismatch moves it on by the part's period. Texts are given as functions from an index to a byte.
#pragma once

#include <algorithm>
#include <functional>

#include "zrt/core.h"

namespace zrt::text {

struct Suffix {
  size_t start = 0, period = 1;
};

// The suffix that sorts last when bytes are ordered by `less`.
Suffix greatestSuffix(auto part, size_t size, auto less) {
  Suffix best;
  for (size_t at = 1; at < size; at++) {
    uint8 found = part(at), expected = part(at - best.period);
    if (less(found, expected)) {
      best.period = at + 1 - best.start;
    } else if (found != expected) {
      at -= (at - best.start) % best.period;  // Back to the start of this repetition.
      best = {at, 1};
    }
  }
  return best;
}

// Where the part first occurs, or ZRT_NPOS.
size_t searchTwoWay(auto text, size_t textSize, auto part, size_t size) {
  Suffix up = greatestSuffix(part, size, std::less());
  Suffix down = greatestSuffix(part, size, std::greater());
  auto [cut, shift] = up.start > down.start ? up : down;
  // If the left half breaks the period of the right, the whole has none shorter than either half.
  for (size_t i = 0; i < cut; i++) {
    if (part(i) == part(i + shift)) continue;
    shift = std::max(cut, size - cut) + 1;
    break;
  }

  for (size_t at = 0; at + size <= textSize;) {
    size_t right = cut, left = cut;
    while (right < size && part(right) == text(at + right)) right++;
    if (right < size) {
      at += right - cut + 1;
      continue;
    }
    while (left > 0 && part(left - 1) == text(at + left - 1)) left--;
    if (left == 0) return at;
    at += shift;
  }
  return ZRT_NPOS;
}

}  // namespace zrt::text
