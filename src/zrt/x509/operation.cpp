/*
 * Builds the errors of X.509 operations. The refuse and wrap members all end in one helper, which
 * adds the operation's name and, for bytes inside its object, their offset; wrap also takes the
 * current error as the cause. The parse members wrap what the DER parser reports, so that the
 * caller's code and message stand on top.
 */
#include "zrt/x509/operation.h"

#include <cstdio>

namespace zrt::x509 {
namespace {

Refused report(const Operation& operation, zerrkind kind, zx509error code, cstr message,
               zbytesview at, const zerror* cause) {
  size_t offset = uintptr_t(at.Data) - uintptr_t(operation.object.Data);
  char data[32] = "";
  // The subtraction is unsigned, so bytes before the object give a huge offset and one comparison
  // covers both sides. The very end still counts as inside.
  if (at.Data && offset <= operation.object.Size) {
    std::snprintf(data, sizeof data, "offset=%zu", offset);
  }
  return {fail({kind, code, 0, kErrors.name, operation.name, message, data, cause})};
}

}  // namespace

Refused Operation::refuse(zx509error code, cstr message, zbytesview at) const {
  return report(*this, ZERR_PROTOCOL, code, message, at, nullptr);
}

Refused Operation::wrap(zx509error code, cstr message, zbytesview at) const {
  // The temporary owns the taken error until report has returned.
  return report(*this, ZERR_PROTOCOL, code, message, at, ErrorPtr(zrtTakeError()).get());
}

Refused Operation::refuse(zerrkind kind, zx509error code, cstr message) const {
  return report(*this, kind, code, message, {}, nullptr);
}

Refused Operation::wrap(zerrkind kind, zx509error code, cstr message) const {
  return report(*this, kind, code, message, {}, ErrorPtr(zrtTakeError()).get());
}

bool Operation::parse(zbytesview der, Der& value, zx509error code, cstr message) const {
  if (!isValid(der)) return badArgument();
  return parseDer(der, value) || wrap(code, message);
}

bool Operation::parseSequence(zbytesview der, Der& value, zx509error code, cstr message) const {
  return parse(der, value, code, message) && (value.is(kSequence) || refuse(code, message));
}

}  // namespace zrt::x509
