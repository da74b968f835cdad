// Direct blocks: each is one allocation of the backing allocator, known to the heap by its address.
#pragma once

#include "zrt/core/heap/block.h"
#include "zrt/core/owned.h"
#include "zrt/memory_debug.h"

namespace zrt::heap::direct {

// Any larger size is an overflow.
constexpr size_t kLargest = SIZE_MAX - 99;

// Only a zeroed block is filled. Null when there is no memory, with no error set.
void* allocate(size_t size, bool zeroed, Site site);

Found inspect(const void* block);
// Like inspect, but marks a live block as freed in the same step: of two threads that free it at
// once, only one finds it live. That one goes on to release it, now or later.
Found claim(const void* block);
void release(void* block);

// The live direct block that an address lies in; empty if there is none.
std::span<uint8> blockAround(uintptr_t address);

// The visitor runs under a lock of the heap.
void visitLive(zmemdebugallocationvisitor visit, ptr data);

}  // namespace zrt::heap::direct
