#include "server/protocol/connection.h"

#include <algorithm>

namespace cvn {

using namespace zrt;

struct Connection::Roster {
  static Roster& ofThisWorker() {
    thread_local constinit Roster roster;
    return roster;
  }

  // Sees to it that a sweep comes soon enough for this timeout.
  void planSweep(uint64 idleTimeout) {
    zdeadline wanted = zrtDeadlineAfter(std::clamp<uint64>(idleTimeout / 2, 10, 1000) * 1000);
    if (timer && sweepDue <= wanted) return;
    IsolateError isolated;
    znetworker* worker = znetworker::current();
    if (timer) zrtNetEngineTimerCancelCurrent(worker->engine, timer);
    sweepDue = wanted;
    timer = zrtNetEngineSchedule(worker->engine, worker->index, wanted, onTimer, nullptr);
  }

  static void onTimer(znetworker*, uint64, znetresult result, ptr) {
    Roster& roster = ofThisWorker();
    roster.timer = 0;
    if (result == ZNET_RESULT_OK) roster.sweep();
  }

  // Idleness is judged as of when the sweep was due: if a script has held the worker since, input
  // that arrived meanwhile has not been read yet.
  void sweep() {
    uint64 now = zrtClock(), shortest = UINT64_MAX;
    for (Connection* each : connections) {
      if (!each->idleTimeout_) continue;
      shortest = std::min(shortest, each->idleTimeout_);
      uint64 sent = each->stream_->sentBytes();
      if (std::exchange(each->sentBySweep_, sent) != sent) each->lastActive_ = now;
      if (each->lastActive_ < sweepDue &&
          (sweepDue - each->lastActive_) / 1000 > each->idleTimeout_) {
        zrtNetStreamClose(each->stream_.get());
      }
    }
    if (shortest != UINT64_MAX) planSweep(shortest);
  }

  template <bool (*end)(znetstream*)>
  static void endAll(znetengine* engine) {
    auto task = [](znetworker*, ptr) {
      for (Connection* each : ofThisWorker().connections) end(each->stream_.get());
    };
    for (uint32 worker = 0; worker < zrtNetEngineWorkerCount(engine); ++worker) {
      while (!zrtNetEnginePost(engine, worker, task, nullptr)) zrtSleep(1);  // Its queue is full.
    }
  }

  LinkedList<Connection, &Connection::link_> connections;
  uint64 timer = 0;
  zdeadline sweepDue = 0;
};

Connection::Connection(znetstream* stream, Use use, uint64 idleTimeout)
    : use_(std::move(use)), stream_(stream), idleTimeout_(idleTimeout) {
  stream->keeper = this;
  Roster& roster = Roster::ofThisWorker();
  roster.connections.pushBack(this);
  noteActivity();
  if (idleTimeout) roster.planSweep(idleTimeout);
}

Connection::~Connection() { Roster::ofThisWorker().connections.remove(this); }

void Connection::closeAll(znetengine* engine) { Roster::endAll<zrtNetStreamClose>(engine); }

void Connection::abortAll(znetengine* engine) { Roster::endAll<zrtNetStreamAbort>(engine); }

}  // namespace cvn
