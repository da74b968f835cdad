// Statistics are read without a lock, so the figures of one snapshot may be moments apart.
#include "zrt/net/engine.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// Pairs each counter of a worker with the engine's sum of it. Both functions below walk this
// table, so a counter left out would be neither read from the worker nor added up for the engine.
constexpr struct {
  uint64 znetworkerstats::*worker;
  uint64 znetenginestats::*engine;
} kCounters[] = {
    {&znetworkerstats::PostsAccepted, &znetenginestats::PostsAccepted},
    {&znetworkerstats::PostsRejected, &znetenginestats::PostsRejected},
    {&znetworkerstats::PostsExecuted, &znetenginestats::PostsExecuted},
    {&znetworkerstats::TimersAccepted, &znetenginestats::TimersAccepted},
    {&znetworkerstats::TimersRejected, &znetenginestats::TimersRejected},
    {&znetworkerstats::TimersFired, &znetenginestats::TimersFired},
    {&znetworkerstats::TimersCancelled, &znetenginestats::TimersCancelled},
    {&znetworkerstats::TimersClosed, &znetenginestats::TimersClosed},
    {&znetworkerstats::TimerErrors, &znetenginestats::TimerErrors},
    {&znetworkerstats::Events, &znetenginestats::Events},
    {&znetworkerstats::WaitErrors, &znetenginestats::WaitErrors},
    {&znetworkerstats::WakeErrors, &znetenginestats::WakeErrors},
    {&znetworkerstats::ShutdownStalls, &znetenginestats::ShutdownStalls},
    {&znetworkerstats::NodeCacheHits, &znetenginestats::NodeCacheHits},
    {&znetworkerstats::NodeCacheMisses, &znetenginestats::NodeCacheMisses},
};

}  // namespace

bool zrtNetWorkerStats(const znetworker* worker, znetworkerstats* stats) {
  if (!worker || !stats) return fail(ZERR_ARGUMENT);
  *stats = worker->levels();
  // Has to follow the assignment above, which replaces the whole struct and would wipe out
  // counters copied before it.
  for (auto counter : kCounters) stats->*counter.worker = worker->counted(counter.worker);
  return true;
}

bool zrtNetEngineStats(const znetengine* engine, znetenginestats* stats) {
  if (!engine || !stats) return fail(ZERR_ARGUMENT);
  *stats = {.State = engine->state, .Workers = zrtNetEngineWorkerCount(engine)};
  for (const auto& worker : engine->workers) {
    // Adds to the zeros that the initializer left in every member it doesn't name. Three workers
    // with 2, 0 and 5 events give 7.
    for (auto counter : kCounters) stats->*counter.engine += worker->counted(counter.worker);
    // Taken once per worker, so that the three sums below use the same reading of it.
    znetworkerstats levels = worker->levels();
    stats->PendingCommands += levels.PendingCommands;
    stats->ActiveTimers += levels.ActiveTimers;
    stats->NodeCachedBytes += levels.NodeCachedBytes;
  }
  // Pins are counted by the engine and not by its workers, so this is set once, outside the loop.
  stats->LiveObjects = engine->pins;
  return true;
}
