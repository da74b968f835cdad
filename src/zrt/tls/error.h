// How the TLS code fails. The code of an error also decides which alert a session sends.
#pragma once

#include "zrt/core/error.h"
#include "zrt/tls_registry.h"

namespace zrt::tls {

constexpr ErrorDomain kErrors{"zrt.tls"};

}  // namespace zrt::tls
