// Why reading a configuration or assembling a server failed, in one line for the console.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "zrt/core/error.h"

namespace cvn {

class Problem {
 public:
  // `return problem.set("field '%s' required", name);` What doesn't fit is cut off.
  [[gnu::format(printf, 2, 3)]] zrt::Failed set(cstr format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text_, sizeof text_, format, arguments);
    va_end(arguments);
    return {};
  }
  // Says more, behind what is said already.
  [[gnu::format(printf, 2, 3)]] zrt::Failed add(cstr format, ...) {
    size_t size = std::strlen(text_);
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text_ + size, sizeof text_ - size, format, arguments);
    va_end(arguments);
    return {};
  }
  // Adds whose mistake it is, unless that is unknown or said already.
  zrt::Failed inServer(cstr name) {
    if (name && *name && !std::strstr(text_, "server '")) return add(" (server '%s')", name);
    return {};
  }
  zrt::Failed outOfMemory() { return set("out of memory"); }

  cstr text() const { return text_; }

 private:
  char text_[512] = "";
};

// An error's message, and in brackets what a person needs to act on it: the system's
// reason, or the place in a JSON text.
Problem describeError(const zerror* error = zrtGetError());

}  // namespace cvn
