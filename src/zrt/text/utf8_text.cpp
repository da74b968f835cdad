// Operations on UTF-8 text that count in scalars. Once texts are known to be valid the work is done
// on bytes: no scalar's bytes occur inside another's, so a match always lies on scalar boundaries.
#include "zrt/core/concat.h"
#include "zrt/core/vector.h"
#include "zrt/string.h"
#include "zrt/text/number.h"
#include "zrt/text/strings.h"
#include "zrt/text/unicode.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// Steps through a text that may be bad, and looks no further than it goes.
struct Walk {
  bool atEnd() const { return offset == text.Size; }

  // Callers make sure that there is something left to decode. On failure the position stays put,
  // so the reported offset is the start of the bad scalar.
  bool step() {
    Decoded decoded = decodeScalar(text.Data + offset, text.Size - offset);
    if (decoded.status != ZUTF_OK) return failInvalidUnicode(operation, offset);
    scalar = decoded.scalar;
    offset += decoded.length;
    index++;
    return true;
  }

  // Stops early at the end.
  bool skip(size_t count) {
    for (; count > 0 && !atEnd(); count--) {
      if (!step()) return false;
    }
    return true;
  }

  // The count starts from the current position, so this fits only a fresh walk, whose index is 0.
  // The end itself can be reached; a target beyond it is a range error.
  bool reach(size_t target) { return skip(target) && (index == target || fail(ZERR_RANGE)); }

  zstrview text;
  cstr operation;
  // The offset counts bytes and the index scalars. They advance together, so each pair describes
  // one scalar boundary.
  size_t offset = 0, index = 0;
  uint32 scalar = 0;  // The last one stepped over.
};

// From here on texts are valid.

// The first `count` scalars, or all.
string_view leading(string_view text, size_t count) {
  // Continuation bytes are taken without being counted, so the loop stops only before the start of
  // a scalar. For 2 scalars of "aé€" it takes 1 + 2 bytes and stops at the first byte of "€". The
  // text must itself start on a boundary.
  size_t end = 0;
  while (end < text.size() && (isContinuation(text[end]) || count-- > 0)) end++;
  return text.substr(0, end);
}

string_view lastScalar(string_view text) {
  // The text must not be empty, or this wraps. In valid text the walk back ends at a first byte.
  size_t start = text.size() - 1;
  while (isContinuation(text[start])) start--;
  return text.substr(start);
}

// Calls `visit` with the bytes of each scalar, which it may change.
void forEachScalar(string_view text, auto visit) {
  while (!text.empty()) {
    string_view scalar = leading(text, 1);
    // The scalar is removed before the visit because its length is read from its bytes, which the
    // visit may overwrite.
    text.remove_prefix(scalar.size());
    visit(scalar);
  }
}

// A lookup first asks whether each byte of the scalar occurs anywhere in the set, which turns most
// strangers away cheaply. Only longer scalars that pass are looked up whole. The set keeps views
// of the members, so their bytes must stay in place and unchanged while it is used.
class ScalarSet {
 public:
  explicit ScalarSet(zstrview members) : members_(asText(members)), hasByte_(members_) {
    if (members_.size() > kQuicklySearched) sort();
  }

  bool has(string_view scalar) const {
    // For ASCII the byte test is the answer. Longer scalars need the second step: "ã" is C3 A3,
    // and a set of "ñ" (C3 B1) and "£" (C2 A3) has both bytes but not the scalar.
    return std::all_of(scalar.begin(), scalar.end(), std::cref(hasByte_)) &&
           (scalar.size() == 1 || contains(scalar));
  }

 private:
  static constexpr size_t kQuicklySearched = 64;

  // Without memory for it, looking a scalar up just takes longer.
  void sort() {
    IsolateError isolated;
    bool whole = true;
    forEachScalar(members_, [&](string_view scalar) {
      whole = whole && (scalar.size() == 1 || sorted_.push(scalar));
    });
    // A partial list has to go, since a list that is not empty is taken as complete and the
    // members left out would not be found.
    if (!whole) sorted_.clear();
    std::ranges::sort(sorted_);
  }

