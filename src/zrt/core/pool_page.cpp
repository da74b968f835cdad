// A page keeps all that it knows about its slots outside them, so a stray write to a freed slot
// can't corrupt it. Slots below NextIndex are either allocated or on the FreeList stack.
#include <algorithm>
#include <cstring>

#include "zrt/core/pool.h"

namespace zrt::pool {
namespace {

// Lies above any NextIndex that `checkPage` accepts, so `isAllocated` turns it away without a test
// of its own.
constexpr size_t kNoSlot = SIZE_MAX;

// `%` binds before `>>`, and `>>` before `&`. Index 70 is bit 6 of word 1.
bool getBit(const uint64* bits, size_t index) { return bits[index / 64] >> index % 64 & 1; }
void setBit(uint64* bits, size_t index) { bits[index / 64] |= uint64{1} << index % 64; }
void clearBit(uint64* bits, size_t index) { bits[index / 64] &= ~(uint64{1} << index % 64); }

bool hasValidCapacity(size_t capacity) {
  return capacity >= 1 && capacity <= ZRT_POOL_PAGE_CAPACITY;
}
bool isUsable(const zpoolpage* page) { return isReady(page) && hasValidCapacity(page->Capacity); }

bool checkPage(const zpoolpage* page, cstr operation) {
  if (!page) return fail(ZERR_ARGUMENT);
  size_t size;
  // A slot below NextIndex is either live or on the free stack. After three allocations and one
  // release, 2 live and 1 free make a NextIndex of 3.
  bool sound = isUsable(page) && page->NextIndex <= page->Capacity &&
               page->LiveCount + page->FreeCount == page->NextIndex && page->ItemSize > 0 &&
               page->ItemSize <= page->Stride && page->Memory && page->Allocation &&
               !__builtin_mul_overflow(page->Stride, page->Capacity, &size) &&
               size == page->MemorySize;
  return sound ? checkNotVisited(page, operation) : fail(ZERR_STATE);
}

// The slot that starts at `item` and has been handed out, or kNoSlot.
size_t indexOf(const zpoolpage* page, const void* item) {
  // For an item below Memory the unsigned difference wraps to a huge offset, which the bound
  // refuses. With stride 64 and NextIndex 3, offset 128 is slot 2, while 65 and 192 give kNoSlot.
  size_t offset = reinterpret_cast<uintptr_t>(item) - reinterpret_cast<uintptr_t>(page->Memory);
  bool isSlot = offset < page->NextIndex * page->Stride && offset % page->Stride == 0;
  return isSlot ? offset / page->Stride : kNoSlot;
}

bool isAllocated(const zpoolpage* page, size_t index) {
  // The bound comes first, because `index` may be kNoSlot or a caller's number far outside the bit
  // array.
  return index < page->NextIndex && getBit(page->Used, index);
}

bool findAllocated(const zpoolpage* page, const void* item, size_t* index, cstr operation) {
  if (!isReady(page) || !item || !index) return fail(ZERR_ARGUMENT);
  size_t found = indexOf(page, item);
  // One error covers foreign pointers and freed slots, which `freeSlot` can tell apart.
  if (!isAllocated(page, found)) {
    return kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_POINTER, operation,
                        "pointer does not identify an allocated slot in this memory pool page.");
  }
  *index = found;
  return true;
}

// The slot must be allocated, or it would stand on the stack twice and be handed out twice.
// Clearing the mark lets its next use start unmarked.
void release(zpoolpage* page, size_t index) {
  clearBit(page->Used, index);
  clearBit(page->Marked, index);
  page->FreeList[page->FreeCount++] = index;
  // With no live slot left, the stack is dropped and slots are dealt from index 0 again. If slots
  // 0 and 1 are freed and then 2, the next one out is 0, not 2.
  if (--page->LiveCount == 0) page->NextIndex = page->FreeCount = 0;
}

bool releaseIfAllocated(zpoolpage* page, size_t index, cstr operation) {
  if (!isAllocated(page, index)) {
    return kErrors.fail(ZERR_STATE, ZPOOL_ERROR_NOT_ALLOCATED, operation,
                        "memory pool slot is not allocated.");
  }
  release(page, index);
  return true;
}

size_t freeChecked(zpoolpage* page, Victims victims, cstr operation) {
  return checkPage(page, operation) ? freeSlots(page, victims) : 0;
}

}  // namespace

