// What the functions on strings share, whether they count bytes or scalars.
#pragma once

#include <bitset>

#include "zrt/core/format.h"
#include "zrt/core/output.h"
#include "zrt/string.h"

namespace zrt::text {

inline constexpr ErrorDomain kStringErrors{"zrt.string"};

constexpr zerrordesc formatError(cstr message) {
  return {ZERR_VALUE, ZSTR_ERROR_FORMAT, 0, kStringErrors.name, "format", message};
}

// For the formats of strings and of log messages.
inline constexpr FormatErrors kFormatErrors = {
    formatError("%n is not allowed by the safe string formatter"),
    formatError("invalid string format"),
    formatError("string format result changed while writing")};

// Whether each view has data or is empty. If not, the ARGUMENT error is set.
bool requireViews(auto... views) {
  return ((views.Data || views.Size == 0) && ...) || fail(ZERR_ARGUMENT);
}

class ByteSet {
 public:
  explicit ByteSet(std::string_view members) {
    for (uint8 byte : members) bits_[byte] = true;
  }
  bool operator()(char byte) const { return bits_[static_cast<uint8>(byte)]; }

 private:
  std::bitset<256> bits_;
};

// The ends of a text that trimming or padding works on.
enum Sides { kLeft = 1, kRight = 2, kBothSides = kLeft | kRight };

std::string_view trim(std::string_view text, Sides sides, auto drops) {
  while ((sides & kLeft) && !text.empty() && drops(text.front())) text.remove_prefix(1);
  while ((sides & kRight) && !text.empty() && drops(text.back())) text.remove_suffix(1);
  return text;
}

// How much of a padding goes before the text.
constexpr size_t paddingBefore(size_t padding, Sides sides) {
  return sides == kLeft ? padding : sides == kRight ? 0 : padding / 2;
}

// Fills `size` bytes with repetitions of a pattern that is not empty, and returns their end.
char* putRepeated(char* out, size_t size, std::string_view pattern);

// A new string: the text between `before` and `after` bytes of the repeated fill.
char* surround(std::string_view text, std::string_view fill, size_t before, size_t after);

// Writes a text of the input's length into a caller's buffer that can't be left out.
bool rewriteTo(zstrview text, char* output, size_t capacity, auto write) {
  size_t size;
  CallerBuffer buffer(output, capacity, &size);
  if (!output || !buffer.accepts(text)) return fail(ZERR_ARGUMENT);
  return buffer.deliver(text.Size, [&](char* out) { write(asText(text), out); });
}

char* rewriteNew(zstrview text, auto write, Site site = {}) {
  auto fill = [&](char* out) { write(asText(text), out); };
  return requireViews(text) ? newText(text.Size, fill, site) : nullptr;
}

}  // namespace zrt::text
