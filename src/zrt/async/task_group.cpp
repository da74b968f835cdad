// An item enters a group in two steps. It is reserved first, which counts it as active, so that
// nothing is started that the group would refuse and the group can't end meanwhile. Then it is
// tracked, or the reservation is given back.
//
// The mutex guards the lists, the figures and the promise. Nothing is closed, cancelled or resolved
// while it is held, and no two groups' mutexes are held together.
#include "zrt/async/future.h"
#include "zrt/async/policy.h"
#include "zrt/async/task.h"
#include "zrt/core/linked_list.h"
#include "zrt/core/lock.h"

namespace zrt::async {

void releaseGroup(ztaskgroup* group);
using GroupPtr = Handle<ztaskgroup, releaseGroup>;

struct GroupItem {
  GroupPtr group;
  GroupPtr child;  // When the item stands for one; `future` is then the child's.
  FuturePtr future;
  size_t index;
  Link<GroupItem> toCancel, toClose;
  zfuturewatch watch;
};

}  // namespace zrt::async

struct ztaskgroup {
  size_t limit;
  uint32 cancelOn;
  zrt::RefCount refs{1};  // The creator's, and one for each item that names the group.
  zrt::async::CancelPtr token;
  zrt::async::FuturePair done;  // The promise is taken by whoever resolves it.

  mutable zrt::Mutex mutex;
  ztaskgroupstats stats GUARDED_BY(mutex) = {.FirstIndex = SIZE_MAX, .Accepting = true};
  zrt::ErrorPtr firstError GUARDED_BY(mutex);
  // The tracked items that a cancellation, and the children that a close, has yet to reach.
  zrt::LinkedList<zrt::async::GroupItem, &zrt::async::GroupItem::toCancel> uncancelled;
  zrt::LinkedList<zrt::async::GroupItem, &zrt::async::GroupItem::toClose> unclosed;

  zrt::async::CancelWatchPtr
      cancelWatch;  // Last, so that it is gone before what its procedure uses.
};

namespace zrt::async {

void releaseGroup(ztaskgroup* group) {
  if (releaseScoped(group->refs)) destroy(group);
}

namespace {

// Null for no group, and for one that is being freed.
GroupPtr retain(ztaskgroup* group) {
  MutationScope scope;
  return GroupPtr(group && group->refs.tryRetain() ? group : nullptr);
}

void resolveIfOver(ztaskgroup* group) {
  PromisePtr promise;
  {
    Lock lock(group->mutex);
    if (!group->stats.Accepting && group->stats.Active == 0) promise.swap(group->done.promise);
  }
  if (promise) zrtPromiseResolve(promise.get(), nullptr);
}

// Holds an item's future and child on their own, as the item may end at any moment.
struct Target {
  FuturePtr future;
  GroupPtr child;
};

template <class List>
Target takeTarget(ztaskgroup* group, List& list) {
  MutationScope scope;
  Lock lock(group->mutex);
  GroupItem* item = list.popFront();
  if (!item) return {};
  return {FuturePtr(zrtFutureRef(item->future.get())), retain(item->child.get())};
}

void closeChildren(ztaskgroup* group) {
  while (GroupPtr child = takeTarget(group, group->unclosed).child) zrtTaskGroupClose(child.get());
}

void cancelItems(ztaskgroup* group) {
  for (Target next; (next = takeTarget(group, group->uncancelled)).future;) {
    if (next.child) {
      zrtTaskGroupCancel(next.child.get());
    } else {
      zrtFutureCancel(next.future.get());
    }
  }
}

void onCancelled(ptr data) {
  GroupPtr group = retain(static_cast<ztaskgroup*>(data));
  if (!group) return;
  {
    Lock lock(group->mutex);
    group->stats.Accepting = false;
    group->stats.Cancelling = true;
  }
  cancelItems(group.get());
  resolveIfOver(group.get());
}

zfutureresult resultOf(const GroupItem* item) {
  zfutureresult result = {ZFUTURE_CLOSED};
  zrtFutureResult(item->future.get(), &result);
  ztaskgroupstats stats;
  if (!item->child || !zrtTaskGroupGet(item->child.get(), &stats)) return result;
  if (stats.Failed) return {ZFUTURE_FAILED, nullptr, zrtTaskGroupError(item->child.get())};
  return {stats.Closed ? ZFUTURE_CLOSED : stats.Cancelled ? ZFUTURE_CANCELLED : ZFUTURE_RESOLVED};
}

// Books the end of an item, and returns whether that cancels the group.
bool bookEnd(GroupItem* item, const zfutureresult& result) {
  ztaskgroup* group = item->group.get();
  Lock lock(group->mutex);
  if (group->uncancelled.contains(item)) group->uncancelled.remove(item);
  if (group->unclosed.contains(item)) group->unclosed.remove(item);
  ztaskgroupstats& stats = group->stats;
  --stats.Active;
  ++stats.Completed;
  uint64* totals[] = {&stats.Succeeded, &stats.Failed, &stats.Cancelled, &stats.Closed};
  ++*totals[result.State - ZFUTURE_RESOLVED];
  if (result.State == ZFUTURE_RESOLVED) return false;

  if (!group->firstError) group->firstError.reset(zrtErrorRef(result.Error));
  if (stats.FirstIndex == SIZE_MAX) {
    stats.FirstIndex = item->index;
    stats.FirstState = result.State;
  }
  uint32 bit = ZRT_TASK_GROUP_CANCEL_ON_FAILED << (result.State - ZFUTURE_FAILED);
  return !stats.Cancelling && (group->cancelOn & bit);
}

void onItemDone(ptr data) {
  auto* item = static_cast<GroupItem*>(data);
  if (bookEnd(item, resultOf(item))) zrtTaskGroupCancel(item->group.get());
  resolveIfOver(item->group.get());
}

// An item between its two steps. Unless it is tracked, it counts as rejected.
class Reservation {
 public:
  explicit Reservation(ztaskgroup* group) : group_(group), item_(new (onHeap()) GroupItem{}) {
    if (!item_) return;
    item_->group = retain(group);
    zerrkind refusal = reserve();
    reserved_ = !refusal || fail(refusal);
  }
  Reservation(const Reservation&) = delete;
  ~Reservation() {
    if (tracked_) return;
    {
      Lock lock(group_->mutex);
      ++group_->stats.Rejected;
      group_->stats.Active -= reserved_;
    }
    resolveIfOver(group_);
  }

