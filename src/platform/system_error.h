// What the system's error codes mean. Platform services return errno values, 0 for success; the
// layers above keep them in an error's SystemCode and ask about them only through these helpers.
#pragma once

#include "zrt/error.h"

namespace zrt::platform {

zerrkind errorKind(int code);
// "Address already in use". It knows the codes of a host's lookup too, which are negative.
const char* errorText(int code);

// For reporting a failed allocation where only a code can travel.
extern const int kOutOfMemory;
// For failures that the runtime finds itself, where the system would have given these.
extern const int kNotFound, kWouldBlock, kNoLock, kRefused;

// The call would have had to wait, or a connect is still under way.
bool wouldBlock(int code);
// The process or the machine has run out of descriptors or memory, and may have some again later.
bool isShortage(int code);
// An accept failed because of that one connection, and the next may succeed at once.
bool isTransientAcceptError(int code);

}  // namespace zrt::platform
