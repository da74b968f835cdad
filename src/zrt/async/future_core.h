// The block that a future and its promise share, and the watches that hang on it.
//
// The mutex guards the block and the stage of its watches. It is never held while a caller's
// procedure runs. Once the state has left PENDING, the outcome doesn't change until it is freed.
#pragma once

#include "zrt/async/future.h"
#include "zrt/async/policy.h"
#include "zrt/async/waiter.h"
#include "zrt/core/record.h"

namespace zrt::async {

// What a zfuturewatch holds.
struct FutureWatch {
  enum Stage : uint8 { kIdle, kLinked, kNotifying };
  enum Kind : uint8 { kPlain, kPhased, kPolicyV1, kPolicyV2 };
  static constexpr uint32 kTag = guardOf("ZFWT");

  Link<FutureWatch> link;  // In the future's list when linked, then in a notification batch.
  zfuturewatchproc notify;
  zfuturewatchreleaseproc release;
  ptr data;
  const void* traceOrPolicy;
  zfuture* future = nullptr;  // Stale while idle. While notifying, the watch owns a reference.
  Stage stage = kIdle;
  Kind kind;
  uint32 tag = kTag;
};
static_assert(sizeof(FutureWatch) <= sizeof(zfuturewatch));

using WatchList = LinkedList<FutureWatch, &FutureWatch::link>;

// The watches that a fiber has yet to notify. The outermost batch on its stack collects those of
// all completions inside it, and notifies them in turn when it ends.
struct NotificationBatch {
  explicit NotificationBatch(WatchList& due);
  NotificationBatch(const NotificationBatch&) = delete;
  ~NotificationBatch();

  WatchList watches;
};

struct FutureOutcome {
  zfuturestate state = ZFUTURE_PENDING;
  ptr value = nullptr;
  zfuturefreeproc destroy = nullptr;  // Set when the value is owned.
  ptr context = nullptr;
  zfutureownershiptrace trace = nullptr;
  const zfuturepayloadownershipv1* policy = nullptr;
  zfuture* source = nullptr;  // Owned: the future that the value is borrowed from.
  zerror* error = nullptr;    // Owned.
};

// Publishes the outcome and takes what it owns. False, without an error, when it comes too late.
bool tryComplete(zfuture* future, const FutureOutcome& outcome);

// Gives up what the outcome owns.
void releaseOutcome(const FutureOutcome& outcome);

inline bool isComplete(const zfuturepayloadownershipv1* policy) {
  return hasOwnSize(policy) && policy->Drop && policy->Trace;
}

}  // namespace zrt::async

struct zpromise {
  zfuture* future;
};

struct zfuture {
  zrt::RefCount refs{2};  // Those to the promise count here too.
  zrt::RefCount promiseRefs;
  mutable zrt::Mutex mutex;
  zrt::Condition changed;   // The state was published, or a watch was notified.
  bool completing = false;  // A completion is requesting the token and will publish next.
  bool cleared = false;     // This and the claim belong to a collector.
  const void* claim = nullptr;
  zrt::async::FutureOutcome outcome;
  zrtownershipref producer = {};
  const zfutureproducerownershipv1* producerPolicy = nullptr;
  zrt::async::CancelPtr token;
  zrt::async::WatchList watches;
  zrt::async::WaiterQueue coroutines;
  zpromise promise{this};
  zfuture* nextPostponed = nullptr;

  bool pending() const { return outcome.state == ZFUTURE_PENDING; }
};
