/* What datagram sockets offer beyond plain sends and receives: facts about each datagram received,
 * settings for each one sent, batches and multicast. The rules of zrt/net_socket.h hold, and every
 * call refuses a stream socket. */
#ifndef ZRT_NET_DGRAM_H
#define ZRT_NET_DGRAM_H

#include "zrt/net_socket.h"

typedef enum znetdgrammetaflag {
  ZNET_DGRAM_META_DESTINATION = 0x0001,
  ZNET_DGRAM_META_INTERFACE = 0x0002,
  ZNET_DGRAM_META_HOP_LIMIT = 0x0004,
  ZNET_DGRAM_META_TRAFFIC_CLASS = 0x0008,
  ZNET_DGRAM_META_SEGMENT_SIZE = 0x0010, /* enabling it lets the system join datagrams */
  ZNET_DGRAM_META_TRUNCATED = 0x40000000 /* some facts were lost; cannot be asked for */
} znetdgrammetaflag;

typedef struct znetdgrammeta {
  uint32 Flags;         /* which fields are valid */
  znetaddr Destination; /* the local address that it was sent to, with port 0 */
  uint32 Interface;
  int HopLimit;
  int TrafficClass;
  uint32 SegmentSize; /* of each of the joined datagrams; the last may be shorter */
} znetdgrammeta;

typedef enum znetdgramcontrolflag {
  ZNET_DGRAM_CONTROL_SOURCE = 0x0001,
  ZNET_DGRAM_CONTROL_INTERFACE = 0x0002,
  ZNET_DGRAM_CONTROL_HOP_LIMIT = 0x0004,
  ZNET_DGRAM_CONTROL_TRAFFIC_CLASS = 0x0008,
  ZNET_DGRAM_CONTROL_SEGMENT_SIZE = 0x0010
} znetdgramcontrolflag;

typedef struct znetdgramcontrol {
  uint32 Flags;    /* which fields replace the socket's settings */
  znetaddr Source; /* a particular address of the socket's family, with port 0 */
  uint32 Interface;
  int HopLimit;       /* 0 to 255 */
  int TrafficClass;   /* 0 to 255 */
  uint32 SegmentSize; /* cuts the payload into at most 64 datagrams of 1 to 65535 bytes */
} znetdgramcontrol;

typedef enum znetdgramcap {
  ZNET_DGRAM_CAP_PATH_MTU_MODE = 0x0001,
  ZNET_DGRAM_CAP_PATH_MTU_QUERY = 0x0002,
  ZNET_DGRAM_CAP_ERROR_QUEUE = 0x0004,
  ZNET_DGRAM_CAP_SEGMENT_SEND = 0x0008,
  ZNET_DGRAM_CAP_SEGMENT_RECEIVE = 0x0010
} znetdgramcap;

typedef enum znetdgramerrorflag {
  ZNET_DGRAM_ERROR_REMOTE = 0x0001,
  ZNET_DGRAM_ERROR_OFFENDER = 0x0002,
  ZNET_DGRAM_ERROR_PATH_MTU = 0x0004,
  ZNET_DGRAM_ERROR_PAYLOAD_TRUNCATED = 0x0008,
  ZNET_DGRAM_ERROR_META_TRUNCATED = 0x0010
} znetdgramerrorflag;

typedef enum znetdgramerrororigin {
  ZNET_DGRAM_ERROR_UNKNOWN = 0,
  ZNET_DGRAM_ERROR_LOCAL = 1,
  ZNET_DGRAM_ERROR_ICMP = 2,
  ZNET_DGRAM_ERROR_ICMP6 = 3
} znetdgramerrororigin;

/* What the network reported about a datagram after it was sent. */
typedef struct znetdgramerror {
  uint32 Flags; /* znetdgramerrorflag */
  znetdgramerrororigin Origin;
  zerrkind Kind;
  int SystemCode;
  int Type; /* ICMP's */
  int Code;
  uint32 Info;
  uint32 Data;
  size_t PathMtu;
  znetaddr Remote;
  znetaddr Offender;
} znetdgramerror;

