/* Network buffers: byte streams held as chains of blocks, and the pools that the blocks come from.
 *
 * A block holds copied bytes, refers to the caller's memory, or stands for a range of a file that
 * the kernel will send. A pool and its buffers are used by one thread at a time. A call that is
 * refused changes nothing, and memory that it was offered stays the caller's. */
#ifndef ZRT_NET_BUFFER_H
#define ZRT_NET_BUFFER_H

#include "zrt/net_error.h"

/* Borrowed bytes, to read and to write. */
typedef struct znetspan {
  cbytes Data;
  size_t Size;
} znetspan;

typedef struct znetwspan {
  bytes Data;
  size_t Size;
} znetwspan;

/* Called once, when the last byte of a range that was handed over is no longer needed. */
typedef void (*znetreleaseproc)(ptr pContext, cbytes pData, size_t iSize);

/* A range to hand over. One of size 0 hands over nothing. */
typedef struct znetref {
  cbytes Data;
  size_t Size;
  znetreleaseproc Release;
  ptr Context;
} znetref;

/* Where a file extent begins. */
typedef struct znetfilerange {
  intptr_t Handle; /* a file descriptor */
  uint64 Offset;
} znetfilerange;

/* The release procedure for memory from the runtime's heap. */
ZRT_API void zrtNetReleaseFreeProc(ptr pContext, cbytes pData, size_t iSize);

/* ---- Pools ---- */

#define ZNET_BUFFER_CLASS_COUNT 4

typedef struct znetbufpool znetbufpool;

/* Blocks larger than the last class are allocated at their exact size and never kept. */
typedef struct znetbufpoolconfig {
  size_t BlockSize[ZNET_BUFFER_CLASS_COUNT];  /* rising (default 512, 2048, 8192, 32768) */
  size_t CacheLimit[ZNET_BUFFER_CLASS_COUNT]; /* free blocks kept (default 256, 128, 64, 16) */
  size_t MaxCacheBytes;                       /* over all classes, not 0 (default 2 MiB) */
} znetbufpoolconfig;

typedef struct znetbufpoolinfo {
  size_t LiveBlocks; /* in buffers */
  size_t LiveBytes;  /* their capacity and the memory that they refer to */
  size_t PeakBlocks;
  size_t PeakBytes;
  size_t CachedBlocks;
  size_t CachedBytes;
  uint64 AllocCount;   /* blocks taken from the heap */
  uint64 ReuseCount;   /* blocks taken from the cache */
  uint64 DynamicCount; /* blocks larger than the last class */
  uint64 RefCount;     /* references and file extents */
} znetbufpoolinfo;

/* Fills in the defaults named above. */
ZRT_API void zrtNetBufPoolConfigInit(znetbufpoolconfig* pConfig);
/* NULL means the defaults. */
ZRT_API znetbufpool* zrtNetBufPoolCreate(const znetbufpoolconfig* pConfig);
/* Fails, and keeps the pool, while a buffer holds one of its blocks. Accepts NULL. */
ZRT_API bool zrtNetBufPoolDestroy(znetbufpool* pPool);
/* Frees cached blocks, the largest first, down to `iRetainBytes`, and returns how many. */
ZRT_API size_t zrtNetBufPoolTrim(znetbufpool* pPool, size_t iRetainBytes);
/* A NULL pool reads as zeros. */
ZRT_API void zrtNetBufPoolGet(const znetbufpool* pPool, znetbufpoolinfo* pInfo);

/* ---- Buffers ---- */

typedef struct znetblock znetblock;

/* May live on the stack. Callers read the fields and never write them. */
typedef struct znetbuf {
  znetblock* Head;
  znetblock* Tail;
  znetblock* Reserved; /* the block of the write reservation, or NULL */
  znetbufpool* Pool;
  size_t Size; /* file extents included */
  size_t Blocks;
  bool ReservedNew; /* the reserved block is not in the chain yet */
} znetbuf;

/* Without a pool every block is allocated at its exact size. */
ZRT_API bool zrtNetBufInit(znetbuf* pBuffer, znetbufpool* pPool);
/* Releases every block and a reservation. The buffer stays usable and needs no other end. */
ZRT_API void zrtNetBufClear(znetbuf* pBuffer);

