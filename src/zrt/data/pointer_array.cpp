// The array operations for items that are pointers.
#include "zrt/data/array.h"

using namespace zrt;
using namespace zrt::data;

bool zrtPtrArrayInit(zptrarray* array) { return zrtArrayInit(array, sizeof(ptr)); }
zptrarray* zrtPtrArrayCreate() { return zrtArrayCreate(sizeof(ptr)); }
void zrtPtrArrayUnit(zptrarray* array) { zrtArrayUnit(array); }
void zrtPtrArrayDestroy(zptrarray* array) { zrtArrayDestroy(array); }

void zrtPtrArrayClear(zptrarray* array) {
  if (holdsPointers(array)) zrtArrayClear(array);
}

bool zrtPtrArrayReserve(zptrarray* array, size_t capacity) {
  return holdsPointers(array) && zrtArrayReserve(array, capacity);
}

bool zrtPtrArrayResize(zptrarray* array, size_t count) {
  return holdsPointers(array) && zrtArrayResize(array, count);
}

bool zrtPtrArrayTrim(zptrarray* array) { return holdsPointers(array) && zrtArrayTrim(array); }

ptr* zrtPtrArrayData(zptrarray* array) {
  return holdsPointers(array) && checkArray(array) ? reinterpret_cast<ptr*>(array->Data) : nullptr;
}

const ptr* zrtPtrArrayConstData(const zptrarray* array) {
  return zrtPtrArrayData(const_cast<zptrarray*>(array));
}

ptr zrtPtrArrayGet(const zptrarray* array, size_t index) {
  return holdsPointers(array) ? pointerIn(zrtArrayConstGet(array, index)) : nullptr;
}

bool zrtPtrArraySet(zptrarray* array, size_t index, ptr value) {
  return holdsPointers(array) && zrtArraySet(array, index, &value);
}

bool zrtPtrArrayPush(zptrarray* array, ptr value) { return zrtPtrArrayAppend(array, &value, 1); }

bool zrtPtrArrayAppend(zptrarray* array, const ptr* values, size_t count) {
  return holdsPointers(array) && zrtArrayAppend(array, values, count);
}

bool zrtPtrArrayInsert(zptrarray* array, size_t index, ptr value) {
  return zrtPtrArrayInsertMany(array, index, &value, 1);
}

bool zrtPtrArrayInsertMany(zptrarray* array, size_t index, const ptr* values, size_t count) {
  return holdsPointers(array) && zrtArrayInsert(array, index, values, count);
}

bool zrtPtrArrayRemove(zptrarray* array, size_t index, size_t count) {
  return holdsPointers(array) && zrtArrayRemove(array, index, count);
}

bool zrtPtrArrayRemoveSwap(zptrarray* array, size_t index) {
  return holdsPointers(array) && zrtArrayRemoveSwap(array, index);
}

bool zrtPtrArrayPop(zptrarray* array, ptr* value) {
  return holdsPointers(array) && (value || fail(ZERR_ARGUMENT)) && zrtArrayPop(array, value);
}

bool zrtPtrArraySwap(zptrarray* array, size_t left, size_t right) {
  return holdsPointers(array) && zrtArraySwap(array, left, right);
}

bool zrtPtrArrayReverse(zptrarray* array) { return holdsPointers(array) && zrtArrayReverse(array); }

bool zrtPtrArraySort(zptrarray* array, zarraycompare compare) {
  return holdsPointers(array) && zrtArraySort(array, compare);
}

size_t zrtPtrArrayFind(const zptrarray* array, const void* value) {
  return holdsPointers(array) ? zrtArrayFind(array, &value) : ZRT_NPOS;
}