/* The caller sets Data and Capacity; the batch writes the rest. */
typedef struct znetdgramrecv {
  void* Data;
  size_t Capacity;
  znetaddr Remote;
  znetdgrammeta Meta;
  size_t Size;
  znetresult Result;
} znetdgramrecv;

typedef struct znetdgramsend {
  const znetaddr* Remote; /* NULL for the peer of a connected socket */
  const void* Data;
  size_t Size;
} znetdgramsend;

/* Sets of znetdgrammetaflag, znetdgramcontrolflag and znetdgramcap; 0 on failure. */
ZRT_API uint32 zrtNetSocketDgramMetaAvailable(znetsocket pSocket);
ZRT_API uint32 zrtNetSocketDgramMetaEnabled(znetsocket pSocket);
ZRT_API uint32 zrtNetSocketDgramControlAvailable(znetsocket pSocket);
ZRT_API uint32 zrtNetSocketDgramCapabilities(znetsocket pSocket);
/* Enables exactly these facts. After a failure some of them may have taken effect. */
ZRT_API bool zrtNetSocketDgramMetaSet(znetsocket pSocket, uint32 iFlags);

/* `pRemote` and `pControl` may be NULL. */
ZRT_API znetresult zrtNetSocketRecvMsg(znetsocket pSocket, void* pData, size_t iSize,
                                       size_t* pReceived, znetaddr* pRemote, znetdgrammeta* pMeta);
ZRT_API znetresult zrtNetSocketRecvMsgVec(znetsocket pSocket, znetwspan* pSpans, size_t iCount,
                                          size_t* pReceived, znetaddr* pRemote,
                                          znetdgrammeta* pMeta);
ZRT_API znetresult zrtNetSocketSendMsg(znetsocket pSocket, const void* pData, size_t iSize,
                                       size_t* pSent, const znetaddr* pRemote,
                                       const znetdgramcontrol* pControl);
ZRT_API znetresult zrtNetSocketSendMsgVec(znetsocket pSocket, const znetspan* pSpans, size_t iCount,
                                          size_t* pSent, const znetaddr* pRemote,
                                          const znetdgramcontrol* pControl);

/* Both check all items, then work from the first until the socket would block, and count the items
 * done, also after ERROR. AGAIN means none. A blocking socket receives one datagram a call. */
ZRT_API znetresult zrtNetSocketRecvBatch(znetsocket pSocket, znetdgramrecv* pItems,
                                         size_t iCapacity, size_t* pReceived);
ZRT_API znetresult zrtNetSocketSendBatch(znetsocket pSocket, const znetdgramsend* pItems,
                                         size_t iCount, size_t* pSent);

/* Takes the oldest entry of the error queue, which ZNET_OPTION_DGRAM_ERRORS turns on, with the
 * beginning of the datagram that caused it: OK, TRUNCATED, or AGAIN even on a blocking socket. An
 * entry that is left there also fails the socket's next send or receive. */
ZRT_API znetresult zrtNetSocketDgramRecvError(znetsocket pSocket, void* pData, size_t iSize,
                                              size_t* pReceived, znetdgramerror* pError);

/* An interface is named by its IPv4 address, or by the Scope of an IPv6 address. NULL leaves the
 * choice to the system. */
ZRT_API bool zrtNetSocketMulticastJoin(znetsocket pSocket, const znetaddr* pGroup,
                                       const znetaddr* pInterface);
ZRT_API bool zrtNetSocketMulticastLeave(znetsocket pSocket, const znetaddr* pGroup,
                                        const znetaddr* pInterface);
ZRT_API bool zrtNetSocketMulticastInterface(znetsocket pSocket, const znetaddr* pInterface);
/* Whether what this socket sends also reaches members on this host. */
ZRT_API bool zrtNetSocketMulticastLoop(znetsocket pSocket, bool bEnabled);
ZRT_API bool zrtNetSocketMulticastHopLimit(znetsocket pSocket, int iHopLimit);

#endif
