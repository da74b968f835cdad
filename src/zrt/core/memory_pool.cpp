// A variable-size pool tells its two kinds of block apart by address: a small one lies in one of
// Pages, and a large one is a key of the open-addressing table Large. That table is never more than
// three quarters full, deleted entries included, so every probe ends.
#include <algorithm>
#include <cstring>

#include "zrt/core/pool.h"

namespace zrt::pool {
namespace {

// Serves both as the size difference between neighbouring classes and as the strictest alignment a
// small block can have.
constexpr size_t kStep = ZRT_MEMPOOL_CLASS_STEP;
// kEmpty must stay zero, because a table fresh from zrtCalloc and an entry reset with `{}` have to
// read as empty.
enum : uint8 { kEmpty, kUsed, kDeleted };

std::span<zpool> bucketsOf(const zmempool* pool) { return {pool->Buckets, pool->ClassCount}; }
std::span<zpoolpage*> pagesOf(const zmempool* pool) { return {pool->Pages, pool->PageCount}; }
std::span<zmempoollarge> tableOf(const zmempool* pool) {
  return {pool->Large, pool->LargeCapacity};
}

// `size` has to match what countFreed gets later, or LiveBytes drifts: the class size for a small
// block, the current Size for a large one.
ptr countAllocated(zmempool* pool, ptr block, size_t size) {
  pool->AllocCount++;
  pool->PeakCount = std::max(pool->PeakCount, ++pool->LiveCount);
  pool->PeakBytes = std::max(pool->PeakBytes, pool->LiveBytes += size);
  return block;
}

void countFreed(zmempool* pool, size_t count, size_t size) {
  pool->FreeCount += count;
  pool->LiveCount -= count;
  pool->LiveBytes -= count * size;
}

// ---- Large blocks ----

// The first entry on the way of `block` at which `stop` holds.
zmempoollarge* probe(const zmempool* pool, const void* block, auto stop) {
  // Linear probing from a mixed hash. The mask needs a capacity that is a power of two, which
  // reserveLarge keeps by starting at 16 and doubling. After slot 15 of 16 comes slot 0.
  uint64 hash = reinterpret_cast<uintptr_t>(block);
  hash = (hash ^ hash >> 33) * 0xFF51AFD7ED558CCD;
  for (hash ^= hash >> 33;; hash++) {
    zmempoollarge* entry = &pool->Large[hash & (pool->LargeCapacity - 1)];
    if (stop(*entry)) return entry;
  }
}

zmempoollarge* findLarge(const zmempool* pool, const void* block) {
  // This also covers a pool without a table, where probing would go through a null Large.
  if (pool->LargeCount == 0) return nullptr;
  zmempoollarge* found = probe(pool, block, [&](zmempoollarge& entry) {
    // A deleted entry doesn't end the search, since a block entered while it was in use may lie
    // behind it.
    return entry.State == kEmpty || (entry.State == kUsed && entry.Memory == block);
  });
  return found->State == kUsed ? found : nullptr;
}

// Doesn't look for a duplicate, so the block mustn't be in the table yet. LargeCount is left to
// the caller, because rehashing enters blocks that are counted already.
void enterLarge(zmempool* pool, const zmempoollarge& large) {
  zmempoollarge* place =
      probe(pool, large.Memory, [](auto& entry) { return entry.State != kUsed; });
  if (place->State == kDeleted) pool->LargeDeleted--;
  *place = large;
}

// Rehashing at the same size pays only if it frees a good part of the table.
bool reserveLarge(zmempool* pool) {
  std::span<zmempoollarge> old = tableOf(pool);
  // With 16 entries the limit is 12: ten taken ones leave room for another, but eleven lead to a
  // rehash. A capacity of 0 fails the test too, which creates the first table.
  if (pool->LargeCount + pool->LargeDeleted + 1 < old.size() - old.size() / 4) return true;
  // At 16 entries, seven live blocks keep the size and just shed the deleted entries, while eight
  // double it to 32.
  size_t capacity = pool->LargeCount < old.size() / 2 ? old.size() : 2 * old.size();
  capacity = std::max<size_t>(capacity, 16);
  // The pool changes only after this succeeds, so a failure leaves the old table in use.
  ptr table = zrtCalloc(capacity, sizeof(zmempoollarge));
  if (!table) return false;
  pool->Large = static_cast<zmempoollarge*>(table);
  pool->LargeCapacity = capacity;
  pool->LargeDeleted = 0;
  for (zmempoollarge& entry : old) {
    if (entry.State == kUsed) enterLarge(pool, entry);
  }
  zrtFree(old.data());
  return true;
}

ptr allocateLarge(zmempool* pool, size_t size, size_t alignment) {
  // Room in the table comes first, so that nothing can fail once the block itself is allocated.
  ptr allocation = reserveLarge(pool) ? allocateAlignable(size, alignment) : nullptr;
  if (!allocation) return nullptr;
  ptr block = alignUp(allocation, alignment);
  // `block` is the key that callers know, but `allocation` is the address to free. Alignment can
  // make them differ.
  enterLarge(pool, {block, allocation, size, alignment, kUsed});
  pool->LargeCount++;
  return countAllocated(pool, block, size);
}

void freeLarge(zmempool* pool, zmempoollarge* entry) {
  countFreed(pool, 1, entry->Size);
  pool->LargeCount--;
  pool->LargeDeleted++;
  // The entry turns into a deleted one rather than an empty one, which would cut off the blocks
  // behind it. The exchange also clears its Allocation and mark.
  zrtFree(std::exchange(*entry, {.State = kDeleted}).Allocation);
}

// ---- Small blocks ----

ptr allocateSmall(zmempool* pool, size_t size) {
  // With a step of 16, sizes 1 to 16 give class 0 and 17 gives class 1. Size 0 would wrap around,
  // so the caller raises it to 1.
  zpool* bucket = &pool->Buckets[(size - 1) / kStep];
  // A bucket with nothing available has to add a page. Its slot in Pages is reserved beforehand,
  // so the new page can always be recorded.
  bool needsPage = !bucket->Available;
  if (needsPage && !reservePages(&pool->Pages, pool->PageCount, &pool->PageCapacity, 16)) {
    return nullptr;
  }
  ptr block = allocate(bucket);
  if (!block) return nullptr;
  if (needsPage) {
    insertPage(pagesOf(pool), bucket->Pages);
    pool->PageCount++;
  }
  return countAllocated(pool, block, bucket->ItemSize);
}

bool freeSmall(zmempool* pool, zpoolpage** place, const void* block) {
  // The bucket is fetched before the block is freed, because the page may be released with it and
  // `*place` can't be followed afterwards.
  auto* bucket = static_cast<zpool*>((*place)->Parent);
  size_t pageCount = bucket->PageCount;
  if (!freeInPage(bucket, *place, block)) return false;
  // A lower count means that the page is gone, so the later entries move down over its slot and
  // keep their order.
  if (bucket->PageCount < pageCount) std::copy(place + 1, pool->Pages + pool->PageCount--, place);
  countFreed(pool, 1, bucket->ItemSize);
  return true;
}

// After buckets have released pages.
void collectPages(zmempool* pool) {
  // Rebuilds the list in place from the buckets' own indexes. It needs no reservation, as pages
  // have only been released since the list was last complete.
  zpoolpage** end = pool->Pages;
  for (zpool& bucket : bucketsOf(pool)) end = std::copy_n(bucket.Index, bucket.PageCount, end);
  // The list mixes pages of all buckets and is kept in address order. std::less orders even
  // pointers into unrelated allocations.
  std::sort(pool->Pages, end, std::less());
  pool->PageCount = end - pool->Pages;
}

// ---- Both ----

bool checkPool(const zmempool* pool, cstr operation) {
  return isReady(pool) ? checkNotVisited(pool, operation) : fail(ZERR_ARGUMENT);
}

Failed failForeign(cstr operation) {
  return kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_POINTER, operation,
                      "pointer does not belong to this variable-size memory pool.");
}

size_t freeBlocks(zmempool* pool, Victims victims, cstr operation) {
  if (!checkPool(pool, operation)) return 0;
  size_t before = pool->LiveCount;
  for (zpool& bucket : bucketsOf(pool)) {
    countFreed(pool, freeObjects(&bucket, victims), bucket.ItemSize);
  }
  collectPages(pool);
  for (zmempoollarge& entry : tableOf(pool)) {
    // Survivors lose their mark as well, so the next round of marking starts afresh. freeLarge
    // never moves the table, which keeps this loop valid.
    bool marked = std::exchange(entry.Marked, false);
    if (entry.State == kUsed && isVictim(victims, marked)) freeLarge(pool, &entry);
  }
  // Without live blocks no probe has to get past a deleted entry, so the whole table can become
  // empty again.
  if (pool->LargeCount == 0) {
    std::fill_n(pool->Large, pool->LargeCapacity, zmempoollarge{});
    pool->LargeDeleted = 0;
  }
  return before - pool->LiveCount;
}

// Calls `step(block, size, alignment)` until it returns false.
void forEachBlock(const zmempool* pool, auto step) {
  for (zpool& bucket : bucketsOf(pool)) {
    if (!forEachObject(&bucket, [&](ptr block) { return step(block, bucket.ItemSize, kStep); })) {
      return;
    }
  }
  for (zmempoollarge& entry : tableOf(pool)) {
    if (entry.State == kUsed && !step(entry.Memory, entry.Size, entry.Alignment)) return;
  }
}

}  // namespace
}  // namespace zrt::pool

