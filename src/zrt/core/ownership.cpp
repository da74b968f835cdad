// The ownership domain: threads that are inside a mutation, counted in shards, and one freezer.
//
// A mutator raises its shard's count and then looks for a freezer; a freezer announces itself and
// then looks at every count. All four steps are sequentially consistent, so at least one of the two
// sees the other and steps back.
#include "zrt/core/ownership.h"

#include "platform/thread.h"
#include "zrt/core/error.h"

namespace zrt {
namespace {

enum Mode : uint32 { kMutation = 1, kFreeze = 2, kMutationUnderFreeze = 3 };

struct alignas(128) Shard {
  std::atomic<uint32> mutators;
};

constexpr uint32 kShardCount = 64;
constinit Shard gShards[kShardCount];
constinit std::atomic<bool> gFrozen;

thread_local constinit Shard* tShard = nullptr;
thread_local constinit zrtownershipscope* tFreeze = nullptr;  // The freeze that this thread holds.

Shard& ownShard() {
  static constinit std::atomic<uint32> threads;
  if (!tShard) tShard = &gShards[threads.fetch_add(1, std::memory_order_relaxed) % kShardCount];
  return *tShard;
}

bool checkUnused(const zrtownershipscope* scope) {
  if (!scope) return fail(ZERR_ARGUMENT);
  bool used = scope->Self || scope->Parent || scope->Thread || scope->Children || scope->Mode;
  return !used || fail(ZERR_STATE);
}

RefCount* asCount(volatile void* count) { return static_cast<RefCount*>(const_cast<void*>(count)); }

}  // namespace

void MutationScope::joinDomain() {
  Shard& shard = ownShard();
  shard.mutators.fetch_add(1);
  while (gFrozen.load() && !tFreeze) {
    shard.mutators.fetch_sub(1);
    while (gFrozen.load()) platform::yieldThread();
    shard.mutators.fetch_add(1);
  }
}

void MutationScope::leaveDomain() { tShard->mutators.fetch_sub(1, std::memory_order_release); }

}  // namespace zrt

using namespace zrt;

bool zrtOwnershipMutationBegin(zrtownershipscope* scope) {
  if (!checkUnused(scope)) return false;
  MutationScope::enter();
  *scope = {scope, tFreeze, platform::threadId(), 0, tFreeze ? kMutationUnderFreeze : kMutation};
  if (tFreeze) ++tFreeze->Children;
  return true;
}

bool zrtOwnershipFreezeTryBegin(zrtownershipscope* scope) {
  if (!checkUnused(scope) || gFrozen.exchange(true)) return false;
  for (Shard& shard : gShards) {
    if (shard.mutators.load() != 0) {
      gFrozen.store(false);
      return false;
    }
  }
  *scope = {scope, nullptr, platform::threadId(), 0, kFreeze};
  tFreeze = scope;
  return true;
}

bool zrtOwnershipScopeEnd(zrtownershipscope* scope) {
  if (!scope) return fail(ZERR_ARGUMENT);
  if (scope->Self != scope || scope->Thread != platform::threadId()) return fail(ZERR_STATE);
  if (scope == tFreeze) {
    if (MutationScope::active()) return fail(ZERR_STATE);
    tFreeze = nullptr;
    gFrozen.store(false);
  } else {
    Mode expected = tFreeze ? kMutationUnderFreeze : kMutation;
    if (scope->Mode != expected || scope->Parent != tFreeze || !MutationScope::active()) {
      return fail(ZERR_STATE);
    }
    if (tFreeze) --tFreeze->Children;
    MutationScope::leave();
  }
  *scope = {};
  return true;
}

int32 zrtRefRetain(volatile int32* count) { return count ? asCount(count)->retainChecked() : -1; }

int32 zrtRefRelease(volatile int32* count) { return count ? asCount(count)->releaseChecked() : -1; }

ptr zrtRefRetainScoped(ptr object) {
  MutationScope scope;
  return zrtRefRetain(static_cast<int32*>(object)) > 0 ? object : nullptr;
}

int32 zrtRefReleaseScoped(ptr object) {
  MutationScope scope;
  return zrtRefRelease(static_cast<int32*>(object));
}
