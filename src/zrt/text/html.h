// HTML's entities, for whoever escapes a text piece by piece.
#pragma once

#include <string_view>

#include "zrt/html.h"

namespace zrt::text {

// Empty for a byte that stands for itself.
constexpr std::string_view entityOf(char byte, zhtmlescapemode mode) {
  bool inQuotes = mode == ZHTML_ESCAPE_ATTRIBUTE;
  switch (byte) {
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return "&gt;";
    case '"':
      return inQuotes ? "&quot;" : "";
    case '\'':
      return inQuotes ? "&#39;" : "";
    default:
      return {};
  }
}

}  // namespace zrt::text
