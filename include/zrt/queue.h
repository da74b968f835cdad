/* Bounded queues of pointers that never lock, wait or allocate after their start. They come for a
 * single producer and a single consumer (SPSC), for many producers and a single consumer (MPSC) and
 * for many of each (MPMC), with the same operations:
 *
 *   Init        allocates the ring, rounding the capacity up to a power of two, at least 2 where
 *               producers are many. A failure leaves the record zeroed.
 *   InitBuffer  borrows the caller's ring, whose capacity must be such a number already.
 *   Unit        and Destroy (for a created queue) accept NULL and don't look at the items.
 *   PushBatch   and PopBatch move as many items as they can, in order.
 *   TryPop      stores NULL when the result is EMPTY or CLOSED.
 *   Close       makes pushes answer CLOSED, and pops too once all items are out. It belongs after
 *               the last push: one that races with it may still succeed.
 *   Count       and IsClosed and IsDrained (closed and empty) are snapshots, for any thread.
 *   Drain       pops until nothing comes and returns the number. The procedure may be NULL.
 *   Reset       reopens an empty queue (else an AGAIN error) that nobody else is using.
 *
 * An item may be NULL, and the queue never owns what it points to. Outputs and batches lie outside
 * the queue and its ring. Only ZQUEUE_ERROR sets the current error. */
#ifndef ZRT_QUEUE_H
#define ZRT_QUEUE_H

#include "zrt/atomic.h"
#include "zrt/error.h"

#define ZRT_QUEUE_CACHE_SPAN 64u
#define ZRT_QUEUE_MAX_CAPACITY ((size_t)1 << 30)

typedef enum zqueueresult {
  ZQUEUE_ERROR = -1,
  ZQUEUE_OK = 0,
  ZQUEUE_EMPTY = 1,
  ZQUEUE_FULL = 2,
  ZQUEUE_CLOSED = 3
} zqueueresult;

typedef struct zqueuebatchresult {
  zqueueresult Result;
  size_t Count; /* items moved; 0 unless the result is OK */
} zqueuebatchresult;

typedef void (*zqueuedrainfn)(ptr pItem, ptr pContext);

/* Padded, so that producers and consumers write to different cache lines. */
typedef struct zqueuecursor32 {
  zatomic32 Position;
  uint8 Reserved[ZRT_QUEUE_CACHE_SPAN - sizeof(zatomic32)];
} zqueuecursor32;

typedef struct zqueueslot {
  zatomic32 Sequence;
  ptr Item;
} zqueueslot;

/* The smallest power of two that holds `iMinimum` items; 0 with an error for 0 and for too many. */
ZRT_API size_t zrtQueueCapacity(size_t iMinimum);

/* ---- One producer, one consumer ---- */

typedef struct zspscqueue {
  ptr* Items;
  ptr Allocation;
  size_t Capacity;
  size_t Mask;
  zatomic32 Closed;
  zqueuecursor32 Tail;
  zqueuecursor32 Head;
} zspscqueue;

ZRT_API bool zrtSPSCQueueInit(zspscqueue* pQueue, size_t iCapacity);
ZRT_API bool zrtSPSCQueueInitBuffer(zspscqueue* pQueue, ptr* pItems, size_t iCapacity);
ZRT_API zspscqueue* zrtSPSCQueueCreate(size_t iCapacity);
ZRT_API void zrtSPSCQueueUnit(zspscqueue* pQueue);
ZRT_API void zrtSPSCQueueDestroy(zspscqueue* pQueue);
ZRT_API zqueueresult zrtSPSCQueueTryPush(zspscqueue* pQueue, ptr pItem);
ZRT_API zqueuebatchresult zrtSPSCQueuePushBatch(zspscqueue* pQueue, const ptr* pItems,
                                                size_t iCount);
ZRT_API zqueueresult zrtSPSCQueueTryPop(zspscqueue* pQueue, ptr* pItem);
ZRT_API zqueuebatchresult zrtSPSCQueuePopBatch(zspscqueue* pQueue, ptr* pItems, size_t iCapacity);
ZRT_API size_t zrtSPSCQueueCount(const zspscqueue* pQueue);
ZRT_API void zrtSPSCQueueClose(zspscqueue* pQueue);
ZRT_API bool zrtSPSCQueueIsClosed(const zspscqueue* pQueue);
ZRT_API bool zrtSPSCQueueIsDrained(const zspscqueue* pQueue);
ZRT_API size_t zrtSPSCQueueDrain(zspscqueue* pQueue, zqueuedrainfn procDrain, ptr pContext);
ZRT_API bool zrtSPSCQueueReset(zspscqueue* pQueue);

