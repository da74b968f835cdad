// The engine for a collector. Its edges are the data of the queued tasks and of the timers.
//
// A worker's queue and heap are its own, so they can be read only while it is parked or has ended.
// A plain post that arrives during a freeze only adds a command, which the next look refuses.
#include "zrt/core/participant.h"
#include "zrt/net/engine.h"

namespace zrt::net {

struct EngineRules : Participant<znetengine> {
  // Calls `visit(data, policy)` for all that waits on the worker. False when it can't tell all.
  template <class Visit>
  static bool walk(const znetworker& worker, Visit visit) {
    bool still = worker.parked_ || !worker.running_;
    if (!still || !worker.gate.isEmpty() || worker.posts_.size() || worker.portLent_ ||
        lendsBlocks(worker)) {
      return false;
    }
    auto visitTimer = [&](Timer* timer) {
      return timer->policy && visit(timer->data, timer->policy);
    };
    auto visitCommand = [&](ptr node) {
      auto* command = static_cast<Command*>(node);
      if (command->kind == Command::kCancelTimer) return true;
      if (command->kind == Command::kAddTimer) return visitTimer(command->timer);
      return command->policy && visit(command->data, command->policy);
    };
    std::span<Timer* const> timers = worker.timers_.all();
    return worker.commands_.all(visitCommand) &&
           std::all_of(timers.begin(), timers.end(), visitTimer);
  }

  template <class Visit>
  static bool walk(znetengine& engine, Visit visit) {
    return everyWorker(engine, [&](const znetworker& worker) { return walk(worker, visit); });
  }

  template <class Test>
  static bool everyWorker(znetengine& engine, Test test) {
    return std::all_of(engine.workers.begin(), engine.workers.end(),
                       [&](auto& worker) { return test(*worker); });
  }

  static bool lendsBlocks(const znetworker& worker) {
    znetbufpoolinfo info = {};
    if (worker.pool_) zrtNetBufPoolGet(worker.pool_, &info);
    return info.LiveBlocks != 0;
  }

  static bool isSteady(znetengine& engine) {
    znetenginestate state = engine.state;
    return state != ZNET_ENGINE_STARTING && state != ZNET_ENGINE_STOPPING && !engine.destroying &&
           walk(engine, [](ptr, const void*) { return true; });
  }
  static bool trace(znetengine& engine, Edges edges) {
    return walk(engine, [&](ptr data, auto* policy) { return edges({data, policy->Ops}); });
  }
  static void drop(znetengine* engine) { releaseEngine(engine); }

  static bool isReady(znetengine& engine) {
    return engine.state == ZNET_ENGINE_DESTROYING && !engine.pins &&
           everyWorker(engine, [](const znetworker& worker) {
             return !worker.running_ && !worker.stalled_ && !lendsBlocks(worker);
           });
  }

  // A stop that doesn't wait. The workers run what is queued and close their timers.
  static zrtownershipprepareresult settle(znetengine& engine) {
    {
      MutationScope scope;
      Lock lock(engine.mutex);
      if (engine.pins) return ZRT_OWNERSHIP_PREPARE_BUSY;
      engine.state = ZNET_ENGINE_DESTROYING;
    }
    for (auto& worker : engine.workers) worker->gate.seal();
    if (everyWorker(engine, [](znetworker& worker) { return worker.gate.isEmpty(); })) {
      for (auto& worker : engine.workers) worker->requestStop();
    }
    if (everyWorker(engine,
                    [](znetworker& worker) { return worker.running_ || !worker.stalled_; })) {
      return ZRT_OWNERSHIP_PREPARE_BUSY;
    }
    kNetErrors.fail(ZERR_STATE, ZNET_ERROR_ENGINE_STOP, "prepare-engine",
                    "network worker shutdown tasks did not converge");
    return ZRT_OWNERSHIP_PREPARE_FAILED;
  }

  static bool finish(znetengine& engine) { return stopWorkers(&engine); }
};

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

zrtownershipref zrtNetEngineOwnership(const znetengine* engine) {
  return referenceTo(engine, kOps<EngineRules>);
}

const zrtownershipadapterv1* zrtNetEngineOwnershipAdapterV1(
    zrtownershipref reference, const znettaskownershipv1* const* taskList, size_t taskCount,
    const znettimerownershipv1* const* timerList, size_t timerCount,
    const zrtownershippreparationv1** preparation) {
  Accepted<znettaskownershipv1> tasks{taskList, taskCount};
  Accepted<znettimerownershipv1> timers{timerList, timerCount};
  auto isListed = [&](ptr, const void* policy) { return tasks.has(policy) || timers.has(policy); };
  znetengine* engine = recognise<EngineRules>(reference);
  return admitIf<EngineRules>(
      engine && tasks.isValid() && timers.isValid() && EngineRules::walk(*engine, isListed),
      preparation);
}
