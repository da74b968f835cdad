// A fixed-size pool has each page in Pages and in Index, and in Available unless it is full.
//
// A page's record lies behind its slots in the same heap block. So a page costs one allocation, and
// the index orders all the memory that the pool owns.
#include "zrt/core/pool.h"

#include <algorithm>
#include <cstring>

namespace zrt::pool {
namespace {

// A list of pages that has only a head.
template <zpoolpage* zpool::*kHead, zpoolpage* zpoolpage::*kPrevious, zpoolpage* zpoolpage::*kNext>
struct PageList {
  // Overwrites both links unread, so the page must not be in this list already. `freeObjects`
  // relies on this when it pushes pages whose links are left over from the old list.
  static void pushFront(zpool* pool, zpoolpage* page) {
    page->*kPrevious = nullptr;
    page->*kNext = std::exchange(pool->*kHead, page);
    if (page->*kNext) page->*kNext->*kPrevious = page;
  }
  // The page must be in the list: one without a previous page is taken for the head, so removing
  // an absent page would set the head to null and lose the rest.
  static void remove(zpool* pool, zpoolpage* page) {
    zpoolpage *previous = std::exchange(page->*kPrevious, nullptr),
              *next = std::exchange(page->*kNext, nullptr);
    (previous ? previous->*kNext : pool->*kHead) = next;
    if (next) next->*kPrevious = previous;
  }
};
using AllPages = PageList<&zpool::Pages, &zpoolpage::Prev, &zpoolpage::Next>;
using Available = PageList<&zpool::Available, &zpoolpage::AvailablePrev, &zpoolpage::AvailableNext>;

std::span<zpoolpage*> indexOf(const zpool* pool) { return {pool->Index, pool->PageCount}; }
bool isFull(const zpoolpage* page) { return page->LiveCount == page->Capacity; }

// The first page that does not lie wholly below `address`.
zpoolpage** firstReaching(std::span<zpoolpage*> pages, const void* address) {
  // The record ends a page, so `page + 1` is the end to compare. If pages span 1000 to 1400 and
  // 2000 to 2400, address 1399 gives the first and 1400 the second. Bisection needs a sorted
  // index, and `std::less_equal` orders pointers into different blocks, for which a plain `<=`
  // promises nothing.
  return std::partition_point(pages.data(), pages.data() + pages.size(), [&](zpoolpage* page) {
    return std::less_equal<const void*>()(page + 1, address);
  });
}

bool addPage(zpool* pool, size_t capacity) {
  zpoolpage layout;
  // The steps that can fail come before any change to the lists or counts, so a failure leaves at
  // most a larger index. The extra `alignof` bytes are room to align the record behind the slots.
  if (!reservePages(&pool->Index, pool->PageCount, &pool->IndexCapacity, 8) ||
      !layOutPage(&layout, pool->ItemSize, pool->Alignment, capacity, "page.init") ||
      !allocatePageMemory(&layout, sizeof layout + alignof(zpoolpage))) {
    return false;
  }
  layout.Parent = pool;
  auto* page =
      new (alignUp(layout.Memory + layout.MemorySize, alignof(zpoolpage))) zpoolpage(layout);
  AllPages::pushFront(pool, page);
  Available::pushFront(pool, page);
  // Must run with the old PageCount. Counting the page first would let the search read an entry
  // that is not yet written.
  insertPage(indexOf(pool), page);
  pool->PageCount++;
  pool->EmptyPages++;
  return true;
}

// Takes an empty page out of the two lists. It stays in the index for `freeDisowned`.
void disown(zpool* pool, zpoolpage* page) {
  AllPages::remove(pool, page);
  Available::remove(pool, page);
  // A null Parent is the mark by which `freeDisowned` picks the page.
  page->Parent = nullptr;
  pool->EmptyPages--;
}

// Frees the disowned pages in a stretch of the index, closes the gaps and returns their number.
size_t freeDisowned(zpool* pool, zpoolpage** first, zpoolpage** last) {
  zpoolpage** kept = std::remove_if(first, last, [](zpoolpage* page) {
    if (page->Parent) return false;
    // The record lies in the freed block, so `page` must not be read after this. `std::remove_if`
    // tests a pointer once and moves only pointers.
    zrtFree(page->Allocation);
    return true;
  });
  // Moves the entries behind the stretch down. With five pages and a stretch of entry 1 alone,
  // entries 2 to 4 move to 1 to 3, and PageCount becomes 4.
  std::copy(last, pool->Index + pool->PageCount, kept);
  pool->PageCount -= last - kept;
  return last - kept;
}

bool checkPool(const zpool* pool, cstr operation) {
  if (!isReady(pool)) return fail(ZERR_ARGUMENT);
  bool sound = pool->ItemSize > 0 && isPowerOfTwo(pool->Alignment) && pool->PageCapacity > 0 &&
               pool->PageCapacity <= ZRT_POOL_PAGE_CAPACITY;
  return sound ? checkNotVisited(pool, operation) : fail(ZERR_STATE);
}

zpoolpage* pageOf(const zpool* pool, const void* object, cstr operation) {
  if (zpoolpage** found = findPage(indexOf(pool), object)) return *found;
  return kErrors.fail(ZERR_ARGUMENT, ZPOOL_ERROR_INVALID_POINTER, operation,
                      "pointer does not belong to this fixed-size memory pool.");
}

size_t freeChecked(zpool* pool, Victims victims, cstr operation) {
  return checkPool(pool, operation) ? freeObjects(pool, victims) : 0;
}

}  // namespace

zpoolpage** findPage(std::span<zpoolpage*> pages, const void* address) {
  // The candidate may still miss: the address can lie in the gap before that page or in the record
  // behind its slots.
  zpoolpage** found = firstReaching(pages, address);
  if (found == pages.data() + pages.size()) return nullptr;
  return zrtMemRangesOverlap(address, 1, (*found)->Memory, (*found)->MemorySize) ? found : nullptr;
}

bool reservePages(zpoolpage*** pages, size_t count, size_t* capacity, size_t firstCapacity) {
  // Strict, so that one more page fits after `count`. At 8 of 8 entries the array grows to 16.
  if (count < *capacity) return true;
  size_t larger = std::max(2 * *capacity, firstCapacity);
  ptr moved = zrtRealloc(*pages, larger * sizeof(zpoolpage*));
  if (!moved) return false;
  *pages = static_cast<zpoolpage**>(moved);
  *capacity = larger;
  return true;
}

void insertPage(std::span<zpoolpage*> pages, zpoolpage* page) {
  zpoolpage **place = firstReaching(pages, page), **end = pages.data() + pages.size();
  // Copies from the back, because the ranges overlap and a forward copy would overwrite entries
  // before it reads them.
  std::copy_backward(place, end, end + 1);
  *place = page;
}

ptr allocate(zpool* pool, size_t newPage) {
  if (!pool->Available && !addPage(pool, std::min(newPage, pool->PageCapacity))) return nullptr;
  zpoolpage* page = pool->Available;
  if (page->LiveCount == 0) pool->EmptyPages--;
  ptr object = takeSlot(page);
  if (isFull(page)) Available::remove(pool, page);
  pool->AllocCount++;
  pool->PeakCount = std::max(pool->PeakCount, ++pool->LiveCount);
  return object;
}

bool freeInPage(zpool* pool, zpoolpage* page, const void* object) {
  // Read before `freeSlot` lowers LiveCount. A full page is missing from Available and must go
  // back, while another is there already and would be linked twice.
  bool wasFull = isFull(page);
  if (!freeSlot(page, object)) return false;
  if (wasFull) Available::pushFront(pool, page);
  pool->LiveCount--;
  pool->FreeCount++;
  // EmptyPages rises only if this page has just become empty. With RetainEmpty 1, the first empty
  // page stays, and the second raises the count to 2 and is released. A page of capacity 1 goes
  // from full to empty at once, so it must rejoin Available before `disown` takes it out.
  if (page->LiveCount == 0 && ++pool->EmptyPages > pool->RetainEmpty) {
    zpoolpage** place = firstReaching(indexOf(pool), page);
    disown(pool, page);
    freeDisowned(pool, place, place + 1);
  }
  return true;
}

size_t freeObjects(zpool* pool, Victims victims) {
  size_t freed = 0;
  // Rebuilds the list and the count of empty pages from nothing, as a bulk release can change both
  // for many pages. The walk can follow Next because no page is released before `trim`.
  pool->Available = nullptr;
  pool->EmptyPages = 0;
  for (zpoolpage* page = pool->Pages; page; page = page->Next) {
    freed += freeSlots(page, victims);
    if (!isFull(page)) Available::pushFront(pool, page);
    if (page->LiveCount == 0) pool->EmptyPages++;
  }
  pool->LiveCount -= freed;
  pool->FreeCount += freed;
  trim(pool, pool->RetainEmpty);
  return freed;
}

size_t trim(zpool* pool, size_t keep) {
  for (zpoolpage *page = pool->Pages, *next; page && pool->EmptyPages > keep; page = next) {
    // Read first, since `disown` clears Next. Disowned pages keep their memory until a single pass
    // over the index frees them and closes the gaps.
    next = page->Next;
    if (page->LiveCount == 0) disown(pool, page);
  }
  return freeDisowned(pool, pool->Index, pool->Index + pool->PageCount);
}

void setVisited(zpool* pool, bool visited) {
  pool->Flags = visited ? kReady | kVisited : kReady;
  // The pages carry the flag too, so that a page function called on one of them during a visit can
  // refuse as well.
  for (zpoolpage* page : indexOf(pool)) page->Flags = pool->Flags;
}

bool overlaps(const zpool* pool, const void* data, size_t size) {
  if (zrtMemRangesOverlap(data, size, pool->Index, pool->IndexCapacity * sizeof(ptr))) return true;
  // Earlier pages end at or below `data` and later ones start higher than this one, so comparing
  // its start with the range's end is enough.
  zpoolpage** found = firstReaching(indexOf(pool), data);
  return found != pool->Index + pool->PageCount &&
         reinterpret_cast<uintptr_t>((*found)->Memory) < reinterpret_cast<uintptr_t>(data) + size;
}

}  // namespace zrt::pool