  bool contains(string_view scalar) const {
    // An empty list means a short set, no memory or only ASCII members. Searching the member bytes
    // gives the right answer in each case.
    return sorted_.empty() ? members_.find(scalar) != ZRT_NPOS
                           : std::ranges::binary_search(sorted_, scalar);
  }

  string_view members_;
  ByteSet hasByte_;
  Vector<string_view> sorted_;  // The members beyond ASCII, if there are many.
};

struct Cut {
  string_view before, range, after;
};

// A negative start counts from the end and a negative count takes all the rest. Positions outside
// the text are moved to its nearest end, so this cannot fail. The three pieces adjoin and together
// make up the text.
Cut cutOut(zstrview view, int64 start, int64 count) {
  string_view text = asText(view);
  size_t first = start;
  if (start < 0) {
    size_t total = countScalars(text);
    // For 3 scalars a start of -2 gives 1. The minimum keeps a start far before the text, even
    // INT64_MIN, at 0 instead of wrapping.
    first = total - std::min(total, magnitudeOf(start));
  }
  string_view before = leading(text, first), rest = text.substr(before.size());
  string_view range = count < 0 ? rest : leading(rest, count);
  return {before, range, rest.substr(range.size())};
}

size_t indexOfMatch(zstrview text, size_t offset) {
  // A match starts on a boundary, so the scalars before it are its index.
  return offset == ZRT_NPOS ? ZRT_NPOS : countScalars({text.Data, offset});
}

size_t find(zstrview text, zstrview part, size_t start, auto findBytes) {
  Walk walk{text, "utf8-find-text"};
  // Both texts are checked in full before the start is turned into a byte offset. A start past the
  // end is a range error even when the part is empty.
  if (!requireUtf8(text, walk.operation) || !requireUtf8(part, "utf8-find-part") ||
      !walk.reach(start)) {
    return ZRT_NPOS;
  }
  return indexOfMatch(text, findBytes(text, part, walk.offset));
}

size_t findLast(zstrview text, zstrview part, auto findBytes) {
  if (!requireUtf8(text, "utf8-rfind-text") || !requireUtf8(part, "utf8-rfind-part")) {
    return ZRT_NPOS;
  }
  return indexOfMatch(text, findBytes(text, part));
}

bool trimSet(zstrview view, zstrview members, Sides sides, zstrview* trimmed) {
  if (!trimmed) return fail(ZERR_ARGUMENT);
  *trimmed = {};
  if (!requireUtf8(view, "utf8-trim-text") || !requireUtf8(members, "utf8-trim-set")) return false;
  ScalarSet set(members);
  string_view text = asText(view), edge;
  while ((sides & kLeft) && !text.empty() && set.has(edge = leading(text, 1))) {
    text.remove_prefix(edge.size());
  }
  // The test for emptiness must come first, as an empty text has no last scalar. If everything is
  // trimmed, the result is an empty view that still points into the text.
  while ((sides & kRight) && !text.empty() && set.has(edge = lastScalar(text))) {
    text.remove_suffix(edge.size());
  }
  *trimmed = strView(text);
  return true;
}

template <class Output>
ResultOf<Output> filter(zstrview text, zstrview members, Output output) {
  // The members are read while the output is being written, so they may not share memory with it.
  // Whether the text may is for the output to decide.
  if (!output.accepts(text) || output.touches(members)) return fail(ZERR_ARGUMENT);
  if (!requireUtf8(text, "utf8-filter-text") || !requireUtf8(members, "utf8-filter-set")) return {};
  ScalarSet set(members);
  size_t length = 0;
  forEachScalar(asText(text),
                [&](string_view scalar) { length += set.has(scalar) ? 0 : scalar.size(); });
  // The first pass has measured the result, and this one writes it. When filtering in place the
  // write position cannot pass the scalar being read, because what is kept is no longer than what
  // was read.
  return output.deliver(length, [&](char* out) {
    forEachScalar(asText(text), [&](string_view scalar) {
      if (!set.has(scalar)) out = put(out, scalar);
    });
  });
}

