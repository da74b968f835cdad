// The engine's record. Network objects hold it with zrtNetEnginePin, and schedule timers and post
// tasks through the public calls, which add only an argument check.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/core/ownership.h"
#include "zrt/net/worker.h"

struct znetengine {
  znetworker* workerFor(uint64 affinity) const { return workers[affinity % workers.size()].get(); }
  bool isRunning() const { return state.load() == ZNET_ENGINE_RUNNING; }
  bool takesWork() const { return isRunning() && !claim.load(std::memory_order_relaxed); }

  znetengineconfig config;  // Its BufferPool is null.
  znetbufpoolconfig poolConfig;
  zrt::Vector<zrt::Owned<znetworker>> workers;

  // Guards changes of `state` and `pins`. It is never held while waiting for a worker: the states
  // in between keep other life-cycle calls out. Those are entered in a mutation scope.
  zrt::Mutex mutex;
  std::atomic<znetenginestate> state = ZNET_ENGINE_STOPPED;
  std::atomic<uint32> pins = 0;
  bool destroying = false;  // By its creator. A collector that stops it sets only the state.

  zrt::RefCount refs{1};  // The creator's, and a collector's.
  bool cleared = false;   // This and the claim belong to a collector.
  std::atomic<const void*> claim = nullptr;

  std::atomic<uint64> timerCounter = 0, operationCounter = 0;
};

namespace zrt::net {

// Ends every worker, and reports the first failure.
bool stopWorkers(znetengine* engine);
void releaseEngine(znetengine* engine);

inline Failed failNotRunning(Call call) {
  return call.fail(ZERR_CLOSED, "network engine is not running");
}

}  // namespace zrt::net
