// The character classes of RFC 9110 and RFC 3986, and a scanner over them. Nothing here sets an
// error: the exported functions do that, once.
#pragma once

#include <emmintrin.h>

#include <array>
#include <bit>
#include <utility>

#include "zrt/core/ascii.h"
#include "zrt/core/view.h"

namespace zrt::http {

enum CharClass : uint8 {
  kToken = 1,
  kFieldValue = 2,  // Also what may follow a backslash in a quoted string.
  kQuotedText = 4,
  kRegName = 8,  // Unreserved characters and sub-delimiters.
  kPath = 16,
  kQuery = 32,
  kTarget = 64,  // What a request line allows in a target of any form.
  kBrowserPath = 128,
};

inline constexpr std::array<uint8, 256> kCharClasses = [] {
  std::array<uint8, 256> classes{};
  for (int c = 0; c < 256; ++c) {
    auto among = [c](std::string_view set) { return set.find(c) != set.npos; };
    bool value = c == '\t' || (c >= ' ' && c != 0x7F);
    bool regName = ascii::isAlnum(c) || among("-._~!$&'()*+,;=");
    if (ascii::isAlnum(c) || among("!#$%&'*+-.^_`|~")) classes[c] |= kToken;
    if (value) classes[c] |= kFieldValue;
    if (value && !among("\"\\")) classes[c] |= kQuotedText;
    if (value && !among("\t #")) classes[c] |= kTarget;
    if (regName) classes[c] |= kRegName;
    if (regName || among(":@/")) classes[c] |= kPath;
    if (regName || among(":@/[]|^")) classes[c] |= kBrowserPath;
    if (regName || among(":@/?")) classes[c] |= kQuery;
  }
  return classes;
}();

constexpr bool is(CharClass kind, char c) { return kCharClasses[static_cast<uint8>(c)] & kind; }
constexpr bool isOws(char c) { return c == ' ' || c == '\t'; }

constexpr bool allAre(CharClass kind, std::string_view text) {
  return std::all_of(text.begin(), text.end(), [kind](char c) { return is(kind, c); });
}
constexpr bool isToken(std::string_view text) { return !text.empty() && allAre(kToken, text); }
constexpr bool isFieldValue(std::string_view text) { return allAre(kFieldValue, text); }
constexpr bool isTarget(std::string_view text) { return !text.empty() && allAre(kTarget, text); }

constexpr std::string_view trimOws(std::string_view text) {
  while (!text.empty() && isOws(text.front())) text.remove_prefix(1);
  while (!text.empty() && isOws(text.back())) text.remove_suffix(1);
  return text;
}

// ---- Searches that every byte of every head passes, and which so take 16 bytes a step ----

// The first control byte, tabs aside, or `end`. In a well-formed line that is its CR.
inline const char* findControl(const char* next, const char* end) {
  for (; end - next >= 16; next += 16) {
    __m128i chars = _mm_loadu_si128(reinterpret_cast<const __m128i*>(next));
    __m128i low = _mm_cmpeq_epi8(_mm_min_epu8(chars, _mm_set1_epi8(0x1F)), chars);
    __m128i control =
        _mm_or_si128(_mm_andnot_si128(_mm_cmpeq_epi8(chars, _mm_set1_epi8('\t')), low),
                     _mm_cmpeq_epi8(chars, _mm_set1_epi8(0x7F)));
    if (unsigned found = _mm_movemask_epi8(control)) return next + std::countr_zero(found);
  }
  while (next < end && is(kFieldValue, *next)) ++next;
  return next;
}

// The first byte that is no token character, or `end`.
inline const char* skipToken(const char* next, const char* end) {
  while (end - next >= 16) {  // Field names are nearly all letters and hyphens.
    __m128i chars = _mm_loadu_si128(reinterpret_cast<const __m128i*>(next));
    __m128i index = _mm_sub_epi8(_mm_or_si128(chars, _mm_set1_epi8(0x20)), _mm_set1_epi8('a'));
    __m128i common = _mm_or_si128(_mm_cmpeq_epi8(_mm_min_epu8(index, _mm_set1_epi8(25)), index),
                                  _mm_cmpeq_epi8(chars, _mm_set1_epi8('-')));
    int run = std::countr_one(static_cast<unsigned>(_mm_movemask_epi8(common)));
    next += run;
    if (run < 16) break;
  }
  while (next < end && is(kToken, *next)) ++next;
  return next;
}

// A position in a field value. What doesn't match is not taken, and reads as an empty view.
class Scanner {
 public:
  explicit Scanner(std::string_view text, size_t offset = 0) : text_(text), offset_(offset) {}

  size_t offset() const { return offset_; }
  bool atEnd() const { return offset_ == text_.size(); }
  bool at(char c) const { return !atEnd() && text_[offset_] == c; }
  std::string_view rest() const { return text_.substr(offset_); }
  std::string_view since(size_t start) const { return text_.substr(start, offset_ - start); }

  bool take(char c) {
    if (!at(c)) return false;
    ++offset_;
    return true;
  }

  template <class Test>
  std::string_view takeWhile(Test test) {
    size_t start = offset_;
    while (!atEnd() && test(text_[offset_])) ++offset_;
    return since(start);
  }

  void skipOws() { takeWhile(isOws); }

  // Skips white space and takes `separator` if it is next.
  bool takeSeparator(char separator) {
    skipOws();
    return take(separator);
  }

  std::string_view token() {
    return takeWhile([](char c) { return is(kToken, c); });
  }

  // A quoted string, quotes included.
  std::string_view quoted() {
    if (!at('"')) return {};
    for (size_t i = offset_ + 1; i < text_.size(); ++i) {
      if (text_[i] == '"') return since(std::exchange(offset_, i + 1));
      if (text_[i] == '\\' && i + 1 < text_.size()) ++i;
      if (!is(kFieldValue, text_[i])) break;
    }
    return {};
  }

  std::string_view tokenOrQuoted() { return at('"') ? quoted() : token(); }

 private:
  std::string_view text_;
  size_t offset_;
};

}  // namespace zrt::http
