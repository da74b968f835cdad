/* A hash map from byte strings to value slots of one size, and an ordered map from integers.
 *
 * Keys are copied, with a zero byte behind them. A stored key and its slot stay where they are
 * until the key is removed, and all walks follow the order of insertion. By default keys are
 * compared as bytes and hashed with a secret of the process, so strangers can't make them collide.
 *
 * A missing key is a result (NULL or false) and no error, and a failed call changes nothing. Inside
 * a callback every use of the map is a STATE error; only a visitor may still query it. Maps are not
 * synchronised, but under the default key policy lookups and iterators write nothing to them. */
#ifndef ZRT_MAP_H
#define ZRT_MAP_H

#include "zrt/avl.h"

#define ZRT_MAP_ALIGNMENT_DEFAULT 16u
#define ZRT_MAP_BUCKETS_MIN 16u

typedef struct zmapentry zmapentry;

typedef uint64 (*zmaphash)(zbytesview tKey, ptr pUserData);
/* The stored key is the right one. */
typedef bool (*zmapequal)(zbytesview tLeft, zbytesview tRight, ptr pUserData);
/* Releases what a value owns, when it is replaced or removed. */
typedef void (*zmapdrop)(zbytesview tKey, ptr pValue, ptr pUserData);
/* Fills a zeroed slot. On failure it cleans up and sets the error. */
typedef bool (*zmapinit)(zbytesview tKey, ptr pValue, ptr pUserData);
/* False stops the visit. */
typedef bool (*zmapvisitor)(zbytesview tKey, ptr pValue, ptr pUserData);

typedef struct zmap {
  zmapentry** Buckets; /* no plain addresses */
  zmapentry* First;
  zmapentry* Last;
  size_t ValueSize;
  size_t ValueOffset;
  size_t KeyOffset;
  size_t Alignment;
  size_t Count;
  size_t BucketCount;
  size_t Threshold;
  uint64 Version;
  zmaphash Hash;
  zmapequal Equal;
  zmapdrop Drop;
  ptr KeyUserData;
  ptr DropUserData;
  uint32 Flags;
} zmap;

typedef struct zmapiter {
  zmap* Map; /* NULL once it has ended */
  zmapentry* Next;
  uint64 Version;
  int Direction;
} zmapiter;

/* Init allocates nothing. The alignment, a power of two, is that of the slots. */
ZRT_API bool zrtMapInit(zmap* pMap, size_t iValueSize);
ZRT_API bool zrtMapInitAligned(zmap* pMap, size_t iValueSize, size_t iAlignment);
ZRT_API zmap* zrtMapCreate(size_t iValueSize);
ZRT_API zmap* zrtMapCreateAligned(size_t iValueSize, size_t iAlignment);
/* Both drop all values and accept NULL. Unit leaves the record zeroed. */
ZRT_API void zrtMapUnit(zmap* pMap);
ZRT_API void zrtMapDestroy(zmap* pMap);

/* Only for an empty map. NULL restores the default; hash and equality come as a pair. */
ZRT_API bool zrtMapSetKeyPolicy(zmap* pMap, zmaphash pHash, zmapequal pEqual, ptr pUserData);
ZRT_API bool zrtMapSetDrop(zmap* pMap, zmapdrop pDrop, ptr pUserData);

/* The capacity is the number of keys that fit without more buckets. Clear keeps it. */
ZRT_API void zrtMapClear(zmap* pMap);
ZRT_API bool zrtMapReserve(zmap* pMap, size_t iCapacity);
ZRT_API bool zrtMapTrim(zmap* pMap);
ZRT_API size_t zrtMapCount(const zmap* pMap);
ZRT_API size_t zrtMapCapacity(const zmap* pMap);

/* The key's slot, added zeroed or through `pInit` if it was missing. `pNew` may be NULL. */
ZRT_API ptr zrtMapGetOrAdd(zmap* pMap, zbytesview tKey, bool* pNew);
ZRT_API ptr zrtMapGetOrInit(zmap* pMap, zbytesview tKey, zmapinit pInit, ptr pUserData, bool* pNew);
/* Copies a value in. An older one is dropped first, unless the source is its own slot. */
ZRT_API bool zrtMapSet(zmap* pMap, zbytesview tKey, const void* pValue);

ZRT_API ptr zrtMapGet(zmap* pMap, zbytesview tKey);
ZRT_API const void* zrtMapConstGet(const zmap* pMap, zbytesview tKey);
ZRT_API bool zrtMapHas(const zmap* pMap, zbytesview tKey);
/* Borrows the map's own copy of a key. */
ZRT_API bool zrtMapStoredKey(const zmap* pMap, zbytesview tKey, zbytesview* pStoredKey);

ZRT_API bool zrtMapRemove(zmap* pMap, zbytesview tKey);
/* Moves the value out instead of dropping it. The output must lie outside the map's memory. */
ZRT_API bool zrtMapTake(zmap* pMap, zbytesview tKey, ptr pValue);

/* For maps whose values are pointers. Storing the pointer that is there already drops nothing. A
 * missing key reads as NULL. */
ZRT_API bool zrtMapSetPtr(zmap* pMap, zbytesview tKey, ptr pValue);
ZRT_API ptr zrtMapGetPtr(const zmap* pMap, zbytesview tKey);
ZRT_API bool zrtMapTakePtr(zmap* pMap, zbytesview tKey, ptr* pValue);

