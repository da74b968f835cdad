// What pages, fixed-size pools and variable-size pools share, and what the trees use of them.
// Functions that don't say that they check trust their records.
#pragma once

#include <bit>
#include <span>

#include "zrt/core/record.h"
#include "zrt/pool.h"

namespace zrt::pool {

constexpr ErrorDomain kErrors{"zrt.pool"};

// The Flags of all three records.
constexpr uint16 kReady = 1, kVisited = 2;

bool isReady(const auto* record) { return record && record->Flags & kReady; }

bool checkNotVisited(const auto* record, cstr operation,
                     cstr message = "memory pool allocation set cannot change during a visit.") {
  return !(record->Flags & kVisited) ||
         kErrors.fail(ZERR_STATE, ZPOOL_ERROR_VISIT_ACTIVE, operation, message);
}

// Checks for either kind of pool.
bool checkUnit(const auto* pool, cstr operation) {
  return pool && checkNotVisited(pool, operation, "memory pool cannot be released during a visit.");
}
bool checkDestroy(const auto* pool, cstr operation) {
  return pool &&
         checkNotVisited(pool, operation, "memory pool cannot be destroyed during a visit.");
}
bool checkVisit(const auto* pool, bool hasVisitor, cstr operation) {
  if (!isReady(pool) || !hasVisitor) return fail(ZERR_ARGUMENT);
  return checkNotVisited(pool, operation, "memory pool is already being visited.");
}

bool checkAlignment(size_t alignment, cstr operation);

// Which slots a bulk release frees. The others lose their marks.
enum class Victims { kUnmarked, kMarked, kAll };

constexpr bool isVictim(Victims victims, bool marked) {
  return victims == Victims::kAll || marked == (victims == Victims::kMarked);
}

// ---- Pages ----

// Checks a layout, and fills `page` as an empty one that lacks only its memory.
bool layOutPage(zpoolpage* page, size_t itemSize, size_t alignment, size_t capacity,
                cstr operation);

// A new block of the page's memory with `extra` bytes behind it.
bool allocatePageMemory(zpoolpage* page, size_t extra);

// The page must have room.
ptr takeSlot(zpoolpage* page);
// Checks that `item` is an allocated slot.
bool freeSlot(zpoolpage* page, const void* item);
size_t freeSlots(zpoolpage* page, Victims victims);

// Calls `step(index)` for the slots that were allocated at the start, until it returns false.
bool forEachIndex(const zpoolpage* page, auto step) {
  for (size_t word = 0; word < std::size(page->Used); word++) {
    for (uint64 bits = page->Used[word]; bits; bits &= bits - 1) {
      if (!step(word * 64 + std::countr_zero(bits))) return false;
    }
  }
  return true;
}

// ---- Arrays of pages in the order of their addresses ----

// Where the page whose slots include `address` stands in the array, or null.
zpoolpage** findPage(std::span<zpoolpage*> pages, const void* address);
bool reservePages(zpoolpage*** pages, size_t count, size_t* capacity, size_t firstCapacity);
// `pages` has room for one more.
void insertPage(std::span<zpoolpage*> pages, zpoolpage* page);

// ---- Fixed-size pools ----

// A new page has `newPage` slots, or the pool's PageCapacity if that is less.
ptr allocate(zpool* pool, size_t newPage = ZRT_POOL_PAGE_CAPACITY);
// Checks that `object` is an allocated slot of `page`, and may release the page.
bool freeInPage(zpool* pool, zpoolpage* page, const void* object);
size_t freeObjects(zpool* pool, Victims victims);
size_t trim(zpool* pool, size_t keep);
// Raises or lowers kVisited on the pool and its pages.
void setVisited(zpool* pool, bool visited);

// Whether a range touches the index or a page, in logarithmic time.
bool overlaps(const zpool* pool, const void* data, size_t size);

// Calls `step(object)` until it returns false.
bool forEachObject(const zpool* pool, auto step) {
  for (zpoolpage* page = pool->Pages; page; page = page->Next) {
    auto atIndex = [&](size_t index) { return step(page->Memory + index * page->Stride); };
    if (!forEachIndex(page, atIndex)) return false;
  }
  return true;
}

}  // namespace zrt::pool