using namespace zrt;
using namespace zrt::pool;

bool zrtMemPoolInit(zmempool* pool, size_t cutoff) {
  if (!pool) return fail(ZERR_ARGUMENT);
  *pool = {};
  if (cutoff == 0) cutoff = ZRT_MEMPOOL_CUTOFF_DEFAULT;
  // Rounds up: with a step of 16, a cutoff of 100 gives seven classes, the last of 112 bytes.
  // Cutoff itself stays 100, so a request for 101 bytes is a large one.
  size_t classCount = (cutoff - 1) / kStep + 1;
  auto* buckets = static_cast<zpool*>(zrtCalloc(classCount, sizeof(zpool)));
  if (!buckets) return false;
  for (size_t i = 0; i < classCount; i++) zrtPoolInit(&buckets[i], (i + 1) * kStep);
  *pool = {.Buckets = buckets, .Cutoff = cutoff, .ClassCount = classCount, .Flags = kReady};
  return true;
}

zmempool* zrtMemPoolCreate(size_t cutoff) { return createRecord(zrtMemPoolInit)(cutoff); }

void zrtMemPoolUnit(zmempool* pool) {
  if (!checkUnit(pool, "memory.unit")) return;
  if (isReady(pool)) {
    for (zpool& bucket : bucketsOf(pool)) zrtPoolUnit(&bucket);
    // Entries that aren't in use have a null Allocation, so no block is freed a second time.
    for (zmempoollarge& entry : tableOf(pool)) zrtFree(entry.Allocation);
    zrtFree(pool->Large);
    zrtFree(pool->Pages);
    zrtFree(pool->Buckets);
  }
  *pool = {};
}

