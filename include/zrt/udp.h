/* UDP sockets on the network engine.
 *
 * Each belongs to one worker, where all its callbacks run, one at a time. Any thread may call the
 * functions here, except those marked "worker only", which fail with ZERR_STATE elsewhere.
 *
 * Dropping references never closes a socket: it lives, and keeps its engine from stopping, until it
 * is closed. After that it may outlive the engine. */
#ifndef ZRT_UDP_H
#define ZRT_UDP_H

#include "zrt/future.h"
#include "zrt/net.h"

#define ZNET_UDP_PAYLOAD_MAX 65507

typedef struct znetudp znetudp;

/* Only ever moves forward. */
typedef enum znetudpstate {
  ZNET_UDP_OPENING = 0,
  ZNET_UDP_OPEN = 1,
  ZNET_UDP_CLOSING = 2,
  ZNET_UDP_CLOSED = 3
} znetudpstate;

/* What a full queue drops. DROP_ERROR is DROP_NEWEST with a call of Error. */
typedef enum znetudpoverflow {
  ZNET_UDP_DROP_NEWEST = 0,
  ZNET_UDP_DROP_OLDEST = 1,
  ZNET_UDP_DROP_ERROR = 2
} znetudpoverflow;

/* For a datagram above ReceiveSize: deliver its beginning, drop it, or drop it and call Error. */
typedef enum znetudptruncation {
  ZNET_UDP_TRUNCATE_DELIVER = 0,
  ZNET_UDP_TRUNCATE_DROP = 1,
  ZNET_UDP_TRUNCATE_ERROR = 2
} znetudptruncation;

typedef enum znetudpflag { ZNET_UDP_MESSAGE_TRUNCATED = 0x01 } znetudpflag;

/* Conditions, not events: a wait for one that holds already succeeds. */
typedef enum znetudpwait {
  ZNET_UDP_WAIT_OPEN = 0,
  ZNET_UDP_WAIT_RECEIVE = 1, /* a packet is queued */
  ZNET_UDP_WAIT_ERROR = 2,   /* a datagram error is queued */
  ZNET_UDP_WAIT_DRAIN = 3,   /* nothing waits to be sent */
  ZNET_UDP_WAIT_CLOSE = 4
} znetudpwait;

/* Start from zrtNetUdpConfigInit: zeros are not the defaults. A queue limit of 0 queues nothing.
 * On this platform the two concurrencies have no effect: datagrams move in batches, in order.
 * ReceiveSize doesn't hold for a socket that collects SEGMENT_SIZE: joined datagrams would be cut
 * like one. */
typedef struct znetudpconfig {
  size_t ReceiveSize;        /* the most that is kept of a datagram, 1 to 65535 (default 2048) */
  uint32 ReceiveConcurrency; /* 1 to 64 (default 1) */
  uint32 ReceiveBatch;       /* datagrams read before other sockets' turn, 1 to 1024 (default 16) */
  uint32 ReceiveMeta;        /* the znetdgrammetaflag to collect (default none) */
  size_t ReceiveQueueLimit;  /* packets waiting to be pulled (default 256) */
  size_t ReceiveQueueByteLimit; /* (default 1 MiB) */
  znetudpoverflow Overflow;     /* (default DROP_NEWEST) */
  znetudptruncation Truncation; /* (default DELIVER) */
  size_t ErrorSize; /* the most that an error keeps of its datagram, 1 to 65535 (default 256) */
  size_t ErrorQueueLimit;        /* datagram errors waiting to be pulled (default 64) */
  size_t ErrorQueueByteLimit;    /* (default 64 KiB) */
  znetudpoverflow ErrorOverflow; /* (default DROP_NEWEST) */
  size_t SendHighWater;          /* 1 to SendLimit (default 256 KiB) */
  size_t SendLowWater;           /* at most SendHighWater (default 64 KiB) */
  size_t SendLimit;              /* the most bytes accepted and not yet sent (default 1 MiB) */
  size_t SendPacketLimit;        /* the same for datagrams, at least 1 (default 1024) */
  uint32 SendConcurrency;        /* 1 to 64 (default 1) */
  int32 ReceiveBuffer;           /* bytes (default -1, which leaves the system's choice) */
  int32 SendBuffer;              /* likewise */
  int32 HopLimit;                /* up to 255 (default -1) */
  int32 TrafficClass;            /* up to 255 (default -1) */
  znetpmtumode PathMtu;          /* (default SYSTEM) */
  bool ReuseAddress;             /* (default false) */
  bool ReusePort;                /* (default false) */
  bool ExclusiveAddress;         /* rules out the two above (default true) */
  bool Broadcast;                /* (default false) */
  bool IPv6Only;                 /* (default false, so that :: takes the IPv4 port too) */
  bool ReceiveErrors; /* collect what the network says of datagrams sent (default false) */
} znetudpconfig;

