/* Several TCP listeners as one object, with one set of events, one queue and one end.
 *
 * The rules of zrt/tcp.h hold, but a server belongs to no one worker: its events may come from
 * several at once. It closes as a whole when any of its listeners is closed. */
#ifndef ZRT_TCP_SERVER_H
#define ZRT_TCP_SERVER_H

#include "zrt/tcp.h"

typedef struct znetserver znetserver;

typedef enum znetserverstate {
  ZNET_SERVER_STARTING = 0, /* never seen: the start returns an open server */
  ZNET_SERVER_OPEN = 1,
  ZNET_SERVER_CLOSING = 2,
  ZNET_SERVER_CLOSED = 3
} znetserverstate;

typedef enum znetservermode {
  ZNET_SERVER_SHARED = 0, /* one listener an endpoint */
  /* One an endpoint and worker. The system spreads the connections, and each stays where it is. */
  ZNET_SERVER_REUSE_PORT = 1
} znetservermode;

/* An IPv6 endpoint leaves IPv4 alone if the server has an IPv4 endpoint on the same port. */
typedef struct znetserverconfig {
  znetlistenconfig Listen;            /* endpoint 0 */
  const znetlistenconfig* Additional; /* the others, borrowed for the start (default none) */
  size_t AdditionalCount;
  uint32 AcceptQueueLimit; /* streams waiting to be pulled, at least 1 (default 1024) */
  znetservermode Mode;     /* (default SHARED) */
  /* All endpoints have one port: the one that any of them names, or else the system's choice. */
  bool SharedPort;
} znetserverconfig;

/* As those of a listener, with the index of the endpoint. An error does not close the server. */
typedef struct znetserverevents {
  bool (*Accept)(znetserver* pServer, size_t iEndpoint, znetstream* pStream, ptr pData);
  void (*Error)(znetserver* pServer, size_t iEndpoint, const zerror* pError, ptr pData);
  /* On a worker, or inside zrtNetServerClose. */
  void (*Close)(znetserver* pServer, ptr pData);
} znetserverevents;

typedef struct znetserverstats {
  znetserverstate State;
  uint64 Accepted;
  uint64 Rejected; /* by Accept, by a full queue, or while closing */
  uint64 Errors;
  size_t Endpoints;
  size_t Listeners;
  size_t ClosedListeners;
  uint32 QueuedAccepts;
  uint32 PeakQueuedAccepts;
  uint32 AcceptWaiters;
} znetserverstats;

/* Fills in the defaults named above. NULL is ignored. */
ZRT_API void zrtNetServerConfigInit(znetserverconfig* pConfig);

/* Binds every endpoint or none, and a start that fails has no events. Both tables are copied and
 * may be NULL. `pData` is also the first data of every stream. The caller gets one reference. */
ZRT_API znetserver* zrtNetServerStart(znetengine* pEngine, const znetserverconfig* pConfig,
                                      const znetserverevents* pEvents,
                                      const znetstreamevents* pStreamEvents, ptr pData);
/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API znetserver* zrtNetServerRef(znetserver* pServer);
ZRT_API void zrtNetServerDestroy(znetserver* pServer);
/* Stops accepting and aborts the streams that nobody has pulled. May be called again. */
ZRT_API bool zrtNetServerClose(znetserver* pServer);

/* For these a NULL server reads as CLOSED, 0 or NULL, without an error. */
ZRT_API znetserverstate zrtNetServerState(const znetserver* pServer);
ZRT_API size_t zrtNetServerEndpointCount(const znetserver* pServer);
ZRT_API size_t zrtNetServerListenerCount(const znetserver* pServer);
ZRT_API ptr zrtNetServerData(const znetserver* pServer);

/* The bound address, with the port that the system chose. */
ZRT_API bool zrtNetServerLocal(const znetserver* pServer, size_t iEndpoint, znetaddr* pAddress);
/* A new reference, or NULL without an error once that listener has closed. */
ZRT_API znetlistener* zrtNetServerListener(znetserver* pServer, size_t iIndex);
ZRT_API bool zrtNetServerStats(const znetserver* pServer, znetserverstats* pStats);

/* As those of a listener. The last is not for any of the engine's workers. */
ZRT_API znetstream* zrtNetServerAccept(znetserver* pServer);
ZRT_API zfuture* zrtNetServerAcceptAsync(znetserver* pServer);
ZRT_API znetstream* zrtNetServerAcceptWait(znetserver* pServer, zdeadline iDeadline,
                                           zcancel* pCancel);

#endif
