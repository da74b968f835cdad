/* Coroutines, the scheduler that runs many of them on one thread, and events for them to wait on.
 *
 * A coroutine has its own stack, current error, temporary arena and cancel token. It belongs to the
 * thread that created it, and a blocking call inside it blocks that thread. A call on the wrong
 * thread, or outside the kind of coroutine that it needs, fails with ZERR_STATE. */
#ifndef ZRT_COROUTINE_H
#define ZRT_COROUTINE_H

#include "zrt/cancel.h"
#include "zrt/wait.h"

#define ZRT_CORO_STACK_DEFAULT (128u * 1024u)
#define ZRT_CORO_STACK_MIN (32u * 1024u)
#define ZRT_CORO_STACK_MAX (64u * 1024u * 1024u)

typedef struct zcoro zcoro;

typedef enum zcorostate {
  ZCORO_READY = 0, /* not started */
  ZCORO_RUNNING = 1,
  ZCORO_SUSPENDED = 2,
  ZCORO_DONE = 3
} zcorostate;

typedef enum zcoroterm {
  ZCORO_TERM_NONE = 0,
  ZCORO_TERM_RETURNED = 1,
  ZCORO_TERM_CANCELLED = 2, /* before it started, or confirmed by zrtCoConfirmCancel */
  ZCORO_TERM_ERROR = 3      /* it returned with a current error */
} zcoroterm;

typedef ptr (*zcoroproc)(ptr pData);
typedef void (*zcocleanupproc)(ptr pData);
/* Runs once, after the clean-ups and just before the coroutine is done. It can't yield, and its
 * errors are dropped. */
typedef void (*zcorofinalproc)(zcoroterm eTerm, ptr pResult, const zerror* pError, ptr pData);

typedef struct zcoroargs {
  size_t StackSize; /* 0 for the default */
  zcancel* Cancel;  /* the parent of the coroutine's token, or NULL */
  zcorofinalproc Finalize;
  ptr FinalizeData;
} zcoroargs;

/* `pArgs` may be NULL. ZERR_RANGE for a stack size outside the limits. */
ZRT_API zcoro* zrtCoCreate(zcoroproc procBody, ptr pData, const zcoroargs* pArgs);
/* Only when ready or done. Of those that never ran, only a scheduled one calls its finaliser. */
ZRT_API bool zrtCoDestroy(zcoro* pCoroutine);
/* Runs the coroutine until it yields or ends. One coroutine can't resume another. */
ZRT_API bool zrtCoResume(zcoro* pCoroutine);
/* ZWAIT_OK, or ZWAIT_CANCELLED when the coroutine has been asked to stop by the time it goes on. */
ZRT_API zwaitresult zrtCoYield(void);
/* NULL outside a coroutine. */
ZRT_API zcoro* zrtCoCurrent(void);

/* Any thread may ask these. The result needs ZCORO_TERM_RETURNED and the error, which is borrowed,
 * ZCORO_TERM_ERROR; otherwise they are NULL. */
ZRT_API zcorostate zrtCoState(const zcoro* pCoroutine);
ZRT_API zcoroterm zrtCoTerm(const zcoro* pCoroutine);
ZRT_API ptr zrtCoResult(const zcoro* pCoroutine);
ZRT_API const zerror* zrtCoError(const zcoro* pCoroutine);

/* Asks the coroutine to stop, from any thread. From then on its waits return ZWAIT_CANCELLED. */
ZRT_API bool zrtCoCancel(zcoro* pCoroutine);
/* A new reference to the coroutine's token. */
ZRT_API zcancel* zrtCoCancelToken(const zcoro* pCoroutine);
/* Whether the running coroutine was asked to stop. */
ZRT_API bool zrtCoStopping(void);
/* Makes the running coroutine, which must have been asked to stop, end as cancelled. */
ZRT_API bool zrtCoConfirmCancel(void);

/* Fails while a coroutine that this thread has started is unfinished. */
ZRT_API bool zrtCoThreadDetach(void);
/* The name of the implementation: "fiber-linux". */
ZRT_API cstr zrtCoBackend(void);

/* ---- Clean-ups: run on the coroutine when its procedure has returned, the last pushed first ----
 *
 * A clean-up can't yield, push or pop. */

/* A node that is still pushed when the procedure returns must not be one of its locals. */
typedef struct zcocleanup {
  struct zcocleanup* Previous;
  zcoro* Owner;
  zcocleanupproc Proc;
  ptr Data;
  bool Active;
  bool Managed; /* made by zrtCoDefer */
} zcocleanup;

#define ZRT_CO_CLEANUP_INIT \
  { NULL, NULL, NULL, NULL, false, false }

ZRT_API bool zrtCoCleanupPush(zcocleanup* pNode, zcocleanupproc procCleanup, ptr pData);
/* Pushes a node that the coroutine allocates, and frees when it is popped. */
ZRT_API zcocleanup* zrtCoDefer(zcocleanupproc procCleanup, ptr pData);
/* The node must be the one on top. */
ZRT_API bool zrtCoCleanupPop(zcocleanup* pNode, bool bRun);

/* ---- The scheduler ----
 *
 * It belongs to the thread that created it. Other threads may only post and wake. */

