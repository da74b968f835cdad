// The errors of a library that gives all of them one kind, STATE, and tells them apart by their
// code.
#pragma once

#include <string_view>

#include "zrt/core/error.h"

namespace zrt::common {

// `constexpr StateErrors kErrors{"zrt.jwt"};`
struct StateErrors : ErrorDomain {
  Failed fail(int code, cstr message) const {
    return ErrorDomain::fail(ZERR_STATE, code, nullptr, message);
  }
  Failed wrapAs(int code, cstr message) const {
    return ErrorDomain::wrapAs(ZERR_STATE, code, nullptr, message);
  }
  // The current error's code, or 0 if that is not one of these.
  int currentCode() const {
    const zerror* error = zrtGetError();
    return error && std::string_view(zrtErrorDomain(error)) == name ? zrtErrorCode(error) : 0;
  }
};

}  // namespace zrt::common
