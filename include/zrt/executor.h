/* Worker threads for many small jobs that have no result. For results and cancellation there are
 * task pools (zrt/task.h).
 *
 * Each worker has a bounded queue. It runs its own newest job first, and with none left it steals
 * another's oldest. Submitting never waits or allocates. Any thread may use any function here. */
#ifndef ZRT_EXECUTOR_H
#define ZRT_EXECUTOR_H

#include "zrt/error.h"
#include "zrt/wait.h"

#define ZRT_EXECUTOR_QUEUE_LIMIT_DEFAULT 1024u
#define ZRT_EXECUTOR_THREAD_LIMIT 256u

typedef struct zexecutor zexecutor;

/* The worker's current error and temporary arena are cleared after each job. */
typedef void (*zexecutorproc)(ptr pData);
/* Runs once for each accepted job: after its procedure, or when it is cancelled. */
typedef void (*zexecutorfreeproc)(ptr pData, ptr pContext);

typedef struct zexecutoritem {
  zexecutorproc Proc;
  ptr Data;
  zexecutorfreeproc Destroy; /* or NULL */
  ptr DestroyContext;
} zexecutoritem;

/* Zeros mean one thread a processor, the default limit and the system's stack size. */
typedef struct zexecutorconfig {
  uint32 Threads;
  size_t QueueLimit; /* of each worker */
  size_t StackSize;
} zexecutorconfig;

/* While jobs are running the figures may disagree with one another. */
typedef struct zexecutorstats {
  uint32 Threads;
  size_t QueueLimit;
  size_t Queued;
  size_t Running;
  uint64 Submitted;
  uint64 Completed; /* executed and cancelled */
  uint64 Executed;
  uint64 Stolen;
  uint64 Cancelled;
  uint64 Rejected;
  bool Closed;
  bool Cancelling;
} zexecutorstats;

ZRT_API zexecutor* zrtExecutorCreate(const zexecutorconfig* pConfig);
/* Closes the executor, waits for its jobs and frees it. ZERR_STATE on one of its workers. */
ZRT_API bool zrtExecutorDestroy(zexecutor* pExecutor);
ZRT_API bool zrtExecutorGet(const zexecutor* pExecutor, zexecutorstats* pStats);

/* ZERR_AGAIN when no queue has room, ZERR_CLOSED after a close; the data is then still the
 * caller's. */
ZRT_API bool zrtExecutorSubmit(zexecutor* pExecutor, zexecutorproc procJob, ptr pData,
                               zexecutorfreeproc procDestroy, ptr pDestroyContext);
/* All or none, into one queue, and in no promised order. */
ZRT_API bool zrtExecutorSubmitBatch(zexecutor* pExecutor, const zexecutoritem* pItems,
                                    size_t iCount);

/* Refuses new jobs from now on. Those accepted still run. */
ZRT_API bool zrtExecutorClose(zexecutor* pExecutor);
/* Closes the executor and destroys the jobs that haven't started. */
ZRT_API bool zrtExecutorCancel(zexecutor* pExecutor);

/* Wait until every job of a closed executor has been run or cancelled, and destroyed. ZERR_STATE
 * when it is open, or on its workers. */
ZRT_API zwaitresult zrtExecutorWait(zexecutor* pExecutor);
ZRT_API zwaitresult zrtExecutorWaitFor(zexecutor* pExecutor, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtExecutorWaitUntil(zexecutor* pExecutor, zdeadline iDeadline);

#endif
