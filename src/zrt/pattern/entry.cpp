/*
 * Turns a caller's spec into an entry whose views point at its own copy of the text, and orders
 * elements by how specific they are. Analysis comes first, so the parser runs over a pattern
 * already checked.
 */
#include "zrt/pattern/entry.h"

#include <tuple>

#include "zrt/core/view.h"

namespace zrt::pattern {

bool Entry::read(const zpatternspec& spec, const Settings& settings, Work work) {
  if (!isValid(spec.Pattern)) return refuse();
  if (spec.Flags)
    return work.fail(ZPATTERN_ERROR_CONFIG, "pattern specification flags must be zero");
  size_t captureCount;
  // The source takes Size bytes and the unescaped affixes at most as many again, so pushReserved
  // needs no growth that would leave earlier views dangling.
  if (!analyse(asText(spec.Pattern), settings, work, &captureCount) ||
      !text.reserve(2 * spec.Pattern.Size) || !text.append(asText(spec.Pattern))) {
    return false;
  }
  value = spec.Value;
  priority = spec.Priority;
  source = {text.data(), text.size()};

  auto undouble = [&](std::string_view& written) {
    const char* start = text.end();
    for (size_t i = 0; i < written.size(); i += 1 + isBrace(written[i]))
      text.pushReserved(written[i]);
    written = {start, text.end()};
  };
  Parser parser(source, settings.separators);
  for (Element element; parser.next(element);) {
    undouble(element.prefix);
    undouble(element.suffix);
    if (!elements.push(element)) return false;
  }
  return true;
}

std::strong_ordering compare(const Element& left, const Element& right) {
  auto key = [](const Element& element) {
    const bool isAffix = element.kind == Kind::kAffix;
    const ptrdiff_t prefix = isAffix * element.prefix.size(), suffix = element.suffix.size();
    // Lengths are negated so that longer sorts first: i{n}.png gives -5 and precedes i{n} with -1.
    return std::tuple(element.kind, -(prefix + suffix), -prefix, element.prefix, element.suffix);
  };
  return key(left) <=> key(right);
}

}  // namespace zrt::pattern
