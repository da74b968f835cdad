/* Threads, and keys under which each thread keeps a value of its own. */
#ifndef ZRT_THREAD_H
#define ZRT_THREAD_H

#include "zrt/error.h"
#include "zrt/wait.h"

/* Reference counted. The running thread holds a reference itself, so dropping the last one of the
 * caller's detaches it. */
typedef struct zthread zthread;

/* Returns the exit code. */
typedef int32 (*zthreadproc)(ptr pData);

typedef enum zthreadstate { ZTHREAD_RUNNING = 0, ZTHREAD_FINISHED = 1 } zthreadstate;

/* Starts a thread at once. A stack size of 0 means 8 MiB. When the procedure has returned, the
 * thread lets go of its key values, current error and temporary arena, and only then counts as
 * finished. */
ZRT_API zthread* zrtThreadCreate(zthreadproc procRun, ptr pData, size_t iStackSize);
/* Add and drop a reference. The second accepts NULL. */
ZRT_API zthread* zrtThreadRef(zthread* pThread);
ZRT_API void zrtThreadDestroy(zthread* pThread);

/* Any number of threads may wait for one to finish, except that one itself (STATE). */
ZRT_API zwaitresult zrtThreadWait(zthread* pThread);
ZRT_API zwaitresult zrtThreadWaitFor(zthread* pThread, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtThreadWaitUntil(zthread* pThread, zdeadline iDeadline);

/* Asks a thread to stop. Nothing is interrupted: its procedure polls zrtThreadStopping. */
ZRT_API bool zrtThreadStop(zthread* pThread);
ZRT_API bool zrtThreadStopRequested(const zthread* pThread);
ZRT_API bool zrtThreadStopping(void);

ZRT_API zthreadstate zrtThreadState(const zthread* pThread);
/* 0 with the STATE error while the thread runs. */
ZRT_API int32 zrtThreadExitCode(const zthread* pThread);
/* The system's ids, which it may reuse after a thread has ended. */
ZRT_API uint64 zrtThreadId(const zthread* pThread);
ZRT_API uint64 zrtThreadCurrentId(void);
/* Borrowed. NULL on a thread that zrtThreadCreate did not start. */
ZRT_API zthread* zrtThreadCurrent(void);
ZRT_API void zrtThreadYield(void);

/* ---- Keys. The coroutines of a thread share its values. ---- */

typedef struct zthreadkey zthreadkey;

/* Destroys a value that is replaced or cleared. It may use keys itself. */
typedef void (*zthreadkeyproc)(ptr pValue);

/* `procDestroy` may be NULL. */
ZRT_API zthreadkey* zrtThreadKeyCreate(zthreadkeyproc procDestroy);
/* Closes the key and destroys the calling thread's value; those of other threads are destroyed when
 * they clear their keys. NULL is accepted. */
ZRT_API bool zrtThreadKeyDestroy(zthreadkey* pKey);
/* Borrowed; NULL without an error when the thread has no value. */
ZRT_API ptr zrtThreadKeyGet(const zthreadkey* pKey);
/* Takes the value over on success. NULL clears. */
ZRT_API bool zrtThreadKeySet(zthreadkey* pKey, ptr pValue);
/* Hands the value to the caller without destroying it. */
ZRT_API ptr zrtThreadKeyTake(zthreadkey* pKey);
/* Destroys the calling thread's values, newest first, and those that their destructors set, for up
 * to four rounds; STATE when some remain. A thread from elsewhere calls it before it ends. */
ZRT_API bool zrtThreadKeysClear(void);

#endif
