/* Pools of memory that know their blocks: pages of equal slots, pools of such pages, and pools for
 * blocks of any size.
 *
 * All three refuse a pointer that is foreign or was freed already, and can free in bulk: Sweep
 * frees what is not marked and removes the marks, FreeMarked frees what is marked, Reset frees
 * everything, and each returns the number freed. Unit and Destroy accept NULL, free all blocks and
 * leave a zeroed record. During a visit, blocks may be looked up and marked, but nothing may be
 * allocated or freed. A failed call changes nothing. Nothing here is synchronised. */
#ifndef ZRT_POOL_H
#define ZRT_POOL_H

#include "zrt/error.h"

#define ZRT_POOL_PAGE_CAPACITY 256u
#define ZRT_POOL_PAGE_BYTES_DEFAULT 65536u
#define ZRT_POOL_ALIGNMENT_DEFAULT 16u

/* The codes of the domain "zrt.pool". */
typedef enum zpoolerror {
  ZPOOL_ERROR_INVALID_POINTER = 1,
  ZPOOL_ERROR_NOT_ALLOCATED = 2,
  ZPOOL_ERROR_PAGE_FULL = 3,
  ZPOOL_ERROR_INVALID_ALIGNMENT = 4,
  ZPOOL_ERROR_INVALID_SIZE = 5,
  ZPOOL_ERROR_INDEX_OUT_OF_RANGE = 6,
  ZPOOL_ERROR_VISIT_ACTIVE = 7,
  ZPOOL_ERROR_INVALID_CAPACITY = 8
} zpoolerror;

/* ---- Pages: 1 to 256 slots. The slot freed last is used first, and an empty page starts anew ----
 */

typedef struct zpoolpage {
  struct zpoolpage* Prev;
  struct zpoolpage* Next;
  struct zpoolpage* AvailablePrev;
  struct zpoolpage* AvailableNext;
  ptr Allocation;
  bytes Memory; /* slot 0 */
  ptr Parent;   /* the pool that owns the page, or NULL */
  size_t ItemSize;
  size_t Stride;
  size_t Alignment;
  size_t MemorySize;
  uint64 Used[ZRT_POOL_PAGE_CAPACITY / 64];
  uint64 Marked[ZRT_POOL_PAGE_CAPACITY / 64];
  uint8 FreeList[ZRT_POOL_PAGE_CAPACITY];
  uint16 Capacity;
  uint16 LiveCount;
  uint16 NextIndex; /* slots from here on were not used since the page was last empty */
  uint16 FreeCount;
  uint16 Flags;
} zpoolpage;

typedef struct zpoolpageinfo {
  size_t ItemSize;
  size_t Stride;
  size_t Alignment;
  size_t LiveCount;
  size_t FreeCount; /* freed slots that wait for reuse */
  size_t Capacity;
} zpoolpageinfo;

/* Unless given, the alignment (a power of two) is 16 and the capacity 256. */
ZRT_API bool zrtPoolPageInit(zpoolpage* pPage, size_t iItemSize);
ZRT_API bool zrtPoolPageInitAligned(zpoolpage* pPage, size_t iItemSize, size_t iAlignment);
ZRT_API bool zrtPoolPageInitLayout(zpoolpage* pPage, size_t iItemSize, size_t iAlignment,
                                   size_t iCapacity);
ZRT_API zpoolpage* zrtPoolPageCreate(size_t iItemSize);
ZRT_API zpoolpage* zrtPoolPageCreateAligned(size_t iItemSize, size_t iAlignment);
ZRT_API zpoolpage* zrtPoolPageCreateLayout(size_t iItemSize, size_t iAlignment, size_t iCapacity);
ZRT_API void zrtPoolPageUnit(zpoolpage* pPage);
ZRT_API void zrtPoolPageDestroy(zpoolpage* pPage);

/* A full page is an AGAIN error. */
ZRT_API ptr zrtPoolPageAlloc(zpoolpage* pPage);
ZRT_API ptr zrtPoolPageCalloc(zpoolpage* pPage);
ZRT_API bool zrtPoolPageFree(zpoolpage* pPage, ptr pItem);
ZRT_API bool zrtPoolPageFreeAt(zpoolpage* pPage, size_t iIndex);