using namespace zrt;
using namespace zrt::pool;

bool zrtPoolInit(zpool* pool, size_t itemSize) {
  return zrtPoolInitAligned(pool, itemSize, ZRT_POOL_ALIGNMENT_DEFAULT);
}

bool zrtPoolInitAligned(zpool* pool, size_t itemSize, size_t alignment) {
  if (!zrtPoolInitLayout(pool, itemSize, alignment, 1)) return false;
  // The call above has refused a zero size and an overflowing stride, so the divisor is not zero.
  // An item larger than the page budget gives 0, which the clamp raises to 1.
  size_t fitting = ZRT_POOL_PAGE_BYTES_DEFAULT / alignUp(itemSize, alignment);
  pool->PageCapacity = std::clamp<size_t>(fitting, 1, ZRT_POOL_PAGE_CAPACITY);
  return true;
}

bool zrtPoolInitLayout(zpool* pool, size_t itemSize, size_t alignment, size_t pageCapacity) {
  if (!pool) return fail(ZERR_ARGUMENT);
  *pool = {};
  // Serves only to check the arguments. If they fail, the pool stays cleared and not ready, so
  // later calls refuse it.
  zpoolpage layout;
  if (!layOutPage(&layout, itemSize, alignment, pageCapacity, "pool.init")) return false;
  *pool = {.ItemSize = itemSize,
           .Alignment = alignment,
           .PageCapacity = pageCapacity,
           .RetainEmpty = 1,
           .Flags = kReady};
  return true;
}

