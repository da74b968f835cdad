#include "server/generation/generation.h"

#include <algorithm>

#include "server/generation/reaper.h"
#include "server/generation/service.h"
#include "server/generation/workers.h"
#include "server/script/script.h"

namespace cvn {
namespace {

using namespace zrt;

constexpr uint64 kSettlingTime = 20'000, kRecheckTime = 200'000;

constinit std::atomic<size_t> gUnfinalized;

}  // namespace

Generation::Generation(uint64 id, CVN_ServerInfo& server, Config& config)
    : id(id), server(server), config(config.retain()), timers(*this) {
  server.Generation = this;
  ++gUnfinalized;
}

GenerationRef Generation::create(CVN_ServerInfo& server, Config& config) {
  static constinit std::atomic<uint64> lastId;
  return GenerationRef(new (onHeap()) Generation(++lastId, server, config));
}

Generation::~Generation() {
  std::printf("[cvn] generation finalized: server '%s' (connections=0)\n", server.Name);
  setService(nullptr);
  for (CVN_HostInfo& host : hostsOf(server)) publishScript(&host, nullptr);
  server.Generation = nullptr;
}

void Generation::setService(Owned<Service> service) {
  service_ = std::move(service);
  server.Runtime = service_.get();
}

void Generation::publish() {
  server.State = server.Enabled ? CVN_RUN_RUNNING : CVN_RUN_STOPPED;
  for (CVN_HostInfo& host : hostsOf(server)) {
    host.State = host.Enabled ? server.State : CVN_RUN_STOPPED;
  }
  if (slot) slot->handTo(this);
  timers.open();
}

void Generation::retire() {
  if (retired_.exchange(true)) return;
  slot.reset();
  timers.close();
  endUse(this);
}

void Generation::reap() {
  switch (ending_) {
    case Ending::kOutlastTasks:
      ending_ = Ending::kFinishScripts;
      return outlastTasks();
    case Ending::kFinishScripts:
      return finishScripts();
    case Ending::kFree:
      return destroy(this);
  }
}

// What the scripts have posted to the workers may use what their ServiceUnit frees, such as the
// news of a last connection's end. So each worker first does all that it had before it.
void Generation::outlastTasks() {
  busyWorkers_.set(zrtNetEngineWorkerCount(server.Engine));
  auto pass = [](znetworker*, ptr data) {
    auto* self = static_cast<Generation*>(data);
    if (self->busyWorkers_.release()) reaper::submit(self);
  };
  postToEveryWorker(server.Engine, pass, this);
}

void Generation::finishScripts() {
  for (CVN_HostInfo& host : hostsOf(server)) {
    if (ScriptRef script = retainScript(&host)) script->finish();
  }
  outlastCallbacks();
  ending_ = Ending::kFree;
  --gUnfinalized;
  releaseGeneration(this);
}

// A socket that ServiceUnit has closed says so some turns of its worker later, and a task may be
// queued or running. So each worker holds on to the code until it has done all that it had before
// it, and a moment longer.
void Generation::outlastCallbacks() {
  for (uint32 left = zrtNetEngineWorkerCount(server.Engine); left; --left) references_.retain();
  auto settle = [](znetworker* worker, ptr self) {
    static_cast<Generation*>(self)->settle(worker);
  };
  postToEveryWorker(server.Engine, settle, this);
}

void Generation::settle(znetworker* worker) {
  stepLater(worker, kSettlingTime, [](Generation* self, znetworker* worker) {
    self->isAwaitedHere() ? self->outlastEvents(worker) : releaseGeneration(self);
  });
}

// The scripts' streams close when their peers like, and their timers may start others. What the
// last of them has set off then settles, too.
void Generation::outlastEvents(znetworker* worker) {
  stepLater(worker, kRecheckTime, [](Generation* self, znetworker* worker) {
    self->isAwaitedHere() ? self->outlastEvents(worker) : self->settle(worker);
  });
}

bool Generation::isAwaitedHere() const {
  return std::ranges::any_of(hostsOf(server), [](CVN_HostInfo& host) {
    ScriptRef script = retainScript(&host);
    return script && script->isAwaitedHere();
  });
}

template <class Step>
void Generation::stepLater(znetworker* worker, uint64 delay, Step) {
  auto due = [](znetworker* worker, uint64, znetresult, ptr self) {
    Step()(static_cast<Generation*>(self), worker);
  };
  IsolateError isolated;
  if (zrtNetEngineAfter(server.Engine, zrtNetWorkerIndex(worker), delay, due, this)) return;
  // Without memory for a timer the code stays for good. Once the engine is stopping, it stays until
  // that has stopped (reaper::pause).
  if (zrtNetEngineState(server.Engine) != ZNET_ENGINE_RUNNING) releaseGeneration(this);
}

// The caller may be a callback of these very scripts, which has yet to return. Before the
// retirement, outlastCallbacks() is still to come and waits for that.
void Generation::endLease() {
  if (!retired_) return releaseGeneration(this);
  znetworker* worker = zrtNetEngineCurrent(server.Engine);
  settle(worker ? worker : zrtNetEngineWorker(server.Engine, 0));
}

bool Generation::allFinalized() { return gUnfinalized == 0; }

void endUse(Generation* generation) {
  if (generation->uses_.release()) reaper::submit(generation);
}

void releaseGeneration(Generation* generation) {
  if (generation->references_.release()) reaper::submit(generation);
}

}  // namespace cvn
