/* Cancel tokens: one-shot requests to stop, which the code that owns the work is free to honour.
 *
 * Tokens form trees. A token counts as requested once it or one of its ancestors was. Any thread
 * may use any function here. */
#ifndef ZRT_CANCEL_H
#define ZRT_CANCEL_H

#include "zrt/error.h"

typedef struct zcancel zcancel;
typedef struct zcancelwatch zcancelwatch;

typedef void (*zcancelproc)(ptr pData);

/* Describes a watch that owns one reference to its data. It must outlive every such watch. */
typedef struct zcancelwatchownershipv1 {
  size_t size;        /* of this record */
  zcancelproc Notify; /* borrows the data; runs outside the runtime's mutation scopes */
  void (*Drop)(const void* pData); /* runs once, after the watch is gone and nobody calls it */
  const zrtownershipops* Ops;
} zcancelwatchownershipv1;

ZRT_API zcancel* zrtCancelCreate(void);
/* The child keeps its parent alive. A NULL parent gives an independent token. */
ZRT_API zcancel* zrtCancelChild(zcancel* pParent);
/* Add and drop a reference. Dropping accepts NULL and requests nothing. */
ZRT_API zcancel* zrtCancelRef(zcancel* pCancel);
ZRT_API void zrtCancelDestroy(zcancel* pCancel);

/* Runs the watches of the token and of its descendants on this thread, newest first. False without
 * an error when this very token was requested before. */
ZRT_API bool zrtCancelRequest(zcancel* pCancel);
/* Takes no lock. A NULL token is never requested. */
ZRT_API bool zrtCancelRequested(const zcancel* pCancel);

/* Has the procedure called at most once: by the request, or inside this call when the token is
 * requested already. The watch keeps the token alive and must be unwatched in either case. */
ZRT_API zcancelwatch* zrtCancelWatch(zcancel* pCancel, zcancelproc procCancel, ptr pData);
/* The same, taking over a reference to the data when it succeeds. */
ZRT_API zcancelwatch* zrtCancelWatchOwnedV1(zcancel* pCancel, ptr pData,
                                            const zcancelwatchownershipv1* pPolicy);
/* Whether a request has reached the watch. */
ZRT_API bool zrtCancelTriggered(const zcancelwatch* pWatch);
/* Frees the watch; NULL is ignored. It waits for the procedure if another thread is running it, so
 * hold no lock that the procedure takes. The procedure may unwatch its own watch. */
ZRT_API void zrtCancelUnwatch(zcancelwatch* pWatch);

#endif
