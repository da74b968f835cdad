/* Stacks of equal items: in a growing array, in a fixed buffer, or in blocks that never move.
 *
 * All have the same operations. Get counts from the bottom and Peek from the top, both from 0, and
 * beyond the items that is a RANGE error. Add opens an uninitialised item on top. Push copies an
 * item in, which may be one of the stack's own. Pop copies the top out, unless the output is NULL;
 * it must lie outside the stack's storage. Clear keeps the storage. Unit and Destroy accept NULL.
 *
 * The pointer forms take and return the pointers themselves, which they don't own and which may be
 * NULL. A failed call changes nothing. Stacks are not synchronised. */
#ifndef ZRT_STACK_H
#define ZRT_STACK_H

#include "zrt/array.h"

/* ---- In an array (zrt/array.h): growing and trimming may move all items ---- */

typedef zarray zstack;
typedef zstack zptrstack;

ZRT_API bool zrtStackInit(zstack* pStack, size_t iItemSize);
ZRT_API bool zrtStackInitAligned(zstack* pStack, size_t iItemSize, size_t iAlignment);
ZRT_API zstack* zrtStackCreate(size_t iItemSize);
ZRT_API zstack* zrtStackCreateAligned(size_t iItemSize, size_t iAlignment);
ZRT_API void zrtStackUnit(zstack* pStack);
ZRT_API void zrtStackDestroy(zstack* pStack);
ZRT_API void zrtStackClear(zstack* pStack);
ZRT_API bool zrtStackReserve(zstack* pStack, size_t iCapacity);
ZRT_API bool zrtStackTrim(zstack* pStack);
ZRT_API ptr zrtStackAdd(zstack* pStack);
ZRT_API bool zrtStackPush(zstack* pStack, const void* pItem);
ZRT_API bool zrtStackPop(zstack* pStack, ptr pItem);
ZRT_API ptr zrtStackGet(zstack* pStack, size_t iIndex);
ZRT_API ptr zrtStackPeek(zstack* pStack, size_t iDepth);
ZRT_API ptr zrtStackTop(zstack* pStack);
ZRT_API const void* zrtStackConstGet(const zstack* pStack, size_t iIndex);
ZRT_API const void* zrtStackConstPeek(const zstack* pStack, size_t iDepth);
ZRT_API const void* zrtStackConstTop(const zstack* pStack);

ZRT_API bool zrtPtrStackInit(zptrstack* pStack);
ZRT_API zptrstack* zrtPtrStackCreate(void);
ZRT_API void zrtPtrStackUnit(zptrstack* pStack);
ZRT_API void zrtPtrStackDestroy(zptrstack* pStack);
ZRT_API void zrtPtrStackClear(zptrstack* pStack);
ZRT_API bool zrtPtrStackReserve(zptrstack* pStack, size_t iCapacity);
ZRT_API bool zrtPtrStackTrim(zptrstack* pStack);
ZRT_API bool zrtPtrStackPush(zptrstack* pStack, ptr pValue);
ZRT_API bool zrtPtrStackPop(zptrstack* pStack, ptr* pValue);
ZRT_API ptr zrtPtrStackGet(const zptrstack* pStack, size_t iIndex);
ZRT_API ptr zrtPtrStackPeek(const zptrstack* pStack, size_t iDepth);
ZRT_API ptr zrtPtrStackTop(const zptrstack* pStack);

/* ---- In a fixed buffer, which Init borrows and Create allocates. Full is an AGAIN error ---- */

typedef struct zfixedstack {
  bytes Data;
  ptr Allocation; /* NULL when the buffer is borrowed */
  size_t ItemSize;
  size_t Count;
  size_t Capacity;
} zfixedstack;
typedef zfixedstack zptrfixedstack;

ZRT_API bool zrtFixedStackInit(zfixedstack* pStack, ptr pMemory, size_t iMemorySize,
                               size_t iItemSize);
