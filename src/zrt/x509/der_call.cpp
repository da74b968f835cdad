/*
 * Turns a `DerCall`'s complaint into an X.509 error whose data gives the offset of the faulty
 * bytes within `object`, and starts the parsing of values that stand alone, where a failure of the
 * DER decoder becomes the cause of that error.
 */
#include "zrt/x509/der_call.h"

#include <cstdio>

namespace zrt::x509 {
namespace {

// Where `part` begins in `whole`, as an error's data; empty if it lies elsewhere.
struct Offset {
  Offset(zbytesview part, zbytesview whole) {
    // If `part` begins before `whole`, the unsigned difference wraps to a huge number, so one
    // comparison excludes both sides.
    size_t offset = uintptr_t(part.Data) - uintptr_t(whole.Data);
    if (part.Data && offset <= whole.Size) std::snprintf(text, sizeof text, "offset=%zu", offset);
  }
  char text[32] = "";
};

}  // namespace

X509Failed DerCall::fail(zerrkind kind, zx509error code, cstr message) const {
  return {Call::fail(kind, code, message)};
}

X509Failed DerCall::malformed(zx509error code, cstr message, zbytesview at) const {
  return {domain.fail(ZERR_PROTOCOL, code, operation, message, Offset(at, object).text)};
}

X509Failed DerCall::wrapAs(zerrkind kind, zx509error code, cstr message, zbytesview at) const {
  return {zrt::wrapAs({kind, code, 0, domain.name, operation, message, Offset(at, object).text})};
}

bool DerCall::parse(zbytesview der, Der& value, zx509error code, cstr message) const {
  if (!isValid(der)) return x509::refuse();
  return parseDer(der, value) || wrapAs(ZERR_PROTOCOL, code, message);
}

bool DerCall::parseSequence(zbytesview der, Der& value, zx509error code, cstr message) const {
  return parse(der, value, code, message) && (value.is(kSequence) || malformed(code, message));
}

}  // namespace zrt::x509
