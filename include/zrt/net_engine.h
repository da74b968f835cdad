/* The network engine: a fixed set of worker threads, each with a port, a queue of tasks, timers and
 * a buffer pool.
 *
 * A network object belongs to one worker and is touched only on its thread; other threads reach it
 * by posting. An affinity names the worker whose index it equals modulo their number. Unless noted,
 * any thread may call. */
#ifndef ZRT_NET_ENGINE_H
#define ZRT_NET_ENGINE_H

#include "zrt/net_port.h"

typedef struct znetengine znetengine;

typedef enum znetenginestate {
  ZNET_ENGINE_STOPPED = 0,
  ZNET_ENGINE_STARTING = 1,
  ZNET_ENGINE_RUNNING = 2,
  ZNET_ENGINE_STOPPING = 3,
  ZNET_ENGINE_DESTROYING = 4
} znetenginestate;

/* Start from zrtNetEngineConfigInit: zeros are not the defaults. Limits count for each worker. */
typedef struct znetengineconfig {
  znetportbackend Backend; /* (default AUTO) */
  uint32 Workers;          /* up to 256 (default 0, which means one a processor, up to 64) */
  const znetbufpoolconfig* BufferPool; /* copied (default NULL, which means the pool's defaults) */
  size_t CommandCapacity;              /* 2 to 2^30, rounded up to a power of two (default 4096) */
  size_t NodeCacheBytes;               /* 0 turns the cache off (default 65536) */
  size_t TimerLimit;                   /* 1 to UINT32_MAX (default 65536) */
  size_t EventBatch;                   /* 1 to 4096 (default 128) */
  size_t PortPostLimit;                /* each Port member as in znetportconfig (default 4096) */
  size_t PortWatchLimit;               /* (default 0) */
  size_t PortOperationLimit;           /* (default 0) */
  size_t PortOperationCache;           /* (default 64) */
  uint64 IdleWait;    /* UINT64_MAX for no limit (default 1,000,000 microseconds) */
  size_t ThreadStack; /* (default 0, which means the system's) */
} znetengineconfig;

/* The counters go on across restarts. */
typedef struct znetworkerstats {
  uint64 PostsAccepted;
  uint64 PostsRejected;
  uint64 PostsExecuted;
  uint64 TimersAccepted;
  uint64 TimersRejected;
  uint64 TimersFired;
  uint64 TimersCancelled;
  uint64 TimersClosed;
  uint64 TimerErrors;
  uint64 Events;
  uint64 WaitErrors;
  uint64 WakeErrors;
  uint64 ShutdownStalls;
  zneterror LastWaitError;
  int LastWaitSystemCode;
  uint64 NodeCacheHits;
  uint64 NodeCacheMisses;
  size_t PendingCommands; /* embedded posts included */
  size_t ActiveTimers;
  size_t NodeCachedBytes;
} znetworkerstats;

/* The sums over all workers. */
typedef struct znetenginestats {
  znetenginestate State;
  uint32 Workers;
  uint64 PostsAccepted;
  uint64 PostsRejected;
  uint64 PostsExecuted;
  uint64 TimersAccepted;
  uint64 TimersRejected;
  uint64 TimersFired;
  uint64 TimersCancelled;
  uint64 TimersClosed;
  uint64 TimerErrors;
  uint64 Events;
  uint64 WaitErrors;
  uint64 WakeErrors;
  uint64 ShutdownStalls;
  uint64 NodeCacheHits;
  uint64 NodeCacheMisses;
  size_t PendingCommands;
  size_t ActiveTimers;
  size_t NodeCachedBytes;
  size_t LiveObjects; /* pins, those of streams, listeners and UDP sockets included */
} znetenginestats;

/* ---- Life cycle ---- */

/* Fills in the defaults named above. NULL is ignored. */
ZRT_API void zrtNetEngineConfigInit(znetengineconfig* pConfig);
/* A stopped engine. NULL means the defaults. */
ZRT_API znetengine* zrtNetEngineCreate(const znetengineconfig* pConfig);
/* True also when it runs already. */
ZRT_API bool zrtNetEngineStart(znetengine* pEngine);
/* Runs every accepted post, closes every timer and ends the threads. Refused on one of the engine's
 * workers and while it is pinned. When posts keep posting or a pool's blocks are still lent out it
 * returns false, but the engine has stopped and can be started again. */
ZRT_API bool zrtNetEngineStop(znetengine* pEngine);
/* Stops and frees it; where Stop would return false, the engine stays. NULL gives true. */
ZRT_API bool zrtNetEngineDestroy(znetengine* pEngine);

