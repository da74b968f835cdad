/* Blocking until a future of the network is done, as the blocking calls of this layer do. */
#ifndef ZRT_NET_FUTURE_H
#define ZRT_NET_FUTURE_H

#include "zrt/future.h"
#include "zrt/net_engine.h"

/* Gives the result of a future that was resolved. Otherwise the error is the future's own, or one
 * of the domain "zrt.net" with the given code, operation and message. At the deadline, or on
 * `pCancel`, the future is cancelled, but a value that is already on its way still counts.
 * `pWorker`, which may be NULL, is the one that completes the future: there the call fails unless
 * that has happened. */
ZRT_API bool zrtNetFutureWait(zfuture* pFuture, znetworker* pWorker, zdeadline iDeadline,
                              zcancel* pCancel, zneterror eCode, cstr sOperation, cstr sMessage,
                              zfutureresult* pResult);

#endif
