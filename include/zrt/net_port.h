/* A port runs socket and file operations in the background and reports their ends as events.
 *
 * Every operation that was accepted ends with exactly one event, from a later wait, unless the port
 * is destroyed first. It carries the caller's identity, which is not 0 and not that of another
 * operation in flight. Span lists, addresses and controls are copied; the bytes, the socket and
 * the file stay borrowed until the event. A socket stays with the first port that it is used with.
 *
 * A port belongs to one thread, at first its creator. Only the queries, zrtNetPortPost and
 * zrtNetPortWake may be called from others. */
#ifndef ZRT_NET_PORT_H
#define ZRT_NET_PORT_H

#include "zrt/net_dgram.h"
#include "zrt/wait.h"

typedef struct znetport znetport;
typedef struct znetworker znetworker;

/* AUTO is EPOLL. SELECT offers watches in place of operations; an engine on it serves streams and
 * UDP sockets all the same. The others are unavailable. */
typedef enum znetportbackend {
  ZNET_PORT_AUTO = 0,
  ZNET_PORT_IOCP = 1,
  ZNET_PORT_URING = 2,
  ZNET_PORT_EPOLL = 3,
  ZNET_PORT_KQUEUE = 4,
  ZNET_PORT_SELECT = 5
} znetportbackend;

typedef enum znetportcap {
  ZNET_PORT_CAP_READINESS = 0x0001,
  ZNET_PORT_CAP_COMPLETION = 0x0002,
  ZNET_PORT_CAP_ONESHOT = 0x0004,
  ZNET_PORT_CAP_EDGE = 0x0008,
  ZNET_PORT_CAP_BATCH = 0x0010,
  ZNET_PORT_CAP_WAKE = 0x0020,
  ZNET_PORT_CAP_POST = 0x0040,
  ZNET_PORT_CAP_CANCEL = 0x0080,
  ZNET_PORT_CAP_READ_PROBE = 0x0100,
  ZNET_PORT_CAP_DGRAM_ERROR = 0x0200,
  ZNET_PORT_CAP_SEND_FILE = 0x0400,
  ZNET_PORT_CAP_FILE_IO = 0x0800
} znetportcap;

typedef enum znetpoll { ZNET_POLL_READ = 0x01, ZNET_POLL_WRITE = 0x02 } znetpoll;

typedef enum znetporteventtype {
  ZNET_PORT_EVENT_READY = 1,
  ZNET_PORT_EVENT_ACCEPT = 2,
  ZNET_PORT_EVENT_CONNECT = 3,
  ZNET_PORT_EVENT_READ_PROBE = 4,
  ZNET_PORT_EVENT_RECV = 5,
  ZNET_PORT_EVENT_SEND = 6,
  ZNET_PORT_EVENT_RECV_FROM = 7,
  ZNET_PORT_EVENT_RECV_MSG = 8,
  ZNET_PORT_EVENT_RECV_ERROR = 9,
  ZNET_PORT_EVENT_SEND_TO = 10,
  ZNET_PORT_EVENT_SEND_MSG = 11,
  ZNET_PORT_EVENT_SEND_FILE = 12,
  ZNET_PORT_EVENT_FILE_READ = 13,
  ZNET_PORT_EVENT_FILE_WRITE = 14,
  ZNET_PORT_EVENT_USER = 15,
  ZNET_PORT_EVENT_WAKE = 16
} znetporteventtype;

typedef enum znetporteventflag {
  ZNET_PORT_EVENT_READ = 0x0001,
  ZNET_PORT_EVENT_WRITE = 0x0002,
  ZNET_PORT_EVENT_ERROR = 0x0004, /* comes with ZNET_RESULT_ERROR */
  ZNET_PORT_EVENT_HANGUP = 0x0008,
  ZNET_PORT_EVENT_EOF = 0x0010, /* comes with ZNET_RESULT_CLOSED */
  ZNET_PORT_EVENT_MORE = 0x0020
} znetporteventflag;

typedef struct znetportconfig {
  znetportbackend Backend; /* (default AUTO) */
  uint32 Flags;            /* must be 0 */
  size_t PostLimit;        /* queued posts, at least 1 (default 4096) */
  size_t WatchLimit;       /* watched sockets (default 0, which means 4096, or 1024 on SELECT) */
  size_t OperationLimit;   /* operations in flight (default 0, which means 65536) */
  size_t OperationCache;   /* spare operation records (default 64) */
} znetportconfig;

/* Fields that don't apply are zero. */
typedef struct znetportevent {
  znetporteventtype Type;
  uint32 Flags;
  znetresult Result;
  int SystemCode;
  size_t Bytes;
  uint64 Id;
  znetsocket Socket;   /* borrowed */
  znetsocket Accepted; /* the receiver's to close */
  znetaddr Address;    /* the remote one */
  znetdgrammeta Meta;
  znetdgramerror DgramError;
  ptr User;
} znetportevent;

typedef void (*znetcompletionproc)(znetworker* pWorker, const znetportevent* pEvent, ptr pData);

/* On an engine worker's port every user pointer is NULL or one of these, alive until its event. */
typedef struct znetcompletion {
  znetcompletionproc Proc;
  ptr Data;
} znetcompletion;

/* Both ignore NULL. */
ZRT_API void zrtNetCompletionInit(znetcompletion* pCompletion, znetcompletionproc procEvent,
                                  ptr pData);
ZRT_API void zrtNetPortConfigInit(znetportconfig* pConfig);

/* NULL means the defaults. From then on the process ignores SIGPIPE. */
ZRT_API znetport* zrtNetPortCreate(const znetportconfig* pConfig);
/* Operations in flight are dropped without events. */
ZRT_API bool zrtNetPortDestroy(znetport* pPort);