/* About allocated slots. Get, Owns and GetInfo set no error. */
ZRT_API ptr zrtPoolPageGet(const zpoolpage* pPage, size_t iIndex);
ZRT_API bool zrtPoolPageIndex(const zpoolpage* pPage, const void* pItem, size_t* pIndex);
ZRT_API bool zrtPoolPageOwns(const zpoolpage* pPage, const void* pItem);
ZRT_API void zrtPoolPageGetInfo(const zpoolpage* pPage, zpoolpageinfo* pInfo);

ZRT_API bool zrtPoolPageMark(zpoolpage* pPage, const void* pItem);
ZRT_API size_t zrtPoolPageSweep(zpoolpage* pPage);
ZRT_API size_t zrtPoolPageFreeMarked(zpoolpage* pPage);
ZRT_API size_t zrtPoolPageReset(zpoolpage* pPage);

/* ---- Pools of objects of one size. The pages point to the record, so it must not be moved ---- */

typedef struct zpool {
  zpoolpage* Pages; /* the newest first */
  zpoolpage* Available;
  zpoolpage** Index; /* by address */
  size_t ItemSize;
  size_t Alignment;
  size_t PageCapacity;
  size_t PageCount;
  size_t EmptyPages;
  size_t LiveCount;
  size_t PeakCount;
  uint64 AllocCount;
  uint64 FreeCount;
  size_t IndexCapacity;
  size_t RetainEmpty;
  uint32 Flags;
} zpool;

typedef struct zpoolinfo {
  size_t ItemSize;
  size_t Stride;
  size_t Alignment;
  size_t PageCapacity;
  size_t PageCount;
  size_t EmptyPages;
  size_t LiveCount;
  size_t PeakCount;
  size_t Capacity;
  uint64 AllocCount;
  uint64 FreeCount;
} zpoolinfo;

/* `iIndex` counts the calls from 0. False stops the visit. */
typedef bool (*zpoolvisitor)(ptr pObject, size_t iIndex, ptr pUserData);

/* Init allocates nothing. Unless given, a page has as many slots as fit in 64 KiB, 1 to 256. */
ZRT_API bool zrtPoolInit(zpool* pPool, size_t iItemSize);
ZRT_API bool zrtPoolInitAligned(zpool* pPool, size_t iItemSize, size_t iAlignment);
ZRT_API bool zrtPoolInitLayout(zpool* pPool, size_t iItemSize, size_t iAlignment,
                               size_t iPageCapacity);
ZRT_API zpool* zrtPoolCreate(size_t iItemSize);
ZRT_API zpool* zrtPoolCreateAligned(size_t iItemSize, size_t iAlignment);
ZRT_API zpool* zrtPoolCreateLayout(size_t iItemSize, size_t iAlignment, size_t iPageCapacity);
ZRT_API void zrtPoolUnit(zpool* pPool);
ZRT_API void zrtPoolDestroy(zpool* pPool);

ZRT_API ptr zrtPoolAlloc(zpool* pPool);
ZRT_API ptr zrtPoolCalloc(zpool* pPool);
ZRT_API bool zrtPoolFree(zpool* pPool, ptr pObject);

/* Owns and Get set no error. */
ZRT_API bool zrtPoolOwns(const zpool* pPool, const void* pObject);
ZRT_API void zrtPoolGet(const zpool* pPool, zpoolinfo* pInfo);

ZRT_API bool zrtPoolMark(zpool* pPool, const void* pObject);
ZRT_API size_t zrtPoolSweep(zpool* pPool);
ZRT_API size_t zrtPoolFreeMarked(zpool* pPool);
ZRT_API size_t zrtPoolReset(zpool* pPool);

/* Releases the empty pages beyond `iKeep` and returns their number. */
ZRT_API size_t zrtPoolTrim(zpool* pPool, size_t iKeep);
/* Trims now and whenever objects are freed. A new pool keeps one empty page. */
ZRT_API void zrtPoolSetRetain(zpool* pPool, size_t iKeep);

