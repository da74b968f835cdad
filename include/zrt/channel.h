/* Channels carry pointers, NULL included, between any threads and coroutines, and never own them.
 *
 * A channel with a capacity is a queue. With capacity 0 a sender and a receiver must meet. An
 * operation that can be done at once is done, whatever its deadline or token says. An output must
 * be aligned and lie outside the channel and its ring. */
#ifndef ZRT_CHANNEL_H
#define ZRT_CHANNEL_H

#include "zrt/cancel.h"
#include "zrt/wait.h"

#define ZRT_CHANNEL_STORAGE_SIZE 384

typedef union zchannel {
  uint64 Alignment;
  uint8 Storage[ZRT_CHANNEL_STORAGE_SIZE];
} zchannel;

/* Only ZCHANNEL_ERROR comes with a current error. */
typedef enum zchannelresult {
  ZCHANNEL_ERROR = -1,
  ZCHANNEL_OK = 0,
  ZCHANNEL_EMPTY = 1,
  ZCHANNEL_FULL = 2,
  ZCHANNEL_CLOSED = 3
} zchannelresult;

typedef void (*zchanneldrainfn)(ptr pItem, ptr pContext);

ZRT_API bool zrtChannelInit(zchannel* pChannel, size_t iCapacity);
/* On the caller's ring of `iCapacity` pointers, at least one. */
ZRT_API bool zrtChannelInitBuffer(zchannel* pChannel, ptr* pRing, size_t iCapacity);
ZRT_API zchannel* zrtChannelCreate(size_t iCapacity);
/* Both fail with ZERR_STATE while anybody waits on the channel. Queued items are forgotten. */
ZRT_API bool zrtChannelUnit(zchannel* pChannel);
ZRT_API bool zrtChannelDestroy(zchannel* pChannel);

/* Ends all sending. What is queued can still be received; after that receivers get CLOSED. */
ZRT_API void zrtChannelClose(zchannel* pChannel);
/* Opens the channel again. ZERR_AGAIN unless it is empty and nobody waits on it. */
ZRT_API bool zrtChannelReset(zchannel* pChannel);
/* Receives as many items as are there now (without a capacity: that of one blocked sender) and
 * returns their number. The procedure, which may be NULL, gets each with no lock held. */
ZRT_API size_t zrtChannelDrain(zchannel* pChannel, zchanneldrainfn procDrain, ptr pContext);

ZRT_API size_t zrtChannelCount(const zchannel* pChannel);
ZRT_API size_t zrtChannelCapacity(const zchannel* pChannel);
ZRT_API bool zrtChannelIsClosed(const zchannel* pChannel);
/* Closed, with nothing left to receive. */
ZRT_API bool zrtChannelIsDrained(const zchannel* pChannel);

/* ---- Sending and receiving on a thread. A receive without an item stores NULL. ---- */