bool checkAlignment(size_t alignment, cstr operation) {
  return isPowerOfTwo(alignment) || kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_ALIGNMENT,
                                                 operation, "alignment must be a power of two.");
}

bool layOutPage(zpoolpage* page, size_t itemSize, size_t alignment, size_t capacity,
                cstr operation) {
  if (itemSize == 0) {
    return kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_SIZE, operation,
                        "item size must be non-zero.");
  }
  if (!checkAlignment(alignment, operation)) return false;
  if (!hasValidCapacity(capacity)) {
    return kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_CAPACITY, operation,
                        "page capacity must be between one and 256.");
  }
  // An item of 24 bytes aligned to 64 has a stride of 64, so three slots take 192 bytes. Rounding
  // up a size close to SIZE_MAX wraps to a smaller number, which the next line catches.
  size_t stride = alignUp(itemSize, alignment), size;
  if (stride < itemSize) return failSizeOverflow();
  if (!multiplySizes(stride, capacity, &size)) return false;
  *page = {.ItemSize = itemSize,
           .Stride = stride,
           .Alignment = alignment,
           .MemorySize = size,
           .Capacity = static_cast<uint16>(capacity),
           .Flags = kReady};
  return true;
}

bool allocatePageMemory(zpoolpage* page, size_t extra) {
  size_t size;
  if (!addSizes(page->MemorySize, page->Alignment + extra, &size)) return false;
  if (!(page->Allocation = zrtMalloc(size))) return false;
  // Memory lies 1 to Alignment bytes behind Allocation, so the spare Alignment bytes are enough.
  // With alignment 64, an Allocation at 1000 gives 1024, and one at 1024 gives 1088. The pointer
  // to free is therefore Allocation, not Memory.
  page->Memory = alignUp(static_cast<bytes>(page->Allocation) + 1, page->Alignment);
  return true;
}

ptr takeSlot(zpoolpage* page) {
  // The slot freed last goes out first. With an empty stack NextIndex equals LiveCount, which is
  // below Capacity while the page has room, so a new index is in range.
  size_t index = page->FreeCount > 0 ? page->FreeList[--page->FreeCount] : page->NextIndex++;
  setBit(page->Used, index);
  page->LiveCount++;
  return page->Memory + index * page->Stride;
}

bool freeSlot(zpoolpage* page, const void* item) {
  size_t index = indexOf(page, item);
  // A slot freed twice fails here as not allocated. But if its page has become empty, NextIndex is
  // 0 and the same pointer fails as invalid.
  if (index != kNoSlot) return releaseIfAllocated(page, index, "page.free");
  return kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_POINTER, "page.free",
                      "pointer does not identify a slot in this memory pool page.");
}

size_t freeSlots(zpoolpage* page, Victims victims) {
  size_t before = page->LiveCount;
  // `forEachIndex` copies a word of Used before it calls back, so `release` may clear bits during
  // the walk.
  forEachIndex(page, [&](size_t index) {
    if (isVictim(victims, getBit(page->Marked, index))) release(page, index);
    return true;
  });
  // Marks count for one bulk release, so what should outlast the next sweep must be marked again.
  std::fill(std::begin(page->Marked), std::end(page->Marked), 0);
  return before - page->LiveCount;
}

}  // namespace zrt::pool

using namespace zrt;
using namespace zrt::pool;

bool zrtPoolPageInit(zpoolpage* page, size_t itemSize) {
  return zrtPoolPageInitAligned(page, itemSize, ZRT_POOL_ALIGNMENT_DEFAULT);
}

bool zrtPoolPageInitAligned(zpoolpage* page, size_t itemSize, size_t alignment) {
  // A page on its own takes the full capacity whatever the item size, where a pool derives a
  // default from a byte budget.
  return zrtPoolPageInitLayout(page, itemSize, alignment, ZRT_POOL_PAGE_CAPACITY);
}

bool zrtPoolPageInitLayout(zpoolpage* page, size_t itemSize, size_t alignment, size_t capacity) {
  if (!page) return fail(ZERR_ARGUMENT);
  // No extra bytes, because the caller holds this record. If the allocation fails, `layOutPage`
  // has already set kReady, so the record must be cleared.
  if (layOutPage(page, itemSize, alignment, capacity, "page.init") && allocatePageMemory(page, 0)) {
    return true;
  }
  *page = {};
  return false;
}

