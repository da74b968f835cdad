// Failed TLS handshakes on the console. Anybody can cause them, so only a few in ten seconds get a
// line each, and the others are counted.
#pragma once

#include "zrt/error.h"

namespace cvn {

// From any thread. The error may be null.
void logHandshakeFailure(const zerror* error);

}  // namespace cvn
