// The heap's entry points. They choose between pooled and direct blocks, check what comes back, and
// tell the journal and the statistics. Errors are set with no lock held, as a handler may allocate.
//
// A pooled block that the thread's cache can serve costs no lock and no locked instruction.
#include "zrt/core/checked.h"
#include "zrt/core/heap/direct.h"
#include "zrt/core/heap/quarantine.h"
#include "zrt/core/heap/site.h"
#include "zrt/core/heap/stats.h"
#include "zrt/core/heap/thread_heap.h"

namespace zrt::heap {
namespace {

// Makes one allocation fail on request, so that callers can test their error paths.
struct InjectedFailure {
  bool armed = false, triggered = false;
  uint64 successesLeft = 0;

  // Armed with 1, the first call finds 1 and passes, and the second finds 0 and strikes. The
  // counter wraps at that moment, but the whole state is replaced, so the failure happens once and
  // only `triggered` remains.
  bool strikes() {
    if (!armed || successesLeft-- > 0) [[likely]]
      return false;
    *this = {.triggered = true};
    return true;
  }
};

// Each thread has its own countdown, so allocations elsewhere neither use it up nor fail by it.
thread_local constinit InjectedFailure tFailure;

// Those bytes of a direct block that the caller is about to overwrite are not filled.
[[gnu::noinline]] void* allocateDirect(size_t size, Fill fill, size_t overwritten, Site site) {
  auto* block = static_cast<char*>(direct::allocate(size, fill == kZeroFill, site));
  // `overwritten` must not exceed `size`, or the subtraction wraps.
  if (block && fill != kZeroFill) std::memset(block + overwritten, fill, size - overwritten);
  return block;
}

[[gnu::always_inline]] inline void* allocatePooled(ThreadHeap& heap, size_t size, Fill fill,
                                                   Site site) {
  size_t sizeClass = classOf(size);
  Slot* slot = heap.cache.take(sizeClass);
  if (!slot) return nullptr;
  // False means that the slot was written to after its free. That is reported before markLive
  // takes the new size and site, and the refilled slot is then used as usual.
  if (!slot->refill(sizeClass, fill)) {
    heap.journal.misused(ZMEMDEBUG_USE_AFTER_FREE, slot->block(), slot->size(), site);
  }
  slot->markLive(size, site);
  return slot->block();
}

[[gnu::always_inline]] inline void* allocate(size_t size, Fill fill, size_t overwritten,
                                             Site site) {
  ThreadHeap* heap = threadHeap();
  // The injected failure comes before the size check, so a request that strikes gives ZERR_MEMORY
  // even when its size is too large.
  if (!heap || tFailure.strikes()) return fail(ZERR_MEMORY);
  // Up to this limit, adding the two margins of a direct block cannot wrap.
  if (size > direct::kLargest) return failSizeOverflow();
  void* block = size <= kLargestPooled && !kSanitized
                    ? allocatePooled(*heap, size, fill, site)
                    : allocateDirect(size, fill, overwritten, site);
  if (!block) return fail(ZERR_MEMORY);
  // Later checks look for these bytes at the end given by `size`, so whoever changes the size of a
  // block in place must write them again.
  Canaries(block, size).write();
  heap->journal.allocated(block, size, site);
  countNewBlock(size);
  return block;
}

// Reports a pointer that is no live block. `ifFreed` is the event for one that was.
[[gnu::cold]] Failed reportMisuse(Journal& journal, void* block, Found found,
                                  zmemdebugeventkind ifFreed, Site site) {
  // The sanitizer has the better report of a freed block, and gives it for any read.
  if (kSanitized) static_cast<void>(+*static_cast<volatile char*>(block));
  // A block known to be freed gives the caller's event and ZERR_STATE. An address that the heap
  // does not know counts as an invalid free with ZERR_ARGUMENT, even when it came from a resize.
  bool freed = found.state == Found::kFreed;
  journal.misused(freed ? ifFreed : ZMEMDEBUG_INVALID_FREE, block, found.size, site);
  return fail(freed ? ZERR_STATE : ZERR_ARGUMENT);
}

// Records the damage, if there is any.
[[gnu::always_inline]] inline bool checkCanaries(Journal& journal, void* block, size_t size,
                                                 Site site) {
  Canaries canaries(block, size);
  // With the recording off, damage is passed over and the block is treated as intact.
  if ((canaries.frontIntact() && canaries.backIntact()) || !Journal::recording()) [[likely]]
    return true;
  if (!canaries.frontIntact()) journal.misused(ZMEMDEBUG_UNDERFLOW, block, size, site);
  if (!canaries.backIntact()) journal.misused(ZMEMDEBUG_OVERFLOW, block, size, site);
  return false;
}

[[gnu::always_inline]] inline bool release(void* block, Site site) {
  ThreadHeap* heap = threadHeap();
  if (!heap) return fail(ZERR_MEMORY);
  size_t sizeClass = pooledClassAt(block);
  bool pooled = sizeClass != kNotPooled;
  // For a direct block the claim already marks it freed, so a second thread that frees it at the
  // same time ends in the misuse branch.
  Found found = pooled ? Slot::of(block)->inspect(sizeClass) : direct::claim(block);
  if (found.state != Found::kLive) {
    return reportMisuse(heap->journal, block, found, ZMEMDEBUG_DOUBLE_FREE, site);
  }
  // This has to come before the poisoning or the release, after which the bytes are no longer the
  // caller's. A damaged block is still freed and booked; the error follows at the very end.
  bool intact = checkCanaries(heap->journal, block, found.size, site);
  heap->journal.freed(block, found.size, site);
  count(&zmemstats::BlockFreeCalls, &zmemstats::BlockFreeBytes, found.size);
  if (pooled) {
    Slot* slot = Slot::of(block);
    slot->markFreed();
    slot->poison(sizeClass);
    heap->cache.put(slot, sizeClass);
  } else {
    // While a block waits in the quarantine, the registry still knows it as freed, so a second
    // free is told apart from a foreign pointer.
    Journal::recording() ? quarantine::admit(block, found.size) : direct::release(block);
  }
  return intact || fail(ZERR_STATE);
}

void* resize(void* block, size_t size, Site site) {
  ThreadHeap* heap = threadHeap();
  if (!heap) return fail(ZERR_MEMORY);
  size_t sizeClass = pooledClassAt(block);
  bool pooled = sizeClass != kNotPooled;
  // Only inspected, not claimed: the block must stay live if the resize fails.
  Found found = pooled ? Slot::of(block)->inspect(sizeClass) : direct::inspect(block);
  if (found.state != Found::kLive) {
    return reportMisuse(heap->journal, block, found, ZMEMDEBUG_USE_AFTER_FREE, site);
  }
  if (!checkCanaries(heap->journal, block, found.size, site)) return fail(ZERR_STATE);

  // The slot is large enough for the new size too, so the block stays where it is.
  if (classOf(size) == sizeClass) {
    // The moving path makes this test inside `allocate`. Here it stands before the first change,
    // so a failure leaves the block as it was.
    if (tFailure.strikes()) return fail(ZERR_MEMORY);
    Slot::of(block)->markLive(size, site);
    Canaries(block, size).write();
    // Shrinking from 30 to 21 wraps the unsigned difference, which becomes -9 as a signed growth.
    heap->journal.reallocated(block, size, size - found.size, site);
    return block;
  }
  size_t kept = std::min(size, found.size);
  // The new block is obtained before the old one is released, so the old one survives a failure.
  // The `kept` bytes need no fill, as the copy overwrites them.
  void* moved = allocate(size, kNewFill, kept, site);
  if (!moved) return nullptr;
  std::memcpy(moved, block, kept);
  release(block, site);
  // The growth is 0 because `allocate` and `release` have already booked both sizes.
  heap->journal.reallocated(moved, size, 0, site);
  return moved;
}

}  // namespace
}  // namespace zrt::heap

