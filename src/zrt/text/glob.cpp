// Wildcard matching over scalars. The pattern is read as it stands, once to find its mistakes and
// then while matching. Only the last star is remembered: what an earlier one could still swallow,
// the last can too. So the cost is at most the product of the two lengths.
#include <optional>

#include "zrt/core/ascii.h"
#include "zrt/string.h"
#include "zrt/text/strings.h"
#include "zrt/text/unicode.h"

using namespace zrt;
using namespace zrt::text;
using std::string_view;

namespace {

// A place in a UTF-8 pattern.
class Cursor {
 public:
  Cursor(string_view pattern, bool foldsCase) : pattern_(pattern), foldsCase_(foldsCase) {}

  bool atEnd() const { return at_ == pattern_.size(); }
  bool isMalformed() const { return mistake_; }
  Failed report() const {
    return kStringErrors.failAt(ZERR_VALUE, ZSTR_ERROR_PATTERN, "glob", mistake_, mistakeAt_);
  }

  bool skipStars() {
    size_t before = at_;
    while (skip('*')) {
    }
    return at_ != before;
  }

  // Steps over a token other than a star, and tells whether it matches the scalar.
  bool match(uint32 scalar) {
    if (skip('?')) return true;
    return skip('[') ? matchClass(scalar) : fold(literal()) == fold(scalar);
  }

 private:
  bool matchClass(uint32 scalar) {
    size_t opening = at_ - 1;
    bool negated = skip('!') || skip('^'), found = false;
    do {
      if (atEnd()) return note("glob character class is not closed", opening);
      uint32 first = literal(), last = first;
      if (string_view next = pattern_.substr(at_, 2);
          next.size() == 2 && next[0] == '-' && next[1] != ']') {
        size_t dash = at_++;
        last = literal();
        if (first > last) return note("glob character range is reversed", dash);
      }
      found |= (first <= scalar && scalar <= last) ||
               (fold(first) <= fold(scalar) && fold(scalar) <= fold(last));
    } while (!skip(']'));
    return found != negated;
  }

  uint32 literal() {
    if (skip('\\') && atEnd()) note("incomplete glob escape", at_ - 1);
    Decoded decoded = decodeScalar(pattern_.substr(at_));
    at_ += decoded.length;
    return decoded.scalar;
  }

  bool skip(char expected) {
    bool found = !atEnd() && pattern_[at_] == expected;
    at_ += found;
    return found;
  }

  uint32 fold(uint32 scalar) const {
    return foldsCase_ && ascii::isUpper(scalar) ? ascii::toLower(scalar) : scalar;
  }

  // Keeps the first mistake.
  bool note(cstr mistake, size_t offset) {
    if (mistake_) return false;
    mistake_ = mistake;
    mistakeAt_ = offset;
    return false;
  }

  string_view pattern_;
  bool foldsCase_;
  size_t at_ = 0;
  cstr mistake_ = nullptr;
  size_t mistakeAt_ = 0;
};

bool checkPattern(Cursor pattern) {
  for (pattern.skipStars(); !pattern.atEnd(); pattern.skipStars()) {
    pattern.match(0);
    if (pattern.isMalformed()) return pattern.report();
  }
  return true;
}

bool matches(string_view text, Cursor pattern) {
  std::optional<Cursor> behindStar;
  string_view unswallowed;
  for (;;) {
    if (pattern.skipStars()) {
      behindStar = pattern;
      unswallowed = text;
    }
    if (text.empty()) return pattern.atEnd();
    Decoded next = decodeScalar(text);
    if (!pattern.atEnd() && pattern.match(next.scalar)) {
      text.remove_prefix(next.length);
    } else if (behindStar) {
      pattern = *behindStar;
      unswallowed.remove_prefix(decodeScalar(unswallowed).length);
      text = unswallowed;
    } else {
      return false;
    }
  }
}

}  // namespace

bool zrtStrGlob(zstrview text, zstrview pattern, uint32 flags) {
  if ((flags & ~ZSTR_GLOB_CASE_ASCII) || !requireViews(text, pattern)) return fail(ZERR_ARGUMENT);
  Cursor start(asText(pattern), flags & ZSTR_GLOB_CASE_ASCII);
  return requireUtf8(text, "string-glob-text") && requireUtf8(pattern, "string-glob-pattern") &&
         checkPattern(start) && matches(asText(text), start);
}
