// Object identifiers to and from dotted text. The first two arcs share one number, 40 * a + b.
#include "zrt/x509/oid.h"

#include <charconv>

#include "zrt/core/error.h"
#include "zrt/core/vector.h"

using namespace zrt;
using namespace zrt::x509;

namespace {

// Takes a decimal arc, and the dot if another arc follows.
bool takeDecimal(std::string_view& text, uint64& arc) {
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), arc);
  size_t digits = end - text.data();
  // from_chars consumes every digit even when the value overflows, so the spelling is judged
  // before the range. "0" passes and "01" doesn't. Empty text, a sign or a space yields no digits,
  // which is also how a lone "1" is refused when the second arc is taken.
  if (digits == 0 || (digits > 1 && text[0] == '0')) return fail(ZERR_ARGUMENT);
  if (error != std::errc()) return fail(ZERR_RANGE);
  text.remove_prefix(digits);
  if (text.empty()) return true;
  if (text[0] != '.' || text.size() == 1) return fail(ZERR_ARGUMENT);
  text.remove_prefix(1);
  return true;
}

// Needs at least one byte, since the first is read unchecked. A leading 0x80 would add only zero
// bits, so padded forms are refused.
bool takeBase128(ByteSpan& content, uint64& number) {
  if (content[0] == 0x80) return fail(ZERR_ARGUMENT);
  for (number = 0; !content.empty();) {
    // Tested before the shift, which would push the top seven bits out.
    if (number > UINT64_MAX >> 7) return fail(ZERR_RANGE);
    uint8 byte = content[0];
    content = content.subspan(1);
    number = number << 7 | (byte & 0x7F);
    if (byte < 0x80) return true;
  }
  return fail(ZERR_ARGUMENT);
}

bool appendBase128(Vector<uint8>& content, uint64 number) {
  uint8 digits[kMaxBase128Size];
  return content.append({digits, putBase128(digits, number)});
}

bool appendArc(Vector<char>& text, uint64 arc) {
  char digits[20];
  return (text.empty() || text.push('.')) &&
         text.append({digits, std::to_chars(digits, std::end(digits), arc).ptr});
}

}  // namespace

bool zrtDerOidEncode(zstrview view, zbuffer* buffer) {
  if (!isValid(view) || !buffer) return fail(ZERR_ARGUMENT);
  std::string_view text = asText(view);
  uint64 first, arc;
  if (!takeDecimal(text, first) || !takeDecimal(text, arc)) return false;
  // Below 2 the second arc ends at 39, which keeps the shared number unambiguous. Under 2 the
  // bound keeps 80 + arc from overflowing.
  if (first > 2 || arc > (first < 2 ? 39 : UINT64_MAX - 80)) return fail(ZERR_ARGUMENT);
  Vector<uint8> content;
  if (!appendBase128(content, 40 * first + arc)) return false;
  while (!text.empty()) {
    if (!takeDecimal(text, arc) || !appendBase128(content, arc)) return false;
  }
  // Reached only when each arc was good, so a refused text adds nothing to the buffer.
  return zrtBufferAppend(buffer, {content.data(), content.size()});
}

bool zrtDerOidDecode(zbytesview view, zbuffer* buffer) {
  if (!hasBytes(view) || !buffer) return fail(ZERR_ARGUMENT);
  ByteSpan content = asSpan(view);
  uint64 number;
  if (!takeBase128(content, number)) return false;
  // The cap gives 2 all numbers from 80 up: 42 is 1.2, and 1079 is 2.999 rather than 26.39.
  uint64 first = std::min<uint64>(number / 40, 2);
  Vector<char> text;
  if (!appendArc(text, first) || !appendArc(text, number - 40 * first)) return false;
  while (!content.empty()) {
    if (!takeBase128(content, number) || !appendArc(text, number)) return false;
  }
  return zrtBufferAppend(buffer, bytesView(std::string_view(text.data(), text.size())));
}
