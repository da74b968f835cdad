/*
 * Turns the failures of one named operation into errors of the TLS domain. The short forms for
 * argument and protocol errors settle the kind and go through the general ones, while the wrapping
 * forms keep an earlier failure as the cause.
 */
#include "zrt/tls/error.h"

namespace zrt::tls {

Failed Operation::fail(zerrkind kind, ztlserror code, cstr message) const {
  return kErrors.fail(kind, code, name, message);
}

Failed Operation::failAt(zerrkind kind, ztlserror code, cstr message, size_t offset) const {
  return kErrors.failAt(kind, code, name, message, offset);
}

Failed Operation::failArgument(cstr message) const {
  return fail(ZERR_ARGUMENT, ZTLS_ERROR_ARGUMENT, message);
}

Failed Operation::failProtocol(ztlserror code, cstr message) const {
  return fail(ZERR_PROTOCOL, code, message);
}

Failed Operation::failProtocol(ztlserror code, cstr message, size_t offset) const {
  return failAt(ZERR_PROTOCOL, code, message, offset);
}

Failed Operation::wrap(ztlserror code, cstr message, zerrkind otherwise) const {
  return kErrors.failWithCause(otherwise, code, name, message);
}

Failed Operation::wrapAs(zerrkind kind, ztlserror code, cstr message) const {
  // Takes the pending error out first; the handle keeps it alive until the new error has been
  // made.
  ErrorPtr cause(zrtTakeError());
  return zrt::fail({kind, code, 0, kErrors.name, name, message, nullptr, cause.get()});
}

}  // namespace zrt::tls
