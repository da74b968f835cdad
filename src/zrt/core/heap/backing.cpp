/*
 * Hands out and takes back memory through one process-wide allocator, the C library's until
 * zrtSetAllocator installs another. The first backingAllocate closes that choice for good, so a
 * block goes back to the allocator it came from. Blocks from a host's allocator are moved to an
 * aligned address, and backingFree undoes the move.
 */
#include "zrt/core/heap/backing.h"

#include <cstdlib>

#include "zrt/core/error.h"
#include "zrt/core/heap/stats.h"
#include "zrt/core/lock.h"

namespace zrt::heap {
namespace {

constexpr zallocator kDefault = {
    nullptr, [](ptr, size_t size) { return std::malloc(size); },
    [](ptr, ptr block, size_t size) { return std::realloc(block, size); },
    [](ptr, ptr block) { std::free(block); }};

constinit Mutex gMutex;
constinit std::atomic<bool> gUsed;  // Set under the mutex; gAllocator is constant from then on.
constinit zallocator gAllocator = kDefault;

bool isDefault() { return gAllocator.Alloc == kDefault.Alloc && gAllocator.Free == kDefault.Free; }

// A host's allocator promises no alignment. The byte before the result says how far it was moved.
void* allocateFromHost(size_t size, bool zeroed) {
  auto* start = static_cast<uint8*>(gAllocator.Alloc(gAllocator.Context, size + kAlignment));
  if (!start) return nullptr;
  // Moves by 1 to kAlignment bytes, never 0, so there is room for the byte in front. With an
  // alignment of 16, a start 8 past a boundary moves by 8, an aligned one by 16.
  uint8* memory = start + kAlignment - reinterpret_cast<uintptr_t>(start) % kAlignment;
  memory[-1] = memory - start;
  return zeroed ? std::memset(memory, 0, size) : memory;
}

bool install(const zallocator& allocator) {
  Lock lock(gMutex);
  if (!gUsed) gAllocator = allocator;
  return !gUsed;
}

}  // namespace

void* backingAllocate(size_t size, bool zeroed) {
  if (!gUsed) {
    // Waits for an install in progress, so that gAllocator is read only once it is complete.
    Lock lock(gMutex);
    gUsed = true;
  }
  count(&zmemstats::BackingAllocCalls, &zmemstats::BackingAllocBytes, size);
  // Also keeps the added kAlignment from overflowing in allocateFromHost.
  if (size > PTRDIFF_MAX) return nullptr;
  if (!isDefault()) return allocateFromHost(size, zeroed);
  return zeroed ? std::calloc(1, size) : std::malloc(size);
}

void backingFree(void* memory) {
  count(&zmemstats::BackingFreeCalls);
  auto* start = static_cast<uint8*>(memory);
  gAllocator.Free(gAllocator.Context, isDefault() ? start : start - start[-1]);
}

}  // namespace zrt::heap

using namespace zrt;

bool zrtSetAllocator(const zallocator* allocator) {
  if (!allocator || !allocator->Alloc || !allocator->Realloc || !allocator->Free) {
    return fail(ZERR_ARGUMENT);
  }
  return heap::install(*allocator) || fail(ZERR_STATE);
}

void zrtGetAllocator(zallocator* allocator) {
  if (!allocator) return zrtSetErrorKind(ZERR_ARGUMENT);
  Lock lock(heap::gMutex);
  *allocator = heap::gAllocator;
}
