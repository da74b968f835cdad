/* Joins an operation that ends with a callback to a promise.
 *
 * The callback may come, on another thread, while the starter is still putting things together:
 *
 *   starter:   Create, start the operation, Watch, then Ready. On a failure after the start: Fail,
 *              cancel the operation and drop the future.
 *   callback:  Wait, Unwatch, complete the promise if Wait said so, destroy the promise.
 *
 * Wait spins until the starter has spoken, so the operation must never call back from inside its
 * start or its cancellation. */
#ifndef ZRT_FUTURE_BRIDGE_H
#define ZRT_FUTURE_BRIDGE_H

#include "zrt/future.h"

#define ZRT_FUTURE_BRIDGE_STORAGE_SIZE 32

/* The caller's storage, usually part of the operation's context. */
typedef union zfuturebridge {
  uint64 Alignment;
  uint8 Storage[ZRT_FUTURE_BRIDGE_STORAGE_SIZE];
} zfuturebridge;

/* The bridge only borrows the promise. */
ZRT_API bool zrtFutureBridgeInit(zfuturebridge* pBridge, zpromise* pPromise);
/* Makes a pair for the bridge. The caller owns both the future and the promise. */
ZRT_API zfuture* zrtFutureBridgeCreate(zfuturebridge* pBridge, zcancel* pParent);
ZRT_API zpromise* zrtFutureBridgePromise(const zfuturebridge* pBridge);

/* Watches the producer's token, as zrtCancelWatch does. A bridge has one watch at most. */
ZRT_API bool zrtFutureBridgeWatch(zfuturebridge* pBridge, zcancelproc procCancel, ptr pData);
/* Removes the watch, if there is one, as zrtCancelUnwatch does. */
ZRT_API void zrtFutureBridgeUnwatch(zfuturebridge* pBridge);

/* The starter calls one of these, once. From then on the callback may free the bridge. */
ZRT_API bool zrtFutureBridgeReady(zfuturebridge* pBridge);
ZRT_API bool zrtFutureBridgeFail(zfuturebridge* pBridge);
/* True after Ready, false after Fail. */
ZRT_API bool zrtFutureBridgeWait(const zfuturebridge* pBridge);

#endif
