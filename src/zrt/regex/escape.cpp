// Turning a text into the pattern that matches it.
#include "zrt/core/output.h"
#include "zrt/regex/error.h"

namespace zrt::regex {
namespace {

bool isSpecial(char byte) {
  constexpr std::string_view kSpecial = "$()*+.?[\\]^{|}";
  return kSpecial.find(byte) != kSpecial.npos;
}

// Each special byte takes one byte more, for its backslash, so "a.b" needs 4.
size_t escapedSize(zstrview text) {
  return text.Size + std::ranges::count_if(asText(text), isSpecial);
}

// From back to front, so that it works in place.
void escapeUpTo(zstrview text, char* end) {
  // In place, `end` leads `i` by the number of special bytes still to come, so no byte is
  // overwritten before it is read. For "a.b" this writes b at 3, the dot at 2, its backslash at 1
  // and a at 0.
  for (size_t i = text.Size; i-- > 0;) {
    if (isSpecial(*--end = text.Data[i])) *--end = '\\';
  }
}

}  // namespace
}  // namespace zrt::regex

using namespace zrt;
using namespace zrt::regex;

bool zrtRegexEscapeWrite(zstrview text, char* output, size_t capacity, size_t* size) {
  CallerBuffer buffer(output, capacity, size);
  if (!buffer.accepts(text)) return refuse();
  const size_t length = escapedSize(text);
  {
    IsolateError isolated;
    if (buffer.deliver(length, [&](char* out) { escapeUpTo(text, out + length); })) return true;
  }
  // The buffer needs one byte beyond the escaped length, so 31 escaped bytes do not fit a capacity
  // of 31.
  return capacity <= length ? failRange() : refuse();
}

bool zrtRegexEscapeSize(zstrview text, size_t* size) {
  return zrtRegexEscapeWrite(text, nullptr, 0, size);
}

str zrtRegexEscape(zstrview text, size_t* size) {
  NewBlock block(size);
  if (!block.accepts(text)) return refuse();
  const size_t length = escapedSize(text);
  return block.deliver(length, [&](char* out) { escapeUpTo(text, out + length); });
}
