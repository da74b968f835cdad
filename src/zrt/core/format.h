// The safe formatter as the runtime's modules use it.
#pragma once

#include <cstdarg>
#include <string_view>

#include "zrt/core/error.h"

namespace zrt {

// The errors that a module reports for a bad format.
struct FormatErrors {
  zerrordesc writesBack;  // It holds %n.
  zerrordesc invalid;
  zerrordesc changed;  // A second pass gave another length.
};

// A formatted text: inside this object while it is short, else on the heap. It is a copy, so the
// arguments may point into wherever the text will go.
class FormattedText {
 public:
  // False with the current error set; a null format is the ARGUMENT error. `arguments` is copied,
  // not consumed.
  [[nodiscard]] bool format(cstr format, va_list arguments, const FormatErrors& errors);

  // A zero byte follows it.
  std::string_view text() const { return {large_ ? large_.get() : small_, size_}; }
  // The text as a heap block of its own, or null.
  char* take();

 private:
  char small_[512];
  Owned<char> large_;
  size_t size_ = 0;
};

}  // namespace zrt