void zrtMemPoolDestroy(zmempool* pool) {
  if (checkDestroy(pool, "memory.destroy")) destroyRecord(zrtMemPoolUnit, pool);
}

ptr zrtMemPoolAlloc(zmempool* pool, size_t size) {
  return zrtMemPoolAllocAligned(pool, size, kStep);
}

ptr zrtMemPoolCalloc(zmempool* pool, size_t count, size_t size) {
  ptr block = multiplySizes(count, size, &size) ? zrtMemPoolAlloc(pool, size) : nullptr;
  // Clears the bytes asked for, not the rest of the class size. A request for nothing has a block
  // of at least one byte.
  return block ? std::memset(block, 0, std::max<size_t>(size, 1)) : nullptr;
}

ptr zrtMemPoolAllocAligned(zmempool* pool, size_t size, size_t alignment) {
  if (!checkPool(pool, "memory.alloc") || !checkAlignment(alignment, "memory.alloc_aligned")) {
    return nullptr;
  }
  size = std::max<size_t>(size, 1);
  bool isSmall = size <= pool->Cutoff && alignment <= kStep;
  return isSmall ? allocateSmall(pool, size) : allocateLarge(pool, size, alignment);
}

ptr zrtMemPoolRealloc(zmempool* pool, ptr block, size_t size) {
  if (!block) return zrtMemPoolAlloc(pool, size);
  if (!checkPool(pool, "memory.realloc")) return nullptr;
  if (size == 0) {
    zrtMemPoolFree(pool, block);
    return nullptr;
  }
  // A live block has a size of at least 1, so 0 can only mean that the block isn't this pool's.
  size_t oldSize = zrtMemPoolSize(pool, block);
  if (oldSize == 0) return failForeign("memory.realloc");

  zmempoollarge* large = findLarge(pool, block);
  if (size <= oldSize) {
    // The block stays where it is, even below the cutoff. Going from 5000 to 3000 bytes takes 2000
    // off LiveBytes. A small block keeps counting as its full class.
    if (large) pool->LiveBytes -= std::exchange(large->Size, size) - size;
    return block;
  }
  // Growth within a small block's class has returned above, as oldSize is the class size. If this
  // fails, the old block remains valid.
  ptr moved = zrtMemPoolAllocAligned(pool, size, large ? large->Alignment : kStep);
  if (!moved) return nullptr;
  std::memcpy(moved, block, oldSize);
  // Freed by address and not through `large`, because the allocation above may have rehashed the
  // table and left that pointer dangling.
  zrtMemPoolFree(pool, block);
  return moved;
}

