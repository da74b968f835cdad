/* From a host name and a port to one connected TCP stream.
 *
 * A dial resolves the name and tries the addresses, alternating between IPv4 and IPv6. It starts
 * the next attempt when the others have failed or are taking long, and keeps the first that
 * connects. All of it happens on one worker; any thread may call the functions here. */
#ifndef ZRT_TCP_DIAL_H
#define ZRT_TCP_DIAL_H

#include "zrt/tcp.h"

typedef struct znetdial znetdial;

/* Only ever moves forward. One of the last three comes just before the completion. */
typedef enum znetdialstate {
  ZNET_DIAL_RESOLVING = 0,
  ZNET_DIAL_CONNECTING = 1,
  ZNET_DIAL_CONNECTED = 2,
  ZNET_DIAL_FAILED = 3,
  ZNET_DIAL_CANCELLED = 4
} znetdialstate;

/* Start from zrtNetDialConfigInit: zeros are not the defaults. Times are microseconds. */
typedef struct znetdialconfig {
  znetstreamconfig Stream; /* its ConnectTimeout limits each attempt */
  znetfamily Family;       /* (default UNSPEC, which means both) */
  uint64 Affinity;         /* picks the worker of the dial and its stream (default 0) */
  uint64 Timeout;          /* for the whole dial, 0 for none (default 30 s) */
  uint64 FallbackDelay;    /* from one attempt to the next, 0 for all at once (default 250 ms) */
  uint32 MaxAttempts;      /* 1 to 64 (default 8) */
} znetdialconfig;

/* Each field is read on its own, so a snapshot may mix moments. */
typedef struct znetdialstats {
  znetdialstate State;
  uint32 Addresses; /* those that may be tried */
  uint32 AttemptsStarted;
  uint32 AttemptsFailed; /* by themselves, not ended by the dial */
  uint32 ActiveAttempts;
  uint32 PeakAttempts;
  size_t WinnerIndex; /* in the order of trying; set only when CONNECTED */
  bool HasWinner;
} znetdialstats;

/* Runs exactly once, on the dial's worker, when every other attempt is gone. With OK it takes over
 * a reference to the stream, which has had its Open event and perhaps more. With ERROR, TIMEOUT or
 * CANCELLED it borrows the error. */
typedef void (*znetdialproc)(znetdial* pDial, znetresult eResult, znetstream* pStream,
                             const zerror* pError, ptr pData);

/* Fills in the defaults named above. NULL is ignored. */
ZRT_API void zrtNetDialConfigInit(znetdialconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtNetDialConfigValid(const znetdialconfig* pConfig);

/* The host, the configuration and the events are copied, and the last two may be NULL. Only the
 * stream that wins gets the events and their data. The caller gets one reference to the dial. On
 * another thread than the dial's worker, `procDone` may run before this returns. */
ZRT_API znetdial* zrtNetDial(znetengine* pEngine, znetresolver* pResolver, cstr sHost, uint16 iPort,
                             const znetdialconfig* pConfig, const znetstreamevents* pStreamEvents,
                             ptr pStreamData, znetdialproc procDone, ptr pDoneData);
/* Add and drop a reference. Destroy accepts NULL and cancels nothing. */
ZRT_API znetdial* zrtNetDialRef(znetdial* pDial);
ZRT_API void zrtNetDialDestroy(znetdial* pDial);
/* True means that the result will be CANCELLED; false that the outcome is decided already. */
ZRT_API bool zrtNetDialCancel(znetdial* pDial);

ZRT_API znetdialstate zrtNetDialState(const znetdial* pDial);
/* Borrowed. NULL unless the dial is FAILED or CANCELLED. */
ZRT_API const zerror* zrtNetDialError(const znetdial* pDial);
ZRT_API bool zrtNetDialStats(const znetdial* pDial, znetdialstats* pStats);

/* The value is a stream of which the future owns a reference; whoever asked must close it.
 * Cancelling the future cancels the dial. */
ZRT_API zfuture* zrtNetDialAsync(znetengine* pEngine, znetresolver* pResolver, cstr sHost,
                                 uint16 iPort, const znetdialconfig* pConfig,
                                 const znetstreamevents* pStreamEvents, ptr pStreamData);
/* The same, blocking; never on one of the engine's workers. The caller gets a reference. */
ZRT_API znetstream* zrtNetConnect(znetengine* pEngine, znetresolver* pResolver, cstr sHost,
                                  uint16 iPort, const znetdialconfig* pConfig,
                                  const znetstreamevents* pStreamEvents, ptr pStreamData,
                                  zdeadline iDeadline, zcancel* pCancel);

#endif
