// A pattern that is ready to be compiled.
#pragma once

#include <compare>

#include "zrt/core/vector.h"
#include "zrt/pattern/syntax.h"

namespace zrt::pattern {

struct Entry {
  [[nodiscard]] bool read(const zpatternspec& spec, const Settings& settings, Work work);

  zpatternid id = 0;
  ptr value = nullptr;
  int32 priority = 0;
  std::string_view source;
  Vector<Element> elements;  // Their braces are single, and their names lie in `source`.
  Vector<char> text;         // What the views show.
};

constexpr zpatternid makeId(uint32 generation, size_t slot) {
  return uint64{generation} << 32 | (slot + 1);
}

// The more specific comes first. Elements that are equal match the same texts.
std::strong_ordering compare(const Element& left, const Element& right);

}  // namespace zrt::pattern
