// The engine's record. Network objects hold it with zrtNetEnginePin, and schedule timers and post
// tasks through the public calls, which add only an argument check.
#pragma once

#include "zrt/core/lock.h"
#include "zrt/net/worker.h"

struct znetengine {
  znetworker* workerFor(uint64 affinity) const { return workers[affinity % workers.size()].get(); }
  bool isRunning() const { return state.load() == ZNET_ENGINE_RUNNING; }

  znetengineconfig config;  // Its BufferPool is null.
  znetbufpoolconfig poolConfig;
  zrt::Vector<zrt::Owned<znetworker>> workers;

  // Guards changes of `state` and `pins`. It is never held while waiting for a worker: the states
  // in between keep other life-cycle calls out.
  zrt::Mutex mutex;
  std::atomic<znetenginestate> state = ZNET_ENGINE_STOPPED;
  std::atomic<uint32> pins = 0;

  std::atomic<uint64> timerCounter = 0, operationCounter = 0;
};

namespace zrt::net {

inline Failed failNotRunning(Call call) {
  return call.fail(ZERR_CLOSED, "network engine is not running");
}

}  // namespace zrt::net
