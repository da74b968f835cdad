/* Tasks: procedures whose result arrives through a future. They run in a pool of threads or as
 * coroutines, and groups keep track of many at once.
 *
 * Whatever starts a task returns its future, which the caller owns, or NULL. After NULL the data is
 * still the caller's. Any thread may use any function here. */
#ifndef ZRT_TASK_H
#define ZRT_TASK_H

#include "zrt/coroutine.h"
#include "zrt/future.h"

typedef enum ztaskoutcome {
  ZTASK_SUCCESS = 0,
  ZTASK_FAILED = 1, /* with the current error */
  ZTASK_CANCELLED = 2
} ztaskoutcome;

/* With `Destroy` the future owns the value, or it is destroyed at once if the task didn't succeed.
 */
typedef struct ztaskvalue {
  ptr Value;
  zfuturefreeproc Destroy;
  ptr DestroyData;
} ztaskvalue;

/* Borrows the task's token and gets a zeroed result. It has a current error and a temporary arena
 * of its own, which end with the task. A task that is cancelled before it starts never runs. */
typedef ztaskoutcome (*ztaskproc)(zcancel* pCancel, ptr pData, ztaskvalue* pResult);

/* Optional wherever it is taken. */
typedef struct ztaskargs {
  zcancel* Cancel;         /* the parent of the task's token, or NULL */
  zfuturefreeproc Destroy; /* frees the data, run or not, before the future is done */
  ptr DestroyData;
} ztaskargs;

/* Describes a task that owns one reference to its data. */
typedef struct ztaskdataownershipv1 {
  size_t size;
  ztaskproc Proc;
  zfuturefreeproc Drop; /* gets a NULL context */
  const zrtownershipops* Ops;
} ztaskdataownershipv1;

/* The policy by which a pending future holds its task. */
ZRT_API const zfutureproducerownershipv1* zrtTaskProducerPolicyV1Get(void);

/* Runs the task as a coroutine. A NULL scheduler is that of the running coroutine, a stack size of
 * 0 the default. */
ZRT_API zfuture* zrtTaskCo(zcosched* pSched, ztaskproc procTask, ptr pData, const ztaskargs* pArgs,
                           size_t iStackSize);

/* ---- Pools: worker threads behind one bounded queue, first in, first out ---- */

#define ZRT_TASK_POOL_QUEUE_LIMIT_DEFAULT 1024u
#define ZRT_TASK_POOL_THREAD_LIMIT 256u

typedef struct ztaskpool ztaskpool;

/* Zeros mean one thread a processor, the default limit and the system's stack size. */
typedef struct ztaskpoolconfig {
  uint32 Threads;
  size_t QueueLimit;
  size_t StackSize;
} ztaskpoolconfig;

/* A task is counted as completed shortly after its future is done. */
typedef struct ztaskpoolstats {
  uint32 Threads;
  size_t QueueLimit;
  size_t Queued;
  size_t Running;
  uint64 Submitted;
  uint64 Completed;
  uint64 Succeeded;
  uint64 Failed;
  uint64 Cancelled;
  uint64 Rejected;
  bool Closed;
  bool Cancelling;
} ztaskpoolstats;

ZRT_API ztaskpool* zrtTaskPoolCreate(const ztaskpoolconfig* pConfig);
/* Closes the pool, waits for its tasks and frees it. ZERR_STATE on one of its workers, during
 * another thread's call on it, and while an asynchronous file uses it. NULL is ignored. */
ZRT_API bool zrtTaskPoolDestroy(ztaskpool* pPool);
ZRT_API bool zrtTaskPoolGet(const ztaskpool* pPool, ztaskpoolstats* pStats);

/* ZERR_AGAIN when the queue is full, ZERR_CLOSED when the pool is closed. */
ZRT_API zfuture* zrtTaskSubmit(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                               const ztaskargs* pArgs);
/* The same, with the result or also the data described for ownership inspection. Under a result
 * policy, a result that isn't empty must name the policy's Drop and no DestroyData; otherwise the
 * task fails with ZERR_STATE. */
ZRT_API zfuture* zrtTaskSubmitTraced(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                                     const ztaskargs* pArgs, zfutureownershiptrace procTrace);
ZRT_API zfuture* zrtTaskSubmitOwnedPolicyV1(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                                            const ztaskargs* pArgs,
                                            const zfuturepayloadownershipv1* pResultPolicy);
ZRT_API zfuture* zrtTaskSubmitOwnedJobV1(ztaskpool* pPool, ptr pData, zcancel* pCancel,
                                         const ztaskdataownershipv1* pDataPolicy,
                                         const zfuturepayloadownershipv1* pResultPolicy);

/* These wait for room, and give up with ZERR_TIMEOUT or ZERR_CANCELLED; `pCancel` ends only the
 * wait. A worker of the pool gets ZERR_STATE instead of waiting. */
ZRT_API zfuture* zrtTaskSubmitWait(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                                   const ztaskargs* pArgs);
ZRT_API zfuture* zrtTaskSubmitFor(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                                  const ztaskargs* pArgs, uint64 iTimeoutUs);
ZRT_API zfuture* zrtTaskSubmitUntil(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                                    const ztaskargs* pArgs, zdeadline iDeadline);
ZRT_API zfuture* zrtTaskSubmitUntilCancel(ztaskpool* pPool, ztaskproc procTask, ptr pData,
                                          const ztaskargs* pArgs, zdeadline iDeadline,
                                          zcancel* pCancel);

/* Refuses new tasks from now on. Those accepted still run. */
ZRT_API bool zrtTaskPoolClose(ztaskpool* pPool);
/* Closes the pool, cancels the queued tasks and requests the tokens of the running ones. */
ZRT_API bool zrtTaskPoolCancel(ztaskpool* pPool);

