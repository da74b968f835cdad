/*
 * Calls script procedures once after a delay. start() enters a timer in a table for the whole
 * process and has the engine call onDue() with its id, not a pointer, so a timer that is gone by
 * then is simply not found. A due timer runs at once, or is parked until open() if its generation
 * is unpublished. Table, lists and states share gTimersMutex, and timers are run and freed only
 * after it is let go.
 */
#include "server/generation/timers.h"

#include "server/generation/generation.h"
#include "zrt/map.h"

namespace cvn {

constinit zrt::Mutex gTimersMutex;

namespace {

using namespace zrt;

// From id to Timer*. It exists only while it holds something.
constinit zmap gTable GUARDED_BY(gTimersMutex){};
constinit size_t gCount GUARDED_BY(gTimersMutex) = 0;
constinit uint64 gLastId GUARDED_BY(gTimersMutex) = 0;

// The view points at the id itself and must not outlive it.
zbytesview keyOf(const uint64& id) { return {reinterpret_cast<cbytes>(&id), sizeof id}; }

}  // namespace

Timers::Timers(Generation& generation) : generation_(generation) { zrtNetPostInit(&post_); }

uint64 Timers::start(ScriptRef script, uint32 milliseconds, CVN_TimerProc procedure, ptr data) {
  Owned<Timer> timer(new (onHeap()) Timer{generation_.use(), std::move(script), procedure, data});
  Lock lock(gTimersMutex);
  // close() takes the same mutex, so a timer is either refused here or already in the lists that
  // close() empties.
  if (!timer || state_ == kClosed) return 0;
  timer->id = ++gLastId;
  // The 64-bit factor keeps long delays whole: 5,000,000 ms become 5,000,000,000, too much for 32
  // bits. Even if the timer fires at once, onDue() waits for the mutex and so finds it entered.
  timer->engineId = zrtNetEngineAfter(generation_.server.Engine, 0, milliseconds * uint64{1000},
                                      onDue, reinterpret_cast<ptr>(timer->id));
  if (!timer->engineId || (gCount == 0 && !zrtMapInit(&gTable, sizeof(ptr))) ||
      !zrtMapSetPtr(&gTable, keyOf(timer->id), timer.get())) {
    return 0;
  }
  ++gCount;
  pending_.pushBack(timer.get());
  // The id is read before the mutex is let go; after that a worker may run and free the timer.
  return timer.release()->id;
}

Timers::Timer* Timers::find(uint64 id) {
  // While the count is 0 there is no table to search.
  return gCount ? static_cast<Timer*>(zrtMapGetPtr(&gTable, keyOf(id))) : nullptr;
}

// The caller drops the result after the mutex, since that may be the end of a script.
Owned<Timers::Timer> Timers::take(Timer* timer) {
  if (!timer) return nullptr;
  Timers& timers = timer->use->timers;
  (timer->parked ? timers.parked_ : timers.pending_).remove(timer);
  zrtMapRemove(&gTable, keyOf(timer->id));
  if (--gCount == 0) zrtMapUnit(&gTable);
  // An engineId of 0 means that the engine's timer has already fired, so there is nothing to
  // cancel.
  if (timer->engineId) zrtNetEngineTimerCancel(timer->use->server.Engine, timer->engineId);
  return Owned<Timer>(timer);
}

void Timers::run(Owned<Timer> timer) {
  if (!timer->script->retired()) timer->script->call(timer->procedure, timer->data);
}

void Timers::onDue(znetworker*, uint64, znetresult result, ptr id) {
  Owned<Timer> due;
  {
    Lock lock(gTimersMutex);
    Timer* timer = find(reinterpret_cast<uint64>(id));
    if (!timer) return;
    timer->engineId = 0;
    Timers& timers = timer->use->timers;
    // It doesn't overtake those that were due before it.
    if (result == ZNET_RESULT_OK && (timers.state_ == kUnpublished || !timers.parked_.empty())) {
      timers.pending_.remove(timer);
      timers.parked_.pushBack(timer);
      // take() chooses the list to unlink from by this flag, so it must change together with the
      // move.
      timer->parked = true;
      return;
    }
    due = take(timer);
  }
  if (result == ZNET_RESULT_OK) run(std::move(due));
}

void Timers::runParked(znetworker*, ptr generation) {
  // Adopts the use that open() let go of, which keeps the generation in place until the last
  // parked timer has run.
  Use use(static_cast<Generation*>(generation));
  auto takeNext = [&] {
    Lock lock(gTimersMutex);
    return take(use->timers.parked_.front());
  };
  while (Owned<Timer> timer = takeNext()) run(std::move(timer));
}

bool Timers::cancel(uint64 id) {
  IsolateError isolated;
  // Declared before the lock, so that it is destroyed after the mutex is free.
  Owned<Timer> timer;
  Lock lock(gTimersMutex);
  timer = take(find(id));
  return timer != nullptr;
}

void Timers::open() {
  Lock lock(gTimersMutex);
  if (state_ != kUnpublished) return;
  state_ = kOpen;
  if (parked_.empty()) return;
  Use use = generation_.use();
  znetworker* worker = zrtNetEngineWorker(generation_.server.Engine, 0);
  // Once posted, the use belongs to runParked(); if posting fails, it is given back here.
  if (zrtNetPost(worker, &post_, runParked, use.get())) use.release();
}

void Timers::close() {
  IsolateError isolated;
  List ended;
  {
    Lock lock(gTimersMutex);
    state_ = kClosed;
    for (List* list : {&pending_, &parked_}) {
      for (Timer* timer : *list) ended.pushBack(take(timer).release());
    }
  }
  for (Timer* timer : ended) destroy(timer);
}

}  // namespace cvn

using namespace cvn;

uint64 cvnTimerAfter(CVN_HostInfo* host, uint32 milliseconds, CVN_TimerProc procedure, ptr data) {
  Generation* generation = host ? Generation::of(host->Server) : nullptr;
  if (!generation || !procedure) return 0;
  zrt::IsolateError isolated;
  // In its ServiceInit a script is not the host's current one yet.
  Script* caller = Script::running();
  // A running script keeps its own timers only for its own host. For another host, or once it is
  // retired, the host's current script gets them.
  ScriptRef script =
      caller && caller->host == host && !caller->retired() ? caller->retain() : retainScript(host);
  return script ? generation->timers.start(std::move(script), milliseconds, procedure, data) : 0;
}

bool cvnTimerCancel(uint64 id) { return Timers::cancel(id); }
