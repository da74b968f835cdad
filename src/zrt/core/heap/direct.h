// Direct blocks: each is one allocation of the backing allocator, known to the heap by its address.
// A freed one waits in a quarantine, so that a second free or a late write meets no new owner.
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
// once, only one finds it live. That one goes on to `dispose`.
Found claim(const void* block);
void dispose(void* block, size_t size, bool quarantine);

// The visitor runs under a lock of the heap.
void visitLive(zmemdebugallocationvisitor visit, ptr data);
void summariseQuarantine(zmemdebugsnapshot* snapshot);
void emptyQuarantine();

}  // namespace zrt::heap::direct
