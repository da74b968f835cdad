/* From a host name and a port to an open TLS stream: the lookup, the TCP dial and the handshake as
 * one operation, with one deadline and one way to cancel it. Any thread may call the functions
 * here.
 */
#ifndef ZRT_TLS_DIAL_H
#define ZRT_TLS_DIAL_H

#include "zrt/tcp_dial.h"
#include "zrt/tls_stream.h"

typedef struct ztlsdial ztlsdial;

/* Only ever moves forward, and stays at one of the last three. */
typedef enum ztlsdialstate {
  ZTLS_DIAL_RESOLVING = 0,
  ZTLS_DIAL_CONNECTING = 1,
  ZTLS_DIAL_HANDSHAKE = 2,
  ZTLS_DIAL_CONNECTED = 3,
  ZTLS_DIAL_FAILED = 4,
  ZTLS_DIAL_CANCELLED = 5
} ztlsdialstate;

/* Start from zrtTlsDialConfigInit, which also gives the two records their defaults. */
typedef struct ztlsdialconfig {
  znetdialconfig Transport;
  ztlsstreamconfig Stream;
  uint64 Timeout; /* microseconds for all of it (default 0, which leaves the steps' limits) */
  /* An empty ServerName becomes the host. An IP address is never sent as that: it becomes the
   * VerifyName, unless there is one (default true). */
  bool ServerNameFromHost;
} ztlsdialconfig;

/* Runs exactly once, on the worker that the transport's Affinity picks. With OK it takes over a
 * reference to the stream, whose Open event has just returned. With ERROR, TIMEOUT or CANCELLED it
 * borrows the error, and none of the stream's events was called. */
typedef void (*ztlsdialproc)(ztlsdial* pDial, znetresult eResult, ztlsstream* pStream,
                             const zerror* pError, ptr pData);

/* Fills in the defaults named above. */
ZRT_API void zrtTlsDialConfigInit(ztlsdialconfig* pConfig);

/* The host, the configurations and the events are copied; `pConfig` and the events may be NULL. The
 * caller gets one reference to the dial. On another thread than the dial's worker, `procDone` may
 * run before this returns. */
ZRT_API ztlsdial* zrtTlsDial(znetengine* pEngine, znetresolver* pResolver, cstr sHost, uint16 iPort,
                             const ztlsclientconfig* pTls, const ztlsdialconfig* pConfig,
                             const ztlsstreamevents* pStreamEvents, ptr pStreamData,
                             ztlsdialproc procDone, ptr pDoneData);
/* The value is a stream of which the future owns a reference; whoever asked must close it.
 * Cancelling the future cancels the dial. */
ZRT_API zfuture* zrtTlsDialAsync(znetengine* pEngine, znetresolver* pResolver, cstr sHost,
                                 uint16 iPort, const ztlsclientconfig* pTls,
                                 const ztlsdialconfig* pConfig,
                                 const ztlsstreamevents* pStreamEvents, ptr pStreamData);

/* Add and drop a reference. Destroy accepts NULL and cancels nothing. */
ZRT_API ztlsdial* zrtTlsDialRef(ztlsdial* pDial);
ZRT_API void zrtTlsDialDestroy(ztlsdial* pDial);
/* True means that the result will be CANCELLED; false that the outcome is decided already. */
ZRT_API bool zrtTlsDialCancel(ztlsdial* pDial);

ZRT_API ztlsdialstate zrtTlsDialState(const ztlsdial* pDial);
/* Borrowed. NULL unless the dial is FAILED or CANCELLED. */
ZRT_API const zerror* zrtTlsDialError(const ztlsdial* pDial);
/* Those of the TCP dial, which with a proxy is the dial to that. */
ZRT_API bool zrtTlsDialTransportStats(const ztlsdial* pDial, znetdialstats* pStats);

#endif