/* Both kinds of message are borrowed for the callback. Data is NULL when Size is 0. */
typedef struct znetudpmessage {
  znetaddr Remote;
  znetdgrammeta Meta;
  cbytes Data;
  size_t Size;
  uint32 Flags; /* znetudpflag */
} znetudpmessage;

typedef struct znetudperrormessage {
  znetdgramerror Error;
  cbytes Data; /* the beginning of the datagram that caused it */
  size_t Size;
} znetudperrormessage;

/* Any may be NULL. With Receive the socket pushes its datagrams; without, the owner pulls them.
 * DatagramError decides the same for datagram errors. */
typedef struct znetudpevents {
  /* Not for a socket that was closed before its worker came to it. */
  void (*Open)(znetudp* pUdp, ptr pData);
  void (*Receive)(znetudp* pUdp, const znetudpmessage* pMessage, ptr pData);
  void (*DatagramError)(znetudp* pUdp, const znetudperrormessage* pMessage, ptr pData);
  /* A receive or a send has failed, and the socket goes on. A connected socket without
   * ReceiveErrors also learns here that its peer is unreachable. The error is borrowed. */
  void (*Error)(znetudp* pUdp, const zerror* pError, ptr pData);
  /* These two alternate. HighWater is the one event that may come from inside a send. */
  void (*HighWater)(znetudp* pUdp, size_t iBytes, size_t iPackets, ptr pData);
  void (*LowWater)(znetudp* pUdp, size_t iBytes, size_t iPackets, ptr pData);
  /* All that was accepted has been sent, or has failed. */
  void (*Drain)(znetudp* pUdp, ptr pData);
  /* The last event, exactly once: OK, CANCELLED (aborted), or ERROR with a borrowed error. */
  void (*Close)(znetudp* pUdp, znetresult eResult, const zerror* pError, ptr pData);
} znetudpevents;

/* Each field is read on its own, so a snapshot may mix moments. */
typedef struct znetudpstats {
  znetudpstate State;
  uint64 ReceivedPackets; /* those that were then dropped included */
  uint64 ReceivedBytes;
  uint64 SentPackets;
  uint64 SentBytes;
  uint64 Truncated;
  uint64 TruncatedDropped;
  uint64 DroppedNewest;
  uint64 DroppedOldest;
  uint64 ReceiveErrors;
  uint64 SendErrors;
  uint64 SendRejected; /* sends answered with AGAIN */
  uint64 DatagramErrors;
  uint64 DatagramErrorsDropped;
  uint64 PathMtuUpdates;
  size_t PathMtu;
  size_t QueuedBytes; /* waiting to be sent */
  size_t PeakQueuedBytes;
  size_t QueuedPackets;
  size_t PeakQueuedPackets;
  size_t ReceiveQueued;
  size_t PeakReceiveQueued;
  size_t ReceiveQueuedBytes;
  size_t PeakReceiveQueuedBytes;
  size_t ErrorQueued;
  size_t PeakErrorQueued;
  size_t ErrorQueuedBytes;
  size_t PeakErrorQueuedBytes;
  size_t ReceiveWaiters; /* futures that will take packets */
  size_t ErrorWaiters;
  uint32 ActiveReceives; /* 1 while it listens, and 1 more with ReceiveErrors */
  uint32 ActiveSends;    /* 1 while the socket has datagrams to take */
  uint32 PeakActiveSends;
  bool Connected;
} znetudpstats;

