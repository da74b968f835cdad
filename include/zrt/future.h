/* Futures and promises: one result, written once by a producer and read by any number of consumers.
 *
 * Any thread may use any function here. Callbacks run on the thread that completes the future, with
 * no lock held and with a current error of their own. A completion made inside a callback is
 * notified after the callbacks that are already due, so chains of any length need no stack; for the
 * same reason a callback must not block on something that a later callback would bring about. */
#ifndef ZRT_FUTURE_H
#define ZRT_FUTURE_H

#include "zrt/cancel.h"
#include "zrt/wait.h"

typedef struct zfuture zfuture;
typedef struct zpromise zpromise;

typedef enum zfuturestate {
  ZFUTURE_PENDING = 0,
  ZFUTURE_RESOLVED = 1,
  ZFUTURE_FAILED = 2,
  ZFUTURE_CANCELLED = 3,
  ZFUTURE_CLOSED = 4 /* the producer left without a result */
} zfuturestate;

/* Borrowed: valid while the caller holds a reference to the future. */
typedef struct zfutureresult {
  zfuturestate State;
  ptr Value;
  const zerror* Error;
} zfutureresult;

typedef void (*zfuturefreeproc)(ptr pValue, ptr pContext);
/* Reports the strong references that the value's destructor releases. */
typedef bool (*zfutureownershiptrace)(const void* pValue, const void* pContext,
                                      zrtownershipvisitor procVisit, ptr pVisitContext);

/* In every policy `size` is the size of its record. A policy outlives all that refers to it. */
typedef struct zfuturepayloadownershipv1 {
  size_t size;
  zfuturefreeproc Drop; /* gets a NULL context */
  zfutureownershiptrace Trace;
} zfuturepayloadownershipv1;

typedef struct zfutureproducerownershipv1 {
  size_t size;
  void (*Drop)(const void* pProducer);
} zfutureproducerownershipv1;

/* ---- The producer ---- */

/* Makes a pair, one reference each. The producer's token is a child of `pParent`, which may be
 * NULL. */
ZRT_API zpromise* zrtPromiseCreate(zfuture** ppFuture, zcancel* pParent);
ZRT_API zpromise* zrtPromiseRef(zpromise* pPromise);
/* The last reference to a pending promise closes it. NULL is ignored. */
ZRT_API void zrtPromiseDestroy(zpromise* pPromise);

/* The first completion stands. Later ones fail with ZERR_STATE and take nothing. An owned value is
 * destroyed with the last reference to the pair. */
ZRT_API bool zrtPromiseResolve(zpromise* pPromise, ptr pValue);
ZRT_API bool zrtPromiseResolveOwned(zpromise* pPromise, ptr pValue, zfuturefreeproc procDestroy,
                                    ptr pContext);
ZRT_API bool zrtPromiseResolveOwnedTraced(zpromise* pPromise, ptr pValue,
                                          zfuturefreeproc procDestroy, ptr pContext,
                                          zfutureownershiptrace procTrace);
ZRT_API bool zrtPromiseResolveOwnedPolicyV1(zpromise* pPromise, ptr pValue,
                                            const zfuturepayloadownershipv1* pPolicy);
/* The error gains a reference. */
ZRT_API bool zrtPromiseReject(zpromise* pPromise, const zerror* pError);
/* Cancel and Close request the producer's token before anybody can see the new state. */
ZRT_API bool zrtPromiseCancel(zpromise* pPromise);
ZRT_API bool zrtPromiseClose(zpromise* pPromise);
/* Completes as `pSource` did, and keeps it alive for the sake of its value. ZERR_AGAIN while the
 * source is pending. */
ZRT_API bool zrtPromiseForward(zpromise* pPromise, zfuture* pSource);

ZRT_API bool zrtPromiseDone(const zpromise* pPromise);
/* A new reference to the producer's token. */
ZRT_API zcancel* zrtPromiseCancelToken(const zpromise* pPromise);
/* Gives a pair that nobody else has seen yet one reference to its producer, which the completion
 * drops before it notifies the watches. A failure takes nothing. */
