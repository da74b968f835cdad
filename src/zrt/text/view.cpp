// Comparing, searching, cutting and trimming views. What exists with and without case folding is
// written once, over the three primitives of Exact and Folded. Every search takes linear time.
#include <cstring>

#include "zrt/core/ascii.h"
#include "zrt/string.h"
#include "zrt/text/search.h"
#include "zrt/text/strings.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// The identity fold lets the backward search share one body with Folded. The find gets a part that
// is not empty, because its caller answers that case itself.
struct Exact {
  static uint8 fold(char byte) { return byte; }
  static bool equal(string_view left, string_view right) { return left == right; }
  static size_t find(string_view text, string_view part) {
    auto* hit = memmem(text.data(), text.size(), part.data(), part.size());
    return hit ? static_cast<const char*>(hit) - text.data() : ZRT_NPOS;
  }
};

// Folding changes ASCII letters only, so the bytes of longer UTF-8 scalars are compared as they
// are.
struct Folded {
  static uint8 fold(char byte) { return ascii::toLower(byte); }
  static bool equal(string_view left, string_view right) { return ascii::equalFold(left, right); }
  static size_t find(string_view text, string_view part) {
    // The search sees a text only as a function from index to byte. This folds bytes as they are
    // read, without a lowered copy, and lets the backward search use the same algorithm.
    auto forwards = [](string_view view) { return [=](size_t i) { return fold(view[i]); }; };
    return searchTwoWay(forwards(text), text.size(), forwards(part), part.size());
  }
};

template <class Case>
size_t find(zstrview text, zstrview part, size_t start) {
  // The start is compared first, so that the subtraction cannot wrap.
  if (!requireViews(text, part) || start > text.Size || part.Size > text.Size - start) {
    return ZRT_NPOS;
  }
  // An empty part is found right at the start position, even at the end of the text. The hit is
  // relative to the start, which is added back below.
  size_t at = part.Size ? Case::find(asText(text).substr(start), asText(part)) : 0;
  return at == ZRT_NPOS ? at : start + at;
}

template <class Case>
size_t findLast(zstrview text, zstrview part) {
  if (!requireViews(text, part) || part.Size > text.Size) return ZRT_NPOS;
  // Read from the end, the last match becomes the first one.
  auto backwards = [](zstrview view) {
    return [=](size_t i) { return Case::fold(view.Data[view.Size - 1 - i]); };
  };
  size_t behind = searchTwoWay(backwards(text), text.Size, backwards(part), part.Size);
  // Turns the distance from the end into an offset from the front: "ab" in "abcab" is found 0
  // bytes from the end, so it starts at 5 - 2 - 0 = 3.
  return behind == ZRT_NPOS ? behind : text.Size - part.Size - behind;
}

template <class Case>
size_t count(zstrview text, zstrview part) {
  // An empty part would be found again and again at the same place, and the loop would not end.
  if (!requireViews(text, part) || part.Size == 0) return 0;
  size_t total = 0;
  // Each search resumes behind the last match, so matches do not overlap: "aa" is counted once in
  // "aaa" and twice in "aaaa".
  for (size_t at = 0; (at = find<Case>(text, part, at)) != ZRT_NPOS; at += part.Size) total++;
  return total;
}

template <class Case>
bool equal(zstrview left, zstrview right) {
  return requireViews(left, right) && Case::equal(asText(left), asText(right));
}

template <class Case>
bool matchesAt(Sides side, zstrview text, zstrview part) {
  // The size check also protects the subtraction below. An empty part matches at either side.
  if (!requireViews(text, part) || part.Size > text.Size) return false;
  size_t start = side == kLeft ? 0 : text.Size - part.Size;
  return Case::equal({text.Data + start, part.Size}, asText(part));
}

// Splits at the first separator from the left or the last from the right: "a=b=c" gives "a" and
// "b=c", or "a=b" and "c". Both outputs are cleared first, so they are empty if the input views
// are refused.
bool cut(Sides side, zstrview text, zstrview separator, zstrview* before, zstrview* after) {
  setOptional(before, {});
  setOptional(after, {});
  if (!requireViews(text, separator)) return false;
  size_t at = side == kLeft ? zrtStrFind(text, separator, 0) : zrtStrRFind(text, separator);
  // Without a separator the position is ZRT_NPOS and the slice takes the whole text. Callers thus
  // get all of it in the first output, whichever side was searched.
  setOptional(before, zrtStrSlice(text, 0, at));
  if (at == ZRT_NPOS) return false;
  setOptional(after, zrtStrSlice(text, at + separator.Size, ZRT_NPOS));
  return true;
}

bool cutAffix(Sides side, zstrview text, zstrview affix, zstrview* rest) {
  setOptional(rest, {});
  if (!requireViews(text, affix)) return false;
  bool matches = matchesAt<Exact>(side, text, affix);
  // The match has shown that the affix fits, so the remaining size cannot wrap. If nothing
  // matches, the output gets the text unchanged.
  if (matches) text = zrtStrSlice(text, side == kLeft ? affix.Size : 0, text.Size - affix.Size);
  setOptional(rest, text);
  return matches;
}

zstrview trimSpace(zstrview text, Sides sides) {
  return requireViews(text) ? strView(trim(asText(text), sides, ascii::isSpace)) : zstrview{};
}

// The set is one of bytes, not scalars. A member beyond ASCII adds each of its bytes, so trimming
// can stop inside a scalar; zrtUtf8TrimSet works on whole ones.
zstrview trimSet(zstrview text, zstrview set, Sides sides) {
  if (!requireViews(text, set)) return {};
  return strView(trim(asText(text), sides, ByteSet(asText(set))));
}

