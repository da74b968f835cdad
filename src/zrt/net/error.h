// Reporting network failures: `return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_…, "step", "…");`, or
// `kNetErrors.failSystem(…)` with the errno value of a failed system call.
#pragma once

#include "zrt/core/error.h"
#include "zrt/net_error.h"

namespace zrt {

inline constexpr ErrorDomain kNetErrors{"zrt.net"};

// A call's code and operation name, which all of its errors share.
struct NetCall {
  zneterror code;
  cstr operation;

  Failed fail(zerrkind kind, cstr message) const {
    return kNetErrors.fail(kind, code, operation, message);
  }
  Failed refuse(cstr message) const { return fail(ZERR_ARGUMENT, message); }
  Failed failSystem(int systemCode, cstr message) const {
    return kNetErrors.failSystem(code, operation, systemCode, message);
  }
  // For what a platform service returned: true for 0.
  bool check(int systemCode, cstr message) const {
    return systemCode == 0 || failSystem(systemCode, message);
  }
};

}  // namespace zrt