/* Returns the number of calls. */
ZRT_API size_t zrtPoolVisit(zpool* pPool, zpoolvisitor pVisitor, ptr pUserData);

/* ---- Pools of blocks of any size ----
 *
 * A block up to the cutoff is rounded up to a multiple of 16 and comes from the fixed-size pool of
 * that class. One that is larger, or aligned to more than 16, comes from the heap. */

#define ZRT_MEMPOOL_CLASS_STEP 16u
#define ZRT_MEMPOOL_CUTOFF_DEFAULT 1024u

typedef struct zmempoollarge {
  ptr Memory;
  ptr Allocation;
  size_t Size;
  size_t Alignment;
  uint8 State; /* 0 empty, 1 used, 2 deleted */
  uint8 Marked;
} zmempoollarge;

typedef struct zmempool {
  zpool* Buckets;
  zpoolpage** Pages; /* of all buckets, by address */
  zmempoollarge* Large;
  size_t Cutoff;
  size_t ClassCount;
  size_t PageCount;
  size_t PageCapacity;
  size_t LargeCount;
  size_t LargeDeleted;
  size_t LargeCapacity;
  size_t LiveCount;
  size_t PeakCount;
  size_t LiveBytes;
  size_t PeakBytes;
  uint64 AllocCount;
  uint64 FreeCount;
  uint32 Flags;
} zmempool;

typedef struct zmempoolinfo {
  size_t Cutoff;
  size_t ClassStep;
  size_t ClassCount;
  size_t PageCount;
  size_t SmallCount;
  size_t LargeCount;
  size_t LiveCount;
  size_t PeakCount;
  size_t LiveBytes;
  size_t PeakBytes;
  uint64 AllocCount;
  uint64 FreeCount;
} zmempoolinfo;

/* `iSize` is the usable size. False stops the visit. */
typedef bool (*zmempoolvisitor)(ptr pMemory, size_t iSize, size_t iAlignment, ptr pUserData);

/* A cutoff of 0 means the default. */
ZRT_API bool zrtMemPoolInit(zmempool* pPool, size_t iCutoff);
ZRT_API zmempool* zrtMemPoolCreate(size_t iCutoff);
ZRT_API void zrtMemPoolUnit(zmempool* pPool);
ZRT_API void zrtMemPoolDestroy(zmempool* pPool);

/* A size of 0 counts as 1, except that reallocating to 0 frees the block and returns NULL.
 * Reallocation keeps the alignment, and moves a block only to grow it. */
ZRT_API ptr zrtMemPoolAlloc(zmempool* pPool, size_t iSize);
ZRT_API ptr zrtMemPoolCalloc(zmempool* pPool, size_t iCount, size_t iSize);
ZRT_API ptr zrtMemPoolAllocAligned(zmempool* pPool, size_t iSize, size_t iAlignment);
ZRT_API ptr zrtMemPoolRealloc(zmempool* pPool, ptr pMemory, size_t iSize);
ZRT_API bool zrtMemPoolFree(zmempool* pPool, ptr pMemory);

/* Size, Owns and Get set no error. The size is the usable one, or 0 for what is no live block. */
ZRT_API size_t zrtMemPoolSize(const zmempool* pPool, const void* pMemory);
ZRT_API bool zrtMemPoolOwns(const zmempool* pPool, const void* pMemory);
ZRT_API void zrtMemPoolGet(const zmempool* pPool, zmempoolinfo* pInfo);

ZRT_API bool zrtMemPoolMark(zmempool* pPool, const void* pMemory);
ZRT_API size_t zrtMemPoolSweep(zmempool* pPool);
ZRT_API size_t zrtMemPoolFreeMarked(zmempool* pPool);
ZRT_API size_t zrtMemPoolReset(zmempool* pPool);

/* Releases the empty pages beyond `iKeep` a class and returns their number. */
ZRT_API size_t zrtMemPoolTrim(zmempool* pPool, size_t iKeep);

/* Returns the number of calls. */
ZRT_API size_t zrtMemPoolVisit(zmempool* pPool, zmempoolvisitor pVisitor, ptr pUserData);

#endif
