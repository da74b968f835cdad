// The system's two clocks, in microseconds.
#pragma once

#include <cstdint>

namespace zrt::platform {

uint64_t monotonicMicroseconds();
// The same as of its last tick: some milliseconds behind, at a fraction of the cost.
uint64_t coarseMicroseconds();
// The processor time that the calling thread has taken.
uint64_t threadMicroseconds();
int64_t wallMicroseconds();

// Returns once the monotonic clock has reached `deadline`.
void sleepUntil(uint64_t deadline);

}  // namespace zrt::platform
