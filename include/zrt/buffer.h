/* Growing byte buffers.
 *
 * The holder owns Data and may write beyond Size, up to Capacity. A zeroed record is an empty
 * buffer. A call that fails changes nothing, and one that grows the buffer may move Data. A source
 * may be part of the buffer's own contents, but not of its spare room. */
#ifndef ZRT_BUFFER_H
#define ZRT_BUFFER_H

#include "zrt/codec.h"

typedef struct zbuffer {
  bytes Data; /* NULL exactly while Capacity is 0 */
  size_t Size;
  size_t Capacity;
} zbuffer;

ZRT_API bool zrtBufferInit(zbuffer* pBuffer);
ZRT_API void zrtBufferUnit(zbuffer* pBuffer);

/* These return a record on the heap, for zrtBufferDestroy. */
ZRT_API zbuffer* zrtBufferCreate(void);
ZRT_API zbuffer* zrtBufferFrom(zbytesview tData);
ZRT_API zbuffer* zrtBufferFromHex(zstrview tText, uint32 iFlags);
ZRT_API zbuffer* zrtBufferFromBase64(zstrview tText, const zbase64config* pConfig);
ZRT_API zbuffer* zrtBufferCreateTake(bytes* ppBlock, size_t iSize, size_t iCapacity);
ZRT_API void zrtBufferDestroy(zbuffer* pBuffer);

ZRT_API zbytesview zrtBufferView(const zbuffer* pBuffer);
/* Keeps the capacity. */
ZRT_API void zrtBufferClear(zbuffer* pBuffer);
ZRT_API bool zrtBufferReserve(zbuffer* pBuffer, size_t iCapacity);
/* New bytes are zero. */
ZRT_API bool zrtBufferResize(zbuffer* pBuffer, size_t iSize);
/* Gives up the spare room. */
ZRT_API bool zrtBufferTrim(zbuffer* pBuffer);

/* Make room for at least one byte, at the end or at an offset, and return it uninitialised. */
ZRT_API bytes zrtBufferAdd(zbuffer* pBuffer, size_t iCount);
ZRT_API bytes zrtBufferInsertSpace(zbuffer* pBuffer, size_t iOffset, size_t iCount);

ZRT_API bool zrtBufferAssign(zbuffer* pBuffer, zbytesview tData);
ZRT_API bool zrtBufferAppend(zbuffer* pBuffer, zbytesview tData);
ZRT_API bool zrtBufferAppendByte(zbuffer* pBuffer, uint8 iByte);
ZRT_API bool zrtBufferInsert(zbuffer* pBuffer, size_t iOffset, zbytesview tData);
/* Overwrites, and grows the buffer as needed; a gap before the offset reads as zeros. */
ZRT_API bool zrtBufferWrite(zbuffer* pBuffer, size_t iOffset, zbytesview tData);
/* The range must not be empty and is not clamped. */
ZRT_API bool zrtBufferRemove(zbuffer* pBuffer, size_t iOffset, size_t iCount);

/* Replaces the buffer's block by one from zrtMalloc. On success `*ppBlock` becomes NULL. */
ZRT_API bool zrtBufferSetTake(zbuffer* pBuffer, bytes* ppBlock, size_t iSize, size_t iCapacity);
/* Hands the block to the caller, who frees it with zrtFree, and leaves an empty buffer. A buffer
 * without a block gives NULL and no error. The outputs may be NULL. */
ZRT_API bytes zrtBufferTake(zbuffer* pBuffer, size_t* pSize, size_t* pCapacity);

#endif