// Brings any ordering down to -1, 0 or 1.
int sign(auto order) { return (order > 0) - (order < 0); }

}  // namespace

// A null pointer gives an empty view, as strlen may not be called on it.
zstrview zrtStrView(cstr text) { return {text, text ? std::strlen(text) : 0}; }
zstrview zrtStrViewN(cstr text, size_t size) { return {text, size}; }
bool zrtStrEmpty(zstrview text) { return !requireViews(text) || text.Size == 0; }
// A view that is refused is not blank, although zrtStrEmpty calls it empty. An empty text is both.
bool zrtStrBlank(zstrview text) { return requireViews(text) && zrtStrTrimLeft(text).Size == 0; }

// Bytes compare as unsigned, which puts valid UTF-8 in the order of its scalars. Refused views
// give 0, the same as equal texts.
int zrtStrCompare(zstrview left, zstrview right) {
  return requireViews(left, right) ? sign(asText(left) <=> asText(right)) : 0;
}

int zrtStrCaseCompare(zstrview left, zstrview right) {
  if (!requireViews(left, right)) return 0;
  // Folding to lower case also decides where letters stand among other characters: "A" counts as
  // 0x61 and so sorts after "_" (0x5F), while the exact comparison puts it before.
  return sign(std::lexicographical_compare_three_way(
      left.Data, left.Data + left.Size, right.Data, right.Data + right.Size,
      [](char a, char b) { return Folded::fold(a) <=> Folded::fold(b); }));
}

bool zrtStrEqual(zstrview left, zstrview right) { return equal<Exact>(left, right); }
bool zrtStrCaseEqual(zstrview left, zstrview right) { return equal<Folded>(left, right); }

size_t zrtStrFind(zstrview text, zstrview part, size_t start) {
  return find<Exact>(text, part, start);
}

size_t zrtStrCaseFind(zstrview text, zstrview part, size_t start) {
  return find<Folded>(text, part, start);
}

size_t zrtStrFindByte(zstrview text, unsigned char byte, size_t start) {
  return requireViews(text) ? asText(text).find(static_cast<char>(byte), start) : ZRT_NPOS;
}

size_t zrtStrFindAny(zstrview text, zstrview set, size_t start) {
  if (!requireViews(text, set)) return ZRT_NPOS;
  // A single byte needs no table and goes to the plain byte search.
  if (set.Size == 1) return zrtStrFindByte(text, set.Data[0], start);
  ByteSet isMember(asText(set));
  // A start past the end simply finds nothing, and neither does an empty set.
  for (size_t at = start; at < text.Size; at++) {
    if (isMember(text.Data[at])) return at;
  }
  return ZRT_NPOS;
}

size_t zrtStrRFind(zstrview text, zstrview part) { return findLast<Exact>(text, part); }
size_t zrtStrCaseRFind(zstrview text, zstrview part) { return findLast<Folded>(text, part); }

// True for an empty part, since that is found at 0. zrtStrContainsAny is false for an empty set.
bool zrtStrContains(zstrview text, zstrview part) { return zrtStrFind(text, part, 0) != ZRT_NPOS; }

bool zrtStrCaseContains(zstrview text, zstrview part) {
  return zrtStrCaseFind(text, part, 0) != ZRT_NPOS;
}

bool zrtStrContainsAny(zstrview text, zstrview set) {
  return zrtStrFindAny(text, set, 0) != ZRT_NPOS;
}

size_t zrtStrCount(zstrview text, zstrview part) { return count<Exact>(text, part); }
size_t zrtStrCaseCount(zstrview text, zstrview part) { return count<Folded>(text, part); }
bool zrtStrStarts(zstrview text, zstrview part) { return matchesAt<Exact>(kLeft, text, part); }
bool zrtStrCaseStarts(zstrview text, zstrview part) { return matchesAt<Folded>(kLeft, text, part); }
bool zrtStrEnds(zstrview text, zstrview part) { return matchesAt<Exact>(kRight, text, part); }
bool zrtStrCaseEnds(zstrview text, zstrview part) { return matchesAt<Folded>(kRight, text, part); }

bool zrtStrCut(zstrview text, zstrview separator, zstrview* before, zstrview* after) {
  return cut(kLeft, text, separator, before, after);
}

bool zrtStrRCut(zstrview text, zstrview separator, zstrview* before, zstrview* after) {
  return cut(kRight, text, separator, before, after);
}

bool zrtStrCutPrefix(zstrview text, zstrview prefix, zstrview* rest) {
  return cutAffix(kLeft, text, prefix, rest);
}

bool zrtStrCutSuffix(zstrview text, zstrview suffix, zstrview* rest) {
  return cutAffix(kRight, text, suffix, rest);
}

zstrview zrtStrSlice(zstrview text, size_t start, size_t count) {
  if (!requireViews(text)) return {};
  // The start must be clamped because substr throws when it lies past the end. The count needs no
  // such care, as substr cuts it to what is left; callers rely on this when they pass ZRT_NPOS for
  // the rest.
  return strView(asText(text).substr(std::min(start, text.Size), count));
}

zstrview zrtStrTrimLeft(zstrview text) { return trimSpace(text, kLeft); }
zstrview zrtStrTrimRight(zstrview text) { return trimSpace(text, kRight); }
zstrview zrtStrTrim(zstrview text) { return trimSpace(text, kBothSides); }
zstrview zrtStrTrimLeftSet(zstrview text, zstrview set) { return trimSet(text, set, kLeft); }
zstrview zrtStrTrimRightSet(zstrview text, zstrview set) { return trimSet(text, set, kRight); }
zstrview zrtStrTrimSet(zstrview text, zstrview set) { return trimSet(text, set, kBothSides); }