using namespace zrt;
using namespace zrt::heap;

ptr zrtMallocAt(size_t size, cstr file, uint32 line) {
  count(&zmemstats::MallocCalls, &zmemstats::MallocBytes, size);
  return allocate(size, kNewFill, 0, lastingSite(file, line));
}

ptr zrtCallocAt(size_t itemCount, size_t itemSize, cstr file, uint32 line) {
  size_t size;
  bool fits = multiplySizes(itemCount, itemSize, &size);
  // Requests are counted whether or not they succeed; one that overflows counts as SIZE_MAX bytes.
  count(&zmemstats::CallocCalls, &zmemstats::CallocBytes, fits ? size : SIZE_MAX);
  return fits ? allocate(size, kZeroFill, 0, lastingSite(file, line)) : nullptr;
}

ptr zrtReallocAt(ptr block, size_t size, cstr file, uint32 line) {
  count(&zmemstats::ReallocCalls, &zmemstats::ReallocBytes, size);
  Site site = lastingSite(file, line);
  // Null is tested first, so null with size 0 allocates an empty block, while a real block with
  // size 0 is freed and gives null.
  if (!block) return allocate(size, kNewFill, 0, site);
  if (size) return resize(block, size, site);
  release(block, site);
  return nullptr;
}

void zrtFreeAt(ptr block, cstr file, uint32 line) {
  count(&zmemstats::FreeCalls);
  if (block) release(block, lastingSite(file, line));
}

ptr zrtMemDupAt(const void* source, size_t size, cstr file, uint32 line) {
  count(&zmemstats::MemDupCalls, &zmemstats::MemDupBytes, size);
  if (!source && size) return fail(ZERR_ARGUMENT);
  ptr block = allocate(size, kNewFill, size, lastingSite(file, line));
  // With size 0 the source may be null, which memcpy must not be given.
  return block && size ? std::memcpy(block, source, size) : block;
}

// The parentheses keep a function-like macro of the same name from expanding here.
ptr(zrtMalloc)(size_t size) { return zrtMallocAt(size, nullptr, 0); }
ptr(zrtCalloc)(size_t itemCount, size_t size) { return zrtCallocAt(itemCount, size, nullptr, 0); }
ptr(zrtRealloc)(ptr block, size_t size) { return zrtReallocAt(block, size, nullptr, 0); }
void(zrtFree)(ptr block) { zrtFreeAt(block, nullptr, 0); }
ptr(zrtMemDup)(const void* source, size_t size) { return zrtMemDupAt(source, size, nullptr, 0); }

void zrtSecureZero(ptr data, size_t size) {
  if (size == 0) return;
  if (!data) return zrtSetErrorKind(ZERR_ARGUMENT);
  // Unlike memset, this is not optimised away when the memory is never read again.
  explicit_bzero(data, size);
}

bool zrtMemDebugFailAfter(uint64 successes) {
  tFailure = {.armed = true, .successesLeft = successes};
  return true;
}

void zrtMemDebugFailClear() { tFailure = {}; }

bool zrtMemDebugFailTriggered() { return tFailure.triggered; }
