// The running program's own image in memory.
#pragma once

#include <cstdint>

extern "C" const char __executable_start[], _end[];  // From the linker.

namespace zrt::platform {

// Whether an address belongs to the program's code or static data, which last as long as it runs.
inline bool isInProgramImage(const void* pointer) {
  auto address = [](const void* of) { return reinterpret_cast<uintptr_t>(of); };
  return address(pointer) >= address(__executable_start) && address(pointer) < address(_end);
}

}  // namespace zrt::platform