ZRT_API bool zrtPromiseProducerBindTakeV1(zpromise* pPromise, zrtownershipref tProducer,
                                          const zfutureproducerownershipv1* pPolicy);

/* ---- The consumers ---- */

ZRT_API zfuture* zrtFutureRef(zfuture* pFuture);
/* Drops a reference; the work goes on. NULL is ignored. */
ZRT_API void zrtFutureDestroy(zfuture* pFuture);

ZRT_API zfuturestate zrtFutureState(const zfuture* pFuture);
ZRT_API bool zrtFutureDone(const zfuture* pFuture);
/* ZERR_AGAIN while the future is pending. */
ZRT_API bool zrtFutureResult(const zfuture* pFuture, zfutureresult* pResult);
/* The borrowed value. In any other state NULL, with the future's error, ZERR_CANCELLED, ZERR_CLOSED
 * or ZERR_AGAIN as the current error. */
ZRT_API ptr zrtFutureValue(const zfuture* pFuture);
/* The borrowed error of a failed future, else NULL. */
ZRT_API const zerror* zrtFutureError(const zfuture* pFuture);

/* Requests the producer's token; how the future ends is up to the producer. False without an error
 * when the future is done or was asked before. The caller keeps its reference. */
ZRT_API bool zrtFutureCancel(zfuture* pFuture);
/* A new reference to the producer's token. */
ZRT_API zcancel* zrtFutureCancelToken(const zfuture* pFuture);

/* ---- Waiting ----
 *
 * ZWAIT_OK means that the future is done, in whichever state. `pCancel` ends only the wait. */