/* Wait until a closed pool has nothing left to do. ZERR_STATE when it is open, or on its workers.
 */
ZRT_API zwaitresult zrtTaskPoolWait(ztaskpool* pPool);
ZRT_API zwaitresult zrtTaskPoolWaitFor(ztaskpool* pPool, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtTaskPoolWaitUntil(ztaskpool* pPool, zdeadline iDeadline);
ZRT_API zwaitresult zrtTaskPoolWaitUntilCancel(ztaskpool* pPool, zdeadline iDeadline,
                                               zcancel* pCancel);

/* ---- Groups: futures and child groups that end, and are cancelled, as one ---- */

#define ZRT_TASK_GROUP_CANCEL_ON_FAILED 0x1u
#define ZRT_TASK_GROUP_CANCEL_ON_CANCELLED 0x2u
#define ZRT_TASK_GROUP_CANCEL_ON_CLOSED 0x4u
#define ZRT_TASK_GROUP_CANCEL_ON_STOPPED 0x7u

typedef struct ztaskgroup ztaskgroup;

typedef struct ztaskgroupconfig {
  zcancel* Cancel; /* the parent of the group's token, or NULL */
  size_t Limit;    /* of active items; 0 for none */
  uint32 CancelOn; /* the ends of an item that cancel the group */
} ztaskgroupconfig;

typedef struct ztaskgroupstats {
  size_t Active;
  uint64 Added;
  uint64 Completed;
  uint64 Succeeded;
  uint64 Failed;
  uint64 Cancelled;
  uint64 Closed;
  uint64 Rejected;
  size_t FirstIndex; /* the first item to end unresolved, by order of adding; else SIZE_MAX */
  zfuturestate FirstState;
  bool Accepting;
  bool Cancelling;
} ztaskgroupstats;

/* Returns a new reference to a future, or NULL with a current error. */
typedef zfuture* (*ztaskgroupstartproc)(ptr pData);

ZRT_API ztaskgroup* zrtTaskGroupCreate(const ztaskgroupconfig* pConfig);
/* A group that is one item of its parent, and is closed and cancelled with it. The item ends as the
 * worst of the child's own did: failed, else closed, else cancelled. The caller destroys it. */
ZRT_API ztaskgroup* zrtTaskGroupChild(ztaskgroup* pParent, const ztaskgroupconfig* pConfig);
/* Closes the group and cancels what is still active, without waiting. NULL is ignored. */
ZRT_API void zrtTaskGroupDestroy(ztaskgroup* pGroup);

/* A group refuses an item with ZERR_CLOSED, or with ZERR_AGAIN at its limit, before anything is
 * started. It takes its own reference to the future. */
ZRT_API bool zrtTaskGroupAdd(ztaskgroup* pGroup, zfuture* pFuture);
ZRT_API zfuture* zrtTaskGroupStart(ztaskgroup* pGroup, ztaskgroupstartproc procStart, ptr pData);
ZRT_API zfuture* zrtTaskGroupCo(ztaskgroup* pGroup, zcosched* pSched, ztaskproc procTask, ptr pData,
                                const ztaskargs* pArgs, size_t iStackSize);
ZRT_API zfuture* zrtTaskGroupSubmit(ztaskgroup* pGroup, ztaskpool* pPool, ztaskproc procTask,
                                    ptr pData, const ztaskargs* pArgs);
/* These wait for room in the pool, not in the group. Cancelling the group ends the wait. */
ZRT_API zfuture* zrtTaskGroupSubmitWait(ztaskgroup* pGroup, ztaskpool* pPool, ztaskproc procTask,
                                        ptr pData, const ztaskargs* pArgs);
ZRT_API zfuture* zrtTaskGroupSubmitFor(ztaskgroup* pGroup, ztaskpool* pPool, ztaskproc procTask,
                                       ptr pData, const ztaskargs* pArgs, uint64 iTimeoutUs);
ZRT_API zfuture* zrtTaskGroupSubmitUntil(ztaskgroup* pGroup, ztaskpool* pPool, ztaskproc procTask,
                                         ptr pData, const ztaskargs* pArgs, zdeadline iDeadline);
ZRT_API zfuture* zrtTaskGroupSubmitUntilCancel(ztaskgroup* pGroup, ztaskpool* pPool,
                                               ztaskproc procTask, ptr pData,
                                               const ztaskargs* pArgs, zdeadline iDeadline,
                                               zcancel* pCancel);

/* Each is false without an error when it was done before. Cancelling closes too. */
ZRT_API bool zrtTaskGroupClose(ztaskgroup* pGroup);
ZRT_API bool zrtTaskGroupCancel(ztaskgroup* pGroup);

/* A new reference to the future that resolves once the group is closed and its items have ended, in
 * whatever way. */
ZRT_API zfuture* zrtTaskGroupFuture(const ztaskgroup* pGroup);
/* These close the group and wait for that future. */
ZRT_API zwaitresult zrtTaskGroupWait(ztaskgroup* pGroup);
ZRT_API zwaitresult zrtTaskGroupWaitFor(ztaskgroup* pGroup, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtTaskGroupWaitUntil(ztaskgroup* pGroup, zdeadline iDeadline);
ZRT_API zwaitresult zrtTaskGroupWaitUntilCancel(ztaskgroup* pGroup, zdeadline iDeadline,
                                                zcancel* pCancel);

ZRT_API bool zrtTaskGroupGet(const ztaskgroup* pGroup, ztaskgroupstats* pStats);
/* The error of the first item that failed, borrowed from the group, or NULL. */
ZRT_API const zerror* zrtTaskGroupError(const ztaskgroup* pGroup);
/* A new reference to the group's token. */
ZRT_API zcancel* zrtTaskGroupCancelToken(const ztaskgroup* pGroup);

#endif
