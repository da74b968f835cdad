// The starter and the callback use the bridge one after the other. The assembly word hands it over,
// and the busy flag only catches callers that break this order.
#include "platform/thread.h"
#include "zrt/async/future.h"
#include "zrt/async/policy.h"
#include "zrt/core/record.h"

namespace zrt::async {
namespace {

// Lives in storage that the caller provides, so these functions never allocate or free it. Any
// call but the two that set it up goes through checked(), which relies on the tag.
struct Bridge {
  enum Assembly : uint32 { kAssembling, kReady, kFailed };
  static constexpr uint32 kTag = guardOf("ZFBR");

  zpromise* promise;
  zcancelwatch* watch = nullptr;
  std::atomic<Assembly> assembly = kAssembling;
  uint32 tag = kTag;
  std::atomic<bool> busy = false;
};
static_assert(sizeof(Bridge) <= sizeof(zfuturebridge));

bool checkStorage(const zfuturebridge* storage) {
  return zrtMemRangeValid(storage, sizeof *storage) || fail(ZERR_ARGUMENT);
}

Bridge* checked(const zfuturebridge* storage) {
  if (!checkStorage(storage)) return nullptr;
  auto* bridge = reinterpret_cast<Bridge*>(const_cast<zfuturebridge*>(storage));
  if (bridge->tag != Bridge::kTag) return fail(ZERR_STATE);
  return bridge;
}

void clearBusy(Bridge* bridge) { bridge->busy = false; }

Handle<Bridge, clearBusy> makeBusy(zfuturebridge* storage) {
  Bridge* bridge = checked(storage);
  // The exchange tells whether another call was already inside. If so, the flag stays set for that
  // call to clear; otherwise the handle clears it at the end of the scope.
  if (bridge && bridge->busy.exchange(true)) return fail(ZERR_STATE);
  return Handle<Bridge, clearBusy>(bridge);
}

bool publish(zfuturebridge* storage, Bridge::Assembly outcome) {
  Bridge* bridge = checked(storage);
  if (!bridge) return false;
  MutationScope scope;
  Bridge::Assembly expected = Bridge::kAssembling;
  // Only kAssembling can be replaced, so the first verdict stands and a second call gets
  // ZERR_STATE. A successful exchange must be the last access to the bridge, since a waiting
  // callback may then delete the storage.
  return (!bridge->busy && bridge->assembly.compare_exchange_strong(expected, outcome)) ||
         fail(ZERR_STATE);
}

}  // namespace

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

bool zrtFutureBridgeInit(zfuturebridge* bridge, zpromise* promise) {
  if (!checkStorage(bridge)) return false;
  if (!promise) return fail(ZERR_ARGUMENT);
  new (bridge) Bridge{promise};
  return true;
}

zfuture* zrtFutureBridgeCreate(zfuturebridge* bridge, zcancel* parent) {
  if (!checkStorage(bridge)) return nullptr;
  *bridge = {.Storage = {}};
  zfuture* future;
  // The storage was wiped first, so when no promise can be made, it holds no tag from an earlier
  // use.
  if (zpromise* promise = zrtPromiseCreate(&future, parent)) new (bridge) Bridge{promise};
  return future;
}

zpromise* zrtFutureBridgePromise(const zfuturebridge* storage) {
  Bridge* bridge = checked(storage);
  return bridge ? bridge->promise : nullptr;
}

bool zrtFutureBridgeWatch(zfuturebridge* storage, zcancelproc procedure, ptr data) {
  if (!procedure) return fail(ZERR_ARGUMENT);
  auto bridge = makeBusy(storage);
  if (!bridge) return false;
  // One watch at a time; after zrtFutureBridgeUnwatch the slot is free again.
  if (bridge->watch) return fail(ZERR_STATE);
  zcancelwatch* watch = zrtCancelWatch(producerToken(bridge->promise), procedure, data);
  MutationScope scope;
  bridge->watch = watch;
  return watch;
}

void zrtFutureBridgeUnwatch(zfuturebridge* storage) {
  auto bridge = makeBusy(storage);
  if (!bridge) return;
  zcancelwatch* watch;
  {
    MutationScope scope;
    // Emptying the slot first means that a later call can't remove the same watch twice.
    watch = std::exchange(bridge->watch, nullptr);
  }
  zrtCancelUnwatch(watch);
}

bool zrtFutureBridgeReady(zfuturebridge* bridge) { return publish(bridge, Bridge::kReady); }

bool zrtFutureBridgeFail(zfuturebridge* bridge) { return publish(bridge, Bridge::kFailed); }

bool zrtFutureBridgeWait(const zfuturebridge* storage) {
  Bridge* bridge = checked(storage);
  if (!bridge) return false;
  while (bridge->assembly == Bridge::kAssembling) platform::yieldThread();
  // The second read can't differ from the one that ended the loop, as publish never replaces a
  // verdict. False means either kFailed or, with an error, unusable storage.
  return bridge->assembly == Bridge::kReady;
}