/* ---- Opening and closing ---- */

/* Fills in the defaults named above. */
ZRT_API void zrtNetUdpConfigInit(znetudpconfig* pConfig);

/* Binds to `pLocal` and connects to `pPeer` before it returns; one of the two may be NULL. The
 * socket lives on worker `iAffinity` modulo their count. The configuration and the events are
 * copied and may be NULL. The caller gets one reference. */
ZRT_API znetudp* zrtNetUdpOpen(znetengine* pEngine, const znetaddr* pLocal, const znetaddr* pPeer,
                               uint64 iAffinity, const znetudpconfig* pConfig,
                               const znetudpevents* pEvents, ptr pData);
ZRT_API znetudp* zrtNetUdpBind(znetengine* pEngine, const znetaddr* pLocal, uint64 iAffinity,
                               const znetudpconfig* pConfig, const znetudpevents* pEvents,
                               ptr pData);
ZRT_API znetudp* zrtNetUdpConnect(znetengine* pEngine, const znetaddr* pPeer, uint64 iAffinity,
                                  const znetudpconfig* pConfig, const znetudpevents* pEvents,
                                  ptr pData);
/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API znetudp* zrtNetUdpRef(znetudp* pUdp);
ZRT_API void zrtNetUdpDestroy(znetudp* pUdp);

/* Delivers nothing more, sends all that was accepted, and closes. Queued packets stay readable. */
ZRT_API bool zrtNetUdpClose(znetudp* pUdp);
/* Also drops what waits to be sent, even in the middle of a close. */
ZRT_API bool zrtNetUdpAbort(znetudp* pUdp);

/* ---- Queries ---- */

/* For these a NULL socket reads as CLOSED, NULL, false or 0, without an error. */
ZRT_API znetudpstate zrtNetUdpState(const znetudp* pUdp);
ZRT_API znetworker* zrtNetUdpWorker(const znetudp* pUdp);
ZRT_API ptr zrtNetUdpData(const znetudp* pUdp);
ZRT_API bool zrtNetUdpConnected(const znetudp* pUdp);
/* What failed the socket, borrowed, once it is CLOSED. */
ZRT_API const zerror* zrtNetUdpError(const znetudp* pUdp);
/* A set of znetdgramcontrolflag. */
ZRT_API uint32 zrtNetUdpSendControlAvailable(const znetudp* pUdp);
/* Bytes accepted and not sent. */
ZRT_API size_t zrtNetUdpPending(const znetudp* pUdp);
/* What waits to be pulled. */
ZRT_API size_t zrtNetUdpQueued(const znetudp* pUdp);
ZRT_API size_t zrtNetUdpQueuedBytes(const znetudp* pUdp);
ZRT_API size_t zrtNetUdpQueuedErrors(const znetudp* pUdp);
ZRT_API size_t zrtNetUdpQueuedErrorBytes(const znetudp* pUdp);
/* The last that a datagram error has named, or 0. */
ZRT_API size_t zrtNetUdpPathMtu(const znetudp* pUdp);

/* The bound address, with the port that the system chose. */
ZRT_API bool zrtNetUdpLocal(const znetudp* pUdp, znetaddr* pAddress);
/* Fails unless the socket is connected. */
ZRT_API bool zrtNetUdpPeer(const znetudp* pUdp, znetaddr* pAddress);
ZRT_API bool zrtNetUdpStats(const znetudp* pUdp, znetudpstats* pStats);

/* ---- Worker only ---- */

ZRT_API bool zrtNetUdpSetData(znetudp* pUdp, ptr pData);
/* Borrowed for options and queries: never close it, read it or write it. */
ZRT_API znetsocket zrtNetUdpSocket(znetudp* pUdp);
/* As the multicast calls of zrt/net_dgram.h. */
ZRT_API bool zrtNetUdpJoin(znetudp* pUdp, const znetaddr* pGroup, const znetaddr* pInterface);
ZRT_API bool zrtNetUdpLeave(znetudp* pUdp, const znetaddr* pGroup, const znetaddr* pInterface);
ZRT_API bool zrtNetUdpMulticastLoop(znetudp* pUdp, bool bEnabled);
ZRT_API bool zrtNetUdpMulticastHopLimit(znetudp* pUdp, int iHopLimit);
ZRT_API bool zrtNetUdpMulticastInterface(znetudp* pUdp, const znetaddr* pInterface);

