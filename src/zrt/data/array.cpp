// Up to the heap's own alignment the block is exactly the items and grows by reallocation. Beyond
// it the block has slack, Data is the first aligned address inside, and growing copies.
#include "zrt/data/array.h"

#include <cstdlib>

namespace zrt::data {
namespace {

// A source inside the block must consist of whole items in use. With 4-byte items, Data + 1 is
// refused, and so is a range that runs into spare capacity.
bool checkSource(const zarray* array, const void* source, size_t size) {
  return (zrtMemRangeValid(source, size) &&
          (!overlapsBlock(array, source, size) || isLiveRange(array, source, size))) ||
         fail(ZERR_ARGUMENT);
}

// Needs a sound array and index <= Count. The new items are left unset for the caller to fill. If
// the total overflows or memory runs out, the items and Count are unchanged; otherwise the block
// may have moved, and older pointers into it are void.
uint8* openGap(zarray* array, size_t index, size_t count) {
  size_t total;
  if (!addSizes(array->Count, count, &total) || !reserveArray(array, total)) return nullptr;
  uint8* gap = itemAt(array, index);
  if (size_t behind = array->Count - index) {
    std::memmove(itemAt(array, index + count), gap, behind * array->ItemSize);
  }
  array->Count = total;
  return gap;
}

// left and right must differ, since swap_ranges doesn't allow overlapping ranges. In
// zrtArrayReverse, i < Count / 2 ensures it.
void swapItems(zarray* array, size_t left, size_t right) {
  std::swap_ranges(itemAt(array, left), itemAt(array, left + 1), itemAt(array, right));
}

size_t findFirst(const zarray* array, auto matches) {
  for (size_t index = 0; index < array->Count; index++) {
    if (matches(itemAt(array, index))) return index;
  }
  return ZRT_NPOS;
}

bool checkSearch(const zarray* array, bool hasArguments) {
  return checkArray(array) && (hasArguments || fail(ZERR_ARGUMENT));
}

}  // namespace

bool isArray(const zarray& array) {
  // A zeroed record has ItemSize 0 and fails here, so an array is refused after zrtArrayUnit until
  // it is set up again.
  if (array.ItemSize == 0 || array.Count > array.Capacity || !isPowerOfTwo(array.Alignment)) {
    return false;
  }
  if (array.Capacity == 0) return !array.Data && !array.Allocation;
  size_t size, slack = alignmentSlack(array.Alignment);
  // The size of the block must not overflow, which lets itemAt multiply unchecked up to Capacity.
  // Data is recomputed from Allocation, so a record whose two pointers disagree is refused.
  return !__builtin_mul_overflow(array.ItemSize, array.Capacity, &size) &&
         !__builtin_add_overflow(size, slack, &size) && zrtMemRangeValid(array.Allocation, size) &&
         array.Data == alignUp(array.Allocation, array.Alignment) &&
         (slack || array.Data == array.Allocation);
}

bool checkArray(const zarray* array) {
  if (!array) return fail(ZERR_ARGUMENT);
  return isArray(*array) || fail(ZERR_STATE);
}

// The fields change only once the new block is there, so a failure leaves the array as it was.
bool setArrayCapacity(zarray* array, size_t capacity) {
  if (capacity == array->Capacity) return true;
  size_t size;
  if (!multiplySizes(capacity, array->ItemSize, &size)) return false;

  ptr block = nullptr;
  if (size == 0) {
    zrtFree(array->Allocation);
  } else if (array->Alignment <= kHeapAlignment) {
    if (!(block = zrtRealloc(array->Allocation, size))) return false;
  } else {
    // Reallocation would keep the bytes at their distance from the block's start, but the distance
    // of the first aligned address can change: with alignment 64 it is 48 for a block at address
    // 16 and 32 for one at 32.
    if (!(block = allocateAlignable(size, array->Alignment))) return false;
    std::copy_n(array->Data, array->Count * array->ItemSize, alignUp(block, array->Alignment));
    zrtFree(array->Allocation);
  }
  array->Allocation = block;
  array->Data = alignUp(block, array->Alignment);
  array->Capacity = capacity;
  return true;
}

}  // namespace zrt::data

