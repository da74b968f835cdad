// The allocator behind the heap and the temporary arenas.
//
// Only memory for callers comes from here. The heap's own books take theirs from the C library, so
// they neither fix the choice of allocator nor show in its statistics.
#pragma once

#include <cstddef>

namespace zrt::heap {

// Aligned to 16 bytes. Null on failure, with no error set.
void* backingAllocate(size_t size, bool zeroed = false);
void backingFree(void* memory);

}  // namespace zrt::heap
