// As much XML as Route 53 needs, whose answers have neither attributes on the elements that matter
// nor comments.
#pragma once

#include "acme/common.h"

namespace zrt::acme::xml {

// What the first element of that name holds, with `text` moved behind it. Without one the result is
// empty and has null as its data.
std::string_view takeElement(std::string_view& text, std::string_view name);
inline std::string_view element(std::string_view text, std::string_view name) {
  return takeElement(text, name);
}

void appendEscaped(StringBuilder& out, std::string_view text);
// False for a reference that it doesn't know.
[[nodiscard]] bool appendUnescaped(StringBuilder& out, std::string_view text);

}  // namespace zrt::acme::xml
