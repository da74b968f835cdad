// Escaping text for HTML.
#include "zrt/text/html.h"

#include "zrt/core/output.h"
#include "zrt/text/unicode.h"

using namespace zrt;
using namespace zrt::text;

namespace {

Failed failEscape(zhtmlerror code, cstr message) {
  return ErrorDomain{"zrt.html"}.fail(ZERR_VALUE, code, "html-escape", message);
}

template <class Output>
ResultOf<Output> escape(zstrview text, zhtmlescapemode mode, Output output) {
  if (!output.accepts(text)) return fail(ZERR_ARGUMENT);
  if (mode != ZHTML_ESCAPE_TEXT && mode != ZHTML_ESCAPE_ATTRIBUTE) {
    return failEscape(ZHTML_ERROR_MODE, "invalid HTML escape mode");
  }
  // The longest entity, &quot;, has six bytes, so below this bound the sum of lengths can't wrap
  // around.
  if (text.Size >= SIZE_MAX / 6) return failSizeOverflow();
  if (!isUtf8(asText(text))) return failEscape(ZHTML_ERROR_UTF8, "HTML text is not valid UTF-8");
  size_t length = 0;
  // A byte without an entity counts as one: "a<b" needs 1 + 4 + 1 = 6 bytes.
  for (char byte : asText(text)) length += std::max<size_t>(entityOf(byte, mode).size(), 1);

  return output.deliver(length, [&](char* out) {
    // Fills the output from its end. No byte gets shorter by escaping, so even if output and text
    // start at the same address, the bytes still to be read aren't overwritten.
    out += length;
    for (size_t i = text.Size; i-- > 0;) {
      if (std::string_view entity = entityOf(text.Data[i], mode); entity.empty()) {
        *--out = text.Data[i];
      } else {
        // copy_backward returns the start of what it wrote, which is where the preceding piece
        // must end.
        out = std::copy_backward(entity.begin(), entity.end(), out);
      }
    }
  });
}

}  // namespace

bool zrtHtmlEscapeSize(zstrview text, zhtmlescapemode mode, size_t* size) {
  return zrtHtmlEscapeWrite(text, mode, nullptr, 0, size);
}

bool zrtHtmlEscapeWrite(zstrview text, zhtmlescapemode mode, char* output, size_t capacity,
                        size_t* size) {
  return escape(text, mode, CallerBuffer(output, capacity, size));
}

str zrtHtmlEscape(zstrview text, zhtmlescapemode mode, size_t* size) {
  return escape(text, mode, NewBlock(size));
}
