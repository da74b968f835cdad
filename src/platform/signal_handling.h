// Taking INT, TERM or HUP from whoever handles it, and giving it back. The caller lets only one
// thread at a time change a signal's handling.
#pragma once

#include "zrt/signal.h"

namespace zrt::platform {

// Runs inside a signal handler, and so may do no more than change atomics and wake a word.
using SignalNotice = void (*)(zsignal code);

// With null the signal is ignored. May be repeated; what is given back is the handling before the
// first time.
void takeOverSignal(zsignal code, SignalNotice notice);
// Does nothing for a signal that has not been taken over.
void giveBackSignal(zsignal code);

// To the process, not to the calling thread, which may have it blocked. Returns an error code.
int raiseSignal(zsignal code);

}  // namespace zrt::platform
