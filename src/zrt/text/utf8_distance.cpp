// The Levenshtein distance between two texts, over scalars.
#include <numeric>

#include "zrt/core/vector.h"
#include "zrt/core/view.h"
#include "zrt/text/unicode.h"

using namespace zrt;
using namespace zrt::text;

namespace {

struct Scalars {
  explicit Scalars(zstrview view) : text(asText(view)), count(countScalars(text)) {}

  uint32 next() {
    Decoded decoded = decodeScalar(text);
    text.remove_prefix(decoded.length);
    return decoded.scalar;
  }

  std::string_view text;
  size_t count;
};

// Keeps one row of the matrix, along the shorter text. A path that costs no more than the limit
// stays that close to the diagonal, so only this band is computed; outside it the cells keep values
// that are too high to matter.
size_t distance(Scalars shorter, Scalars longer, size_t limit) {
  if (shorter.count > longer.count) std::swap(shorter, longer);
  if (longer.count - shorter.count > limit) return ZRT_NPOS;
  if (shorter.count == 0) return longer.count;
  limit = std::min(limit, longer.count);

  Vector<uint32> across;
  Vector<size_t> row;
  if (!across.resize(shorter.count) || !row.resize(shorter.count + 1)) return ZRT_NPOS;
  for (uint32& scalar : across) scalar = shorter.next();
  std::iota(row.begin(), row.end(), size_t{0});

  for (size_t i = 1; i <= longer.count; i++) {
    uint32 down = longer.next();
    size_t first = i > limit ? i - limit : 1, last = std::min(shorter.count, i + limit);
    size_t diagonal = std::exchange(row[first - 1], i);
    for (size_t j = first; j <= last; j++) {
      size_t cost = std::min({row[j - 1] + 1, row[j] + 1, diagonal + (across[j - 1] != down)});
      diagonal = std::exchange(row[j], cost);
    }
  }
  return row.back() <= limit ? row.back() : ZRT_NPOS;
}

bool requireTexts(zstrview left, zstrview right) {
  return requireUtf8(left, "utf8-distance-left") && requireUtf8(right, "utf8-distance-right");
}

}  // namespace

size_t zrtUtf8Distance(zstrview left, zstrview right, size_t limit) {
  return requireTexts(left, right) ? distance(Scalars(left), Scalars(right), limit) : ZRT_NPOS;
}

double zrtUtf8Similarity(zstrview left, zstrview right) {
  if (!requireTexts(left, right)) return -1;
  Scalars one(left), other(right);
  size_t edits = distance(one, other, ZRT_NPOS), longest = std::max(one.count, other.count);
  if (edits == ZRT_NPOS) return -1;
  return longest ? 1 - static_cast<double>(edits) / longest : 1;
}