// Turning each scalar round and then the whole also works in place.
void reverse(string_view text, char* out) {
  char* end = out;
  forEachScalar(text, [&](string_view scalar) {
    // The new end is computed before the old one is handed over as the start. "a€" becomes 61 AC
    // 82 E2 in this loop, and the final reversal makes it E2 82 AC 61, which is "€a".
    char* start = std::exchange(end, put(end, scalar));
    std::reverse(start, end);
  });
  std::reverse(out, end);
}

// The bytes in `count` scalars of the repeated fill.
bool measureFill(string_view fill, size_t count, size_t* size) {
  // The fill must not be empty, or the divisions below have a zero divisor. Three scalars of "€-"
  // are one full period of 4 bytes and a "€" of 3, so 7 bytes.
  size_t period = countScalars(fill);
  return multiplySizes(count / period, fill.size(), size) &&
         addSizes(*size, leading(fill, count % period).size(), size);
}

char* pad(zstrview text, size_t width, zstrview fillView, Sides sides) {
  if (!requireUtf8(text, "utf8-pad-text") || !requireUtf8(fillView, "utf8-pad-fill")) {
    return nullptr;
  }
  string_view fill = fillView.Size ? asText(fillView) : " ";
  // The minimum makes the padding 0 for a text that is already wide enough, instead of wrapping.
  size_t padding = width - std::min(width, countScalars(asText(text)));
  size_t leadingCount = paddingBefore(padding, sides), before, after;
  if (!measureFill(fill, leadingCount, &before) ||
      !measureFill(fill, padding - leadingCount, &after)) {
    return nullptr;
  }
  return surround(asText(text), fill, before, after);
}

}  // namespace

size_t zrtUtf8Offset(zstrview text, size_t index) {
  Walk walk{text, "utf8-offset"};
  return requireViews(text) && walk.reach(index) ? walk.offset : ZRT_NPOS;
}

// An offset inside a scalar is stepped over: for byte 2 of "aé€" the walk goes from 1 to 3 and the
// comparison at the end fails. An offset past the text skips the loop and fails there too.
size_t zrtUtf8Index(zstrview text, size_t offset) {
  if (!requireViews(text)) return ZRT_NPOS;
  Walk walk{text, "utf8-index"};
  while (offset <= text.Size && walk.offset < offset) {
    if (!walk.step()) return ZRT_NPOS;
  }
  return walk.offset == offset ? walk.index : fail(ZERR_RANGE).as(ZRT_NPOS);
}

bool zrtUtf8At(zstrview text, size_t index, uint32* scalar) {
  // The output is checked before it is cleared, because clearing it could otherwise overwrite the
  // text.
  if (!requireViews(text) || !isOutput(scalar, text)) return fail(ZERR_ARGUMENT);
  *scalar = 0;
  Walk walk{text, "utf8-at"};
  if (!walk.skip(index)) return false;
  // Running out of text is a range error, and only a scalar that cannot be decoded counts as bad
  // text.
  if (walk.atEnd()) return fail(ZERR_RANGE);
  if (!walk.step()) return false;
  *scalar = walk.scalar;
  return true;
}

// Start and count are both clamped, so a slice past the end is empty and no error. Only the text
// up to the end of the slice is decoded, unlike the functions below that check all of it.
bool zrtUtf8Slice(zstrview text, size_t start, size_t count, zstrview* slice) {
  if (!requireViews(text) || !isOutput(slice, text)) return fail(ZERR_ARGUMENT);
  *slice = {};
  Walk walk{text, "utf8-slice"};
  if (!walk.skip(start)) return false;
  size_t begin = walk.offset;
  if (!walk.skip(count)) return false;
  *slice = {text.Data + begin, walk.offset - begin};
  return true;
}