ZRT_API zchannelresult zrtChannelTrySend(zchannel* pChannel, ptr pItem);
ZRT_API zwaitresult zrtChannelSend(zchannel* pChannel, ptr pItem);
ZRT_API zwaitresult zrtChannelSendFor(zchannel* pChannel, ptr pItem, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtChannelSendUntil(zchannel* pChannel, ptr pItem, zdeadline iDeadline);
ZRT_API zwaitresult zrtChannelSendCancel(zchannel* pChannel, ptr pItem, zcancel* pCancel);
ZRT_API zwaitresult zrtChannelSendForCancel(zchannel* pChannel, ptr pItem, uint64 iTimeoutUs,
                                            zcancel* pCancel);
ZRT_API zwaitresult zrtChannelSendUntilCancel(zchannel* pChannel, ptr pItem, zdeadline iDeadline,
                                              zcancel* pCancel);

ZRT_API zchannelresult zrtChannelTryRecv(zchannel* pChannel, ptr* ppItem);
ZRT_API zwaitresult zrtChannelRecv(zchannel* pChannel, ptr* ppItem);
ZRT_API zwaitresult zrtChannelRecvFor(zchannel* pChannel, ptr* ppItem, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtChannelRecvUntil(zchannel* pChannel, ptr* ppItem, zdeadline iDeadline);
ZRT_API zwaitresult zrtChannelRecvCancel(zchannel* pChannel, ptr* ppItem, zcancel* pCancel);
ZRT_API zwaitresult zrtChannelRecvForCancel(zchannel* pChannel, ptr* ppItem, uint64 iTimeoutUs,
                                            zcancel* pCancel);
ZRT_API zwaitresult zrtChannelRecvUntilCancel(zchannel* pChannel, ptr* ppItem, zdeadline iDeadline,
                                              zcancel* pCancel);

/* ---- Select: exactly one of several operations, or none ---- */

#define ZCHANNEL_SELECT_NONE SIZE_MAX

typedef enum zchannelop { ZCHANNEL_OP_RECV = 0, ZCHANNEL_OP_SEND = 1 } zchannelop;

typedef struct zchannelcase {
  zchannel* Channel;
  zchannelop Operation;
  ptr Value;   /* to send */
  ptr* Output; /* of a receive; outside the cases, and written only when this one is chosen */
} zchannelcase;

/* A case on a closed channel is chosen like any other: {ZWAIT_OK, its index, ZCHANNEL_CLOSED}.
 * Without a choice: {the reason, ZCHANNEL_SELECT_NONE, ZCHANNEL_ERROR}. */
typedef struct zchannelselectresult {
  zwaitresult Wait;
  size_t Index;
  zchannelresult Result;
} zchannelselectresult;

ZRT_API zchannelcase zrtChannelCaseSend(zchannel* pChannel, ptr pItem);
ZRT_API zchannelcase zrtChannelCaseRecv(zchannel* pChannel, ptr* ppItem);

/* The case that is tried first changes from call to call. Up to eight need no allocation. */
ZRT_API zchannelselectresult zrtChannelSelectTry(const zchannelcase* pCases, size_t iCount);
ZRT_API zchannelselectresult zrtChannelSelect(const zchannelcase* pCases, size_t iCount);
ZRT_API zchannelselectresult zrtChannelSelectFor(const zchannelcase* pCases, size_t iCount,
                                                 uint64 iTimeoutUs);
ZRT_API zchannelselectresult zrtChannelSelectUntil(const zchannelcase* pCases, size_t iCount,
                                                   zdeadline iDeadline);
ZRT_API zchannelselectresult zrtChannelSelectUntilCancel(const zchannelcase* pCases, size_t iCount,
                                                         zdeadline iDeadline, zcancel* pCancel);

/* ---- For a scheduled coroutine (zrt/coroutine.h), which its own token can cancel ---- */

ZRT_API zchannelselectresult zrtChannelSelectAwait(const zchannelcase* pCases, size_t iCount);
ZRT_API zchannelselectresult zrtChannelSelectAwaitFor(const zchannelcase* pCases, size_t iCount,
                                                      uint64 iTimeoutUs);
ZRT_API zchannelselectresult zrtChannelSelectAwaitUntil(const zchannelcase* pCases, size_t iCount,
                                                        zdeadline iDeadline);
ZRT_API zwaitresult zrtChannelSendAwait(zchannel* pChannel, ptr pItem);
ZRT_API zwaitresult zrtChannelSendAwaitFor(zchannel* pChannel, ptr pItem, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtChannelSendAwaitUntil(zchannel* pChannel, ptr pItem, zdeadline iDeadline);
ZRT_API zwaitresult zrtChannelRecvAwait(zchannel* pChannel, ptr* ppItem);
ZRT_API zwaitresult zrtChannelRecvAwaitFor(zchannel* pChannel, ptr* ppItem, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtChannelRecvAwaitUntil(zchannel* pChannel, ptr* ppItem, zdeadline iDeadline);

#endif