zpool* zrtPoolCreate(size_t itemSize) { return createRecord(zrtPoolInit)(itemSize); }

zpool* zrtPoolCreateAligned(size_t itemSize, size_t alignment) {
  return createRecord(zrtPoolInitAligned)(itemSize, alignment);
}

zpool* zrtPoolCreateLayout(size_t itemSize, size_t alignment, size_t pageCapacity) {
  return createRecord(zrtPoolInitLayout)(itemSize, alignment, pageCapacity);
}

void zrtPoolUnit(zpool* pool) {
  if (!checkUnit(pool, "pool.unit")) return;
  if (isReady(pool)) {
    // Walks the index and not the Next links, because those lie in the blocks being freed.
    // Clearing the record afterwards leaves a second call nothing to free.
    for (zpoolpage* page : indexOf(pool)) zrtFree(page->Allocation);
    zrtFree(pool->Index);
  }
  *pool = {};
}

void zrtPoolDestroy(zpool* pool) {
  if (checkDestroy(pool, "pool.destroy")) destroyRecord(zrtPoolUnit, pool);
}

ptr zrtPoolAlloc(zpool* pool) { return checkPool(pool, "pool.alloc") ? allocate(pool) : nullptr; }

ptr zrtPoolCalloc(zpool* pool) {
  ptr object = zrtPoolAlloc(pool);
  return object ? std::memset(object, 0, pool->ItemSize) : nullptr;
}

