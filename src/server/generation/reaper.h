// The thread that finalises and frees retired generations, one at a time and with no lock held.
#pragma once

namespace cvn {

class Generation;

namespace reaper {

bool start();
// From here on all that is submitted waits for stop().
void pause();
// Returns when all that was submitted, and all that this has set off, is done.
void stop();

// From any thread. While no reaper runs, the caller does the work itself.
void submit(Generation* generation);

}  // namespace reaper
}  // namespace cvn