/* A pin keeps a running engine from being stopped. */
ZRT_API bool zrtNetEnginePin(znetengine* pEngine);
ZRT_API bool zrtNetEngineUnpin(znetengine* pEngine);

/* NULL reads as DESTROYING, and as having no workers. */
ZRT_API znetenginestate zrtNetEngineState(const znetengine* pEngine);
ZRT_API uint32 zrtNetEngineWorkerCount(const znetengine* pEngine);
ZRT_API bool zrtNetEngineStats(const znetengine* pEngine, znetenginestats* pStats);

/* ---- Workers, which live as long as their engine ---- */

ZRT_API znetworker* zrtNetEngineWorker(znetengine* pEngine, uint32 iIndex);
/* The calling thread's worker if it is one of this engine's; else NULL without an error. */
ZRT_API znetworker* zrtNetEngineCurrent(znetengine* pEngine);

ZRT_API znetengine* zrtNetWorkerEngine(const znetworker* pWorker);
/* UINT32_MAX for NULL. */
ZRT_API uint32 zrtNetWorkerIndex(const znetworker* pWorker);
ZRT_API bool zrtNetWorkerIsCurrent(const znetworker* pWorker);
ZRT_API bool zrtNetWorkerStats(const znetworker* pWorker, znetworkerstats* pStats);

/* A running worker's port, borrowed until before the engine is stopped. */
ZRT_API znetport* zrtNetWorkerPort(znetworker* pWorker);
/* An identity for a port operation, unique in the engine; 0 on failure. */
ZRT_API uint64 zrtNetWorkerOperationId(znetworker* pWorker);
/* Only on the worker's thread. */
ZRT_API znetbufpool* zrtNetWorkerBufPool(znetworker* pWorker);

/* Zeroed memory, cached by the worker up to 1024 bytes a block. Free it with the same size. */
ZRT_API ptr zrtNetWorkerAlloc(znetworker* pWorker, size_t iSize);
ZRT_API void zrtNetWorkerFree(znetworker* pWorker, ptr pMemory, size_t iSize);

/* ---- Posts ----
 *
 * A post that was accepted runs exactly once on its worker, after earlier ones of its kind. */

typedef void (*znettaskproc)(znetworker* pWorker, ptr pData);

/* Fails as AGAIN while the worker's queue is full, and as CLOSED unless the engine runs. */
ZRT_API bool zrtNetEnginePost(znetengine* pEngine, uint64 iAffinity, znettaskproc procTask,
                              ptr pData);

#define ZNET_POST_STORAGE_SIZE 64

/* Storage for an embedded post, which allocates nothing and finds no queue full. */
typedef union znetpost {
  uint64 Alignment;
  uint8 Storage[ZNET_POST_STORAGE_SIZE];
} znetpost;

ZRT_API bool zrtNetPostInit(znetpost* pPost);
/* True from its acceptance until its procedure starts; until then it can't be posted again. */
ZRT_API bool zrtNetPostPending(const znetpost* pPost);
/* The storage must stay alive until the procedure runs. */
ZRT_API bool zrtNetPost(znetworker* pWorker, znetpost* pPost, znettaskproc procTask, ptr pData);

/* ---- Timers ---- */

/* Runs exactly once on the timer's worker: with OK at the deadline, CANCELLED, CLOSED when the
 * engine stops first, or ERROR when the worker had no memory for the timer. */
typedef void (*znettimerproc)(znetworker* pWorker, uint64 iId, znetresult eResult, ptr pData);

/* Both return the timer's identity, or 0. "Never" is refused. Timers with the same deadline fire in
 * the order of their identities. */
ZRT_API uint64 zrtNetEngineSchedule(znetengine* pEngine, uint64 iAffinity, zdeadline iDeadline,
                                    znettimerproc procTimer, ptr pData);
ZRT_API uint64 zrtNetEngineAfter(znetengine* pEngine, uint64 iAffinity, uint64 iTimeoutUs,
                                 znettimerproc procTimer, ptr pData);
/* True means that the request is queued; the timer may still fire first. */
ZRT_API bool zrtNetEngineTimerCancel(znetengine* pEngine, uint64 iId);
/* On the timer's worker: runs its procedure with CANCELLED before it returns. False, never with an
 * error, on other threads and for a timer that has ended or is still on its way from another
 * thread. */
ZRT_API bool zrtNetEngineTimerCancelCurrent(znetengine* pEngine, uint64 iId);

#endif
