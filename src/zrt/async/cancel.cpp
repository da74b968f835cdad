// A token knows its parent but not its children. Instead a watch has one node in the list of every
// token from its own up to the root, so a request only walks the list of the token that it was made
// on. Nothing joins the list of a requested token, which lets the request take the nodes off one
// at a time and hold no lock while it calls.
//
// The mutex of a token and that of a watch are never held together.
#include "platform/thread.h"
#include "zrt/async/cancel_core.h"

namespace zrt::async {
namespace {

constinit std::atomic<uint64> gRequestCount;

// Calls the procedure unless that was done before or is no longer wanted. Takes a reference.
void fire(zcancelwatch* watch) {
  Defer done([&] { release(watch); });
  {
    MutationScope scope;
    Lock lock(watch->mutex);
    if (watch->unwatched || watch->triggered.exchange(true)) return;
    watch->runningOn = platform::threadId();
  }
  callBack(watch->policy, watch->procedure, watch->data);
  MutationScope scope;
  Lock lock(watch->mutex);
  watch->runningOn = 0;
  watch->returned.notifyAll();
}

// The next watch of a requested token, with a reference for `fire`. Null ends the dispatch.
zcancelwatch* takeNextWatch(zcancel* token) {
  MutationScope scope;
  Lock lock(token->mutex);
  CancelNode* node = token->nodes.popFront();
  token->dispatching = node;
  if (!node) return nullptr;
  node->watch->refs.retain();
  return node->watch;
}

// Takes a reference.
void dispatch(zcancel* token) {
  while (zcancelwatch* watch = takeNextWatch(token)) fire(watch);
  zrtCancelDestroy(token);
}

// Links the watch into its chain of tokens. False when one of them is requested already.
bool link(zcancelwatch* watch) {
  bool requested = false;
  zcancel* token = watch->token.get();
  for (CancelNode& node : watch->nodes()) {
    node = {{}, watch, token};
    Lock lock(token->mutex);
    if (token->requested) {
      requested = true;
    } else {
      token->nodes.pushFront(&node);
    }
    token = token->parent;
  }
  return !requested;
}

// False for a second call, which is possible while the procedure runs and needs a reference of its
// own.
bool markUnwatched(zcancelwatch* watch) {
  Lock lock(watch->mutex);
  if (watch->unwatched) watch->refs.retain();
  return !std::exchange(watch->unwatched, true);
}

void unlink(zcancelwatch* watch) {
  for (CancelNode& node : watch->nodes()) {
    Lock lock(node.token->mutex);
    if (node.token->nodes.contains(&node)) node.token->nodes.remove(&node);
  }
}

zcancelwatch* attach(zcancel* token, zcancelproc procedure, ptr data,
                     const zcancelwatchownershipv1* policy) {
  zcancelwatch* watch;
  {
    MutationScope scope;
    CancelPtr held(zrtCancelRef(token));
    if (!held) return nullptr;
    size_t depth = 0;
    for (; token; token = token->parent) ++depth;
    watch = new (onHeap(depth * sizeof(CancelNode)))
        zcancelwatch{RefCount(), std::move(held), procedure, data, policy, depth};
    if (!watch || link(watch)) return watch;
    watch->refs.retain();
  }
  fire(watch);
  return watch;
}

}  // namespace

void release(zcancelwatch* watch) {
  if (!releaseScoped(watch->refs)) return;
  if (watch->policy) dropKeepingError(watch->policy->Drop, watch->data);
  destroy(watch);
}

void markRequested(zcancel* token) {
  token->requested = true;
  ++gRequestCount;
}

uint64 cancelRequestCount() { return gRequestCount; }

}  // namespace zrt::async

using namespace zrt;
using namespace zrt::async;

zcancel* zrtCancelCreate() { return new (onHeap()) zcancel; }

zcancel* zrtCancelChild(zcancel* parent) {
  if (!parent) return zrtCancelCreate();
  MutationScope scope;
  CancelPtr token(zrtCancelCreate());
  if (!token || !(token->parent = zrtCancelRef(parent))) return nullptr;
  return token.release();
}

zcancel* zrtCancelRef(zcancel* token) {
  MutationScope scope;
  if (!token || token->cleared || !token->refs.tryRetain()) return fail(ZERR_ARGUMENT);
  return token;
}

void zrtCancelDestroy(zcancel* token) {
  if (!token) return;
  MutationScope scope;
  while (token && token->refs.release()) destroy(std::exchange(token, token->parent));
}

bool zrtCancelRequest(zcancel* token) {
  if (!token) return fail(ZERR_ARGUMENT);
  {
    MutationScope scope;
    if (token->cleared) return fail(ZERR_STATE);
    Lock lock(token->mutex);
    if (token->requested.exchange(true)) return false;
    ++gRequestCount;
    if (token->nodes.empty()) return true;
    token->dispatching = true;
    token->refs.retain();  // A procedure may drop the reference that the caller came with.
  }
  fiberLocal().cancellations.run(token, dispatch);
  return true;
}

bool zrtCancelRequested(const zcancel* token) {
  while (token && !token->requested) token = token->parent;
  return token;
}

zcancelwatch* zrtCancelWatch(zcancel* token, zcancelproc procedure, ptr data) {
  if (!procedure) return fail(ZERR_ARGUMENT);
  return attach(token, procedure, data, nullptr);
}

zcancelwatch* zrtCancelWatchOwnedV1(zcancel* token, ptr data,
                                    const zcancelwatchownershipv1* policy) {
  if (!data || !hasOwnSize(policy) || !policy->Notify || !policy->Drop ||
      !isComplete(policy->Ops)) {
    return fail(ZERR_ARGUMENT);
  }
  return attach(token, policy->Notify, data, policy);
}

bool zrtCancelTriggered(const zcancelwatch* watch) {
  if (!watch) return fail(ZERR_ARGUMENT);
  return watch->triggered;
}

void zrtCancelUnwatch(zcancelwatch* watch) {
  if (!watch) return;
  {
    MutationScope scope;
    if (markUnwatched(watch)) unlink(watch);
  }
  {
    Lock lock(watch->mutex);
    while (watch->runningOn && watch->runningOn != platform::threadId()) {
      watch->returned.wait(watch->mutex);
    }
  }
  release(watch);
}
