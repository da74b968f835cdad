// Making, completing, reading and freeing futures.
#include "zrt/async/cancel_core.h"
#include "zrt/async/future_core.h"

namespace zrt::async {
namespace {

// To be asked with the mutex held. `completing` already shuts out other completions while a cancel
// or close tells the token, although the state is still pending.
bool isOpen(const zfuture* future) {
  return future->pending() && !future->completing && !future->cleared;
}

// Reserves the completion for the caller, and then lets the producer hear of it first.
bool requestTokenFirst(zfuture* future) {
  {
    MutationScope scope;
    Lock lock(future->mutex);
    if (!isOpen(future)) return false;
    future->completing = true;
    future->refs.retain();  // The producer may drop the promise when it hears.
  }
  // Without the mutex, since those who hear of it may call back into this future.
  zrtCancelRequest(future->token.get());
  return true;
}

// On failure the outcome is not taken over, so whatever it owns still belongs to the caller.
bool complete(zpromise* promise, const FutureOutcome& outcome) {
  if (!promise) return fail(ZERR_ARGUMENT);
  return tryComplete(promise->future, outcome) || fail(ZERR_STATE);
}

void freeFuture(zfuture* future) {
  // A completion takes the producer out, so one that is still here means that the future was never
  // completed.
  if (future->producerPolicy) panic("a future was freed with its producer still bound");
  releaseOutcome(future->outcome);
  destroy(future);
}

}  // namespace

// Lets go of what the outcome owns: the value if it has a destroy procedure, the error, and the
// source of a forwarded result, whose value was merely borrowed.
void releaseOutcome(const FutureOutcome& outcome) {
  if (outcome.destroy) {
    IsolateError isolated;
    callBack(outcome.policy, outcome.destroy, outcome.value, outcome.context);
  }
  zrtErrorFree(outcome.error);
  zrtFutureDestroy(outcome.source);
}

// The order is part of the contract: the token's watches, the state and those who wait for it, the
// producer's reference, the future's watches.
bool tryComplete(zfuture* future, const FutureOutcome& outcome) {
  bool stopping = outcome.state == ZFUTURE_CANCELLED || outcome.state == ZFUTURE_CLOSED;
  if (stopping && !requestTokenFirst(future)) return false;
  // Takes over the reference that requestTokenFirst added, and so keeps the future until the
  // notifications below are over.
  FuturePtr held(stopping ? future : nullptr);

  WatchList due;
  zrtownershipref producer;
  const zfutureproducerownershipv1* producerPolicy;
  {
    MutationScope scope;
    Lock lock(future->mutex);
    // A cancel or close has reserved its place and set `completing`, so isOpen would refuse it
    // here.
    if (!stopping && !isOpen(future)) return false;
    future->completing = false;
    future->outcome = outcome;
    // Taken out under the mutex and dropped after it, so the producer is dropped once and its
    // procedure may use the future.
    producer = std::exchange(future->producer, {});
    producerPolicy = std::exchange(future->producerPolicy, nullptr);
    due.splice(future->watches);
    for (FutureWatch* watch : due) {
      watch->stage = FutureWatch::kNotifying;
      // Each watch gets a reference of its own, since the future must outlast its notification.
      future->refs.retain();
    }
    future->changed.notifyAll();
    future->coroutines.releaseAll();
  }
  NotificationBatch batch(due);
  if (producerPolicy) dropKeepingError(producerPolicy->Drop, producer.Data);
  return true;
}

zcancel* producerToken(const zpromise* promise) { return promise->future->token.get(); }

// Without the mutex, because nobody else can reach the future then.
bool isForgotten(const zpromise* promise) {
  const zfuture* future = promise->future;
  return future->refs.value() == 1 && future->watches.empty() && future->token->refs.value() <= 2;
}

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

// The promise lies inside the future and shares its memory. The caller gets one reference to each,
// and `*out` is null after a failure. The token is a child of `parent`.
zpromise* zrtPromiseCreate(zfuture** out, zcancel* parent) {
  if (!out) return fail(ZERR_ARGUMENT);
  *out = nullptr;
  Owned<zfuture> future(new (onHeap()) zfuture);
  if (!future) return nullptr;
  future->token.reset(zrtCancelChild(parent));
  if (!future->token) return nullptr;
  *out = future.release();
  return &(*out)->promise;
}

zpromise* zrtPromiseRef(zpromise* promise) {
  if (!promise) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  // Each reference to the promise carries one to the future. If the promise has no references
  // left, this one is given back on return.
  FuturePtr future(zrtFutureRef(promise->future));
  if (!future) return nullptr;
  if (!future->promiseRefs.tryRetain()) return fail(ZERR_STATE);
  return &future.release()->promise;
}

void zrtPromiseDestroy(zpromise* promise) {
  if (!promise) return;
  zfuture* future = promise->future;
  int32 left = zrtRefReleaseScoped(&future->promiseRefs);
  if (left < 0) return void(fail(ZERR_STATE));
  // The last promise closes a future that is still open, so nobody waits for ever. If it is
  // already completed, this changes nothing.
  if (left == 0) tryComplete(future, {ZFUTURE_CLOSED});
  zrtFutureDestroy(future);
}

bool zrtPromiseResolve(zpromise* promise, ptr value) {
  return complete(promise, {ZFUTURE_RESOLVED, value});
}

// The value passes to the future only on success. After a failure `destroy` is not called and the
// caller still owns it.
bool zrtPromiseResolveOwned(zpromise* promise, ptr value, zfuturefreeproc destroy, ptr context) {
  if (!destroy) return fail(ZERR_ARGUMENT);
  return complete(promise, {ZFUTURE_RESOLVED, value, destroy, context});
}

bool zrtPromiseResolveOwnedTraced(zpromise* promise, ptr value, zfuturefreeproc destroy,
                                  ptr context, zfutureownershiptrace trace) {
  if (!destroy || !trace) return fail(ZERR_ARGUMENT);
  return complete(promise, {ZFUTURE_RESOLVED, value, destroy, context, trace});
}

bool zrtPromiseResolveOwnedPolicyV1(zpromise* promise, ptr value,
                                    const zfuturepayloadownershipv1* policy) {
  if (!isComplete(policy)) return fail(ZERR_ARGUMENT);
  return complete(promise, {ZFUTURE_RESOLVED, value, policy->Drop, nullptr, policy->Trace, policy});
}

bool zrtPromiseReject(zpromise* promise, const zerror* error) {
  if (!promise || !error) return fail(ZERR_ARGUMENT);
  // The future needs a reference of its own, which is given back below if the completion is
  // refused.
  zerror* shared = zrtErrorRef(error);
  if (!shared) return fail(ZERR_STATE);
  if (complete(promise, {.state = ZFUTURE_FAILED, .error = shared})) return true;
  zrtErrorFree(shared);
  return false;
}

bool zrtPromiseCancel(zpromise* promise) { return complete(promise, {ZFUTURE_CANCELLED}); }

bool zrtPromiseClose(zpromise* promise) { return complete(promise, {ZFUTURE_CLOSED}); }

// Copies a result that is already there; a pending source fails with AGAIN. A failure shares the
// error, and a cancelled or closed source passes on just its state.
bool zrtPromiseForward(zpromise* promise, zfuture* source) {
  if (!promise || !source) return fail(ZERR_ARGUMENT);
  if (promise->future == source) return fail(ZERR_STATE);
  FuturePtr held(zrtFutureRef(source));
  zfutureresult result;
  if (!held || !zrtFutureResult(source, &result)) return false;
  if (result.State == ZFUTURE_FAILED) return zrtPromiseReject(promise, result.Error);
  if (result.State != ZFUTURE_RESOLVED) return complete(promise, {result.State});
  // The value still belongs to the source, so the outcome keeps a reference to the source. `held`
  // gives its own away only after success and otherwise drops it.
  return complete(promise, {.state = ZFUTURE_RESOLVED, .value = result.Value, .source = source}) &&
         held.release();
}

bool zrtPromiseDone(const zpromise* promise) {
  return zrtFutureDone(promise ? promise->future : nullptr);
}

zcancel* zrtPromiseCancelToken(const zpromise* promise) {
  return zrtFutureCancelToken(promise ? promise->future : nullptr);
}

bool zrtPromiseProducerBindTakeV1(zpromise* promise, zrtownershipref producer,
                                  const zfutureproducerownershipv1* policy) {
  if (!promise || !producer.Data || !isComplete(producer.Ops) || !hasOwnSize(policy) ||
      !policy->Drop) {
    return fail(ZERR_ARGUMENT);
  }
  zfuture* future = promise->future;
  {
    MutationScope scope;
    Lock lock(future->mutex);
    // Accepted only while the future is as zrtPromiseCreate left it: one reference for the future
    // and one for the promise, with no watches and no claim. If it is refused, the caller keeps
    // the producer.
    if (isOpen(future) && !future->claim && !future->producerPolicy && future->watches.empty() &&
        future->refs.value() == 2 && future->promiseRefs.value() == 1) {
      future->producer = producer;
      future->producerPolicy = policy;
      return true;
    }
  }
  return fail(ZERR_STATE);
}

zfuture* zrtFutureRef(zfuture* future) {
  if (!future) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  if (future->cleared || !future->refs.tryRetain()) return fail(ZERR_STATE);
  return future;
}

void zrtFutureDestroy(zfuture* future) {
  // Freeing one future may release the source it was forwarded from, and so come back here before
  // the first is gone.
  if (future && releaseScoped(future->refs)) fiberLocal().dyingFutures.run(future, freeFuture);
}

// Null reads as CLOSED with the ARGUMENT error, and zrtFutureDone therefore reports it as done.
zfuturestate zrtFutureState(const zfuture* future) {
  if (!future) return fail(ZERR_ARGUMENT).as(ZFUTURE_CLOSED);
  Lock lock(future->mutex);
  return future->outcome.state;
}

bool zrtFutureDone(const zfuture* future) { return zrtFutureState(future) != ZFUTURE_PENDING; }

// The value and the error are lent, not given: they last as long as the future keeps its outcome.
bool zrtFutureResult(const zfuture* future, zfutureresult* result) {
  if (!future || !result) return fail(ZERR_ARGUMENT);
  if (!zrtFutureDone(future)) return fail(ZERR_AGAIN);
  if (future->cleared) return fail(ZERR_CLOSED);
  *result = {future->outcome.state, future->outcome.value, future->outcome.error};
  return true;
}

// A null may also be the resolved value itself. For a failed future the caller's error becomes the
// future's.
ptr zrtFutureValue(const zfuture* future) {
  zfutureresult result;
  if (!zrtFutureResult(future, &result)) return nullptr;
  if (result.State == ZFUTURE_CANCELLED) return fail(ZERR_CANCELLED);
  if (result.State == ZFUTURE_CLOSED) return fail(ZERR_CLOSED);
  if (result.State == ZFUTURE_FAILED) zrtSetError(result.Error);
  return result.Value;
}

const zerror* zrtFutureError(const zfuture* future) {
  return zrtFutureState(future) == ZFUTURE_FAILED ? future->outcome.error : nullptr;
}

// Merely asks through the token. The state stays pending until the producer completes the promise.
// A null future counts as done, so its token is not touched.
bool zrtFutureCancel(zfuture* future) {
  return !zrtFutureDone(future) && zrtCancelRequest(future->token.get());
}

// The caller gets a new reference to the token and must release it.
zcancel* zrtFutureCancelToken(const zfuture* future) {
  MutationScope scope;
  if (!future || future->cleared) return fail(ZERR_ARGUMENT);
  return zrtCancelRef(future->token.get());
}
