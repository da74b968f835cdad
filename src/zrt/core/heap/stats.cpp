// A thread counts into one of a few shards. Reading, resetting and switching hold all of them, so
// each happens at one instant for every thread.
#include "zrt/core/heap/stats.h"

#include <span>

#include "platform/thread.h"
#include "zrt/core/lock.h"

namespace zrt::heap {
namespace {

// Counts the allocator's calls and bytes, and adds the shards up on request. The counting
// functions go through updateOwnShard, which holds one shard's lock and looks at gCounting under
// it. Enabling takes all the locks, so once counting is switched off no late update follows. The
// alignment keeps the shards off each other's cache lines.
struct alignas(128) Shard {
  Mutex mutex;
  zmemstats stats = {};
};

constinit Shard gShards[16];

struct LockAllShards {
  LockAllShards() {
    // In array order for everyone, so two threads that want all the locks can't block each other.
    for (Shard& shard : gShards) shard.mutex.lock();
  }
  ~LockAllShards() {
    for (Shard& shard : gShards) shard.mutex.unlock();
  }
};

void add(uint64& counter, uint64 amount) {
  // A full counter stays at its maximum: UINT64_MAX - 1 plus 3 would wrap to 1.
  if (__builtin_add_overflow(counter, amount, &counter)) counter = UINT64_MAX;
}

void updateOwnShard(auto update) {
  // Threads 5 and 21 share a shard, hence the lock.
  Shard& shard = gShards[platform::threadId() % std::size(gShards)];
  Lock lock(shard.mutex);
  if (detail::gCounting) update(shard.stats);
}

// From MallocCalls on, the record is nothing but counters.
std::span<uint64> counters(zmemstats& stats) {
  // Whatever follows MallocCalls in the record must be a uint64, as it is summed like one.
  constexpr size_t kStart = offsetof(zmemstats, MallocCalls);
  return {reinterpret_cast<uint64*>(reinterpret_cast<char*>(&stats) + kStart),
          (sizeof stats - kStart) / sizeof(uint64)};
}

}  // namespace

constinit Published<bool> detail::gCounting;

void detail::count(Counter calls, Counter byteCount, size_t size) {
  updateOwnShard([&](zmemstats& stats) {
    add(stats.*calls, 1);
    // A null member pointer means that there are no bytes to count.
    if (byteCount) add(stats.*byteCount, size);
  });
}

void detail::countNewBlock(size_t size) {
  auto addBlock = [&](uint64& calls, uint64& byteCount) {
    add(calls, 1);
    add(byteCount, size);
  };
  updateOwnShard([&](zmemstats& stats) {
    addBlock(stats.BlockAllocCalls, stats.BlockAllocBytes);
    // A block of exactly kLargestPooled bytes still counts as pooled.
    if (size > kLargestPooled) return addBlock(stats.DirectAllocCalls, stats.DirectAllocBytes);
    addBlock(stats.PooledAllocCalls, stats.PooledAllocBytes);
    addBlock(stats.ClassCalls[classOf(size)], stats.ClassBytes[classOf(size)]);
  });
}

}  // namespace zrt::heap

using namespace zrt::heap;

void zrtMemStatsEnable(bool enable) {
  LockAllShards lock;
  detail::gCounting = enable;
}

bool zrtMemStatsEnabled() { return detail::gCounting; }

void zrtMemStatsReset() {
  LockAllShards lock;
  for (Shard& shard : gShards) shard.stats = {};
}

void zrtMemStatsGet(zmemstats* stats) {
  if (!stats) return zrtSetErrorKind(ZERR_ARGUMENT);
  LockAllShards lock;
  *stats = {detail::gCounting, kAlignment, kLargestPooled, kClassCount};
  // The initialiser has zeroed the counters, so the sums can build up in the caller's record.
  std::span<uint64> sums = counters(*stats);
  for (Shard& shard : gShards) {
    for (size_t i = 0; i < sums.size(); ++i) add(sums[i], counters(shard.stats)[i]);
  }
}
