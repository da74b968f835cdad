// A verifier: its configuration, with a trust store of its own. Only the count ever changes.
#pragma once

#include "zrt/core/ownership.h"
#include "zrt/tls/error.h"
#include "zrt/tls_verify.h"
#include "zrt/x509/store.h"

struct ztlsverifier {
  mutable zrt::RefCount references;
  zrt::x509::StorePtr store;
  ztlsverifierconfig config;  // Its Store is the one above.
};

namespace zrt::tls {

using VerifierPtr = Handle<ztlsverifier, zrtTlsVerifierRelease>;

constexpr Call verifyCall(cstr operation) { return {kErrors, ZTLS_ERROR_VERIFY, operation}; }

}  // namespace zrt::tls
