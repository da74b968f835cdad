// Joining texts into one on the runtime's heap.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "zrt/core/checked.h"

namespace zrt {

// Zero-terminated, or null with the current error set: `concat({directory, "/", name})`.
inline Owned<char> concat(std::initializer_list<std::string_view> texts, Site site = {}) {
  size_t size = 1;
  for (std::string_view text : texts) {
    if (!addSizes(size, text.size(), &size)) return nullptr;
  }
  Owned<char> result(static_cast<char*>(zrtMallocAt(size, site.file, site.line)));
  if (char* end = result.get()) {
    for (std::string_view text : texts) end = std::copy(text.begin(), text.end(), end);
    *end = '\0';
  }
  return result;
}

}  // namespace zrt