  // False with the current error set.
  explicit operator bool() const { return reserved_; }

  bool track(zfuture* future, ztaskgroup* child = nullptr) {
    if (future == group_->done.future.get()) return fail(ZERR_STATE);
    item_->future.reset(zrtFutureRef(future));
    if (!item_->future) return false;
    item_->child = retain(child);
    GroupItem* item = item_.release();
    tracked_ = true;
    ztaskgroupstats stats = enlist(item);
    // What happened to the group since the reservation has missed this item.
    if (stats.Cancelling) cancelItems(group_);
    if (!stats.Accepting) closeChildren(group_);
    auto release = [](ptr ended) { destroy(static_cast<GroupItem*>(ended)); };
    watchOrRun(future, &item->watch, onItemDone, release, item);
    return true;
  }

 private:
  zerrkind reserve() {
    Lock lock(group_->mutex);
    if (!group_->stats.Accepting) return ZERR_CLOSED;
    if (group_->limit && group_->stats.Active >= group_->limit) return ZERR_AGAIN;
    ++group_->stats.Active;
    return ZERR_NONE;
  }

  ztaskgroupstats enlist(GroupItem* item) {
    Lock lock(group_->mutex);
    item->index = group_->stats.Added++;
    // Newest first: an older task that stops early would let a newer one start in its place.
    group_->uncancelled.pushFront(item);
    if (item->child) group_->unclosed.pushFront(item);
    return group_->stats;
  }

  ztaskgroup* group_;
  Owned<GroupItem> item_;
  bool reserved_ = false;
  bool tracked_ = false;
};

}  // namespace
}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

ztaskgroup* zrtTaskGroupCreate(const ztaskgroupconfig* given) {
  const ztaskgroupconfig config = given ? *given : ztaskgroupconfig{};
  if (config.CancelOn > ZRT_TASK_GROUP_CANCEL_ON_STOPPED) return fail(ZERR_ARGUMENT);
  GroupPtr group(new (onHeap()) ztaskgroup{config.Limit, config.CancelOn});
  if (!group) return nullptr;
  group->token.reset(zrtCancelChild(config.Cancel));
  if (!group->token || !group->done.create()) return nullptr;
  group->cancelWatch.reset(zrtCancelWatch(group->token.get(), onCancelled, group.get()));
  return group->cancelWatch ? group.release() : nullptr;
}

ztaskgroup* zrtTaskGroupChild(ztaskgroup* parent, const ztaskgroupconfig* config) {
  if (!parent) return fail(ZERR_ARGUMENT);
  Handle<ztaskgroup, zrtTaskGroupDestroy> child(zrtTaskGroupCreate(config));
  if (!child) return nullptr;
  Reservation item(parent);
  return item && item.track(child->done.future.get(), child.get()) ? child.release() : nullptr;
}

void zrtTaskGroupDestroy(ztaskgroup* group) {
  if (!group) return;
  zrtTaskGroupClose(group);
  ztaskgroupstats stats;
  if (zrtTaskGroupGet(group, &stats) && stats.Active) zrtTaskGroupCancel(group);
  releaseGroup(group);
}

bool zrtTaskGroupAdd(ztaskgroup* group, zfuture* future) {
  if (!group || !future) return fail(ZERR_ARGUMENT);
  Reservation item(group);
  return item && item.track(future);
}

