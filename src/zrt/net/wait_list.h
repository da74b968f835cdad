// The futures that wait for something of a network object, oldest first.
//
// Whoever takes a waiter off the list, under the mutex, completes its promise, outside the mutex:
// the object when the wish is decided, or the thread that cancels the future. So a value is never
// handed to a future that has been given up. The object empties its list before it ends.
#pragma once

#include "zrt/async/future.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"
#include "zrt/net/future_relay.h"
#include "zrt/net/worker_object.h"

namespace zrt::net {

// How a wait ends that its object's close, with this result, has left unfulfilled.
constexpr zfuturestate stateAfterClose(znetresult result) {
  if (result == ZNET_RESULT_OK) return ZFUTURE_CLOSED;
  return result == ZNET_RESULT_CANCELLED ? ZFUTURE_CANCELLED : ZFUTURE_FAILED;
}

// Without a value. `error` is for FAILED.
inline void settlePromise(zpromise* promise, zfuturestate state, const zerror* error) {
  if (state == ZFUTURE_FAILED) {
    zrtPromiseReject(promise, error);
  } else if (state == ZFUTURE_CANCELLED) {
    zrtPromiseCancel(promise);
  } else if (state == ZFUTURE_CLOSED) {
    zrtPromiseClose(promise);
  } else {
    zrtPromiseResolve(promise, nullptr);
  }
}

template <class Wish>
class WaitList {
 public:
  struct Waiter {
    WaitList* list;
    Wish wish;
    async::PromisePtr promise;
    async::CancelWatchPtr watch;  // Its end waits for a cancel that is looking at this waiter.
    Link<Waiter> link;
  };
  using List = LinkedList<Waiter, &Waiter::link>;

  WaitList() = default;
  // Schedules the object after a cancel, for one that waits until certain wishes are gone.
  explicit WaitList(WorkerObject* object) : object_(object) {}

  // A waiter that is not on the list yet, and its future.
  Owned<Waiter> prepare(Wish wish, async::FuturePtr* future) {
    async::FuturePair pair;
    if (!pair.create()) return nullptr;
    Owned<Waiter> waiter(new (onHeap()) Waiter{this, std::move(wish), std::move(pair.promise)});
    if (!waiter) return nullptr;
    waiter->watch.reset(
        zrtCancelWatch(async::producerToken(waiter->promise.get()), cancel, waiter.get()));
    if (!waiter->watch) return nullptr;
    *future = std::move(pair.future);
    return waiter;
  }

  size_t size() const { return size_; }

  // The oldest waiter for whose wish `decide` gives a state other than PENDING, and that state.
  // It is asked with the mutex held.
  template <class Decide>
  std::pair<Owned<Waiter>, zfuturestate> takeDecided(Decide&& decide) {
    zfuturestate state = ZFUTURE_PENDING;
    Lock lock(mutex);
    Waiter* waiter =
        find([&](const Wish& wish) { return (state = decide(wish)) != ZFUTURE_PENDING; });
    return {take(waiter), state};
  }

  // The object may guard more with it.
  mutable Mutex mutex;

  void add(Owned<Waiter> waiter) REQUIRES(mutex) {
    waiters_.pushBack(waiter.release());
    size_ += 1;
  }

  // The oldest waiter whose wish matches, or null.
  template <class Matches>
  Waiter* find(Matches&& matches) const REQUIRES(mutex) {
    for (Waiter* waiter : waiters_) {
      if (matches(waiter->wish)) return waiter;
    }
    return nullptr;
  }
  template <class Matches>
  size_t count(Matches&& matches) const REQUIRES(mutex) {
    size_t total = 0;
    for (Waiter* waiter : waiters_) total += matches(waiter->wish);
    return total;
  }
  Waiter* oldest() const REQUIRES(mutex) { return waiters_.front(); }
  static Waiter* next(const Waiter* waiter) { return List::next(waiter); }

  // Null for null.
  Owned<Waiter> take(Waiter* waiter) REQUIRES(mutex) {
    if (!waiter) return nullptr;
    waiters_.remove(waiter);
    size_ -= 1;
    return Owned<Waiter>(waiter);
  }

 private:
  static void cancel(ptr data) {
    auto* waiter = static_cast<Waiter*>(data);
    WaitList& list = *waiter->list;
    Owned<Waiter> taken;
    // With the mutex held, because the object may end as soon as its list is empty.
    if (Lock lock(list.mutex); list.waiters_.contains(waiter)) {
      taken = list.take(waiter);
      if (list.object_) list.object_->schedule();
    }
    if (taken) zrtPromiseCancel(taken->promise.get());
  }

  WorkerObject* const object_ = nullptr;
  List waiters_ GUARDED_BY(mutex);
  Published<size_t> size_;
};

}  // namespace zrt::net