bool zrtUtf8Range(zstrview text, int64 start, int64 count, zstrview* range) {
  if (!range) return fail(ZERR_ARGUMENT);
  *range = {};
  if (!requireUtf8(text, "utf8-range")) return false;
  *range = strView(cutOut(text, start, count).range);
  return true;
}

str zrtUtf8Substr(zstrview text, int64 start, int64 count) {
  return requireUtf8(text, "utf8-substr") ? concat({cutOut(text, start, count).range}).release()
                                          : nullptr;
}

str zrtUtf8Remove(zstrview text, int64 start, int64 count) {
  if (!requireUtf8(text, "utf8-remove")) return nullptr;
  Cut cut = cutOut(text, start, count);
  return concat({cut.before, cut.after}).release();
}

str zrtUtf8Insert(zstrview text, int64 position, zstrview part) {
  if (!requireUtf8(text, "utf8-insert-text") || !requireUtf8(part, "utf8-insert-part")) {
    return nullptr;
  }
  // With a count of 0 the text is just split in two. Position -1 is before the last scalar;
  // appending takes a position at or beyond the length.
  Cut cut = cutOut(text, position, 0);
  return concat({cut.before, asText(part), cut.after}).release();
}

size_t zrtUtf8Find(zstrview text, zstrview part, size_t start) {
  return find(text, part, start, zrtStrFind);
}

// Only ASCII letters are folded, so "É" does not match "é".
size_t zrtUtf8CaseFind(zstrview text, zstrview part, size_t start) {
  return find(text, part, start, zrtStrCaseFind);
}

size_t zrtUtf8RFind(zstrview text, zstrview part) { return findLast(text, part, zrtStrRFind); }

size_t zrtUtf8CaseRFind(zstrview text, zstrview part) {
  return findLast(text, part, zrtStrCaseRFind);
}

bool zrtUtf8ContainsAny(zstrview text, zstrview members) {
  if (!requireUtf8(text, "utf8-contains-any-text") ||
      !requireUtf8(members, "utf8-contains-any-set")) {
    return false;
  }
  ScalarSet set(members);
  bool found = false;
  // Once a member is found the rest is walked without further lookups. False can also mean bad
  // input, which only the error tells apart.
  forEachScalar(asText(text), [&](string_view scalar) { found = found || set.has(scalar); });
  return found;
}

bool zrtUtf8TrimLeftSet(zstrview text, zstrview set, zstrview* trimmed) {
  return trimSet(text, set, kLeft, trimmed);
}

bool zrtUtf8TrimRightSet(zstrview text, zstrview set, zstrview* trimmed) {
  return trimSet(text, set, kRight, trimmed);
}

bool zrtUtf8TrimSet(zstrview text, zstrview set, zstrview* trimmed) {
  return trimSet(text, set, kBothSides, trimmed);
}

str zrtUtf8Filter(zstrview text, zstrview set) { return filter(text, set, NewBlock()); }

bool zrtUtf8FilterTo(zstrview text, zstrview set, char* output, size_t capacity, size_t* size) {
  return filter(text, set, CallerBuffer(output, capacity, size));
}

str zrtUtf8Reverse(zstrview text) {
  return requireUtf8(text, "utf8-reverse") ? rewriteNew(text, reverse) : nullptr;
}

bool zrtUtf8ReverseTo(zstrview text, char* output, size_t capacity) {
  return requireUtf8(text, "utf8-reverse") && rewriteTo(text, output, capacity, reverse);
}

str zrtUtf8PadLeft(zstrview text, size_t width, zstrview fill) {
  return pad(text, width, fill, kLeft);
}

str zrtUtf8PadRight(zstrview text, size_t width, zstrview fill) {
  return pad(text, width, fill, kRight);
}

str zrtUtf8PadCenter(zstrview text, size_t width, zstrview fill) {
  return pad(text, width, fill, kBothSides);
}
