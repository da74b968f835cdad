/* A hash set of items of one size, with set algebra.
 *
 * A stored item stays where it is until it is removed, and all walks and results follow the order
 * of insertion. By default items are copied and compared as bytes, padding included, and hashed
 * with a secret of the process. The record points to itself, so it must not be moved.
 *
 * A missing item is a result (NULL or false) and no error, and a failed call changes nothing.
 * Inside a callback every use of the set is a STATE error; only a visitor may still read it. Sets
 * are not synchronised, and visits and algebra write to the flags of the sets that they read. */
#ifndef ZRT_SET_H
#define ZRT_SET_H

#include "zrt/error.h"

#define ZRT_SET_ALIGNMENT_DEFAULT 16u
#define ZRT_SET_BUCKETS_MIN 16u

typedef struct zsetentry zsetentry;

typedef uint64 (*zsethash)(const void* pItem, ptr pUserData);
/* The stored item is the right one. */
typedef bool (*zsetequal)(const void* pLeft, const void* pRight, ptr pUserData);
/* Fills a zeroed slot with an equal item of the same hash; any other is dropped with a STATE error.
 * On failure it leaves nothing in the slot and sets the error. */
typedef bool (*zsetcopy)(ptr pTarget, const void* pSource, ptr pUserData);
/* Releases what an item owns. */
typedef void (*zsetdrop)(ptr pItem, ptr pUserData);
/* False stops the visit. */
typedef bool (*zsetvisitor)(const void* pItem, ptr pUserData);

typedef struct zset {
  zsetentry** Buckets; /* no plain addresses */
  zsetentry* First;
  zsetentry* Last;
  size_t ItemSize;
  size_t ItemOffset;
  size_t Alignment;
  size_t Count;
  size_t BucketCount;
  size_t Threshold;
  uint64 Version;
  zsethash Hash;
  zsetequal Equal;
  zsetcopy Copy;
  zsetdrop Drop;
  ptr KeyUserData;
  ptr LifecycleUserData;
  uint32 Flags;
} zset;

typedef struct zsetiter {
  const zset* Set; /* NULL once it has ended */
  zsetentry* Next;
  uint64 Version;
  int Direction;
} zsetiter;

/* Init allocates nothing. The alignment, a power of two, is that of the items. */
ZRT_API bool zrtSetInit(zset* pSet, size_t iItemSize);
ZRT_API bool zrtSetInitAligned(zset* pSet, size_t iItemSize, size_t iAlignment);
ZRT_API zset* zrtSetCreate(size_t iItemSize);
ZRT_API zset* zrtSetCreateAligned(size_t iItemSize, size_t iAlignment);
/* Both drop all items, zero the record and accept NULL. Destroy also frees a record that the
 * runtime created, unless Unit has zeroed it before. */
ZRT_API void zrtSetUnit(zset* pSet);
ZRT_API void zrtSetDestroy(zset* pSet);

/* Only for an empty set. The callbacks come in pairs; two NULLs restore the default. */
ZRT_API bool zrtSetSetKeyPolicy(zset* pSet, zsethash pHash, zsetequal pEqual, ptr pUserData);
ZRT_API bool zrtSetSetLifecycle(zset* pSet, zsetcopy pCopy, zsetdrop pDrop, ptr pUserData);

/* The capacity is the number of items that fit without more buckets. Clear keeps it. */
ZRT_API void zrtSetClear(zset* pSet);
ZRT_API bool zrtSetReserve(zset* pSet, size_t iCapacity);
ZRT_API bool zrtSetTrim(zset* pSet);
ZRT_API size_t zrtSetCount(const zset* pSet);
ZRT_API size_t zrtSetCapacity(const zset* pSet);

/* An equal item that is stored already stays, and that is a success. `pNew` may be NULL. */
ZRT_API const void* zrtSetGetOrAdd(zset* pSet, const void* pItem, bool* pNew);
ZRT_API bool zrtSetAdd(zset* pSet, const void* pItem);

ZRT_API const void* zrtSetGet(const zset* pSet, const void* pItem);
ZRT_API bool zrtSetHas(const zset* pSet, const void* pItem);

ZRT_API bool zrtSetRemove(zset* pSet, const void* pItem);
/* Moves the item out instead of dropping it. The output must lie outside the set's memory. */
ZRT_API bool zrtSetTake(zset* pSet, const void* pItem, ptr pValue);

/* Returns the number of calls. */
ZRT_API size_t zrtSetVisit(zset* pSet, zsetvisitor pVisitor, ptr pUserData);

/* Next returns an item, or NULL at the end. Once an item has been added or removed it ends with a
 * STATE error. An iterator owns nothing, so End is optional. */
ZRT_API bool zrtSetIterBegin(const zset* pSet, zsetiter* pIterator);
ZRT_API bool zrtSetIterRBegin(const zset* pSet, zsetiter* pIterator);
ZRT_API const void* zrtSetIterNext(zsetiter* pIterator);
ZRT_API void zrtSetIterEnd(zsetiter* pIterator);

/* ---- Algebra ----
 *
 * Two sets must agree in item size, alignment, callbacks and user data, or it is an ARGUMENT error.
 * A result is a new set like them, for zrtSetDestroy, with the items of the left one first. */

/* Adds all the items that the target lacks, or none. */
ZRT_API bool zrtSetMerge(zset* pTarget, const zset* pSource);

ZRT_API zset* zrtSetClone(const zset* pSet);
ZRT_API zset* zrtSetUnion(const zset* pLeft, const zset* pRight);
ZRT_API zset* zrtSetIntersection(const zset* pLeft, const zset* pRight);
ZRT_API zset* zrtSetDifference(const zset* pLeft, const zset* pRight);
ZRT_API zset* zrtSetSymmetricDifference(const zset* pLeft, const zset* pRight);

ZRT_API bool zrtSetIsSubset(const zset* pLeft, const zset* pRight, bool bProper);
ZRT_API bool zrtSetIsSuperset(const zset* pLeft, const zset* pRight, bool bProper);
ZRT_API bool zrtSetIsDisjoint(const zset* pLeft, const zset* pRight);
ZRT_API bool zrtSetEqual(const zset* pLeft, const zset* pRight);

#endif
