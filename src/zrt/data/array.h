// The growth rule and the storage of arrays, for the structures that are built on them.
#pragma once

#include <algorithm>
#include <cstring>

#include "zrt/array.h"
#include "zrt/core/record.h"

namespace zrt::data {

// The capacity that follows `capacity` when `need` items don't fit: 8, 20, 38, 65, 105, …
constexpr size_t grownCapacity(size_t capacity, size_t need) {
  capacity = std::max<size_t>(capacity, 8);
  while (capacity < need) {
    if (__builtin_add_overflow(capacity, capacity / 2 + 8, &capacity)) return need;
  }
  return capacity;
}

// Whether the record is sound. The second sets the error.
bool isArray(const zarray& array);
bool checkArray(const zarray* array);

// These trust the record. `capacity` is at least Count.
bool setArrayCapacity(zarray* array, size_t capacity);
inline bool reserveArray(zarray* array, size_t need) {
  return need <= array->Capacity || setArrayCapacity(array, grownCapacity(array->Capacity, need));
}

inline bool overlapsBlock(const zarray* array, const void* data, size_t size) {
  size_t blockSize = array->Capacity * array->ItemSize + alignmentSlack(array->Alignment);
  return array->Allocation && zrtMemRangesOverlap(data, size, array->Allocation, blockSize);
}

// The helpers below serve every record with Data, ItemSize and Count.

inline uint8* itemAt(const auto* array, size_t index) {
  return array->Data + index * array->ItemSize;
}

inline bool checkIndex(const auto* array, size_t index) {
  return index < array->Count || fail(ZERR_RANGE);
}

// Whether `size` bytes at `source` are whole items that are in use.
inline bool isLiveRange(const auto* array, const void* source, size_t size) {
  size_t offset = reinterpret_cast<uintptr_t>(source) - reinterpret_cast<uintptr_t>(array->Data);
  size_t live = array->Count * array->ItemSize;
  return offset < live && size <= live - offset && offset % array->ItemSize == 0;
}

// The guard of the pointer forms.
inline bool holdsPointers(const auto* array) {
  if (!array) return fail(ZERR_ARGUMENT);
  return array->ItemSize == sizeof(ptr) || fail(ZERR_STATE);
}

// The pointer in a slot of any alignment, or null if there is no slot.
inline ptr pointerIn(const void* slot) {
  ptr value = nullptr;
  if (slot) std::memcpy(&value, slot, sizeof value);
  return value;
}

}  // namespace zrt::data
