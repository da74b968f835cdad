// The system's cryptographic random generator.
#pragma once

#include <cstddef>

namespace zrt::platform {

// Returns 0 or an errno value.
int fillRandom(void* buffer, size_t size);

}  // namespace zrt::platform
