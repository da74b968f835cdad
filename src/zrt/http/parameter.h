// Parameter values and weights, for the grammars that contain them.
#pragma once

#include "zrt/http/list.h"

namespace zrt::http {

// A value read byte by byte, with a quoted one's escapes taken off.
struct Unescaper {
  std::string_view rest;
  bool quoted = false;

  bool empty() const { return rest.empty(); }
  char peek() const { return rest[escaped()]; }
  char take() {
    char c = peek();
    rest.remove_prefix(1 + escaped());
    return c;
  }

 private:
  bool escaped() const { return quoted && rest[0] == '\\'; }
};

// The value of a caller's parameter record. ARGUMENT or VALUE says what is wrong; NONE, nothing.
zerrkind parameterValue(const zhttpparam* parameter, Unescaper& value);

// "0.5" as 500.
bool parseQuality(std::string_view text, uint16& quality);

zhttpnext nextWeightedToken(Scanner& scanner, zhttpweightedtoken& item);

}  // namespace zrt::http
