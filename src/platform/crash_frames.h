// The calls that led to a crash, or to where a thread hangs.
#pragma once

#include <signal.h>
#include <ucontext.h>

#include "platform/crash_report.h"

namespace zrt::platform {

enum class Frames { kAll, kScripts };

// Writes a line for each frame, the innermost first. It follows whatever the broken process has
// left, so it may well crash itself: call it in a process of its own.
void writeFrames(Frames wanted, int report, const siginfo_t& fault, ucontext_t& context,
                 FindPlace findPlace);

}  // namespace zrt::platform
