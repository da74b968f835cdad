/* A TCP listener that hands out TLS streams, and only those whose handshake is complete.
 *
 * Any thread may call the functions here. Dropping references never closes it: a listener lives,
 * and keeps its engine from stopping, until it is closed. */
#ifndef ZRT_TLS_LISTENER_H
#define ZRT_TLS_LISTENER_H

#include "zrt/tls_stream.h"

typedef struct ztlslistener ztlslistener;

typedef enum ztlslistenerstate {
  ZTLS_LISTENER_OPEN = 0,
  ZTLS_LISTENER_CLOSING = 1,
  ZTLS_LISTENER_CLOSED = 2
} ztlslistenerstate;

/* Start from zrtTlsListenerConfigInit, which also gives the three records their defaults. */
typedef struct ztlslistenerconfig {
  znetlistenconfig Listen;
  ztlsserverconfig Tls; /* the contexts of its callbacks must live until the Close event */
  ztlsstreamconfig Stream;
  uint32 AcceptQueueLimit; /* streams waiting to be pulled, at least 1 (default 1024) */
  uint32 HandshakeLimit;   /* at once, at least 1; further clients are reset (default 128) */
} ztlslistenerconfig;

/* Any may be NULL. With Accept the listener pushes its streams; without, the owner pulls them. The
 * first two run on the connection's worker, so on several at once. Errors are borrowed. */
typedef struct ztlslistenerevents {
  /* Before the stream's Open. True takes over one reference; false resets the connection. */
  bool (*Accept)(ztlslistener* pListener, ztlsstream* pStream, ptr pData);
  /* One connection has ended before its handshake was complete. */
  void (*HandshakeError)(ztlslistener* pListener, const zerror* pError, ptr pData);
  /* The TCP listener's Error event. */
  void (*Error)(ztlslistener* pListener, const zerror* pError, ptr pData);
  /* The last event, exactly once, after every other has returned, every handshake has ended, and
   * every stream that got no Open event has had its Close. */
  void (*Close)(ztlslistener* pListener, ptr pData);
} ztlslistenerevents;

/* Each field is read on its own, so a snapshot may mix moments. */
typedef struct ztlslistenerstats {
  ztlslistenerstate State;
  uint64 Handshakes; /* begun */
  uint64 Accepted;
  uint64 Rejected; /* connections that were not handed out, for whatever reason */
  uint64 HandshakeErrors;
  uint32 ActiveHandshakes;
  uint32 PeakHandshakes;
  uint32 QueuedAccepts;
  uint32 PeakQueuedAccepts;
  uint32 AcceptWaiters;
} ztlslistenerstats;

/* Fills in the defaults named above. */
ZRT_API void zrtTlsListenerConfigInit(ztlslistenerconfig* pConfig);

/* Binds and listens before it returns. The records are copied, and the events may be NULL. Every
 * stream starts with `pStreamEvents` and `pData`, so its Close event comes even when it was never
 * handed out. The caller gets one reference. */
ZRT_API ztlslistener* zrtTlsListenerStart(znetengine* pEngine, const ztlslistenerconfig* pConfig,
                                          const ztlslistenerevents* pEvents,
                                          const ztlsstreamevents* pStreamEvents, ptr pData);
/* Add and drop a reference. Destroy accepts NULL. */
ZRT_API ztlslistener* zrtTlsListenerRef(ztlslistener* pListener);
ZRT_API void zrtTlsListenerDestroy(ztlslistener* pListener);
/* Stops accepting and aborts the streams that were not handed out. May be called again. */
ZRT_API bool zrtTlsListenerClose(ztlslistener* pListener);

/* For these a NULL listener reads as CLOSED or NULL, without an error. */
ZRT_API ztlslistenerstate zrtTlsListenerState(const ztlslistener* pListener);
ZRT_API ptr zrtTlsListenerData(const ztlslistener* pListener);

/* The bound address, with the port that the system chose. False without an error once CLOSED. */
ZRT_API bool zrtTlsListenerLocal(const ztlslistener* pListener, znetaddr* pAddress);
ZRT_API bool zrtTlsListenerStats(const ztlslistener* pListener, ztlslistenerstats* pStats);

/* The oldest waiting stream with its reference, or NULL without an error when there is none. Fails
 * while an accept future is pending. A stream that ends while it waits is dropped, unless it has
 * plaintext to be read. */
ZRT_API ztlsstream* zrtTlsListenerAccept(ztlslistener* pListener);
/* The value is a stream of which the future owns a reference; whoever asked must close it. The
 * future ends CLOSED with the listener. */
ZRT_API zfuture* zrtTlsListenerAcceptAsync(ztlslistener* pListener);
/* The same, blocking; never on one of the engine's workers. The caller gets a reference. */
ZRT_API ztlsstream* zrtTlsListenerAcceptWait(ztlslistener* pListener, zdeadline iDeadline,
                                             zcancel* pCancel);

#endif
