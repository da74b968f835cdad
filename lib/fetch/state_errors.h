// The errors of a library that gives all of them one kind, STATE, and tells them apart by their
// code.
#pragma once

#include <string_view>

#include "zrt/core/error.h"

namespace zrt::fetch {

// `constexpr StateErrors kErrors{"zrt.jwt"};`
struct StateErrors : ErrorDomain {
  [[gnu::cold]] Failed refuse(int code, cstr message, const zerror* cause = nullptr) const {
    return zrt::fail(
        {.Kind = ZERR_STATE, .Code = code, .Domain = name, .Message = message, .Cause = cause});
  }
  // After a call that has failed with an error of its own.
  Failed refuseWithCause(int code, cstr message) const {
    return refuse(code, message, zrtGetError());
  }
  // The current error's code, or 0 if that is not one of these.
  int currentCode() const {
    const zerror* error = zrtGetError();
    return error && std::string_view(zrtErrorDomain(error)) == name ? zrtErrorCode(error) : 0;
  }
};

}  // namespace zrt::fetch
