// Matching one pattern as it is parsed.
#include "zrt/core/view.h"
#include "zrt/pattern/syntax.h"

namespace zrt::pattern {
namespace {

using std::string_view;

// Moves past what `written`, with its braces doubled, stands for. Both may run backwards.
bool skip(auto written, auto writtenEnd, auto& at, auto end) {
  // A doubled brace advances `written` by two but `at` by one, and reads the same in both
  // directions.
  for (; written != writtenEnd; written += 1 + isBrace(*written)) {
    if (at == end || *at++ != *written) return false;
  }
  return true;
}

// Takes what the element matches from the front of the text.
bool take(const Element& element, const Separators& separators, string_view& text,
          string_view& captured) {
  if (element.kind == Kind::kTail) {
    // A tail may be empty and takes separators too, so nothing is left after it.
    captured = std::exchange(text, {});
    return true;
  }
  if (element.kind == Kind::kSeparator) {
    return text.starts_with(element.prefix) && (text.remove_prefix(1), true);
  }
  const string_view field = separators.takeField(text);
  auto first = field.begin();
  auto last = field.rbegin();
  // The suffix is compared from the field's end and stops where the prefix ended, so they cannot
  // share bytes: a{x}a does not match the field a.
  if (!skip(element.prefix.begin(), element.prefix.end(), first, field.end()) ||
      !skip(element.suffix.rbegin(), element.suffix.rend(), last, std::reverse_iterator(first))) {
    return false;
  }
  captured = {first, last.base()};
  // A capture needs at least one byte, while a literal must have used up the whole field.
  return captured.empty() != element.captures();
}

}  // namespace
}  // namespace zrt::pattern

using namespace zrt;
using namespace zrt::pattern;

zpatternresult zrtPatternExtractConfig(zstrview pattern, zstrview text,
                                       const zpatternconfig* config, zstrview* captures,
                                       size_t capacity, size_t* count) {
  constexpr Work work{"extract"};
  if (count) *count = 0;
  if (!count || (!captures && capacity) || !isValid(pattern) || !isValid(text)) {
    return refuse().as(ZPATTERN_ERROR);
  }
  Settings settings;
  // analyse stores the number of captures in *count, so a caller whose capacity is too small
  // learns how many it needs.
  if (!settings.read(config, work) || !analyse(asText(pattern), settings, work, count)) {
    return ZPATTERN_ERROR;
  }
  if (capacity < *count) {
    return work.fail(ZPATTERN_ERROR_CAPACITY, "capture output capacity is insufficient")
        .as(ZPATTERN_ERROR);
  }
  Parser parser(asText(pattern), settings.separators);
  std::string_view rest = asText(text), captured;
  for (Element element; parser.next(element);) {
    // Captures already written stay written when a later element fails.
    if (!take(element, settings.separators, rest, captured)) return ZPATTERN_NONE;
    if (element.captures()) *captures++ = strView(captured);
  }
  // Text left over means no match: /a leaves /b of /a/b.
  return rest.empty() ? ZPATTERN_MATCH : ZPATTERN_NONE;
}

zpatternresult zrtPatternExtract(zstrview pattern, zstrview text, zstrview* captures,
                                 size_t capacity, size_t* count) {
  return zrtPatternExtractConfig(pattern, text, &kDefaults, captures, capacity, count);
}
