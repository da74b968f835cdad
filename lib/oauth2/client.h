// What the providers' differences come to.
#pragma once

#include "zoauth2.h"

namespace zrt::oauth2 {

struct Dialect {
  cstr idName, secretName;  // Of the parameters.
  cstr refreshUrl;
};

// RFC 6749's, except for the one provider that departs from it.
Dialect dialectOf(const zoauth2config& config);

}  // namespace zrt::oauth2
