// Watches on futures, and the batches in which they are notified.
#include "zrt/async/future_core.h"

namespace zrt::async {
namespace {

// A watch's procedures, copied while its storage is certain to be there.
class Callbacks {
 public:
  Callbacks() = default;
  explicit Callbacks(const FutureWatch& watch)
      : notify_(watch.notify),
        release_(watch.release),
        data_(watch.data),
        phased_(watch.kind != FutureWatch::kPlain) {}

  void notify() const { callBack(phased_, notify_, data_); }
  void release() const {
    if (release_) callBack(phased_, release_, data_);
  }

 private:
  zfuturewatchproc notify_ = nullptr;
  zfuturewatchreleaseproc release_ = nullptr;
  ptr data_ = nullptr;
  bool phased_ = false;
};

// Ends the notification of a watch that has left its batch.
void finish(FutureWatch* watch, const Callbacks& callbacks) {
  // Takes over the reference that the watch held while notifying, and drops it on return. That
  // keeps the mutex and the condition valid below.
  FuturePtr future(watch->future);
  {
    MutationScope scope;
    Lock lock(future->mutex);
    // Once this is visible and the mutex is free, a remover may return and free the storage. From
    // there on only the copied callbacks are used.
    watch->stage = FutureWatch::kIdle;
    future->changed.notifyAll();
  }
  callbacks.release();
}

// Takes the watch out of a batch that can't go on before the caller does, if it is waiting in one:
// that of the running fiber, or of a coroutine's resumer.
bool takeFromOwnBatch(FutureWatch* watch) {
  // A coroutine has fiber locals of its own, so the batch of whoever resumed it is found through
  // the thread's.
  for (NotificationBatch* batch : {fiberLocal().notifications, threadOwnLocal().notifications}) {
    if (!batch) continue;
    for (FutureWatch* queued : batch->watches) {
      if (queued != watch) continue;
      batch->watches.remove(watch);
      return true;
    }
  }
  return false;
}

// The stage has to match as well, since an idle watch may still point to a future it once belonged
// to.
bool isAt(FutureWatch::Stage stage, const FutureWatch* watch, const zfuture* future) {
  return watch->stage == stage && watch->future == future;
}

bool detach(zfuture* future, FutureWatch* watch) {
  Callbacks callbacks;
  {
    MutationScope scope;
    Lock lock(future->mutex);
    if (!isAt(FutureWatch::kLinked, watch, future)) return false;
    future->watches.remove(watch);
    watch->stage = FutureWatch::kIdle;
    // Copied under the mutex, because the watch is idle afterwards and can be added again by
    // someone else. The release itself runs unlocked.
    callbacks = Callbacks(*watch);
  }
  callbacks.release();
  return true;
}

bool isStorage(const zfuturewatch* storage) { return zrtMemRangeValid(storage, sizeof *storage); }

FutureWatch* checked(const zfuture* future, zfuturewatch* storage) {
  if (!future || !isStorage(storage)) return fail(ZERR_ARGUMENT);
  auto* watch = reinterpret_cast<FutureWatch*>(storage);
  if (watch->tag != FutureWatch::kTag || !watch->notify) return fail(ZERR_STATE);
  return watch;
}

bool init(zfuturewatch* storage, FutureWatch::Kind kind, zfuturewatchproc notify,
          zfuturewatchreleaseproc release, ptr data, const void* traceOrPolicy) {
  if (!isStorage(storage) || !notify) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  // Overwrites the link and the stage, so the watch must not be linked or notifying at this point.
  new (storage) FutureWatch{.notify = notify,
                            .release = release,
                            .data = data,
                            .traceOrPolicy = traceOrPolicy,
                            .kind = kind};
  return true;
}

bool initTraced(zfuturewatch* storage, FutureWatch::Kind kind, zfuturewatchproc notify,
                zfuturewatchreleaseproc release, ptr data, zrtownershiptrace trace) {
  if (!release || !trace) return fail(ZERR_ARGUMENT);
  return init(storage, kind, notify, release, data, reinterpret_cast<const void*>(trace));
}

}  // namespace

NotificationBatch::NotificationBatch(WatchList& due) {
  NotificationBatch*& active = fiberLocal().notifications;
  if (!active) active = this;
  // A nested batch hands its watches to the outermost one and stays empty itself.
  active->watches.splice(due);
}

NotificationBatch::~NotificationBatch() {
  NotificationBatch*& active = fiberLocal().notifications;
  if (active != this) return;
  // Keeps errors left by the procedures away from the code whose completion started the batch.
  IsolateError isolated;
  // The list may grow while it is emptied. If a and b are queued and a completes a future watched
  // by c, c is appended and its turn comes after b.
  while (FutureWatch* watch = watches.popFront()) {
    Callbacks callbacks(*watch);
    callbacks.notify();
    finish(watch, callbacks);
  }
  // Reset only after the loop, so that completions inside the procedures still find this batch
  // instead of opening their own.
  active = nullptr;
}

void watchOrRun(zfuture* future, zfuturewatch* watch, zfuturewatchproc notify,
                zfuturewatchreleaseproc release, ptr data) {
  zrtFutureWatchInit(watch, notify, release, data);
  // When the watch is pending, its batch will make the calls. On an error neither procedure is
  // called.
  if (zrtFutureWatchAdd(future, watch) != ZFUTURE_WATCH_READY) return;
  IsolateError isolated;
  Callbacks callbacks(*reinterpret_cast<FutureWatch*>(watch));
  callbacks.notify();
  callbacks.release();
}

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

bool zrtFutureWatchInit(zfuturewatch* watch, zfuturewatchproc notify,
                        zfuturewatchreleaseproc release, ptr data) {
  return init(watch, FutureWatch::kPlain, notify, release, data, nullptr);
}

bool zrtFutureWatchInitTraced(zfuturewatch* watch, zfuturewatchproc notify,
                              zfuturewatchreleaseproc release, ptr data, zrtownershiptrace trace) {
  // The trace procedure lets a collector follow the data, but the kind stays plain, so the
  // callbacks aren't phased.
  return initTraced(watch, FutureWatch::kPlain, notify, release, data, trace);
}

bool zrtFutureWatchInitPhased(zfuturewatch* watch, zfuturewatchproc notify,
                              zfuturewatchreleaseproc release, ptr data, zrtownershiptrace trace) {
  return initTraced(watch, FutureWatch::kPhased, notify, release, data, trace);
}

bool zrtFutureWatchInitOwnershipV1(zfuturewatch* watch, ptr data,
                                   const zfuturewatchownershipv1* policy) {
  // The policy is kept by pointer and later looked up by that pointer in an admission, so it must
  // outlive the watch.
  if (!data || !hasOwnSize(policy) || !policy->Release || !isComplete(policy->Ops)) {
    return fail(ZERR_ARGUMENT);
  }
  return init(watch, FutureWatch::kPolicyV1, policy->Notify, policy->Release, data, policy);
}

bool zrtFutureWatchInitOwnershipV2(zfuturewatch* watch, ptr data,
                                   const zfuturewatchownershipv2* policy) {
  if (!data || !hasOwnSize(policy) || !policy->Release || !policy->Reference) {
    return fail(ZERR_ARGUMENT);
  }
  return init(watch, FutureWatch::kPolicyV2, policy->Notify, policy->Release, data, policy);
}

zfuturewatchresult zrtFutureWatchAdd(zfuture* future, zfuturewatch* storage) {
  FutureWatch* watch = checked(future, storage);
  if (!watch) return ZFUTURE_WATCH_ERROR;
  {
    MutationScope scope;
    Lock lock(future->mutex);
    if (watch->stage == FutureWatch::kIdle) {
      // The watch stays idle and unlinked, and neither procedure runs. The caller has to act on
      // the result itself.
      if (!future->pending()) return ZFUTURE_WATCH_READY;
      watch->stage = FutureWatch::kLinked;
      watch->future = future;
      future->watches.pushBack(watch);
      return ZFUTURE_WATCH_PENDING;
    }
  }
  return fail(ZERR_STATE).as(ZFUTURE_WATCH_ERROR);
}

bool zrtFutureWatchDetach(zfuture* future, zfuturewatch* storage) {
  FutureWatch* watch = checked(future, storage);
  // Never waits. False also covers a watch that is already being notified, whose procedures may
  // still run.
  return watch && detach(future, watch);
}

void zrtFutureWatchRemove(zfuture* future, zfuturewatch* storage) {
  FutureWatch* watch = checked(future, storage);
  // A watch that is still linked is simply detached, which calls its release procedure.
  if (!watch || detach(future, watch)) return;
  {
    Lock lock(future->mutex);
    // Waiting for a watch that is queued behind the caller would never end.
    if (!isAt(FutureWatch::kNotifying, watch, future) || !takeFromOwnBatch(watch)) {
      while (isAt(FutureWatch::kNotifying, watch, future)) future->changed.wait(future->mutex);
      return;
    }
  }
  // The watch has left its batch, so nobody else will finish it. It is released without being
  // notified, and outside the block above because finish takes the mutex itself.
  finish(watch, Callbacks(*watch));
}
