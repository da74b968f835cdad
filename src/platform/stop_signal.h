// The signals that ask the process to stop: INT, TERM, and HUP unless it was ignored at the start.
#pragma once

namespace zrt::platform {

// From here on the first of them is only noted. An INT or TERM that comes more than a second later
// ends the process at once.
void catchStopSignals();

// As if one had come. From any thread.
void requestStop();
bool stopRequested();

// Returns at once if one has come already.
void waitForStopSignal();

}  // namespace zrt::platform
