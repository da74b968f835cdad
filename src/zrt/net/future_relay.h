// The future form of an operation that ends with one callback and can be cancelled.
//
// The callback may come on another thread before the call that starts the operation has returned,
// so the starter and the callback each hold a reference to the relay. Nobody can cancel the future
// before the starter has returned it, and by then the relay knows its operation.
#pragma once

#include "zrt/async/future.h"
#include "zrt/core/ownership.h"

namespace zrt::net {

// Resolves with a reference, which the future gives up through `Drop`.
template <auto Drop, class Value>
void resolveWith(zpromise* promise, Value* value) {
  auto drop = [](ptr owned, ptr) { Drop(static_cast<Value*>(owned)); };
  zrtPromiseResolveOwned(promise, value, drop, nullptr);
}

template <class Operation, auto Cancel, auto Release>
class FutureRelay {
 public:
  // `begin(relay)` starts the operation, with the relay as its callback's data, or returns null.
  template <class Begin>
  static zfuture* start(Begin&& begin) {
    async::FuturePair pair;
    if (!pair.create()) return nullptr;
    Owned<FutureRelay> relay(new (onHeap()) FutureRelay);
    if (!relay) return nullptr;
    relay->promise_ = std::move(pair.promise);
    relay->watch_.reset(
        zrtCancelWatch(async::producerToken(relay->promise_.get()), cancel, relay.get()));
    if (!relay->watch_) return nullptr;
    relay->operation_.reset(begin(relay.get()));
    if (!relay->operation_) return nullptr;
    relay.release()->release();
    return pair.future.release();
  }

  // For the callback: with a value, whose reference the future takes, or else cancelled or failed.
  // A policy, whose Drop does the same, lets an inspection see the value.
  template <auto Drop, class Value>
  static void end(ptr relay, Value* value, bool cancelled, const zerror* error,
                  const zfuturepayloadownershipv1* policy = nullptr) {
    auto* self = static_cast<FutureRelay*>(relay);
    self->watch_.reset();
    async::PromisePtr promise = std::move(self->promise_);
    self->release();
    if (value && policy) return void(zrtPromiseResolveOwnedPolicyV1(promise.get(), value, policy));
    if (value) return resolveWith<Drop>(promise.get(), value);
    cancelled ? zrtPromiseCancel(promise.get()) : zrtPromiseReject(promise.get(), error);
  }

 private:
  static void cancel(ptr relay) {
    Operation* operation = static_cast<FutureRelay*>(relay)->operation_.get();
    if (operation) Cancel(operation);
  }

  void release() {
    if (references_.release()) destroy(this);
  }

  RefCount references_{2};
  Handle<Operation, Release> operation_;
  async::PromisePtr promise_;
  async::CancelWatchPtr watch_;  // Its end waits for a cancel that is looking at the operation.
};

}  // namespace zrt::net
