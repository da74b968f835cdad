/* Tasks that run on a worker of the network engine, where they must not block.
 *
 * The rules of zrt/task.h hold. An affinity names the worker whose index it equals modulo their
 * number. A task keeps no engine from stopping. */
#ifndef ZRT_TASK_NET_H
#define ZRT_TASK_NET_H

#include "zrt/net_engine.h"
#include "zrt/task.h"

/* A ztaskproc that is also told its worker. */
typedef ztaskoutcome (*ztasknetproc)(znetworker* pWorker, zcancel* pCancel, ptr pData,
                                     ztaskvalue* pResult);

/* As soon as the worker comes to it. Refused like zrtNetEnginePost. */
ZRT_API zfuture* zrtTaskNet(znetengine* pEngine, uint64 iAffinity, ztasknetproc procTask, ptr pData,
                            const ztaskargs* pArgs);
/* Later. Refused like zrtNetEngineSchedule. A cancellation ends the task without waiting for its
 * time, and if the engine stops first it fails with ZERR_CLOSED. */
ZRT_API zfuture* zrtTaskNetAfter(znetengine* pEngine, uint64 iAffinity, ztasknetproc procTask,
                                 ptr pData, const ztaskargs* pArgs, uint64 iTimeoutUs);
ZRT_API zfuture* zrtTaskNetUntil(znetengine* pEngine, uint64 iAffinity, ztasknetproc procTask,
                                 ptr pData, const ztaskargs* pArgs, zdeadline iDeadline);

/* The same as items of a group. */
ZRT_API zfuture* zrtTaskGroupNet(ztaskgroup* pGroup, znetengine* pEngine, uint64 iAffinity,
                                 ztasknetproc procTask, ptr pData, const ztaskargs* pArgs);
ZRT_API zfuture* zrtTaskGroupNetAfter(ztaskgroup* pGroup, znetengine* pEngine, uint64 iAffinity,
                                      ztasknetproc procTask, ptr pData, const ztaskargs* pArgs,
                                      uint64 iTimeoutUs);
ZRT_API zfuture* zrtTaskGroupNetUntil(ztaskgroup* pGroup, znetengine* pEngine, uint64 iAffinity,
                                      ztasknetproc procTask, ptr pData, const ztaskargs* pArgs,
                                      zdeadline iDeadline);

#endif
