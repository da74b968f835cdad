// Futures for the runtime's own code, which otherwise uses the public functions.
#pragma once

#include "zrt/async/cancel.h"
#include "zrt/future_bridge.h"

namespace zrt::async {

using FuturePtr = Handle<zfuture, zrtFutureDestroy>;
using PromisePtr = Handle<zpromise, zrtPromiseDestroy>;

// `FuturePair pair; if (!pair.create(parent)) return nullptr;`
struct FuturePair {
  FuturePtr future;
  PromisePtr promise;

  [[nodiscard]] bool create(zcancel* parent = nullptr) {
    zfuture* made;
    promise.reset(zrtPromiseCreate(&made, parent));
    future.reset(made);
    return made;
  }
};

// The producer's token, borrowed for as long as the caller holds the promise.
zcancel* producerToken(const zpromise* promise);
// Whether nobody is left who could learn how it ends, or cancel it. For its only producer, who may
// have one watch on that token.
bool isForgotten(const zpromise* promise);

// Initialises the watch and adds it. If the future is done already, calls both procedures here as
// its completion would have.
void watchOrRun(zfuture* future, zfuturewatch* watch, zfuturewatchproc notify,
                zfuturewatchreleaseproc release, ptr data);

}  // namespace zrt::async
