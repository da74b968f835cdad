/* Signals as callbacks on an ordinary thread.
 *
 * While a signal is watched or ignored here, whoever handled it before doesn't see it: a script
 * that watches HUP gets it in place of the server, which would stop. When the last watch goes, the
 * earlier handling is back. A script frees its watches before it is unloaded.
 *
 * Callbacks run one at a time on the dispatcher thread, which the first watch starts: INT before
 * TERM before HUP, and for one signal the oldest watch first. They may call anything here but
 * zrtSignalShutdown. Any thread may use any function. */
#ifndef ZRT_SIGNAL_H
#define ZRT_SIGNAL_H

#include "zrt/error.h"
#include "zrt/time.h"

/* The codes of the error domain "zrt.signal". */
typedef enum zsignalerror {
  ZSIGNAL_ERROR_CODE = 1,
  ZSIGNAL_ERROR_UNSUPPORTED = 2,
  ZSIGNAL_ERROR_SYSTEM = 3,
  ZSIGNAL_ERROR_STATE = 4
} zsignalerror;

/* Linux has HUP, INT and TERM. The others are refused as unsupported. */
typedef enum zsignal {
  ZSIGNAL_NONE = 0,
  ZSIGNAL_HUP = 1,
  ZSIGNAL_INT = 2,
  ZSIGNAL_TERM = 15,
  ZSIGNAL_BREAK = 1001,
  ZSIGNAL_CLOSE = 1002,
  ZSIGNAL_LOGOFF = 1003,
  ZSIGNAL_SHUTDOWN = 1004
} zsignal;

typedef struct zsignalevent {
  zsignal Code;
  int32 SystemCode; /* the system's number of the signal */
  uint32 Count;     /* how many arrived since the last event */
  uint64 Total;     /* zrtSignalCount, these included */
  ztime Time;
  cstr Name;
} zsignalevent;

typedef struct zsignalwatch zsignalwatch;

/* The event is borrowed for the call. */
typedef void (*zsignalproc)(zsignalwatch* pWatch, const zsignalevent* pEvent, ptr pData);
typedef void (*zsignalfreeproc)(ptr pData);

/* The caller owns one reference to the watch. A Once watch is switched off just before its call. An
 * Owned one frees its data with its last reference; after a failure the data stays the caller's. */
ZRT_API zsignalwatch* zrtSignalOn(zsignal eCode, zsignalproc procSignal, ptr pData);
ZRT_API zsignalwatch* zrtSignalOnOwned(zsignal eCode, zsignalproc procSignal, ptr pData,
                                       zsignalfreeproc procFree);
ZRT_API zsignalwatch* zrtSignalOnce(zsignal eCode, zsignalproc procSignal, ptr pData);
ZRT_API zsignalwatch* zrtSignalOnceOwned(zsignal eCode, zsignalproc procSignal, ptr pData,
                                         zsignalfreeproc procFree);
ZRT_API zsignalwatch* zrtSignalRef(zsignalwatch* pWatch);
/* May be repeated. Except in a callback, it waits for the watch's call if that is under way. */
ZRT_API bool zrtSignalOff(zsignalwatch* pWatch);
/* zrtSignalOff, and drops a reference. NULL is ignored. */
ZRT_API void zrtSignalFree(zsignalwatch* pWatch);
/* False and NONE for NULL. */
ZRT_API bool zrtSignalActive(const zsignalwatch* pWatch);
ZRT_API zsignal zrtSignalCode(const zsignalwatch* pWatch);

/* Each switches off the signal's watches. Then it is dropped, or handled as it was before. */
ZRT_API bool zrtSignalIgnore(zsignal eCode);
ZRT_API bool zrtSignalRestore(zsignal eCode);
ZRT_API bool zrtSignalRestoreAll(void);
/* Restores all, ends the dispatcher and zeroes the counts. A later watch starts afresh. */
ZRT_API bool zrtSignalShutdown(void);

/* Sends the signal to this process. Neither watched nor ignored, it stops the server. */
ZRT_API bool zrtSignalRaise(zsignal eCode);

/* How many have been dispatched since the last clearing, which also drops those that wait for it.
 * NONE stands for all signals together. */
ZRT_API uint64 zrtSignalCount(zsignal eCode);
ZRT_API bool zrtSignalReceived(zsignal eCode);
ZRT_API bool zrtSignalClear(zsignal eCode);

ZRT_API bool zrtSignalSupported(zsignal eCode);
/* "INT" and so on, or "UNKNOWN". */
ZRT_API cstr zrtSignalName(zsignal eCode);
/* Whether the dispatcher works. On Linux nothing can break it. */
ZRT_API bool zrtSignalHealthy(void);

#endif
