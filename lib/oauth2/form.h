// Names and percent-encoded values, for a query or for the body of a request.
#pragma once

#include "zoauth2.h"
#include "zrt/text/text.h"

namespace zrt::oauth2 {

class Form {
 public:
  // A null value leaves the pair out.
  void add(cstr name, cstr value) {
    if (!value) return;
    Owned<char> encoded(zoauth2UrlEncode(value));
    failed_ |=
        !encoded || !text_.appendFormat("%s%s=%s", text_.empty() ? "" : "&", name, encoded.get());
  }

  // Null, with the current error set, if a pair is missing for want of memory.
  cstr text() const { return failed_ ? nullptr : text_.c_str(); }

 private:
  text::StringBuilder text_;
  bool failed_ = false;
};

}  // namespace zrt::oauth2