zpoolpage* zrtPoolPageCreate(size_t itemSize) { return createRecord(zrtPoolPageInit)(itemSize); }

zpoolpage* zrtPoolPageCreateAligned(size_t itemSize, size_t alignment) {
  return createRecord(zrtPoolPageInitAligned)(itemSize, alignment);
}

zpoolpage* zrtPoolPageCreateLayout(size_t itemSize, size_t alignment, size_t capacity) {
  return createRecord(zrtPoolPageInitLayout)(itemSize, alignment, capacity);
}

void zrtPoolPageUnit(zpoolpage* page) {
  cstr refusal = "memory pool page cannot be released during a visit.";
  if (!page || !checkNotVisited(page, "page.unit", refusal)) return;
  // The copy keeps Allocation while the record is emptied, so the record is never left pointing at
  // freed memory and a second call finds nothing to free.
  zpoolpage old = std::exchange(*page, {});
  if (isReady(&old)) zrtFree(old.Allocation);
}

void zrtPoolPageDestroy(zpoolpage* page) {
  cstr refusal = "memory pool page cannot be destroyed during a visit.";
  if (page && checkNotVisited(page, "page.destroy", refusal)) destroyRecord(zrtPoolPageUnit, page);
}

ptr zrtPoolPageAlloc(zpoolpage* page) {
  if (!checkPage(page, "page.alloc")) return nullptr;
  if (page->LiveCount < page->Capacity) return takeSlot(page);
  return kErrors.fail(ZERR_AGAIN, ZPOOL_ERROR_PAGE_FULL, "page.alloc", "memory pool page is full.");
}

ptr zrtPoolPageCalloc(zpoolpage* page) {
  ptr item = zrtPoolPageAlloc(page);
  return item ? std::memset(item, 0, page->ItemSize) : nullptr;
}

bool zrtPoolPageFree(zpoolpage* page, ptr item) {
  if (!item) return fail(ZERR_ARGUMENT);
  return checkPage(page, "page.free") && freeSlot(page, item);
}

bool zrtPoolPageFreeAt(zpoolpage* page, size_t index) {
  if (!checkPage(page, "page.free_at")) return false;
  // An index from NextIndex up has not been handed out since the page was last empty, so it is out
  // of range even below Capacity.
  if (index < page->NextIndex) return releaseIfAllocated(page, index, "page.free_at");
  return kErrors.fail(ZERR_RANGE, ZPOOL_ERROR_INDEX_OUT_OF_RANGE, "page.free_at",
                      "memory pool slot index is out of range.");
}

ptr zrtPoolPageGet(const zpoolpage* page, size_t index) {
  // Raises no error: null stands for an unusable page, an index out of range and a free slot
  // alike.
  return isUsable(page) && isAllocated(page, index) ? page->Memory + index * page->Stride : nullptr;
}

bool zrtPoolPageIndex(const zpoolpage* page, const void* item, size_t* index) {
  return findAllocated(page, item, index, "page.index");
}

bool zrtPoolPageOwns(const zpoolpage* page, const void* item) {
  return isUsable(page) && isAllocated(page, indexOf(page, item));
}

void zrtPoolPageGetInfo(const zpoolpage* page, zpoolpageinfo* info) {
  if (!isUsable(page)) return setOptional(info, {});
  setOptional(info, {page->ItemSize, page->Stride, page->Alignment, page->LiveCount,
                     page->FreeCount, page->Capacity});
}

bool zrtPoolPageMark(zpoolpage* page, const void* item) {
  size_t index;
  // Doesn't check for a visit, so a visitor may mark the slots that it is shown.
  if (!findAllocated(page, item, &index, "page.mark")) return false;
  setBit(page->Marked, index);
  return true;
}

size_t zrtPoolPageSweep(zpoolpage* page) {
  return freeChecked(page, Victims::kUnmarked, "page.sweep");
}

size_t zrtPoolPageFreeMarked(zpoolpage* page) {
  return freeChecked(page, Victims::kMarked, "page.free_marked");
}

// Keeps the block for reuse, with slots dealt from index 0 again.
size_t zrtPoolPageReset(zpoolpage* page) { return freeChecked(page, Victims::kAll, "page.reset"); }
