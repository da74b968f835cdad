/* Blocking synchronisation: mutex, condition variable, read-write lock, event, semaphore and once.
 *
 * Embed an object (Init, Unit) or take it from the heap (Create, Destroy, which accepts NULL);
 * never copy it. One that is not initialised gives the STATE error, and so does ending one that is
 * held or waited for. The owner of a lock is a thread, and a wait blocks all of the thread's
 * coroutines: hold no lock across a yield. */
#ifndef ZRT_SYNC_H
#define ZRT_SYNC_H

#include "zrt/error.h"
#include "zrt/wait.h"

#define ZRT_MUTEX_STORAGE_SIZE 96
#define ZRT_COND_STORAGE_SIZE 80
#define ZRT_SEM_STORAGE_SIZE 176
#define ZRT_RWLOCK_STORAGE_SIZE 256
#define ZRT_EVENT_STORAGE_SIZE 176
#define ZRT_ONCE_STORAGE_SIZE 16

/* ---- Mutex: not recursive ---- */

typedef union zmutex {
  uint64 Alignment;
  uint8 Storage[ZRT_MUTEX_STORAGE_SIZE];
} zmutex;

ZRT_API bool zrtMutexInit(zmutex* pMutex);
ZRT_API bool zrtMutexUnit(zmutex* pMutex);
ZRT_API zmutex* zrtMutexCreate(void);
ZRT_API bool zrtMutexDestroy(zmutex* pMutex);
/* STATE when the calling thread holds it already. */
ZRT_API bool zrtMutexLock(zmutex* pMutex);
/* False without an error while anybody holds it. */
ZRT_API bool zrtMutexTryLock(zmutex* pMutex);
/* STATE unless the calling thread holds it. */
ZRT_API bool zrtMutexUnlock(zmutex* pMutex);

/* ---- Condition variable ---- */

typedef union zcond {
  uint64 Alignment;
  uint8 Storage[ZRT_COND_STORAGE_SIZE];
} zcond;

ZRT_API bool zrtCondInit(zcond* pCond);
ZRT_API bool zrtCondUnit(zcond* pCond);
ZRT_API zcond* zrtCondCreate(void);
ZRT_API bool zrtCondDestroy(zcond* pCond);
/* The caller holds the mutex, before and after. Test the condition again after ZWAIT_OK. */
ZRT_API zwaitresult zrtCondWait(zcond* pCond, zmutex* pMutex);
ZRT_API zwaitresult zrtCondWaitFor(zcond* pCond, zmutex* pMutex, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtCondWaitUntil(zcond* pCond, zmutex* pMutex, zdeadline iDeadline);
/* Wake one or all of those who wait now. */
ZRT_API bool zrtCondSignal(zcond* pCond);
ZRT_API bool zrtCondBroadcast(zcond* pCond);

/* ---- Read-write lock: a waiting writer holds back new readers ---- */

typedef union zrwlock {
  uint64 Alignment;
  uint8 Storage[ZRT_RWLOCK_STORAGE_SIZE];
} zrwlock;

ZRT_API bool zrtRWLockInit(zrwlock* pLock);
ZRT_API bool zrtRWLockUnit(zrwlock* pLock);
ZRT_API zrwlock* zrtRWLockCreate(void);
ZRT_API bool zrtRWLockDestroy(zrwlock* pLock);
/* The Try forms return false without an error where the others would wait. Unlocking what isn't
 * held, and locking again while holding the write lock, is the STATE error. */
ZRT_API bool zrtRWLockRead(zrwlock* pLock);
ZRT_API bool zrtRWLockTryRead(zrwlock* pLock);
ZRT_API bool zrtRWLockReadUnlock(zrwlock* pLock);
ZRT_API bool zrtRWLockWrite(zrwlock* pLock);
ZRT_API bool zrtRWLockTryWrite(zrwlock* pLock);
ZRT_API bool zrtRWLockWriteUnlock(zrwlock* pLock);
/* Turns the caller's write lock into a read lock, with no writer in between. */
ZRT_API bool zrtRWLockDowngrade(zrwlock* pLock);
/* Gives up the caller's read lock and takes the write lock. Another writer may come in between. */
ZRT_API bool zrtRWLockUpgrade(zrwlock* pLock);

/* ---- Event ---- */

typedef union zevent {
  uint64 Alignment;
  uint8 Storage[ZRT_EVENT_STORAGE_SIZE];
} zevent;

/* Setting a manual-reset event releases every wait until it is reset; any other event, one wait. */
ZRT_API bool zrtEventInit(zevent* pEvent, bool bManualReset, bool bSignalled);
ZRT_API bool zrtEventUnit(zevent* pEvent);
ZRT_API zevent* zrtEventCreate(bool bManualReset, bool bSignalled);
ZRT_API bool zrtEventDestroy(zevent* pEvent);
ZRT_API bool zrtEventSet(zevent* pEvent);
ZRT_API bool zrtEventReset(zevent* pEvent);
ZRT_API zwaitresult zrtEventWait(zevent* pEvent);
ZRT_API zwaitresult zrtEventTryWait(zevent* pEvent);
ZRT_API zwaitresult zrtEventWaitFor(zevent* pEvent, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtEventWaitUntil(zevent* pEvent, zdeadline iDeadline);

/* ---- Counting semaphore ---- */

typedef union zsem {
  uint64 Alignment;
  uint8 Storage[ZRT_SEM_STORAGE_SIZE];
} zsem;

/* `iMaximum` lies in 1 to INT32_MAX and is not below `iInitial`. */
ZRT_API bool zrtSemInit(zsem* pSem, uint32 iInitial, uint32 iMaximum);
ZRT_API bool zrtSemUnit(zsem* pSem);
ZRT_API zsem* zrtSemCreate(uint32 iInitial, uint32 iMaximum);
ZRT_API bool zrtSemDestroy(zsem* pSem);
ZRT_API zwaitresult zrtSemWait(zsem* pSem);
ZRT_API zwaitresult zrtSemTryWait(zsem* pSem);
ZRT_API zwaitresult zrtSemWaitFor(zsem* pSem, uint64 iTimeoutUs);
ZRT_API zwaitresult zrtSemWaitUntil(zsem* pSem, zdeadline iDeadline);
/* STATE, with nothing posted, when the count would pass the maximum. */
ZRT_API bool zrtSemPost(zsem* pSem);
ZRT_API bool zrtSemPostMany(zsem* pSem, uint32 iCount);

/* ---- One-time initialisation ---- */

/* Starts as zero bytes and needs no release. */
typedef union zonce {
  uint64 Alignment;
  uint8 Storage[ZRT_ONCE_STORAGE_SIZE];
} zonce;

#define ZRT_ONCE_INIT \
  { 0 }

/* True completes the once for ever; after false the next caller tries again. */
typedef bool (*zonceproc)(ptr pData);

/* Runs the procedure unless the once is complete; others wait meanwhile. Returns whether it is
 * complete. A call from inside its own procedure is the STATE error. */
ZRT_API bool zrtOnce(zonce* pOnce, zonceproc procInit, ptr pData);

#endif