/* NULL counts as empty. */
ZRT_API size_t zrtNetBufSize(const znetbuf* pBuffer);
ZRT_API bool zrtNetBufEmpty(const znetbuf* pBuffer);
ZRT_API size_t zrtNetBufSpanCount(const znetbuf* pBuffer);

/* The readers all stop at the first file extent. Spans are good until the buffer changes. */
ZRT_API size_t zrtNetBufSpans(const znetbuf* pBuffer, znetspan* pSpans, size_t iCapacity);
/* The first span; false, without an error, when there is none. */
ZRT_API bool zrtNetBufFront(const znetbuf* pBuffer, znetspan* pSpan);
/* Copy up to `iSize` bytes and return how many. Read also consumes them. */
ZRT_API size_t zrtNetBufPeek(const znetbuf* pBuffer, size_t iOffset, void* pOutput, size_t iSize);
ZRT_API size_t zrtNetBufRead(znetbuf* pBuffer, void* pOutput, size_t iSize);
/* The position of the first such byte at or after `iOffset`, or ZRT_NPOS. */
ZRT_API size_t zrtNetBufFind(const znetbuf* pBuffer, uint8 iByte, size_t iOffset);
/* Drops up to `iSize` bytes, of file extents too, from the front and returns how many. */
ZRT_API size_t zrtNetBufConsume(znetbuf* pBuffer, size_t iSize);

/* Copy bytes to the end and to the front. */
ZRT_API bool zrtNetBufAppend(znetbuf* pBuffer, const void* pData, size_t iSize);
ZRT_API bool zrtNetBufPrepend(znetbuf* pBuffer, const void* pData, size_t iSize);
/* Append at least one byte without a copy: memory that outlives its stay in the buffer, memory
 * that the buffer frees with zrtFree, and memory that it gives back through `procRelease`. */
ZRT_API bool zrtNetBufAppendBorrow(znetbuf* pBuffer, const void* pData, size_t iSize);
ZRT_API bool zrtNetBufAppendTake(znetbuf* pBuffer, ptr pData, size_t iSize);
ZRT_API bool zrtNetBufAppendRef(znetbuf* pBuffer, const void* pData, size_t iSize,
                                znetreleaseproc procRelease, ptr pContext);
/* Appends a file extent. The buffer only keeps `pDescriptor` and gives it to `procRelease` as the
 * data; a stream that is to send the buffer reads it as a znetfilerange. */
ZRT_API bool zrtNetBufAppendFile(znetbuf* pBuffer, const void* pDescriptor, size_t iLength,
                                 znetreleaseproc procRelease, ptr pContext);

/* Lends room for at least `iMinimum` bytes at the end, to be written in place. Until Commit or
 * Cancel only the readers and Consume work. */
ZRT_API bool zrtNetBufReserve(znetbuf* pBuffer, size_t iMinimum, znetwspan* pSpan);
/* Appends the first `iSize` bytes of that room. */
ZRT_API bool zrtNetBufCommit(znetbuf* pBuffer, size_t iSize);
ZRT_API bool zrtNetBufCancel(znetbuf* pBuffer);
/* Wipes the room before it cancels, for secrets. Does nothing without a reservation. */
ZRT_API void zrtNetBufCancelChecked(znetbuf* pBuffer);

/* Moves all blocks to the end of the target. Each still returns to the pool that it came from. */
ZRT_API bool zrtNetBufMove(znetbuf* pTarget, znetbuf* pSource);
/* Two names for making the first `iSize` bytes one span, by a copy only where they are not. */
ZRT_API bool zrtNetBufPullup(znetbuf* pBuffer, size_t iSize, znetspan* pSpan);
ZRT_API bool zrtNetBufContiguousPrefix(znetbuf* pBuffer, size_t iSize, znetspan* pSpan);

/* ---- Received bytes: immutable and reference counted, so threads may share them ---- */

typedef struct znetbytes znetbytes;

ZRT_API znetbytes* zrtNetBytesRef(znetbytes* pBytes);
/* Both accept NULL. */
ZRT_API void zrtNetBytesDestroy(znetbytes* pBytes);
ZRT_API zbytesview zrtNetBytesView(const znetbytes* pBytes);

#endif
