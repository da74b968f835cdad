/*
 * Turns values into text and hands it to a string buffer or a writer callback under one byte
 * limit. writeValue checks the value against what the node asks for and picks a form by type. Text
 * and formatted values pass through writeEscaped, which feeds pieces to write, and write falls
 * back to writeSlowly when a callback is set or the piece may not fit. What is left of the limit
 * is kept in room_, which shrinks as pieces are written and is never refilled.
 */
#include "zrt/template/output.h"

#include <charconv>
#include <cmath>

#include "zrt/core/callback.h"
#include "zrt/number.h"
#include "zrt/text/html.h"
#include "zrt/text/words.h"
#include "zrt/time.h"

namespace zrt::templates {
namespace {

// & and ', and < and >, differ in one bit each.
constexpr auto markSpecial = [](uint64 word) {
  using namespace text::words;
  // Setting the differing bit folds each pair into one byte: 0x26 | 0x01 is 0x27, and 0x3C | 0x02
  // is 0x3E. Two comparisons thus find four characters, and the double quote needs a third.
  return markEqual(word | repeated('&' ^ '\''), '\'') | markEqual(word | repeated('<' ^ '>'), '>') |
         markEqual(word, '"');
};

// JSON and SQLite have a price that happens to be whole as an integer, and no integer format has
// one of these characters. A larger number stays an integer, since a double might round it.
bool isFormattedAsFloat(const Operand& number, string_view format) {
  return number.type == ZVALUE_FLOAT ||
         (std::fabs(number.exactly()) <= 0x1p53 && format.find_first_of(".fFeEgG%") != format.npos);
}

}  // namespace

bool Output::checkRoom(const Node& node, size_t size) const {
  return size <= room_ ||
         scope_.source().failLimit("render", "template output byte limit exceeded", node.source);
}

bool Output::writeSlowly(const Node& node, string_view piece) {
  if (!checkRoom(node, piece.size())) return false;
  room_ -= piece.size();
  if (!procedure_) return zrtStrBufAppend(static_cast<zstrbuf*>(data_), strView(piece));
  return runCallback([&] { return procedure_(data_, strView(piece)); },
                     [&] {
                       scope_.source().fail(ZERR_IO, ZTEMPLATE_ERROR_WRITE, "write",
                                            "template writer rejected output", node.source);
                     });
}

bool Output::writeEscaped(const Node& node, string_view text) {
  if (!(scope_.config.Flags & ZTEMPLATE_ESCAPE_HTML_TEXT)) return write(node, text);
  // For a<b this writes a, the entity for <, then b. The limit therefore counts escaped bytes, and
  // pieces already written stay written if a later one fails.
  for (const char *run = text.begin(), *end = text.end(); run != end;) {
    const char* special = text::words::findMarked(run, end, markSpecial);
    if (special != run && !write(node, {run, special})) return false;
    if (special == end) break;
    if (!write(node, text::entityOf(*special, ZHTML_ESCAPE_ATTRIBUTE))) return false;
    run = special + 1;
  }
  return true;
}

// `format(buffer, capacity)` is like snprintf, and returns SIZE_MAX for a failure.
bool Output::writeFormatted(const Node& node, cstr operation, cstr complaint, auto format) {
  char near[128];
  const size_t size = format(near, sizeof near);
  if (size == SIZE_MAX)
    return scope_.source().wrap(ZTEMPLATE_ERROR_FORMAT, operation, complaint, node.source);
  // Tested before allocating, so an oversized result costs no memory. Escaping can lengthen the
  // text, so the writes check again.
  if (!checkRoom(node, size)) return false;
  // A length of 127 still leaves a byte for the terminator; from 128 on the text is formatted
  // again on the heap.
  if (size < sizeof near) return writeEscaped(node, {near, size});
  Owned<char> far(static_cast<char*>(zrtMalloc(size + 1)));
  return far && writeEscaped(node, {far.get(), format(far.get(), size + 1)});
}

bool Output::writeNumber(const Node& node, const Operand& number) {
  // The longest int64, -9223372036854775808, takes exactly 20 characters, and to_chars adds no
  // terminator. Digits and a sign need no escaping, so they go straight to write.
  if (number.type == ZVALUE_INT && node.text.empty()) {
    char digits[20];
    return write(node, {digits, std::to_chars(digits, std::end(digits), int64(number.bits)).ptr});
  }
  const bool isFloat = isFormattedAsFloat(number, node.text);
  auto formatTo = [&, format = strView(node.text)](char* out, size_t capacity, size_t* size) {
    if (isFloat) return zrtNumFormatTo(number.exactly(), format, out, capacity, size);
    if (number.type == ZVALUE_INT) return zrtIntFormatTo(number.bits, format, out, capacity, size);
    return zrtUIntFormatTo(number.bits, format, out, capacity, size);
  };
  return writeFormatted(node, "format-number", "failed to format a template number",
                        [&](char* out, size_t capacity) {
                          // A formatter that fails without setting the size leaves SIZE_MAX here,
                          // which writeFormatted takes as a real failure rather than a short
                          // buffer.
                          size_t size = SIZE_MAX;
                          FreshError error;
                          if (!formatTo(out, capacity, &size) && size != SIZE_MAX)
                            zrtClearError();  // Only too long.
                          return size;
                        });
}

bool Output::writeTime(const Node& node, ztime time) {
  return writeFormatted(
      node, "format-time", "failed to format a template time", [&](char* out, size_t capacity) {
        return node.text.empty() ? zrtTimeWriteRFC3339(out, capacity, time, 0)
                                 : zrtTimeWrite(out, capacity, time, 0, strView(node.text));
      });
}

bool Output::writeValue(const Node& node, const Operand& value) {
  const Source& source = scope_.source();
  if (node.output == ZTEMPLATE_OUTPUT_NUMBER && !value.isNumber()) {
    return source.failType("render-number", "template number output requires an integer or float",
                           node.source);
  }
  if (node.output == ZTEMPLATE_OUTPUT_TIME && value.type != ZVALUE_TIME) {
    return source.failType("render-time", "template time output requires a time value",
                           node.source);
  }
  if (value.isText()) return writeEscaped(node, value.text);
  if (value.isNumber()) return writeNumber(node, value);
  if (value.type == ZVALUE_TIME) return writeTime(node, value.bits);
  if (value.type == ZVALUE_BOOL) return write(node, value.bits ? "true" : "false");
  // Null writes nothing and succeeds, but only where the number and time checks above let it
  // through.
  return value.type == ZVALUE_NULL ||
         source.failType("render-text", "template text output requires a scalar value",
                         node.source);
}

}  // namespace zrt::templates