using namespace zrt;
using namespace zrt::data;

// Overwrites the record without freeing, so an array that holds a block must go through
// zrtArrayUnit first.
bool zrtArrayInit(zarray* array, size_t itemSize) {
  if (!array || itemSize == 0) return fail(ZERR_ARGUMENT);
  *array = {.ItemSize = itemSize, .Alignment = ZRT_ARRAY_ALIGNMENT_DEFAULT};
  return true;
}

bool zrtArrayInitAligned(zarray* array, size_t itemSize, size_t alignment) {
  // Only an item size that is a multiple of the alignment keeps the items behind the first
  // aligned: 24 bytes with alignment 16 would put the second at offset 24.
  if (!isPowerOfTwo(alignment) || !isAligned(itemSize, alignment)) return fail(ZERR_ARGUMENT);
  if (!zrtArrayInit(array, itemSize)) return false;
  array->Alignment = alignment;
  return true;
}

zarray* zrtArrayCreate(size_t itemSize) { return createRecord(zrtArrayInit)(itemSize); }

zarray* zrtArrayCreateAligned(size_t itemSize, size_t alignment) {
  return createRecord(zrtArrayInitAligned)(itemSize, alignment);
}

void zrtArrayUnit(zarray* array) {
  if (array) zrtFree(std::exchange(*array, {}).Allocation);
}

void zrtArrayDestroy(zarray* array) {
  zrtArrayUnit(array);
  zrtFree(array);
}

void zrtArrayClear(zarray* array) {
  if (checkArray(array)) array->Count = 0;
}

bool zrtArrayReserve(zarray* array, size_t capacity) {
  return checkArray(array) && reserveArray(array, capacity);
}

bool zrtArrayResize(zarray* array, size_t count) {
  if (!zrtArrayReserve(array, count)) return false;
  // Items that come into use are zeroed here, even where an earlier shrink left old bytes.
  if (count > array->Count) std::fill(itemAt(array, array->Count), itemAt(array, count), 0);
  array->Count = count;
  return true;
}

bool zrtArrayTrim(zarray* array) {
  return checkArray(array) && setArrayCapacity(array, array->Count);
}

ptr zrtArrayGet(zarray* array, size_t index) {
  return checkArray(array) && checkIndex(array, index) ? itemAt(array, index) : nullptr;
}

const void* zrtArrayConstGet(const zarray* array, size_t index) {
  return zrtArrayGet(const_cast<zarray*>(array), index);
}

ptr zrtArrayAdd(zarray* array, size_t count) {
  return zrtArrayInsertSpace(array, array ? array->Count : 0, count);
}

ptr zrtArrayInsertSpace(zarray* array, size_t index, size_t count) {
  if (!checkArray(array)) return nullptr;
  if (count == 0) return fail(ZERR_ARGUMENT);
  if (index > array->Count) return fail(ZERR_RANGE);
  return openGap(array, index, count);
}

bool zrtArrayPush(zarray* array, const void* item) { return zrtArrayAppend(array, item, 1); }

bool zrtArrayAppend(zarray* array, const void* items, size_t count) {
  return zrtArrayInsert(array, array ? array->Count : 0, items, count);
}

bool zrtArrayInsert(zarray* array, size_t index, const void* items, size_t count) {
  if (!checkArray(array)) return false;
  if (index > array->Count) return fail(ZERR_RANGE);
  // Comes before the source is checked, so items may be null when count is 0.
  if (count == 0) return true;
  size_t size;
  if (!multiplySizes(count, array->ItemSize, &size) || !checkSource(array, items, size)) {
    return false;
  }
  // Both must be worked out before openGap, which may free the block that items points into.
  bool ownItems = overlapsBlock(array, items, size);
  size_t offset = ownItems ? static_cast<cbytes>(items) - array->Data : 0;
  uint8* gap = openGap(array, index, count);
  if (!gap) return false;

  if (ownItems) {
    // The block may have moved, and what of the source lay behind the index is now behind the gap.
    uint8* source = array->Data + offset;
    // The source bytes in front of the gap stayed in place; the rest moved up by size. Inserting B
    // C of A B C D at index 2, with 4-byte items: offset 4, gap at 8, before is 4. B comes from 4,
    // C from 4 + 4 + 8 = 16, and the result is A B B C C D.
    size_t before = std::clamp<ptrdiff_t>(gap - source, 0, size);
    std::memcpy(gap, source, before);
    std::memcpy(gap + before, source + before + size, size - before);
  } else {
    std::memcpy(gap, items, size);
  }
  return true;
}

