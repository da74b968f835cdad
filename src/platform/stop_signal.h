// The signals that ask the process to stop: INT, TERM, and HUP unless it was ignored at the start.
#pragma once

#include <cstdint>

namespace zrt::platform {

// From here on the first of them is only noted. An INT or TERM that comes more than a second later
// ends the process at once. A HUP waits for `admitHangups`.
void catchStopSignals();

// For the same thread, once a script that has taken over HUP can do what it asks for.
void admitHangups();
// Until then: whether a HUP waits because the terminal has gone, so that nobody wants a reload.
bool terminalIsGone();

// As if one had come. From any thread.
void requestStop();
bool stopRequested();

// Returns whether one has come, at once if so, or else after so many seconds.
bool waitForStopSignal(uint32_t seconds);

// Keeps INT and TERM from the programs that the calling thread starts.
void spareProgramsOfThread();

}  // namespace zrt::platform
