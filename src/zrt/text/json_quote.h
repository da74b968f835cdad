// The runtime's one way of writing a text as a JSON string. A template over the sink, so that a
// writer's own buffering is inlined into it.
#pragma once

#include "zrt/text/unicode.h"
#include "zrt/text/words.h"

namespace zrt::text {

// The optional escapes. They have the values of the ZJSON_WRITE_ESCAPE_ flags.
enum JsonEscapes : uint32 {
  kEscapeSlash = 0x2,
  kEscapeHtml = 0x4,
  kEscapeNonAscii = 0x8,
  kOptionalEscapes = kEscapeSlash | kEscapeHtml | kEscapeNonAscii
};

// Marks what can't stand for itself in any JSON string, and what must be checked as UTF-8.
constexpr uint64 markJsonSpecial(uint64 word) {
  return words::markBelow(word, 0x20) | words::markEqual(word, '"') | words::markEqual(word, '\\') |
         words::markNonAscii(word);
}

// The first quote, backslash, control character or non-ASCII byte from `at` on, or `end`.
inline const char* findJsonSpecial(const char* at, const char* end) {
  return words::findMarked(at, end, [](uint64 word) { return markJsonSpecial(word); });
}

namespace detail {

const char* findJsonEscape(const char* at, const char* end, uint32 escapes);
// Writes the escape of a UTF-16 unit, six bytes at most, and returns its end.
char* putJsonEscape(char* out, uint16 unit);

// Writes a UTF-8 text without the quotes. The first escape is at `next` or later.
bool escapeJson(std::string_view text, const char* next, uint32 escapes, auto& sink) {
  for (const char *run = text.begin(), *end = text.end();; run = next) {
    next = findJsonEscape(next, end, escapes);
    if (next != run && !sink(std::string_view(run, next))) return false;
    if (next == end) return true;

    Decoded decoded = decodeScalar(next, end - next);
    next += decoded.length;
    uint16 units[2];
    for (size_t i = 0, count = encodeScalar(decoded.scalar, units); i < count; i++) {
      char escape[6];
      if (!sink(std::string_view(escape, putJsonEscape(escape, units[i])))) return false;
    }
  }
}

}  // namespace detail

enum class JsonQuote { kDone = 0, kInvalid = 1, kSinkFailed = 2, kOverflow = 3 };

// Passes the quoted text in pieces to `bool sink(std::string_view)`, and sets no error. If the text
// is not UTF-8 nothing is written, and findInvalidUtf8 tells where it goes wrong.
inline JsonQuote quoteJson(std::string_view text, uint32 escapes, auto&& sink) {
  constexpr std::string_view kQuote = "\"";
  const char* special =
      escapes & kOptionalEscapes ? text.begin() : findJsonSpecial(text.begin(), text.end());
  bool plain = special == text.end();
  if (!plain && !isUtf8({special, text.end()})) return JsonQuote::kInvalid;
  bool written =
      sink(kQuote) &&
      (plain ? text.empty() || sink(text) : detail::escapeJson(text, special, escapes, sink)) &&
      sink(kQuote);
  return written ? JsonQuote::kDone : JsonQuote::kSinkFailed;
}

}  // namespace zrt::text
