// How the TLS code fails. The code of an error also decides which alert a session sends.
#pragma once

#include "zrt/core/error.h"
#include "zrt/tls_registry.h"

namespace zrt::tls {

constexpr ErrorDomain kErrors{"zrt.tls"};

// The errors of one operation: `constexpr Operation kParse{"parse-alert"};`
struct Operation {
  cstr name;

  [[gnu::cold]] Failed fail(zerrkind kind, ztlserror code, cstr message) const;
  [[gnu::cold]] Failed failAt(zerrkind kind, ztlserror code, cstr message, size_t offset) const;
  // The call was wrong.
  [[gnu::cold]] Failed failArgument(cstr message) const;
  // The peer was wrong.
  [[gnu::cold]] Failed failProtocol(ztlserror code, cstr message) const;
  [[gnu::cold]] Failed failProtocol(ztlserror code, cstr message, size_t offset) const;

  // The current error becomes the cause and lends its kind; `otherwise` is for when there is none.
  [[gnu::cold]] Failed wrap(ztlserror code, cstr message, zerrkind otherwise = ZERR_INTERNAL) const;
  // The current error becomes the cause, but the kind is this one.
  [[gnu::cold]] Failed wrapAs(zerrkind kind, ztlserror code, cstr message) const;
};

}  // namespace zrt::tls
