/* A growing array of equal items in one heap block, and its form for pointers.
 *
 * Items are copied as bytes; what they point to is never freed. Whatever can grow or trim the array
 * may move all items. A failed call changes nothing: an index out of range is a RANGE error, a
 * record that is not initialised a STATE error. Arrays are not synchronised. */
#ifndef ZRT_ARRAY_H
#define ZRT_ARRAY_H

#include "zrt/error.h"

#define ZRT_ARRAY_ALIGNMENT_DEFAULT 16u

/* The fields may be read. */
typedef struct zarray {
  bytes Data; /* NULL while Capacity is 0 */
  ptr Allocation;
  size_t ItemSize;
  size_t Count;
  size_t Capacity;
  size_t Alignment; /* of Data */
} zarray;

/* As for qsort. In a search the key comes first. */
typedef int (*zarraycompare)(const void* pLeft, const void* pRight);

/* Init allocates nothing. An explicit alignment is a power of two that divides the item size. */
ZRT_API bool zrtArrayInit(zarray* pArray, size_t iItemSize);
ZRT_API bool zrtArrayInitAligned(zarray* pArray, size_t iItemSize, size_t iAlignment);
ZRT_API zarray* zrtArrayCreate(size_t iItemSize);
ZRT_API zarray* zrtArrayCreateAligned(size_t iItemSize, size_t iAlignment);
/* Both accept NULL. Unit leaves the record zeroed. */
ZRT_API void zrtArrayUnit(zarray* pArray);
ZRT_API void zrtArrayDestroy(zarray* pArray);

/* Only Trim gives memory back. Capacities grow as 8, 20, 38, 65, 105 and so on, in Reserve too.
 * Resize fills new items with zeros. */
ZRT_API void zrtArrayClear(zarray* pArray);
ZRT_API bool zrtArrayReserve(zarray* pArray, size_t iCapacity);
ZRT_API bool zrtArrayResize(zarray* pArray, size_t iCount);
ZRT_API bool zrtArrayTrim(zarray* pArray);

ZRT_API ptr zrtArrayGet(zarray* pArray, size_t iIndex);
ZRT_API const void* zrtArrayConstGet(const zarray* pArray, size_t iIndex);

/* Open one or more uninitialised items and return the first. */
ZRT_API ptr zrtArrayAdd(zarray* pArray, size_t iCount);
ZRT_API ptr zrtArrayInsertSpace(zarray* pArray, size_t iIndex, size_t iCount);

/* The source lies outside the array's block or consists of whole items of the array. */
ZRT_API bool zrtArrayPush(zarray* pArray, const void* pItem);
ZRT_API bool zrtArrayAppend(zarray* pArray, const void* pItems, size_t iCount);
ZRT_API bool zrtArrayInsert(zarray* pArray, size_t iIndex, const void* pItems, size_t iCount);
ZRT_API bool zrtArraySet(zarray* pArray, size_t iIndex, const void* pItem);

/* Removes one or more items and keeps the order of the others. */
ZRT_API bool zrtArrayRemove(zarray* pArray, size_t iIndex, size_t iCount);
/* Fills the gap with the last item. */
ZRT_API bool zrtArrayRemoveSwap(zarray* pArray, size_t iIndex);
/* Removes the last item. `pItem` is NULL or lies outside the array's block. */
ZRT_API bool zrtArrayPop(zarray* pArray, ptr pItem);

ZRT_API bool zrtArraySwap(zarray* pArray, size_t iLeft, size_t iRight);
ZRT_API bool zrtArrayReverse(zarray* pArray);
/* Not stable. */
ZRT_API bool zrtArraySort(zarray* pArray, zarraycompare pCompare);

/* An index, or ZRT_NPOS without an error. Find compares bytes. BSearch needs a sorted array and
 * yields any of several equal items, the others the first. */
ZRT_API size_t zrtArrayFind(const zarray* pArray, const void* pItem);
ZRT_API size_t zrtArrayFindBy(const zarray* pArray, const void* pKey, zarraycompare pCompare);
ZRT_API size_t zrtArrayBSearch(const zarray* pArray, const void* pKey, zarraycompare pCompare);

/* ---- Arrays of pointers: the same operations, with the pointers passed by value ---- */

typedef zarray zptrarray;

ZRT_API bool zrtPtrArrayInit(zptrarray* pArray);
ZRT_API zptrarray* zrtPtrArrayCreate(void);
ZRT_API void zrtPtrArrayUnit(zptrarray* pArray);
ZRT_API void zrtPtrArrayDestroy(zptrarray* pArray);
ZRT_API void zrtPtrArrayClear(zptrarray* pArray);
ZRT_API bool zrtPtrArrayReserve(zptrarray* pArray, size_t iCapacity);
ZRT_API bool zrtPtrArrayResize(zptrarray* pArray, size_t iCount);
ZRT_API bool zrtPtrArrayTrim(zptrarray* pArray);
ZRT_API ptr* zrtPtrArrayData(zptrarray* pArray);
ZRT_API const ptr* zrtPtrArrayConstData(const zptrarray* pArray);
ZRT_API ptr zrtPtrArrayGet(const zptrarray* pArray, size_t iIndex);
ZRT_API bool zrtPtrArraySet(zptrarray* pArray, size_t iIndex, ptr pValue);
ZRT_API bool zrtPtrArrayPush(zptrarray* pArray, ptr pValue);
ZRT_API bool zrtPtrArrayAppend(zptrarray* pArray, const ptr* pValues, size_t iCount);
ZRT_API bool zrtPtrArrayInsert(zptrarray* pArray, size_t iIndex, ptr pValue);
ZRT_API bool zrtPtrArrayInsertMany(zptrarray* pArray, size_t iIndex, const ptr* pValues,
                                   size_t iCount);
ZRT_API bool zrtPtrArrayRemove(zptrarray* pArray, size_t iIndex, size_t iCount);
ZRT_API bool zrtPtrArrayRemoveSwap(zptrarray* pArray, size_t iIndex);
/* Here the output is required. */
ZRT_API bool zrtPtrArrayPop(zptrarray* pArray, ptr* pValue);
ZRT_API bool zrtPtrArraySwap(zptrarray* pArray, size_t iLeft, size_t iRight);
ZRT_API bool zrtPtrArrayReverse(zptrarray* pArray);
/* The comparator receives the addresses of two pointers. */
ZRT_API bool zrtPtrArraySort(zptrarray* pArray, zarraycompare pCompare);
ZRT_API size_t zrtPtrArrayFind(const zptrarray* pArray, const void* pValue);

#endif
