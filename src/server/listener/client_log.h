// What goes wrong with new clients, on the console. Anybody can cause it, and as often as they
// like, so only a few lines are printed in ten seconds.
#pragma once

#include "zrt/error.h"

namespace cvn {

// From any thread.
void logAcceptFailure(const zerror* error);
// The error may be null.
void logHandshakeFailure(const zerror* error);

}  // namespace cvn