#define ZRT_CO_SCHED_POST_LIMIT_DEFAULT 1024u

typedef struct zcosched zcosched;

/* Runs on the scheduler's thread, outside any coroutine. */
typedef void (*zcoschedpostproc)(zcosched* pSched, ptr pData);

ZRT_API zcosched* zrtCoSchedCreate(void);
/* With the number of posts that may wait: 0 for the default, SIZE_MAX for any. */
ZRT_API zcosched* zrtCoSchedCreateLimit(size_t iPostLimit);
/* Refused while a coroutine is alive or a post is waiting. Frees the finished coroutines too. */
ZRT_API bool zrtCoSchedDestroy(zcosched* pSched);
/* The scheduler of the running coroutine, or NULL. */
ZRT_API zcosched* zrtCoSchedCurrent(void);
/* Cancels every coroutine. Waiting posts still run; new posts and spawns get ZERR_CLOSED. */
ZRT_API bool zrtCoSchedClose(zcosched* pSched);
/* The number of unfinished coroutines. */
ZRT_API size_t zrtCoSchedAlive(const zcosched* pSched);

/* ZERR_AGAIN at the post limit. `procDestroy` runs after the procedure, never after a refusal. */
ZRT_API bool zrtCoSchedPost(zcosched* pSched, zcoschedpostproc procPost, ptr pData);
ZRT_API bool zrtCoSchedPostOwned(zcosched* pSched, zcoschedpostproc procPost, ptr pData,
                                 zcocleanupproc procDestroy);

/* The handle stays valid until it or the scheduler is destroyed. */
ZRT_API zcoro* zrtCoSpawn(zcosched* pSched, zcoroproc procBody, ptr pData, const zcoroargs* pArgs);
/* The same for a coroutine that is freed when it ends. */
ZRT_API bool zrtCoGo(zcosched* pSched, zcoroproc procBody, ptr pData, const zcoroargs* pArgs);

/* One step runs at most one post and one coroutine: ZWAIT_OK when it ran something, ZWAIT_TIMEOUT
 * when nothing was ready in time, ZWAIT_CLOSED when no coroutine is alive and no post is waiting.
 * The first form doesn't wait. Posts and coroutines can't step. */
ZRT_API zwaitresult zrtCoSchedStep(zcosched* pSched);
ZRT_API zwaitresult zrtCoSchedPollFor(zcosched* pSched, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtCoSchedPollUntil(zcosched* pSched, zdeadline iDeadline);
/* Steps until nothing is left. */
ZRT_API bool zrtCoSchedRun(zcosched* pSched);

/* Ends the park of a scheduled coroutine, or else its next one. Any thread may call it. */
ZRT_API bool zrtCoWake(zcoro* pCoroutine);

/* ---- Waits of a scheduled coroutine, during which the others run ---- */

/* ZWAIT_OK when woken. */
ZRT_API zwaitresult zrtCoPark(void);
ZRT_API zwaitresult zrtCoParkFor(uint64 iTimeoutUs);
ZRT_API zwaitresult zrtCoParkUntil(zdeadline iDeadline);

/* ZWAIT_OK when the time is up or when woken. A sleep of 0 is a yield. */
ZRT_API zwaitresult zrtCoSleep(uint64 iMicroseconds);
ZRT_API zwaitresult zrtCoSleepUntil(zdeadline iDeadline);

/* Wait for a coroutine of the same scheduler that zrtCoSpawn made and that isn't waiting, directly
 * or not, for the caller. ZWAIT_CLOSED when it was destroyed before it started. */
ZRT_API zwaitresult zrtCoJoin(zcoro* pCoroutine);
ZRT_API zwaitresult zrtCoJoinFor(zcoro* pCoroutine, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtCoJoinUntil(zcoro* pCoroutine, zdeadline iDeadline);

/* ---- Events: set by any thread, awaited by scheduled coroutines ---- */

#define ZRT_CO_EVENT_STORAGE_SIZE 160

typedef union zcoevent {
  uint64 Alignment;
  uint8 Storage[ZRT_CO_EVENT_STORAGE_SIZE];
} zcoevent;

/* A manual-reset event releases every waiter and stays set. Any other releases the oldest waiter,
 * or stays set until the next one comes. */
ZRT_API bool zrtCoEventInit(zcoevent* pEvent, bool bManualReset, bool bSignaled);
ZRT_API zcoevent* zrtCoEventCreate(bool bManualReset, bool bSignaled);
/* Both are refused while a coroutine is waiting. */
ZRT_API bool zrtCoEventUnit(zcoevent* pEvent);
ZRT_API bool zrtCoEventDestroy(zcoevent* pEvent);

ZRT_API bool zrtCoEventSet(zcoevent* pEvent);
ZRT_API bool zrtCoEventReset(zcoevent* pEvent);

ZRT_API zwaitresult zrtCoEventAwait(zcoevent* pEvent);
ZRT_API zwaitresult zrtCoEventAwaitFor(zcoevent* pEvent, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtCoEventAwaitUntil(zcoevent* pEvent, zdeadline iDeadline);
/* ZWAIT_TIMEOUT at once when the event isn't set. */
ZRT_API zwaitresult zrtCoEventTryAwait(zcoevent* pEvent);

#endif
