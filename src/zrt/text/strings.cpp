// Functions that make a new string. Each measures its result first and allocates once.
#include "zrt/text/strings.h"

#include <span>

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/string.h"

using std::string_view;

namespace zrt::text {

// Doubles what it has written, so that a short pattern doesn't mean many small copies.
char* putRepeated(char* out, size_t size, string_view pattern) {
  char* next = put(out, pattern.substr(0, size));
  for (char* end = out + size; next != end;) {
    next = std::copy_n(out, std::min(next - out, end - next), next);
  }
  return next;
}

char* surround(string_view text, string_view fill, size_t before, size_t after) {
  size_t length;
  if (!addSizes(before, after, &length) || !addSizes(length, text.size(), &length)) return nullptr;
  return newText(length, [&](char* out) {
    putRepeated(put(putRepeated(out, before, fill), text), after, fill);
  });
}

namespace {

char* pad(zstrview text, size_t width, zstrview fill, Sides sides) {
  if (!requireViews(text, fill)) return nullptr;
  size_t padding = width - std::min(width, text.Size), before = paddingBefore(padding, sides);
  return surround(asText(text), fill.Size ? asText(fill) : " ", before, padding - before);
}

char* splice(zstrview text, size_t position, size_t removed, zstrview inserted) {
  if (!requireViews(text, inserted)) return nullptr;
  string_view head = asText(text).substr(0, position), tail = asText(text).substr(head.size());
  return concat({head, asText(inserted), tail.substr(std::min(removed, tail.size()))}).release();
}

void reverse(string_view text, char* out) { std::reverse(out, put(out, text)); }

template <char (*Convert)(char)>
void convert(string_view text, char* out) {
  for (char byte : text) *out++ = Convert(byte);
}

template <class Output>
ResultOf<Output> filter(zstrview text, zstrview set, Output output) {
  if (!output.accepts(text) || !isValid(set)) return fail(ZERR_ARGUMENT);
  ByteSet drops(asText(set));
  const char *begin = text.Data, *end = begin + text.Size;
  return output.deliver(text.Size - std::count_if(begin, end, drops),
                        [&](char* out) { std::remove_copy_if(begin, end, out, drops); });
}

}  // namespace
}  // namespace zrt::text

using namespace zrt;
using namespace zrt::text;

str zrtStrDup(cstr text) { return zrtStrDupView(zrtStrView(text)); }
str zrtStrDupN(cstr text, size_t size) { return zrtStrDupView({text, size}); }
str zrtStrDupView(zstrview text) {
  return rewriteNew(text, [](string_view from, char* out) { put(out, from); });
}

str zrtStrConcat(zstrview left, zstrview right) {
  return requireViews(left, right) ? concat({asText(left), asText(right)}).release() : nullptr;
}

str zrtStrJoin(zstrview separator, const zstrview* items, size_t count) {
  if (!items && count) return fail(ZERR_ARGUMENT);
  size_t length;
  if (!requireViews(separator) || !multiplySizes(separator.Size, count ? count - 1 : 0, &length)) {
    return nullptr;
  }
  for (zstrview item : std::span(items, count)) {
    if (!requireViews(item) || !addSizes(length, item.Size, &length)) return nullptr;
  }
  return newText(length, [&](char* out) {
    for (size_t i = 0; i < count; i++) {
      if (i > 0) out = put(out, asText(separator));
      out = put(out, asText(items[i]));
    }
  });
}

str zrtStrRepeat(zstrview text, size_t count) {
  size_t length;
  if (!requireViews(text) || !multiplySizes(text.Size, count, &length)) return nullptr;
  return newText(length, [&](char* out) { putRepeated(out, length, asText(text)); });
}

str zrtStrReplace(zstrview text, zstrview part, zstrview replacement) {
  if (!requireViews(text, part, replacement)) return nullptr;
  size_t count = zrtStrCount(text, part), length;
  if (!multiplySizes(count, replacement.Size, &length) ||
      !addSizes(length, text.Size - count * part.Size, &length)) {
    return nullptr;
  }
  return newText(length, [&](char* out) {
    for (zstrview before; count > 0; count--) {
      zrtStrCut(text, part, &before, &text);
      out = put(put(out, asText(before)), asText(replacement));
    }
    put(out, asText(text));
  });
}

str zrtStrInsert(zstrview text, size_t position, zstrview part) {
  return splice(text, position, 0, part);
}

str zrtStrRemove(zstrview text, size_t position, size_t count) {
  return splice(text, position, count, {});
}

str zrtStrReverseBytes(zstrview text) { return rewriteNew(text, reverse); }
str zrtStrLower(zstrview text) { return rewriteNew(text, convert<ascii::toLower>); }
str zrtStrUpper(zstrview text) { return rewriteNew(text, convert<ascii::toUpper>); }
str zrtStrFilter(zstrview text, zstrview set) { return filter(text, set, NewBlock()); }

str zrtStrPadLeft(zstrview text, size_t width, zstrview fill) {
  return pad(text, width, fill, kLeft);
}

str zrtStrPadRight(zstrview text, size_t width, zstrview fill) {
  return pad(text, width, fill, kRight);
}

str zrtStrPadCenter(zstrview text, size_t width, zstrview fill) {
  return pad(text, width, fill, kBothSides);
}

bool zrtStrReverseBytesTo(zstrview text, char* output, size_t capacity) {
  return rewriteTo(text, output, capacity, reverse);
}

bool zrtStrLowerTo(zstrview text, char* output, size_t capacity) {
  return rewriteTo(text, output, capacity, convert<ascii::toLower>);
}

bool zrtStrUpperTo(zstrview text, char* output, size_t capacity) {
  return rewriteTo(text, output, capacity, convert<ascii::toUpper>);
}

bool zrtStrFilterTo(zstrview text, zstrview set, char* output, size_t capacity, size_t* size) {
  if (!isOutput(size, set)) return fail(ZERR_ARGUMENT);
  return filter(text, set, CallerBuffer(output, capacity, size));
}
