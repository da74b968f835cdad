/*
 * Splits a time format into items by taking bytes off the front of the caller's view, one item per
 * call. A malformed spot sets no error here: it comes back as a message in the item's `problem`,
 * so the caller decides how to report it. Callers must stop when the view is empty, because the
 * first byte is taken without a check.
 */
#include "zrt/core/time/placeholder.h"

namespace zrt::calendar {
namespace {

constexpr cstr kNullByte = "time format contains an embedded null byte";

char takeByte(std::string_view& text) {
  char first = text.front();
  text.remove_prefix(1);
  return first;
}

cstr problemOf(char modifier, char letter) {
  auto unlessOneOf = [&](std::string_view letters, cstr problem) {
    return letters.find(letter) == letters.npos ? problem : nullptr;
  };
  // Goes first, because the lists below would report a null byte as an unknown letter.
  if (letter == 0) return kNullByte;
  if (modifier == ':') {
    return unlessOneOf("z", "the colon modifier is only valid for the UTC offset");
  }
  if (modifier == '-') {
    return unlessOneOf("HIMSdem", "the no-padding modifier is only valid for numeric fields");
  }
  return unlessOneOf("YymdeHIMSfjqwAaBbpPFRTz", "time format contains an unknown placeholder");
}

}  // namespace

FormatItem takeItem(std::string_view& format) {
  char first = takeByte(format);
  if (first != '%') return {.literal = first, .problem = first ? nullptr : kNullByte};
  char modifier = format.starts_with('-') || format.starts_with(':') ? takeByte(format) : 0;
  if (format.empty()) return {.problem = "time format ends with an incomplete placeholder"};
  char letter = takeByte(format);
  // "%%" is a literal, but "%-%" goes on to problemOf and fails, since '%' is in none of its
  // lists.
  if (letter == '%' && !modifier) return {.literal = '%'};
  return {.letter = letter, .modifier = modifier, .problem = problemOf(modifier, letter)};
}

}  // namespace zrt::calendar
