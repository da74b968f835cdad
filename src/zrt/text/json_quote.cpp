// Which characters a JSON string escapes, and how.
#include "zrt/text/json_quote.h"

#include "zrt/codec.h"
#include "zrt/core/ascii.h"
#include "zrt/core/output.h"

namespace zrt::text::detail {

// Several marks are gathered from one word at a time. The first three conditions hold whatever
// `escapes` says, because JSON forbids those characters to stand bare in a string.
const char* findJsonEscape(const char* at, const char* end, uint32 escapes) {
  using namespace words;
  return findMarked(at, end, [escapes](uint64 word) {
    uint64 marks = markBelow(word, 0x20) | markEqual(word, '"') | markEqual(word, '\\');
    if (escapes & kEscapeSlash) marks |= markEqual(word, '/');
    if (escapes & kEscapeHtml) {
      marks |= markEqual(word, '<') | markEqual(word, '>') | markEqual(word, '&');
    }
    return escapes & kEscapeNonAscii ? marks | markNonAscii(word) : marks;
  });
}

// The two tables below go together by index: a newline is at index 2 of the first and gets the "n"
// at index 2 of the second. New entries must be added to both.
char* putJsonEscape(char* out, uint16 unit) {
  constexpr std::string_view kCharacters = "\"\\\n\t\r/\b\f", kLetters = "\"\\ntr/bf";
  *out++ = '\\';
  for (size_t i = 0; i < kCharacters.size(); i++) {
    if (unit == kCharacters[i]) return put(out, kLetters.substr(i, 1));
  }
  *out++ = 'u';
  // Takes four bits at a time from the top, so 0x1F becomes 001F.
  for (int shift : {12, 8, 4, 0}) *out++ = ascii::kUpperHexDigits[(unit >> shift) & 0xF];
  return out;
}

}  // namespace zrt::text::detail

using namespace zrt;
using namespace zrt::text;

int zrtJsonQuoteCore(zstrview text, uint32 options, zjsonquotesink sink, ptr context, size_t* count,
                     size_t* errorOffset) {
  setOptional(count, 0);
  setOptional(errorOffset, 0);
  if (!isValid(text) || !sink) return static_cast<int>(JsonQuote::kInvalid);

  size_t total = 0;
  bool overflow = false;
  JsonQuote result = quoteJson(asText(text), options, [&](std::string_view piece) {
    // Checked before the sink sees the piece, so `total` can't wrap and counts accepted pieces
    // only.
    overflow = piece.size() > SIZE_MAX - total;
    if (overflow || !sink(piece.data(), piece.size(), context)) return false;
    total += piece.size();
    return true;
  });
  setOptional(count, total);
  if (result == JsonQuote::kInvalid) setOptional(errorOffset, findInvalidUtf8(asText(text)));
  // A refusal because of overflow reaches quoteJson as a failed sink, so the real reason is put
  // back here.
  return static_cast<int>(overflow ? JsonQuote::kOverflow : result);
}
