// The system's two clocks, in microseconds.
#pragma once

#include <cstdint>

namespace zrt::platform {

uint64_t monotonicMicroseconds();
int64_t wallMicroseconds();

// Returns once the monotonic clock has reached `deadline`.
void sleepUntil(uint64_t deadline);

}  // namespace zrt::platform
