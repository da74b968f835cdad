// One request through the client's transport, whoever wrote that.
#pragma once

#include <string_view>

#include "zoauth2.h"
#include "zrt/core/owned.h"

namespace zrt::oauth2 {

struct Answer {
  bool succeeded() const { return status >= 200 && status < 300; }
  std::string_view text() const { return body ? body.get() : ""; }

  int status = 0;
  Owned<char> body;
};

// A POST of `form`, or without one a GET. True for an answer of any status.
[[nodiscard]] bool request(const zoauth2config& config, cstr url, cstr form, cstr authorization,
                           Answer& answer);

}  // namespace zrt::oauth2