zfuture* zrtTaskGroupStart(ztaskgroup* group, ztaskgroupstartproc start, ptr data) {
  if (!group || !start) return fail(ZERR_ARGUMENT);
  Reservation item(group);
  if (!item) return nullptr;
  FreshError error;
  FuturePtr future(start(data));
  if (!future && !error.raised()) fail(ZERR_INTERNAL);
  if (!future || item.track(future.get())) return future.release();
  IsolateError isolated;
  zrtFutureCancel(future.get());
  return nullptr;
}

zfuture* zrtTaskGroupCo(ztaskgroup* group, zcosched* scheduler, ztaskproc procedure, ptr data,
                        const ztaskargs* args, size_t stackSize) {
  return startInGroup(group, procedure,
                      [&] { return zrtTaskCo(scheduler, procedure, data, args, stackSize); });
}

zfuture* zrtTaskGroupSubmit(ztaskgroup* group, ztaskpool* pool, ztaskproc procedure, ptr data,
                            const ztaskargs* args) {
  return startInGroup(group, pool && procedure,
                      [&] { return zrtTaskSubmit(pool, procedure, data, args); });
}

zfuture* zrtTaskGroupSubmitWait(ztaskgroup* group, ztaskpool* pool, ztaskproc procedure, ptr data,
                                const ztaskargs* args) {
  return zrtTaskGroupSubmitUntil(group, pool, procedure, data, args, ZRT_DEADLINE_NEVER);
}

zfuture* zrtTaskGroupSubmitFor(ztaskgroup* group, ztaskpool* pool, ztaskproc procedure, ptr data,
                               const ztaskargs* args, uint64 timeout) {
  return zrtTaskGroupSubmitUntil(group, pool, procedure, data, args, zrtDeadlineAfter(timeout));
}

zfuture* zrtTaskGroupSubmitUntil(ztaskgroup* group, ztaskpool* pool, ztaskproc procedure, ptr data,
                                 const ztaskargs* args, zdeadline deadline) {
  return zrtTaskGroupSubmitUntilCancel(group, pool, procedure, data, args, deadline, nullptr);
}

zfuture* zrtTaskGroupSubmitUntilCancel(ztaskgroup* group, ztaskpool* pool, ztaskproc procedure,
                                       ptr data, const ztaskargs* args, zdeadline deadline,
                                       zcancel* cancel) {
  return startInGroup(group, pool && procedure, [&]() -> zfuture* {
    CancelPtr either(zrtCancelChild(cancel));
    if (!either) return nullptr;
    OnCancel forward(group->token.get(), [&] { zrtCancelRequest(either.get()); });
    if (forward.failed()) return nullptr;
    return zrtTaskSubmitUntilCancel(pool, procedure, data, args, deadline, either.get());
  });
}

bool zrtTaskGroupClose(ztaskgroup* group) {
  if (!group) return fail(ZERR_ARGUMENT);
  GroupPtr held = retain(group);  // A watch on a future that this resolves may destroy the group.
  {
    Lock lock(group->mutex);
    if (!std::exchange(group->stats.Accepting, false)) return false;
  }
  closeChildren(group);
  resolveIfOver(group);
  return true;
}

bool zrtTaskGroupCancel(ztaskgroup* group) {
  return zrtCancelRequest(group ? group->token.get() : nullptr);
}

zfuture* zrtTaskGroupFuture(const ztaskgroup* group) {
  return zrtFutureRef(group ? group->done.future.get() : nullptr);
}

zwaitresult zrtTaskGroupWait(ztaskgroup* group) {
  return zrtTaskGroupWaitUntil(group, ZRT_DEADLINE_NEVER);
}

zwaitresult zrtTaskGroupWaitFor(ztaskgroup* group, uint64 timeout) {
  return zrtTaskGroupWaitUntil(group, zrtDeadlineAfter(timeout));
}

zwaitresult zrtTaskGroupWaitUntil(ztaskgroup* group, zdeadline deadline) {
  return zrtTaskGroupWaitUntilCancel(group, deadline, nullptr);
}

zwaitresult zrtTaskGroupWaitUntilCancel(ztaskgroup* group, zdeadline deadline, zcancel* cancel) {
  FuturePtr done(zrtTaskGroupFuture(group));
  if (!done) return ZWAIT_ERROR;
  zrtTaskGroupClose(group);
  return zrtFutureWaitUntilCancel(done.get(), deadline, cancel);
}

bool zrtTaskGroupGet(const ztaskgroup* group, ztaskgroupstats* stats) {
  if (!group || !stats) return fail(ZERR_ARGUMENT);
  Lock lock(group->mutex);
  *stats = group->stats;
  return true;
}

const zerror* zrtTaskGroupError(const ztaskgroup* group) {
  if (!group) return fail(ZERR_ARGUMENT);
  Lock lock(group->mutex);
  return group->firstError.get();
}

zcancel* zrtTaskGroupCancelToken(const ztaskgroup* group) {
  return zrtCancelRef(group ? group->token.get() : nullptr);
}