bool zrtMemPoolFree(zmempool* pool, ptr block) {
  if (!block) return fail(ZERR_ARGUMENT);
  if (!checkPool(pool, "memory.free")) return false;
  if (zpoolpage** place = findPage(pagesOf(pool), block)) return freeSmall(pool, place, block);
  zmempoollarge* large = findLarge(pool, block);
  if (!large) return failForeign("memory.free");
  freeLarge(pool, large);
  return true;
}

size_t zrtMemPoolSize(const zmempool* pool, const void* block) {
  if (!isReady(pool)) return 0;
  if (zpoolpage** place = findPage(pagesOf(pool), block)) {
    // An address inside a page can't be a large block, so the table isn't consulted even if the
    // page disowns it.
    return zrtPoolPageOwns(*place, block) ? (*place)->ItemSize : 0;
  }
  zmempoollarge* large = findLarge(pool, block);
  return large ? large->Size : 0;
}

bool zrtMemPoolOwns(const zmempool* pool, const void* block) {
  return zrtMemPoolSize(pool, block) > 0;
}

void zrtMemPoolGet(const zmempool* pool, zmempoolinfo* info) {
  if (!isReady(pool)) return setOptional(info, {});
  setOptional(
      info, {pool->Cutoff, kStep, pool->ClassCount, pool->PageCount,
             pool->LiveCount - pool->LargeCount, pool->LargeCount, pool->LiveCount, pool->PeakCount,
             pool->LiveBytes, pool->PeakBytes, pool->AllocCount, pool->FreeCount});
}

bool zrtMemPoolMark(zmempool* pool, const void* block) {
  if (!isReady(pool) || !block) return fail(ZERR_ARGUMENT);
  if (zpoolpage** place = findPage(pagesOf(pool), block)) return zrtPoolPageMark(*place, block);
  zmempoollarge* large = findLarge(pool, block);
  if (!large) return failForeign("memory.mark");
  large->Marked = true;
  return true;
}

size_t zrtMemPoolSweep(zmempool* pool) {
  return freeBlocks(pool, Victims::kUnmarked, "memory.sweep");
}

size_t zrtMemPoolFreeMarked(zmempool* pool) {
  return freeBlocks(pool, Victims::kMarked, "memory.free_marked");
}

size_t zrtMemPoolReset(zmempool* pool) { return freeBlocks(pool, Victims::kAll, "memory.reset"); }

size_t zrtMemPoolTrim(zmempool* pool, size_t keep) {
  if (!checkPool(pool, "memory.trim")) return 0;
  size_t released = 0;
  // `keep` applies to each class separately, not to the pool as a whole.
  for (zpool& bucket : bucketsOf(pool)) released += trim(&bucket, keep);
  collectPages(pool);
  return released;
}

size_t zrtMemPoolVisit(zmempool* pool, zmempoolvisitor visitor, ptr data) {
  if (!checkVisit(pool, visitor, "memory.visit")) return 0;
  RaisedFlag visited(pool->Flags, kVisited);
  size_t calls = 0;
  for (zpool& bucket : bucketsOf(pool)) setVisited(&bucket, true);
  forEachBlock(pool, [&](ptr block, size_t size, size_t alignment) {
    // Counted before the call, so the result includes the block at which the visitor stopped.
    calls++;
    return visitor(block, size, alignment, data);
  });
  for (zpool& bucket : bucketsOf(pool)) setVisited(&bucket, false);
  return calls;
}