/* ---- Sending ----
 *
 * A datagram of 0 to ZNET_UDP_PAYLOAD_MAX bytes is accepted (OK) or not: AGAIN when it would pass
 * SendLimit or SendPacketLimit, CLOSED after a close or abort, or ERROR. Memory that is refused
 * stays the caller's. Memory that is accepted is released exactly once, on the worker, whether it
 * was sent or not.
 *
 * Datagrams go out in the order in which they were accepted; those of a callback leave together
 * after it. A NULL `pRemote` is the peer of a connected socket, which can send to nobody else. */

/* These copy. The spans make one datagram. */
ZRT_API znetresult zrtNetUdpSend(znetudp* pUdp, const void* pData, size_t iSize);
ZRT_API znetresult zrtNetUdpSendTo(znetudp* pUdp, const znetaddr* pRemote, const void* pData,
                                   size_t iSize);
ZRT_API znetresult zrtNetUdpSendVec(znetudp* pUdp, const znetspan* pSpans, size_t iCount);
ZRT_API znetresult zrtNetUdpSendVecTo(znetudp* pUdp, const znetaddr* pRemote,
                                      const znetspan* pSpans, size_t iCount);
/* Accepts items until one is refused, whose result it returns. */
ZRT_API znetresult zrtNetUdpSendBatch(znetudp* pUdp, const znetdgramsend* pItems, size_t iCount,
                                      size_t* pAccepted);
/* These borrow memory until its release procedure is called. */
ZRT_API znetresult zrtNetUdpSendRef(znetudp* pUdp, const void* pData, size_t iSize,
                                    znetreleaseproc procRelease, ptr pContext);
ZRT_API znetresult zrtNetUdpSendRefTo(znetudp* pUdp, const znetaddr* pRemote, const void* pData,
                                      size_t iSize, znetreleaseproc procRelease, ptr pContext);
/* These take memory that zrtFree frees. */
ZRT_API znetresult zrtNetUdpSendTake(znetudp* pUdp, ptr pData, size_t iSize);
ZRT_API znetresult zrtNetUdpSendTakeTo(znetudp* pUdp, const znetaddr* pRemote, ptr pData,
                                       size_t iSize);
/* The three ways once more, with a control, which is copied and may be NULL. */
ZRT_API znetresult zrtNetUdpSendMsg(znetudp* pUdp, const znetaddr* pRemote,
                                    const znetdgramcontrol* pControl, const void* pData,
                                    size_t iSize);
ZRT_API znetresult zrtNetUdpSendMsgRef(znetudp* pUdp, const znetaddr* pRemote,
                                       const znetdgramcontrol* pControl, const void* pData,
                                       size_t iSize, znetreleaseproc procRelease, ptr pContext);
ZRT_API znetresult zrtNetUdpSendMsgTake(znetudp* pUdp, const znetaddr* pRemote,
                                        const znetdgramcontrol* pControl, ptr pData, size_t iSize);

/* ---- Pulling ----
 *
 * Packets are immutable and reference counted, so threads may share them. Every Destroy accepts
 * NULL, and the readers give NULL, 0 or false for it. What they return is borrowed. */

typedef struct znetudppacket znetudppacket;
typedef struct znetudperrorpacket znetudperrorpacket;
typedef struct znetudpbatch znetudpbatch;

/* Take the oldest packets with their references; none is no error. They work after a close too,
 * and fail on a socket that pushes, or while a future waits to take from the same queue. */
ZRT_API znetudppacket* zrtNetUdpReceive(znetudp* pUdp);
ZRT_API size_t zrtNetUdpReceiveBatch(znetudp* pUdp, znetudppacket** pPackets, size_t iCapacity);
ZRT_API znetudperrorpacket* zrtNetUdpReceiveError(znetudp* pUdp);
ZRT_API size_t zrtNetUdpReceiveErrorBatch(znetudp* pUdp, znetudperrorpacket** pPackets,
                                          size_t iCapacity);

