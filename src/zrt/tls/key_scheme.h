// How the key types and signature schemes of TLS correspond to those of X.509.
#pragma once

#include "zrt/tls_registry.h"
#include "zrt/x509_cert.h"

namespace zrt::tls {

// ZTLS_IDENTITY_NONE for a key that TLS can't sign with.
ztlsidentitytype identityTypeOf(const zx509pubkey& key);

// The scheme must be one of the registry's.
zx509signature x509SchemeOf(ztlssignature scheme);

}  // namespace zrt::tls
