// How X.509 code fails. The rules for a name, a time or an extension serve certificates, CRLs and
// cursors alike, so each is handed the `Operation` in whose name it reports.
#pragma once

#include "zrt/core/error.h"
#include "zrt/x509/der.h"
#include "zrt/x509_cert.h"

namespace zrt::x509 {

inline constexpr ErrorDomain kErrors{"zrt.x509"};

// Becomes X509_ERROR as well as false or null.
struct Refused : Failed {
  constexpr operator zx509result() const { return X509_ERROR; }
};

inline Refused badArgument() { return {fail(ZERR_ARGUMENT)}; }

struct Operation {
  cstr name;
  zbytesview object = {};  // Offsets count from its start. What lies outside it has none.

  // A PROTOCOL error. `wrap` makes the current error its cause.
  [[gnu::cold]] Refused refuse(zx509error code, cstr message, zbytesview at = {}) const;
  [[gnu::cold]] Refused wrap(zx509error code, cstr message, zbytesview at = {}) const;
  // The same for any kind.
  [[gnu::cold]] Refused refuse(zerrkind kind, zx509error code, cstr message) const;
  [[gnu::cold]] Refused wrap(zerrkind kind, zx509error code, cstr message) const;

  // How the parser of a value that stands alone begins. The second insists on a SEQUENCE.
  [[nodiscard]] bool parse(zbytesview der, Der& value, zx509error code, cstr message) const;
  [[nodiscard]] bool parseSequence(zbytesview der, Der& value, zx509error code, cstr message) const;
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
