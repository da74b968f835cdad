#include "zrt/net/engine.h"

#include "platform/thread.h"
#include "zrt/net/buffer.h"

namespace zrt::net {
namespace {

constexpr uint32 kMaxWorkers = 256, kMaxDefaultWorkers = 64;

constexpr znetengineconfig kDefaults{.CommandCapacity = 4096,
                                     .NodeCacheBytes = 65536,
                                     .TimerLimit = 65536,
                                     .EventBatch = 128,
                                     .PortPostLimit = 4096,
                                     .PortOperationCache = 64,
                                     .IdleWait = 1000000};

bool isValid(const znetengineconfig& config) {
  auto within = [](size_t value, size_t least, size_t most) {
    return value >= least && value <= most;
  };
  return within(config.Backend, ZNET_PORT_AUTO, ZNET_PORT_SELECT) &&
         config.Workers <= kMaxWorkers && within(config.CommandCapacity, 2, 1 << 30) &&
         within(config.TimerLimit, 1, UINT32_MAX) && within(config.EventBatch, 1, 4096) &&
         config.PortPostLimit != 0;
}

bool isSteady(znetenginestate state) {
  return state == ZNET_ENGINE_STOPPED || state == ZNET_ENGINE_RUNNING;
}

bool beginStop(znetengine* engine) {
  MutationScope scope;
  Lock lock(engine->mutex);
  if (!isSteady(engine->state) || engine->claim || engine->pins) return false;
  engine->state = ZNET_ENGINE_STOPPING;
  return true;
}

// What keeps the engine, or null. It is empty while another call destroys the engine.
cstr beginDestroy(znetengine* engine) {
  MutationScope scope;
  Lock lock(engine->mutex);
  if (engine->claim && !engine->cleared) return "network engine is claimed by an ownership plan";
  if (engine->state == ZNET_ENGINE_STARTING || engine->state == ZNET_ENGINE_STOPPING) {
    return "network engine is changing state or has no creator owner";
  }
  if (engine->destroying) return "";
  if (engine->pins) return "network engine still has live network objects";
  engine->state = ZNET_ENGINE_DESTROYING;
  engine->destroying = true;
  return nullptr;
}

void markStopped(znetengine* engine) {
  MutationScope scope;
  Lock lock(engine->mutex);
  engine->state = ZNET_ENGINE_STOPPED;
  engine->destroying = false;
}

}  // namespace

// Nobody is handing work in by the time a worker is told to stop, so its drain sees all of it.
bool stopWorkers(znetengine* engine) {
  for (auto& worker : engine->workers) worker->gate.seal();
  for (auto& worker : engine->workers) worker->gate.awaitEmpty();
  for (auto& worker : engine->workers) worker->requestStop();
  bool clean = true;
  for (auto& worker : engine->workers) {
    if (clean) {
      clean = worker->join();
    } else {
      IsolateError isolated;
      worker->join();
    }
  }
  return clean;
}

void releaseEngine(znetengine* engine) {
  if (zrtRefReleaseScoped(&engine->refs) == 0) destroy(engine);
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

void zrtNetEngineConfigInit(znetengineconfig* config) {
  if (config) *config = kDefaults;
}

znetengine* zrtNetEngineCreate(const znetengineconfig* given) {
  znetengineconfig config = given ? *given : kDefaults;
  znetbufpoolconfig pool;
  zrtNetBufPoolConfigInit(&pool);
  if (config.BufferPool) pool = *std::exchange(config.BufferPool, nullptr);
  if (!checkPoolConfig(pool)) return nullptr;
  if (!isValid(config)) {
    return kNetErrors.fail(ZERR_ARGUMENT, ZNET_ERROR_ENGINE_CREATE, "create-engine",
                           "invalid network engine configuration");
  }
  if (config.Workers == 0) {
    config.Workers = std::min(platform::processorCount(), kMaxDefaultWorkers);
  }

  Owned<znetengine> engine(new (onHeap()) znetengine{config, pool});
  if (!engine) return nullptr;
  for (uint32 index = 0; index < config.Workers; index++) {
    Owned<znetworker> worker(new (onHeap()) znetworker(engine.get(), index));
    if (!worker || !engine->workers.push(std::move(worker))) return nullptr;
  }
  return engine.release();
}

bool zrtNetEngineStart(znetengine* engine) {
  if (!engine) return fail(ZERR_ARGUMENT);
  znetenginestate found;
  {
    MutationScope scope;
    Lock lock(engine->mutex);
    found = engine->claim ? ZNET_ENGINE_DESTROYING : engine->state.load();
    if (found == ZNET_ENGINE_STOPPED) engine->state = ZNET_ENGINE_STARTING;
  }
  if (found == ZNET_ENGINE_RUNNING) return true;
  if (found != ZNET_ENGINE_STOPPED) {
    return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_ENGINE_START, "start-engine",
                           "network engine is changing state or claimed");
  }

  for (auto& worker : engine->workers) {
    if (worker->start()) continue;
    IsolateError isolated;
    stopWorkers(engine);
    markStopped(engine);
    return false;
  }
  Lock lock(engine->mutex);
  for (auto& worker : engine->workers) worker->gate.open();
  engine->state = ZNET_ENGINE_RUNNING;
  return true;
}

bool zrtNetEngineStop(znetengine* engine) {
  constexpr Call call{kNetErrors, ZNET_ERROR_ENGINE_STOP, "stop-engine"};
  if (!engine) return fail(ZERR_ARGUMENT);
  if (zrtNetEngineCurrent(engine)) {
    return call.fail(ZERR_STATE, "a network worker cannot stop its own engine");
  }
  if (!beginStop(engine)) {
    return call.fail(ZERR_STATE, "network engine is changing state, claimed or has live objects");
  }
  bool clean = stopWorkers(engine);
  markStopped(engine);
  return clean;
}

bool zrtNetEngineDestroy(znetengine* engine) {
  constexpr Call call{kNetErrors, ZNET_ERROR_ENGINE_STOP, "destroy-engine"};
  if (!engine) return true;
  if (zrtNetEngineCurrent(engine)) {
    return call.fail(ZERR_STATE, "a network worker cannot destroy its own engine");
  }
  if (cstr obstacle = beginDestroy(engine)) return *obstacle && call.fail(ZERR_STATE, obstacle);
  if (!stopWorkers(engine)) {
    markStopped(engine);
    return false;
  }
  releaseEngine(engine);
  return true;
}

bool zrtNetEnginePin(znetengine* engine) {
  if (!engine) return false;
  bool running;
  {
    Lock lock(engine->mutex);
    running = engine->takesWork();
    if (running && engine->pins != UINT32_MAX) return ++engine->pins;
  }
  if (running) return failSizeOverflow();
  return kNetErrors.fail(ZERR_CLOSED, ZNET_ERROR_ENGINE_POST, "hold-engine",
                         "network engine is not accepting object owners");
}

bool zrtNetEngineUnpin(znetengine* engine) {
  if (!engine) return fail(ZERR_ARGUMENT);
  {
    Lock lock(engine->mutex);
    if (engine->pins != 0) return engine->pins--;
  }
  return fail(ZERR_STATE);
}

znetenginestate zrtNetEngineState(const znetengine* engine) {
  return engine ? engine->state.load() : ZNET_ENGINE_DESTROYING;
}

uint32 zrtNetEngineWorkerCount(const znetengine* engine) {
  return engine ? engine->workers.size() : 0;
}

znetworker* zrtNetEngineWorker(znetengine* engine, uint32 index) {
  if (index >= zrtNetEngineWorkerCount(engine)) return fail(ZERR_RANGE);
  return engine->workers[index].get();
}

znetworker* zrtNetEngineCurrent(znetengine* engine) {
  znetworker* worker = znetworker::current();
  return worker && worker->engine == engine ? worker : nullptr;
}

znetengine* zrtNetWorkerEngine(const znetworker* worker) {
  return worker ? worker->engine : nullptr;
}

uint32 zrtNetWorkerIndex(const znetworker* worker) {
  return worker ? worker->index : fail(ZERR_ARGUMENT).as(UINT32_MAX);
}

bool zrtNetWorkerIsCurrent(const znetworker* worker) { return worker && worker->isCurrent(); }

znetport* zrtNetWorkerPort(znetworker* worker) {
  if (worker && worker->isRunning()) return worker->lendPort();
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_ENGINE_POST, "worker-port",
                         "network worker is not running");
}

znetbufpool* zrtNetWorkerBufPool(znetworker* worker) {
  if (!worker) return fail(ZERR_ARGUMENT);
  if (worker->isCurrent()) return worker->pool();
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_ENGINE_POST, "worker-buffer-pool",
                         "network worker buffer pool is only available on its worker");
}

uint64 zrtNetWorkerOperationId(znetworker* worker) {
  if (!worker) return fail(ZERR_ARGUMENT).as(0);
  return worker->engine->operationCounter.fetch_add(1, std::memory_order_relaxed) + 1;
}

ptr zrtNetWorkerAlloc(znetworker* worker, size_t size) {
  if (!worker || size == 0) return fail(ZERR_ARGUMENT);
  return worker->allocate(size);
}

void zrtNetWorkerFree(znetworker* worker, ptr memory, size_t size) {
  if (memory && worker && size != 0) return worker->free(memory, size);
  zrtFree(memory);
}
