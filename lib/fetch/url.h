// Absolute http and https URLs, taken apart as far as a request needs it.
#pragma once

#include <string_view>

#include "zrt/core.h"

namespace zrt::fetch {

// Views of the URL's text.
struct Url {
  bool secure;
  std::string_view host;       // What to dial: an IPv6 address has lost its brackets.
  std::string_view hostField;  // As written, but without the scheme's default port.
  uint16 port;
  std::string_view target;
};

// Sets no error. User information is refused.
[[nodiscard]] bool parseUrl(std::string_view text, bool ipv6Literals, Url& url);
// Decimal digits for 1 to 65535.
[[nodiscard]] bool parsePort(std::string_view text, uint16& port);

}  // namespace zrt::fetch