ZRT_API zfixedstack* zrtFixedStackCreate(size_t iCapacity, size_t iItemSize);
ZRT_API void zrtFixedStackUnit(zfixedstack* pStack);
ZRT_API void zrtFixedStackDestroy(zfixedstack* pStack);
ZRT_API void zrtFixedStackClear(zfixedstack* pStack);
ZRT_API size_t zrtFixedStackSpace(const zfixedstack* pStack);
ZRT_API ptr zrtFixedStackAdd(zfixedstack* pStack);
ZRT_API bool zrtFixedStackPush(zfixedstack* pStack, const void* pItem);
ZRT_API bool zrtFixedStackPop(zfixedstack* pStack, ptr pItem);
ZRT_API ptr zrtFixedStackGet(zfixedstack* pStack, size_t iIndex);
ZRT_API ptr zrtFixedStackPeek(zfixedstack* pStack, size_t iDepth);
ZRT_API ptr zrtFixedStackTop(zfixedstack* pStack);
ZRT_API const void* zrtFixedStackConstGet(const zfixedstack* pStack, size_t iIndex);
ZRT_API const void* zrtFixedStackConstPeek(const zfixedstack* pStack, size_t iDepth);
ZRT_API const void* zrtFixedStackConstTop(const zfixedstack* pStack);

ZRT_API bool zrtPtrFixedStackInit(zptrfixedstack* pStack, ptr* pMemory, size_t iCapacity);
ZRT_API zptrfixedstack* zrtPtrFixedStackCreate(size_t iCapacity);
ZRT_API void zrtPtrFixedStackUnit(zptrfixedstack* pStack);
ZRT_API void zrtPtrFixedStackDestroy(zptrfixedstack* pStack);
ZRT_API void zrtPtrFixedStackClear(zptrfixedstack* pStack);
ZRT_API size_t zrtPtrFixedStackSpace(const zptrfixedstack* pStack);
ZRT_API bool zrtPtrFixedStackPush(zptrfixedstack* pStack, ptr pValue);
ZRT_API bool zrtPtrFixedStackPop(zptrfixedstack* pStack, ptr* pValue);
ZRT_API ptr zrtPtrFixedStackGet(const zptrfixedstack* pStack, size_t iIndex);
ZRT_API ptr zrtPtrFixedStackPeek(const zptrfixedstack* pStack, size_t iDepth);
ZRT_API ptr zrtPtrFixedStackTop(const zptrfixedstack* pStack);

/* ---- In blocks: an item stays where it is until it is popped ---- */

#define ZRT_BLOCK_STACK_ITEMS_MAX 256u
#define ZRT_BLOCK_STACK_BYTES_DEFAULT 16384u

typedef struct zblockstack {
  zarray Blocks; /* only its Count and Capacity may be read */
  size_t ItemSize;
  size_t Count;
  size_t Capacity;
  size_t BlockItems;
  size_t Alignment;
} zblockstack;

/* Without a layout, a block has as many items as fit in 16 KiB, 1 to 256, aligned to at most 16.
 * An alignment is a power of two that divides the item size. */
ZRT_API bool zrtBlockStackInit(zblockstack* pStack, size_t iItemSize);
ZRT_API bool zrtBlockStackInitLayout(zblockstack* pStack, size_t iItemSize, size_t iAlignment,
                                     size_t iBlockItems);
ZRT_API zblockstack* zrtBlockStackCreate(size_t iItemSize);
ZRT_API zblockstack* zrtBlockStackCreateLayout(size_t iItemSize, size_t iAlignment,
                                               size_t iBlockItems);
ZRT_API void zrtBlockStackUnit(zblockstack* pStack);
ZRT_API void zrtBlockStackDestroy(zblockstack* pStack);
ZRT_API void zrtBlockStackClear(zblockstack* pStack);
ZRT_API bool zrtBlockStackReserve(zblockstack* pStack, size_t iCapacity);
ZRT_API bool zrtBlockStackTrim(zblockstack* pStack);
ZRT_API ptr zrtBlockStackAdd(zblockstack* pStack);
ZRT_API bool zrtBlockStackPush(zblockstack* pStack, const void* pItem);
ZRT_API bool zrtBlockStackPop(zblockstack* pStack, ptr pItem);
ZRT_API ptr zrtBlockStackGet(zblockstack* pStack, size_t iIndex);
ZRT_API ptr zrtBlockStackPeek(zblockstack* pStack, size_t iDepth);
ZRT_API ptr zrtBlockStackTop(zblockstack* pStack);
ZRT_API const void* zrtBlockStackConstGet(const zblockstack* pStack, size_t iIndex);
ZRT_API const void* zrtBlockStackConstPeek(const zblockstack* pStack, size_t iDepth);
ZRT_API const void* zrtBlockStackConstTop(const zblockstack* pStack);

#endif