ZRT_API zwaitresult zrtFutureWait(zfuture* pFuture);
ZRT_API zwaitresult zrtFutureWaitFor(zfuture* pFuture, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtFutureWaitUntil(zfuture* pFuture, zdeadline iDeadline);
ZRT_API zwaitresult zrtFutureWaitUntilCancel(zfuture* pFuture, zdeadline iDeadline,
                                             zcancel* pCancel);

/* For a scheduled coroutine (zrt/coroutine.h): the others run meanwhile, and ZWAIT_CANCELLED says
 * that the coroutine was asked to stop. */
ZRT_API zwaitresult zrtFutureAwait(zfuture* pFuture);
ZRT_API zwaitresult zrtFutureAwaitFor(zfuture* pFuture, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtFutureAwaitUntil(zfuture* pFuture, zdeadline iDeadline);

/* ---- Watches: callbacks that need no allocation ---- */

#define ZRT_FUTURE_WATCH_STORAGE_SIZE 64

/* The caller's storage. It must stay in place from the add until Notify has returned, a detach has
 * succeeded or a remove has returned. After that it may be added again, and Release may free it. */
typedef union zfuturewatch {
  uint64 Alignment;
  uint8 Storage[ZRT_FUTURE_WATCH_STORAGE_SIZE];
} zfuturewatch;

typedef enum zfuturewatchresult {
  ZFUTURE_WATCH_ERROR = -1,
  ZFUTURE_WATCH_READY = 0,  /* the future is done; neither procedure is called */
  ZFUTURE_WATCH_PENDING = 1 /* the completion will call Notify and then Release */
} zfuturewatchresult;

typedef void (*zfuturewatchproc)(ptr pData);
typedef void (*zfuturewatchreleaseproc)(ptr pData);

/* The watch owns one reference to its data, which Release gives back. */
typedef struct zfuturewatchownershipv1 {
  size_t size;
  zfuturewatchproc Notify;
  zfuturewatchreleaseproc Release;
  const zrtownershipops* Ops;
} zfuturewatchownershipv1;

/* The same for data that lies inside its owner, whom Reference names. */
typedef struct zfuturewatchownershipv2 {
  size_t size;
  zfuturewatchproc Notify;
  zfuturewatchreleaseproc Release;
  zrtownershipref (*Reference)(const void* pData);
} zfuturewatchownershipv2;

/* The procedures of Init and InitTraced run inside an ownership mutation scope, those of the others
 * outside. Only Init does without a release procedure. A watch's procedure must not yield or await:
 * removing another watch of that future meanwhile would block the thread. */
ZRT_API bool zrtFutureWatchInit(zfuturewatch* pWatch, zfuturewatchproc procNotify,
                                zfuturewatchreleaseproc procRelease, ptr pData);
ZRT_API bool zrtFutureWatchInitTraced(zfuturewatch* pWatch, zfuturewatchproc procNotify,
                                      zfuturewatchreleaseproc procRelease, ptr pData,
                                      zrtownershiptrace procTrace);
ZRT_API bool zrtFutureWatchInitPhased(zfuturewatch* pWatch, zfuturewatchproc procNotify,
                                      zfuturewatchreleaseproc procRelease, ptr pData,
                                      zrtownershiptrace procTrace);
ZRT_API bool zrtFutureWatchInitOwnershipV1(zfuturewatch* pWatch, ptr pData,
                                           const zfuturewatchownershipv1* pPolicy);
ZRT_API bool zrtFutureWatchInitOwnershipV2(zfuturewatch* pWatch, ptr pData,
                                           const zfuturewatchownershipv2* pPolicy);

/* Watches are notified in the order in which they were added. */
ZRT_API zfuturewatchresult zrtFutureWatchAdd(zfuture* pFuture, zfuturewatch* pWatch);
/* Takes the watch off and calls Release. False without an error when it isn't on the future, as
 * after the completion has taken it. */
ZRT_API bool zrtFutureWatchDetach(zfuture* pFuture, zfuturewatch* pWatch);
/* The same, but waits for a Notify that the completion owes, though not for its Release. One queued
 * behind the caller's own callback is dropped, and Release is called here. Never call it from the
 * watch's own procedures, nor from two callbacks on two threads for each other's watch. */
ZRT_API void zrtFutureWatchRemove(zfuture* pFuture, zfuturewatch* pWatch);

/* ---- Continuations ----
 *
 * Each returns a new future, the output. The procedure runs when the source is done, or inside the
 * call if it is done already. Cancelling the output skips the procedure: the output ends as
 * cancelled once the source is done. */

/* Borrows the output. Unless it completes it or keeps a reference, the output is closed. */
typedef void (*zfuturecontinueproc)(const zfutureresult* pInput, zpromise* pOutput, ptr pData);
typedef void (*zfuturefinallyproc)(const zfutureresult* pInput, ptr pData);

/* Continue runs in every state, Then after success and Catch after failure; in other states the
 * output takes the source's outcome. Finally always runs, even when the output was cancelled, and
 * only looks on. */
ZRT_API zfuture* zrtFutureContinue(zfuture* pSource, zfuturecontinueproc procContinue, ptr pData);
ZRT_API zfuture* zrtFutureThen(zfuture* pSource, zfuturecontinueproc procContinue, ptr pData);
ZRT_API zfuture* zrtFutureCatch(zfuture* pSource, zfuturecontinueproc procContinue, ptr pData);
ZRT_API zfuture* zrtFutureFinally(zfuture* pSource, zfuturefinallyproc procFinally, ptr pData);

/* The same, destroying the data afterwards whether the procedure ran or not. After NULL the data is
 * still the caller's. */
ZRT_API zfuture* zrtFutureContinueOwned(zfuture* pSource, zfuturecontinueproc procContinue,
                                        ptr pData, zfuturefreeproc procDestroy,
                                        ptr pDestroyContext);
ZRT_API zfuture* zrtFutureThenOwned(zfuture* pSource, zfuturecontinueproc procContinue, ptr pData,
                                    zfuturefreeproc procDestroy, ptr pDestroyContext);
ZRT_API zfuture* zrtFutureCatchOwned(zfuture* pSource, zfuturecontinueproc procContinue, ptr pData,
                                     zfuturefreeproc procDestroy, ptr pDestroyContext);
ZRT_API zfuture* zrtFutureFinallyOwned(zfuture* pSource, zfuturefinallyproc procFinally, ptr pData,
                                       zfuturefreeproc procDestroy, ptr pDestroyContext);

/* The same for a source that nobody else needs: cancelling the output cancels it too. */
ZRT_API zfuture* zrtFutureContinueOwnedCancelSource(zfuture* pSource,
                                                    zfuturecontinueproc procContinue, ptr pData,
                                                    zfuturefreeproc procDestroy,
                                                    ptr pDestroyContext);
ZRT_API zfuture* zrtFutureThenOwnedCancelSource(zfuture* pSource, zfuturecontinueproc procContinue,
                                                ptr pData, zfuturefreeproc procDestroy,
                                                ptr pDestroyContext);

/* ---- Combinators ----
 *
 * The output resolves when all sources are done (All) or the first one is (Any, Race), in whatever
 * state; Race then cancels the others. Cancelling the output ends it at once and cancels every
 * source. Only All accepts no sources. */

/* The values of the outputs. They and their futures are valid while the output is held. */
typedef struct zfutureall {
  size_t Count;
  zfuture* const* Futures;
} zfutureall;

typedef struct zfuturepick {
  size_t Index;
  zfuture* Future;
} zfuturepick;

ZRT_API zfuture* zrtFutureAll(zfuture* const* pFutures, size_t iCount);
ZRT_API zfuture* zrtFutureAny(zfuture* const* pFutures, size_t iCount);
ZRT_API zfuture* zrtFutureRace(zfuture* const* pFutures, size_t iCount);

/* A mapper decides the outcome instead. It keeps neither its input nor the output, which is closed
 * unless the mapper completes it. */
typedef void (*zfutureallmapproc)(const zfutureall* pInput, zpromise* pOutput, ptr pData);
typedef void (*zfuturepickmapproc)(const zfuturepick* pInput, zpromise* pOutput, ptr pData);

/* Describes a mapper that owns one reference to its data. */
typedef struct zfuturecombineownershipv1 {
  size_t size;
  zfutureallmapproc AllMap;   /* for All */
  zfuturepickmapproc PickMap; /* for Any and Race */
  void (*Drop)(const void* pData);
  const zrtownershipops* Ops;
} zfuturecombineownershipv1;

/* These own the data, mapped or not, unless they return NULL. */
ZRT_API zfuture* zrtFutureAllMapOwnedTraced(zfuture* const* pFutures, size_t iCount,
                                            zfutureallmapproc procMap, ptr pData,
                                            zfuturefreeproc procDestroy, ptr pDestroyContext,
                                            zfutureownershiptrace procTrace);
ZRT_API zfuture* zrtFutureAnyMapOwnedTraced(zfuture* const* pFutures, size_t iCount,
                                            zfuturepickmapproc procMap, ptr pData,
                                            zfuturefreeproc procDestroy, ptr pDestroyContext,
                                            zfutureownershiptrace procTrace);
ZRT_API zfuture* zrtFutureRaceMapOwnedTraced(zfuture* const* pFutures, size_t iCount,
                                             zfuturepickmapproc procMap, ptr pData,
                                             zfuturefreeproc procDestroy, ptr pDestroyContext,
                                             zfutureownershiptrace procTrace);
ZRT_API zfuture* zrtFutureAllMapOwnedPolicyV1(zfuture* const* pFutures, size_t iCount, ptr pData,
                                              const zfuturecombineownershipv1* pPolicy);
ZRT_API zfuture* zrtFutureAnyMapOwnedPolicyV1(zfuture* const* pFutures, size_t iCount, ptr pData,
                                              const zfuturecombineownershipv1* pPolicy);
ZRT_API zfuture* zrtFutureRaceMapOwnedPolicyV1(zfuture* const* pFutures, size_t iCount, ptr pData,
                                               const zfuturecombineownershipv1* pPolicy);

/* The policies under which a combinator is held, by whose addresses a collector knows it. */
ZRT_API const zfutureproducerownershipv1* zrtFutureCombineProducerPolicyV1Get(void);
ZRT_API const zfuturewatchownershipv2* zrtFutureCombineWatchPolicyV2Get(void);
ZRT_API const zcancelwatchownershipv1* zrtFutureCombineCancelPolicyV1Get(void);
ZRT_API const zfuturepayloadownershipv1* zrtFutureCombineAllPayloadPolicyV1Get(void);
ZRT_API const zfuturepayloadownershipv1* zrtFutureCombinePickPayloadPolicyV1Get(void);

#endif