/* ---- Many producers, one consumer ---- */

typedef struct zmpscqueue {
  zqueueslot* Slots;
  ptr Allocation;
  size_t Capacity;
  size_t Mask;
  zatomic32 Closed;
  zqueuecursor32 Tail;
  zqueuecursor32 Head;
} zmpscqueue;

ZRT_API bool zrtMPSCQueueInit(zmpscqueue* pQueue, size_t iCapacity);
ZRT_API bool zrtMPSCQueueInitBuffer(zmpscqueue* pQueue, zqueueslot* pSlots, size_t iCapacity);
ZRT_API zmpscqueue* zrtMPSCQueueCreate(size_t iCapacity);
ZRT_API void zrtMPSCQueueUnit(zmpscqueue* pQueue);
ZRT_API void zrtMPSCQueueDestroy(zmpscqueue* pQueue);
ZRT_API zqueueresult zrtMPSCQueueTryPush(zmpscqueue* pQueue, ptr pItem);
ZRT_API zqueuebatchresult zrtMPSCQueuePushBatch(zmpscqueue* pQueue, const ptr* pItems,
                                                size_t iCount);
ZRT_API zqueueresult zrtMPSCQueueTryPop(zmpscqueue* pQueue, ptr* pItem);
ZRT_API zqueuebatchresult zrtMPSCQueuePopBatch(zmpscqueue* pQueue, ptr* pItems, size_t iCapacity);
ZRT_API size_t zrtMPSCQueueCount(const zmpscqueue* pQueue);
ZRT_API void zrtMPSCQueueClose(zmpscqueue* pQueue);
ZRT_API bool zrtMPSCQueueIsClosed(const zmpscqueue* pQueue);
ZRT_API bool zrtMPSCQueueIsDrained(const zmpscqueue* pQueue);
ZRT_API size_t zrtMPSCQueueDrain(zmpscqueue* pQueue, zqueuedrainfn procDrain, ptr pContext);
ZRT_API bool zrtMPSCQueueReset(zmpscqueue* pQueue);

/* ---- Many producers, many consumers ---- */

typedef struct zmpmcqueue {
  zqueueslot* Slots;
  ptr Allocation;
  size_t Capacity;
  size_t Mask;
  zatomic32 Closed;
  zqueuecursor32 Tail;
  zqueuecursor32 Head;
} zmpmcqueue;

ZRT_API bool zrtMPMCQueueInit(zmpmcqueue* pQueue, size_t iCapacity);
ZRT_API bool zrtMPMCQueueInitBuffer(zmpmcqueue* pQueue, zqueueslot* pSlots, size_t iCapacity);
ZRT_API zmpmcqueue* zrtMPMCQueueCreate(size_t iCapacity);
ZRT_API void zrtMPMCQueueUnit(zmpmcqueue* pQueue);
ZRT_API void zrtMPMCQueueDestroy(zmpmcqueue* pQueue);
ZRT_API zqueueresult zrtMPMCQueueTryPush(zmpmcqueue* pQueue, ptr pItem);
ZRT_API zqueuebatchresult zrtMPMCQueuePushBatch(zmpmcqueue* pQueue, const ptr* pItems,
                                                size_t iCount);
ZRT_API zqueueresult zrtMPMCQueueTryPop(zmpmcqueue* pQueue, ptr* pItem);
ZRT_API zqueuebatchresult zrtMPMCQueuePopBatch(zmpmcqueue* pQueue, ptr* pItems, size_t iCapacity);
ZRT_API size_t zrtMPMCQueueCount(const zmpmcqueue* pQueue);
ZRT_API void zrtMPMCQueueClose(zmpmcqueue* pQueue);
ZRT_API bool zrtMPMCQueueIsClosed(const zmpmcqueue* pQueue);
ZRT_API bool zrtMPMCQueueIsDrained(const zmpmcqueue* pQueue);
ZRT_API size_t zrtMPMCQueueDrain(zmpmcqueue* pQueue, zqueuedrainfn procDrain, ptr pContext);
ZRT_API bool zrtMPMCQueueReset(zmpmcqueue* pQueue);

#endif