ZRT_API znetportbackend zrtNetPortBackend(const znetport* pPort);
ZRT_API cstr zrtNetPortName(const znetport* pPort);
ZRT_API uint32 zrtNetPortCapabilities(const znetport* pPort);
/* With the backend and the limits that are in effect. */
ZRT_API bool zrtNetPortGetConfig(const znetport* pPort, znetportconfig* pConfig);

/* To hand a port over, its owner releases it and then another thread claims it. */
ZRT_API bool zrtNetPortReleaseThread(znetport* pPort);
ZRT_API bool zrtNetPortClaimThread(znetport* pPort);

/* Each post becomes a USER event, in order. Wakes merge into one WAKE event. */
ZRT_API bool zrtNetPortPost(znetport* pPort, uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortWake(znetport* pPort);

/* OK with at least one event, TIMEOUT or ERROR. Posts and operations take turns when both wait. */
ZRT_API znetresult zrtNetPortWait(znetport* pPort, znetportevent* pEvents, size_t iCapacity,
                                  zdeadline iDeadline, size_t* pCount);

/* The event still comes: CANCELLED, or the real result if it was too late. */
ZRT_API bool zrtNetPortCancel(znetport* pPort, uint64 iId);

/* These need ZNET_PORT_CAP_READINESS. `iEvents` is a set of znetpoll, and replaces the socket's
 * earlier watch. Each direction is reported once, by a READY event, and a failed socket reports all
 * that are left, with ERROR. Unwatch a socket before closing it. */
ZRT_API bool zrtNetPortWatch(znetport* pPort, znetsocket pSocket, uint64 iId, uint32 iEvents,
                             ptr pUser);
ZRT_API bool zrtNetPortUnwatch(znetport* pPort, znetsocket pSocket);

/* ---- Stream sockets ---- */

ZRT_API bool zrtNetPortAccept(znetport* pPort, znetsocket pSocket, uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortConnect(znetport* pPort, znetsocket pSocket, const znetaddr* pRemote,
                               uint64 iId, ptr pUser);
/* Ends with OK once a receive would not wait, and takes nothing. */
ZRT_API bool zrtNetPortReadProbe(znetport* pPort, znetsocket pSocket, uint64 iId, ptr pUser);
/* `iFile` is a descriptor. Fewer bytes are sent only where the file ends early. */
ZRT_API bool zrtNetPortSendFileOp(znetport* pPort, znetsocket pSocket, intptr_t iFile,
                                  uint64 iOffset, size_t iSize, uint64 iId, ptr pUser);

/* ---- Both kinds of socket ----
 *
 * 1 to 64 spans of at most INT32_MAX bytes in all. A socket's receives end in the order of their
 * submission, and so do its sends. A send ends with OK when all of it has been taken. */

ZRT_API bool zrtNetPortRecv(znetport* pPort, znetsocket pSocket, void* pData, size_t iSize,
                            uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortRecvVec(znetport* pPort, znetsocket pSocket, const znetwspan* pSpans,
                               size_t iCount, uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortSend(znetport* pPort, znetsocket pSocket, const void* pData, size_t iSize,
                            uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortSendVec(znetport* pPort, znetsocket pSocket, const znetspan* pSpans,
                               size_t iCount, uint64 iId, ptr pUser);

/* ---- Datagram sockets ---- */

ZRT_API bool zrtNetPortRecvFrom(znetport* pPort, znetsocket pSocket, void* pData, size_t iSize,
                                uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortRecvFromVec(znetport* pPort, znetsocket pSocket, const znetwspan* pSpans,
                                   size_t iCount, uint64 iId, ptr pUser);
/* For a socket with metadata enabled. */
ZRT_API bool zrtNetPortRecvMsg(znetport* pPort, znetsocket pSocket, void* pData, size_t iSize,
                               uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortRecvMsgVec(znetport* pPort, znetsocket pSocket, const znetwspan* pSpans,
                                  size_t iCount, uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortSendTo(znetport* pPort, znetsocket pSocket, const void* pData, size_t iSize,
                              const znetaddr* pRemote, uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortSendToVec(znetport* pPort, znetsocket pSocket, const znetspan* pSpans,
                                 size_t iCount, const znetaddr* pRemote, uint64 iId, ptr pUser);
/* Without a control that sets something, these are SendTo or, without a remote either, Send. */
ZRT_API bool zrtNetPortSendMsg(znetport* pPort, znetsocket pSocket, const void* pData, size_t iSize,
                               const znetaddr* pRemote, const znetdgramcontrol* pControl,
                               uint64 iId, ptr pUser);
ZRT_API bool zrtNetPortSendMsgVec(znetport* pPort, znetsocket pSocket, const znetspan* pSpans,
                                  size_t iCount, const znetaddr* pRemote,
                                  const znetdgramcontrol* pControl, uint64 iId, ptr pUser);
/* For a socket with ZNET_OPTION_DGRAM_ERRORS on: ends with the next entry of its error queue. */
ZRT_API bool zrtNetPortRecvError(znetport* pPort, znetsocket pSocket, void* pData, size_t iSize,
                                 uint64 iId, ptr pUser);

/* ---- Files ----
 *
 * At an offset of the descriptor `iFile`, whose own position stays. A read at the end of the file
 * is OK with no bytes. `pAssociated`, if given, is set when the port has accepted the file. */

ZRT_API bool zrtNetPortFileRead(znetport* pPort, intptr_t iFile, uint64 iOffset, void* pData,
                                size_t iSize, uint64 iId, ptr pUser, bool* pAssociated);
ZRT_API bool zrtNetPortFileWrite(znetport* pPort, intptr_t iFile, uint64 iOffset, const void* pData,
                                 size_t iSize, uint64 iId, ptr pUser, bool* pAssociated);

#endif
