/* A table of borrowed pointers that hands out handles instead of addresses.
 *
 * A handle names a slot and its generation, so it never matches again once its value has been
 * removed, even when the slot is reused. Using such a handle is a RANGE error, except in Contains.
 * Values are never NULL. A failed call changes nothing. Slot maps are not synchronised. */
#ifndef ZRT_SLOT_MAP_H
#define ZRT_SLOT_MAP_H

#include "zrt/array.h"

/* The generation in the upper half and the index + 1 in the lower; neither is 0. */
typedef uint64 zslot;

#define ZRT_SLOT_INVALID ((zslot)0)
#define ZRT_SLOT_INDEX_INVALID UINT32_MAX

typedef struct zslotmap {
  zarray Storage;
  size_t Count; /* may be read */
  uint64 Version;
  uint32 FreeSlot;
  uint32 Reserved;
} zslotmap;

typedef struct zslotmapiter {
  const zslotmap* Map; /* NULL once it has ended */
  size_t Next;
  uint64 Version;
} zslotmapiter;

/* ZRT_SLOT_INDEX_INVALID and 0 for what is no handle. */
ZRT_API uint32 zrtSlotIndex(zslot iSlot);
ZRT_API uint32 zrtSlotGeneration(zslot iSlot);

ZRT_API bool zrtSlotMapInit(zslotmap* pMap);
ZRT_API zslotmap* zrtSlotMapCreate(void);
/* Both accept NULL. */
ZRT_API void zrtSlotMapUnit(zslotmap* pMap);
ZRT_API void zrtSlotMapDestroy(zslotmap* pMap);
/* Removes all values and keeps the storage. */
ZRT_API void zrtSlotMapClear(zslotmap* pMap);
ZRT_API bool zrtSlotMapReserve(zslotmap* pMap, size_t iCapacity);

ZRT_API zslot zrtSlotMapInsert(zslotmap* pMap, ptr pValue);
ZRT_API ptr zrtSlotMapGet(const zslotmap* pMap, zslot iSlot);
ZRT_API bool zrtSlotMapContains(const zslotmap* pMap, zslot iSlot);
ZRT_API bool zrtSlotMapSet(zslotmap* pMap, zslot iSlot, ptr pValue);
/* `pValue` is NULL or receives the value. */
ZRT_API bool zrtSlotMapRemove(zslotmap* pMap, zslot iSlot, ptr* pValue);

/* Next returns the values by index, then NULL; `pSlot` may be NULL. Once a value has been inserted
 * or removed it ends with a STATE error. End is optional. */
ZRT_API bool zrtSlotMapIterBegin(const zslotmap* pMap, zslotmapiter* pIterator);
ZRT_API ptr zrtSlotMapIterNext(zslotmapiter* pIterator, zslot* pSlot);
ZRT_API void zrtSlotMapIterEnd(zslotmapiter* pIterator);

#endif
