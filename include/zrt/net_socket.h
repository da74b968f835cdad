/* Sockets, used directly: each call is one attempt on the calling thread.
 *
 * A socket has no lock, so its owner keeps calls that change it apart. No child process inherits
 * one. A count that a call writes is 0 after every failure; other outputs are written on success
 * only. One call moves at most INT32_MAX bytes, from or to at most ZNET_DGRAM_BATCH_MAX spans. */
#ifndef ZRT_NET_SOCKET_H
#define ZRT_NET_SOCKET_H

#include "zrt/net_addr.h"
#include "zrt/net_buffer.h"
#include "zrt/net_error.h"

#define ZNET_DGRAM_BATCH_MAX 64

typedef struct znetsocketobject* znetsocket;

typedef enum znetsockettype { ZNET_SOCKET_STREAM = 1, ZNET_SOCKET_DGRAM = 2 } znetsockettype;

typedef enum znetsocketflag { ZNET_SOCKET_NONBLOCK = 0x01 } znetsocketflag;

typedef enum znetshutdown {
  ZNET_SHUTDOWN_READ = 1,
  ZNET_SHUTDOWN_WRITE = 2,
  ZNET_SHUTDOWN_BOTH = 3
} znetshutdown;

/* Switches, unless a unit is named. */
typedef enum znetoption {
  ZNET_OPTION_NONBLOCK = 1,
  ZNET_OPTION_REUSE_ADDRESS = 2,
  ZNET_OPTION_REUSE_PORT = 3,
  /* Nobody else may bind the address. A stream socket can still take it over from connections
   * that are only timing out. */
  ZNET_OPTION_EXCLUSIVE_ADDRESS = 4,
  ZNET_OPTION_NO_DELAY = 5,       /* streams only */
  ZNET_OPTION_KEEP_ALIVE = 6,     /* streams only */
  ZNET_OPTION_BROADCAST = 7,      /* datagrams only */
  ZNET_OPTION_IPV6_ONLY = 8,      /* IPv6 only; on in a new socket */
  ZNET_OPTION_RECEIVE_BUFFER = 9, /* bytes; the system adjusts what it is given */
  ZNET_OPTION_SEND_BUFFER = 10,   /* likewise */
  ZNET_OPTION_LINGER = 11,        /* streams only; up to 65535 seconds, negative for off */
  ZNET_OPTION_HOP_LIMIT = 12,     /* hops */
  ZNET_OPTION_TRAFFIC_CLASS = 13, /* the IP header's byte */
  ZNET_OPTION_PATH_MTU_MODE = 14, /* a znetpmtumode */
  ZNET_OPTION_PATH_MTU = 15,      /* bytes; read-only, of a connected socket */
  ZNET_OPTION_DGRAM_ERRORS = 16,  /* datagrams only; see zrtNetSocketDgramRecvError */
  ZNET_OPTION_ERROR = 17          /* the pending errno, which reading clears; read-only */
} znetoption;

typedef enum znetpmtumode {
  ZNET_PMTU_SYSTEM = 0,
  ZNET_PMTU_DISCOVER = 1, /* never fragment */
  ZNET_PMTU_FRAGMENT = 2,
  ZNET_PMTU_PROBE = 3 /* never fragment, and ignore the known path MTU */
} znetpmtumode;

ZRT_API znetsocket zrtNetSocketOpen(znetfamily eFamily, znetsockettype eType, uint32 iFlags);
/* Frees the socket even when it returns false. Operations that wait for it in a port end as
 * CANCELLED. If that port belongs to another thread, the socket is closed by its next wait. */
ZRT_API bool zrtNetSocketClose(znetsocket pSocket);

/* The descriptor, borrowed; -1 on failure. */
ZRT_API intptr_t zrtNetSocketNative(znetsocket pSocket);
/* 0 on failure. */
ZRT_API znetfamily zrtNetSocketFamily(znetsocket pSocket);
ZRT_API znetsockettype zrtNetSocketType(znetsocket pSocket);
/* The bytes that can be read at once; for a datagram socket, the size of the next datagram. */
ZRT_API bool zrtNetSocketAvailable(znetsocket pSocket, size_t* pSize);
ZRT_API bool zrtNetSocketLocal(znetsocket pSocket, znetaddr* pAddress);
ZRT_API bool zrtNetSocketRemote(znetsocket pSocket, znetaddr* pAddress);

ZRT_API bool zrtNetSocketSet(znetsocket pSocket, znetoption eOption, int64 iValue);
ZRT_API bool zrtNetSocketGet(znetsocket pSocket, znetoption eOption, int64* pValue);

/* Port 0 lets the system choose. */
ZRT_API bool zrtNetSocketBind(znetsocket pSocket, const znetaddr* pAddress);
ZRT_API bool zrtNetSocketListen(znetsocket pSocket, int iBacklog);
/* The client is the caller's and blocks if the listener does. `pRemote` may be NULL. */
ZRT_API znetresult zrtNetSocketAccept(znetsocket pSocket, znetsocket* pClient, znetaddr* pRemote);
/* After AGAIN, call the second until it answers something else. */
ZRT_API znetresult zrtNetSocketConnect(znetsocket pSocket, const znetaddr* pAddress);
ZRT_API znetresult zrtNetSocketFinishConnect(znetsocket pSocket);
ZRT_API bool zrtNetSocketShutdown(znetsocket pSocket, znetshutdown eDirection);

/* OK may have moved fewer bytes than were offered. A receive answers CLOSED at the end of a stream
 * and TRUNCATED for a datagram that did not fit. No bytes are nothing to a stream, and an empty
 * datagram to a datagram socket. */
ZRT_API znetresult zrtNetSocketRecv(znetsocket pSocket, void* pData, size_t iSize,
                                    size_t* pReceived);
ZRT_API znetresult zrtNetSocketRecvVec(znetsocket pSocket, znetwspan* pSpans, size_t iCount,
                                       size_t* pReceived);
ZRT_API znetresult zrtNetSocketSend(znetsocket pSocket, const void* pData, size_t iSize,
                                    size_t* pSent);
ZRT_API znetresult zrtNetSocketSendVec(znetsocket pSocket, const znetspan* pSpans, size_t iCount,
                                       size_t* pSent);

/* For datagram sockets. A receive's `pRemote` may be NULL. */
ZRT_API znetresult zrtNetSocketRecvFrom(znetsocket pSocket, void* pData, size_t iSize,
                                        size_t* pReceived, znetaddr* pRemote);
ZRT_API znetresult zrtNetSocketRecvFromVec(znetsocket pSocket, znetwspan* pSpans, size_t iCount,
                                           size_t* pReceived, znetaddr* pRemote);
ZRT_API znetresult zrtNetSocketSendTo(znetsocket pSocket, const void* pData, size_t iSize,
                                      size_t* pSent, const znetaddr* pRemote);
ZRT_API znetresult zrtNetSocketSendToVec(znetsocket pSocket, const znetspan* pSpans, size_t iCount,
                                         size_t* pSent, const znetaddr* pRemote);

#endif
