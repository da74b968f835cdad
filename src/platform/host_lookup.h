// The system's lookup of host names, which blocks.
#pragma once

#include <span>

#include "zrt/net_addr.h"

namespace zrt::platform {

// Calls `found` for each internet address of the host, in the system's order. Returns 0 or a code
// that is no errno value, and that only lookupErrorKind() and errorText() understand.
int lookUpHost(cstr host, znetfamily family, void (*found)(const znetaddr& address, ptr context),
               ptr context);

// The other way round, with the same codes. The name is terminated.
int lookUpName(const znetaddr& address, std::span<char> name);

zerrkind lookupErrorKind(int code);

}  // namespace zrt::platform
