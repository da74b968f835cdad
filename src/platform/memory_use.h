// What the process takes of the machine's memory.
#pragma once

#include <cstdint>

namespace zrt::platform {

// The bytes of private memory that are resident. 0 when the system doesn't tell.
uint64_t residentMemory();

// Gives back what the C library holds of freed memory. Others wait meanwhile when they allocate: a
// moment for each GB.
void giveBackFreedMemory();

}  // namespace zrt::platform