bool zrtArraySet(zarray* array, size_t index, const void* item) {
  ptr slot = zrtArrayGet(array, index);
  if (!slot || !checkSource(array, item, array->ItemSize)) return false;
  std::memmove(slot, item, array->ItemSize);
  return true;
}

bool zrtArrayRemove(zarray* array, size_t index, size_t count) {
  if (!checkArray(array) || !checkIndex(array, index)) return false;
  // Subtracting keeps the test from overflowing, as index + count could for a count near SIZE_MAX.
  if (count == 0 || count > array->Count - index) return fail(ZERR_RANGE);
  std::copy(itemAt(array, index + count), itemAt(array, array->Count), itemAt(array, index));
  array->Count -= count;
  return true;
}

bool zrtArrayRemoveSwap(zarray* array, size_t index) {
  ptr slot = zrtArrayGet(array, index);
  // The last item fills the hole, so the order isn't kept. At the last index the item is moved
  // onto itself, which memmove allows.
  if (slot) std::memmove(slot, itemAt(array, --array->Count), array->ItemSize);
  return slot;
}

bool zrtArrayPop(zarray* array, ptr item) {
  if (!checkArray(array) || !checkIndex(array, 0)) return false;
  if (item) {
    size_t size = array->ItemSize;
    if (!zrtMemRangeValid(item, size) || overlapsBlock(array, item, size)) {
      return fail(ZERR_ARGUMENT);
    }
    std::memcpy(item, itemAt(array, array->Count - 1), size);
  }
  array->Count--;
  return true;
}

bool zrtArraySwap(zarray* array, size_t left, size_t right) {
  if (!checkArray(array) || !checkIndex(array, std::max(left, right))) return false;
  if (left != right) swapItems(array, left, right);
  return true;
}

bool zrtArrayReverse(zarray* array) {
  if (!checkArray(array)) return false;
  for (size_t i = 0; i < array->Count / 2; i++) swapItems(array, i, array->Count - 1 - i);
  return true;
}

bool zrtArraySort(zarray* array, zarraycompare compare) {
  if (!checkSearch(array, compare)) return false;
  // An empty array may have a null Data, which qsort must not get. Equal items may end up in any
  // order.
  if (array->Count > 1) std::qsort(array->Data, array->Count, array->ItemSize, compare);
  return true;
}

size_t zrtArrayFind(const zarray* array, const void* probe) {
  if (!checkSearch(array, probe)) return ZRT_NPOS;
  // Compares all bytes, so padding counts: items with equal fields can still differ.
  return findFirst(array, [&](ptr item) { return !std::memcmp(probe, item, array->ItemSize); });
}

size_t zrtArrayFindBy(const zarray* array, const void* key, zarraycompare compare) {
  if (!checkSearch(array, key && compare)) return ZRT_NPOS;
  // The key is always the first argument, so compare may take a key of another type than the
  // items.
  return findFirst(array, [&](ptr item) { return compare(key, item) == 0; });
}

// The items must be sorted by the same compare. Among several equal items any may be found, unlike
// the searches above, which return the first.
size_t zrtArrayBSearch(const zarray* array, const void* key, zarraycompare compare) {
  if (!checkSearch(array, key && compare) || array->Count == 0) return ZRT_NPOS;
  ptr item = std::bsearch(key, array->Data, array->Count, array->ItemSize, compare);
  return item ? (static_cast<bytes>(item) - array->Data) / array->ItemSize : ZRT_NPOS;
}