/* Returns the number of calls. */
ZRT_API size_t zrtMapVisit(zmap* pMap, zmapvisitor pVisitor, ptr pUserData);

/* Next returns a slot, or NULL at the end; `pKey` may be NULL. Once a key has been added or removed
 * it ends with a STATE error. An iterator owns nothing, so End is optional. */
ZRT_API bool zrtMapIterBegin(zmap* pMap, zmapiter* pIterator);
ZRT_API bool zrtMapIterRBegin(zmap* pMap, zmapiter* pIterator);
ZRT_API ptr zrtMapIterNext(zmapiter* pIterator, zbytesview* pKey);
ZRT_API void zrtMapIterEnd(zmapiter* pIterator);

/* ---- Maps from integers ----
 *
 * The operations mean what they do above, but walks follow the order of the keys, while Clear, Unit
 * and Destroy drop the values in no such order. Sources and outputs must lie outside the map's
 * memory. The record points to itself, so it must not be moved. */

#define ZRT_INT_MAP_ALIGNMENT_DEFAULT 16u

typedef void (*zintmapdrop)(int64 iKey, ptr pValue, ptr pUserData);
typedef bool (*zintmapinit)(int64 iKey, ptr pValue, ptr pUserData);
typedef bool (*zintmapvisitor)(int64 iKey, ptr pValue, ptr pUserData);

typedef struct zintmap {
  zavltree Tree;
  size_t ValueSize;
  size_t ValueOffset;
  size_t Alignment;
  zintmapdrop Drop;
  ptr UserData;
  uint32 Flags;
} zintmap;

typedef struct zintmapiter {
  zintmap* Map; /* NULL once it has ended */
  zavltreeiter Base;
} zintmapiter;

ZRT_API bool zrtIntMapInit(zintmap* pMap, size_t iValueSize);
ZRT_API bool zrtIntMapInitAligned(zintmap* pMap, size_t iValueSize, size_t iAlignment);
ZRT_API zintmap* zrtIntMapCreate(size_t iValueSize);
ZRT_API zintmap* zrtIntMapCreateAligned(size_t iValueSize, size_t iAlignment);
ZRT_API bool zrtIntMapSetDrop(zintmap* pMap, zintmapdrop pDrop, ptr pUserData);
ZRT_API void zrtIntMapUnit(zintmap* pMap);
ZRT_API void zrtIntMapDestroy(zintmap* pMap);
ZRT_API void zrtIntMapClear(zintmap* pMap);
/* Releases the empty pages of slots beyond `iRetainEmpty` and returns their number. */
ZRT_API size_t zrtIntMapTrim(zintmap* pMap, size_t iRetainEmpty);
ZRT_API size_t zrtIntMapCount(const zintmap* pMap);

ZRT_API ptr zrtIntMapGetOrAdd(zintmap* pMap, int64 iKey, bool* pNew);
ZRT_API ptr zrtIntMapGetOrInit(zintmap* pMap, int64 iKey, zintmapinit pInit, ptr pUserData,
                               bool* pNew);
ZRT_API bool zrtIntMapSet(zintmap* pMap, int64 iKey, const void* pValue);
ZRT_API ptr zrtIntMapGet(zintmap* pMap, int64 iKey);
ZRT_API const void* zrtIntMapConstGet(const zintmap* pMap, int64 iKey);
ZRT_API bool zrtIntMapHas(const zintmap* pMap, int64 iKey);
ZRT_API bool zrtIntMapRemove(zintmap* pMap, int64 iKey);
ZRT_API bool zrtIntMapTake(zintmap* pMap, int64 iKey, ptr pValue);

ZRT_API bool zrtIntMapSetPtr(zintmap* pMap, int64 iKey, ptr pValue);
ZRT_API ptr zrtIntMapGetPtr(const zintmap* pMap, int64 iKey);
ZRT_API bool zrtIntMapTakePtr(zintmap* pMap, int64 iKey, ptr* pValue);

/* A slot and, unless that output is NULL, its key (0 without a slot). LowerBound finds the first
 * key from `iKey` on, UpperBound the first above it. */
ZRT_API ptr zrtIntMapFirst(zintmap* pMap, int64* pKey);
ZRT_API ptr zrtIntMapLast(zintmap* pMap, int64* pKey);
ZRT_API ptr zrtIntMapLowerBound(zintmap* pMap, int64 iKey, int64* pActualKey);
ZRT_API ptr zrtIntMapUpperBound(zintmap* pMap, int64 iKey, int64* pActualKey);

ZRT_API size_t zrtIntMapVisit(zintmap* pMap, zintmapvisitor pVisitor, ptr pUserData);

/* From ascends and RFrom descends from `iKey`, which is included if it is there. */
ZRT_API bool zrtIntMapIterBegin(zintmap* pMap, zintmapiter* pIterator);
ZRT_API bool zrtIntMapIterRBegin(zintmap* pMap, zintmapiter* pIterator);
ZRT_API bool zrtIntMapIterFrom(zintmap* pMap, int64 iKey, zintmapiter* pIterator);
ZRT_API bool zrtIntMapIterRFrom(zintmap* pMap, int64 iKey, zintmapiter* pIterator);
ZRT_API ptr zrtIntMapIterNext(zintmapiter* pIterator, int64* pKey);
ZRT_API void zrtIntMapIterEnd(zintmapiter* pIterator);

#endif
