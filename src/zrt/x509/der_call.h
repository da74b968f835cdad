// How X.509 code fails. The rules for a name, a time or an extension serve certificates, CRLs and
// cursors alike, so each is handed the `DerCall` in whose name it reports.
#pragma once

#include "zrt/core/error.h"
#include "zrt/x509/der.h"
#include "zrt/x509_cert.h"

namespace zrt::x509 {

inline constexpr ErrorDomain kErrors{"zrt.x509"};

// Becomes X509_ERROR as well as false or null.
struct X509Failed : Failed {
  constexpr operator zx509result() const { return X509_ERROR; }
};

inline X509Failed refuse() { return {zrt::fail(ZERR_ARGUMENT)}; }

// A call that reads DER. Its errors tell the offset of the bytes `at` fault.
struct DerCall : Call {
  constexpr DerCall(cstr operation, zbytesview object = {})
      : Call(kErrors, operation), object(object) {}

  [[gnu::cold]] X509Failed fail(zerrkind kind, zx509error code, cstr message) const;
  // What was read is wrong. It may be the operator's own file, so nobody is blamed.
  [[gnu::cold]] X509Failed malformed(zx509error code, cstr message, zbytesview at = {}) const;
  X509Failed failPeer(zx509error code, cstr message) const { return malformed(code, message); }
  [[gnu::cold]] X509Failed wrapAs(zerrkind kind, zx509error code, cstr message,
                                  zbytesview at = {}) const;

  // How the parser of a value that stands alone begins. The second insists on a SEQUENCE.
  [[nodiscard]] bool parse(zbytesview der, Der& value, zx509error code, cstr message) const;
  [[nodiscard]] bool parseSequence(zbytesview der, Der& value, zx509error code, cstr message) const;

  zbytesview object;  // Offsets count from its start. What lies outside it has none.
};

constexpr zx509result valueIf(bool condition) { return condition ? X509_VALUE : X509_DONE; }
constexpr zx509result valueOrError(bool success) { return success ? X509_VALUE : X509_ERROR; }

// Has `fill` work on a zeroed record, which reaches the caller's output only if it succeeds.
template <class Record>
bool publish(Record* output, auto fill) {
  Record record{};
  if (!fill(record)) return false;
  *output = record;
  return true;
}

}  // namespace zrt::x509
