// The library's errors all have one kind, and differ by their code.
#pragma once

#include "zoauth2.h"
#include "zrt/core/error.h"

namespace zrt::oauth2 {

inline constexpr ErrorDomain kErrors{"zrt.oauth2"};

inline Failed refuse(int code, cstr message, const zerror* cause = nullptr) {
  return fail({.Kind = ZERR_STATE,
               .Code = code,
               .Domain = kErrors.name,
               .Message = message,
               .Cause = cause});
}

// After a call that has failed with an error of its own.
inline Failed refuseWithCause(int code, cstr message) {
  return refuse(code, message, zrtGetError());
}

}  // namespace zrt::oauth2
