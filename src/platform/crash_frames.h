// The calls that led to a crash, for its report.
#pragma once

#include <signal.h>
#include <ucontext.h>

#include "platform/crash_report.h"

namespace zrt::platform {

// Writes a line for each frame, the innermost first. It follows whatever the broken process has
// left, so it may well crash itself: call it in a process of its own.
void writeFrames(int report, const siginfo_t& fault, ucontext_t& context, FindPlace findPlace);

}  // namespace zrt::platform