ZRT_API znetudppacket* zrtNetUdpPacketRef(znetudppacket* pPacket);
ZRT_API void zrtNetUdpPacketDestroy(znetudppacket* pPacket);
ZRT_API const znetaddr* zrtNetUdpPacketRemote(const znetudppacket* pPacket);
ZRT_API const znetdgrammeta* zrtNetUdpPacketMeta(const znetudppacket* pPacket);
ZRT_API cbytes zrtNetUdpPacketData(const znetudppacket* pPacket);
ZRT_API size_t zrtNetUdpPacketSize(const znetudppacket* pPacket);
ZRT_API bool zrtNetUdpPacketTruncated(const znetudppacket* pPacket);

ZRT_API znetudperrorpacket* zrtNetUdpErrorPacketRef(znetudperrorpacket* pPacket);
ZRT_API void zrtNetUdpErrorPacketDestroy(znetudperrorpacket* pPacket);
ZRT_API const znetdgramerror* zrtNetUdpErrorPacketInfo(const znetudperrorpacket* pPacket);
ZRT_API cbytes zrtNetUdpErrorPacketData(const znetudperrorpacket* pPacket);
ZRT_API size_t zrtNetUdpErrorPacketSize(const znetudperrorpacket* pPacket);

/* A batch owns its packets until they are taken, which leaves NULL in their place. */
ZRT_API znetudpbatch* zrtNetUdpBatchRef(znetudpbatch* pBatch);
ZRT_API void zrtNetUdpBatchDestroy(znetudpbatch* pBatch);
ZRT_API size_t zrtNetUdpBatchCount(const znetudpbatch* pBatch);
ZRT_API znetudppacket* zrtNetUdpBatchPacket(const znetudpbatch* pBatch, size_t iIndex);
ZRT_API znetudppacket* zrtNetUdpBatchTake(znetudpbatch* pBatch, size_t iIndex);

/* ---- Waiting ----
 *
 * A future that is still pending when the socket has closed ends CANCELLED after an abort, FAILED
 * with the socket's error after a failure, and otherwise CLOSED. Only a queue that is pulled can be
 * waited for, and never by futures that take from it and futures that don't at the same time. */

ZRT_API zfuture* zrtNetUdpWaitAsync(znetudp* pUdp, znetudpwait eWait);
/* Until a datagram of `iSize` bytes would be accepted. */
ZRT_API zfuture* zrtNetUdpWritableAsync(znetudp* pUdp, size_t iSize);
/* The future owns the value: a packet, an error packet, or a batch of 1 to `iCapacity` packets,
 * which is at most 256. The oldest future is served first, whatever the queue's limits. */
ZRT_API zfuture* zrtNetUdpReceiveAsync(znetudp* pUdp);
ZRT_API zfuture* zrtNetUdpReceiveErrorAsync(znetudp* pUdp);
ZRT_API zfuture* zrtNetUdpReceiveBatchAsync(znetudp* pUdp, size_t iCapacity);

/* The same, blocking; never on the socket's own worker. `pCancel` may be NULL. The caller gets a
 * reference to the result, and a call that fails has taken nothing. */
ZRT_API bool zrtNetUdpWait(znetudp* pUdp, znetudpwait eWait, zdeadline iDeadline, zcancel* pCancel);
ZRT_API bool zrtNetUdpWritable(znetudp* pUdp, size_t iSize, zdeadline iDeadline, zcancel* pCancel);
ZRT_API znetudppacket* zrtNetUdpReceiveWait(znetudp* pUdp, zdeadline iDeadline, zcancel* pCancel);
ZRT_API znetudperrorpacket* zrtNetUdpReceiveErrorWait(znetudp* pUdp, zdeadline iDeadline,
                                                      zcancel* pCancel);
ZRT_API znetudpbatch* zrtNetUdpReceiveBatchWait(znetudp* pUdp, size_t iCapacity,
                                                zdeadline iDeadline, zcancel* pCancel);

#endif
