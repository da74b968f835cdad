// What the system's error codes mean. Platform services return errno values, 0 for success; the
// layers above keep them in an error's SystemCode and ask about them only through these helpers.
#pragma once

#include "zrt/error.h"

namespace zrt::platform {

zerrkind errorKind(int code);

}  // namespace zrt::platform