bool zrtPoolFree(zpool* pool, ptr object) {
  if (!object) return fail(ZERR_ARGUMENT);
  zpoolpage* page = checkPool(pool, "pool.free") ? pageOf(pool, object, "pool.free") : nullptr;
  return page && freeInPage(pool, page, object);
}

bool zrtPoolOwns(const zpool* pool, const void* object) {
  zpoolpage** found = isReady(pool) ? findPage(indexOf(pool), object) : nullptr;
  return found && zrtPoolPageOwns(*found, object);
}

void zrtPoolGet(const zpool* pool, zpoolinfo* info) {
  if (!isReady(pool)) return setOptional(info, {});
  setOptional(info, {pool->ItemSize, alignUp(pool->ItemSize, pool->Alignment), pool->Alignment,
                     pool->PageCapacity, pool->PageCount, pool->EmptyPages, pool->LiveCount,
                     pool->PeakCount, pool->PageCapacity * pool->PageCount, pool->AllocCount,
                     pool->FreeCount});
}

bool zrtPoolMark(zpool* pool, const void* object) {
  // Doesn't check for a visit, because a mark leaves the set of allocated slots alone and a
  // visitor may set one.
  if (!isReady(pool) || !object) return fail(ZERR_ARGUMENT);
  zpoolpage* page = pageOf(pool, object, "pool.mark");
  return page && zrtPoolPageMark(page, object);
}

size_t zrtPoolSweep(zpool* pool) { return freeChecked(pool, Victims::kUnmarked, "pool.sweep"); }

size_t zrtPoolFreeMarked(zpool* pool) {
  return freeChecked(pool, Victims::kMarked, "pool.free_marked");
}

size_t zrtPoolReset(zpool* pool) { return freeChecked(pool, Victims::kAll, "pool.reset"); }

size_t zrtPoolTrim(zpool* pool, size_t keep) {
  return checkPool(pool, "pool.trim") ? trim(pool, keep) : 0;
}

void zrtPoolSetRetain(zpool* pool, size_t keep) {
  // Stores the new limit and applies it at once, whereas the `keep` of `zrtPoolTrim` counts for
  // one call.
  if (checkPool(pool, "pool.set_retain")) trim(pool, pool->RetainEmpty = keep);
}

size_t zrtPoolVisit(zpool* pool, zpoolvisitor visitor, ptr data) {
  if (!checkVisit(pool, visitor, "pool.visit")) return 0;
  size_t calls = 0;
  setVisited(pool, true);
  // `calls++` hands over the old value, so the first object has index 0. The result includes the
  // call that ended the visit.
  forEachObject(pool, [&](ptr object) { return visitor(object, calls++, data); });
  setVisited(pool, false);
  return calls;
}
