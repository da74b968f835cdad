// Reporting network failures: `return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_…, "step", "…");`, or
// `kNetErrors.failSystem(…)` with the errno value of a failed system call.
#pragma once

#include "zrt/core/error.h"
#include "zrt/net_error.h"

namespace zrt::net {

inline constexpr ErrorDomain kNetErrors{"zrt.net"};

}  // namespace zrt::net
