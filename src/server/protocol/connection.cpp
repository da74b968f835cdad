#include "server/protocol/connection.h"

#include <algorithm>

#include "server/generation/service.h"
#include "server/generation/workers.h"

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
      if (each->madeProgress() || each->mayRest()) each->lastActive_ = now;
      if (each->lastActive_ >= sweepDue) continue;
      uint64 idle = (sweepDue - each->lastActive_) / 1000;
      if (idle <= each->idleTimeout_) continue;
      idle - each->idleTimeout_ > kTakingTime ? each->transport_->abort() : each->dismissFurther();
    }
    if (shortest != UINT64_MAX) planSweep(shortest);
  }

  // `Visit` is a lambda without captures.
  template <class Visit>
  static void visitAll(znetengine* engine, Visit) {
    postToEveryWorker(engine, [](znetworker*, ptr) {
      IsolateError isolated;
      for (Connection* each : ofThisWorker().connections) Visit()(*each);
    });
  }

  LinkedList<Connection, &Connection::link_> connections;
  uint64 timer = 0;
  zdeadline sweepDue = 0;
};

Connection::Connection(Arrival arrival)
    : use_(std::move(arrival.use)),
      slot_(std::move(arrival.slot)),
      transport_(std::move(arrival.transport)) {
  Roster::ofThisWorker().connections.pushBack(this);
  transport_->attach(*this);
  setIdleTimeout(use_->service()->idleTimeout);
}

Connection::~Connection() { Roster::ofThisWorker().connections.remove(this); }

void Connection::moveOn() {
  Use next = slot_->use();
  if (!next) return;
  use_ = std::move(next);
  setIdleTimeout(use_->service()->idleTimeout);
}

// The time that it has been idle under an earlier limit still counts.
void Connection::setIdleTimeout(uint64 milliseconds) {
  if (milliseconds && !idleTimeout_) lastActive_ = zrtClock();
  idleTimeout_ = milliseconds;
  if (milliseconds) Roster::ofThisWorker().planSweep(milliseconds);
}

// Output counts when the peer has it: the system holds megabytes for a slow reader, and takes
// nothing more for seconds on end.
bool Connection::madeProgress() {
  const znetstream& wire = transport_->wire();
  uint64 received = wire.stats().ReceivedBytes;
  uint64 delivered = wire.sentBytes() == delivered_ ? delivered_ : wire.deliveredBytes();
  bool moved = received != received_ || delivered != delivered_;
  received_ = received;
  delivered_ = delivered;
  return moved;
}

void Connection::dismissAll(znetengine* engine) {
  Roster::visitAll(engine, [](Connection& each) { each.dismiss(); });
}

void Connection::abortAll(znetengine* engine) {
  Roster::visitAll(engine, [](Connection& each) { each.transport_->abort(); });
}

void Connection::dismissFurther(znetengine* engine) {
  Roster::visitAll(engine, [](Connection& each) { each.dismissFurther(); });
}

// One that wasn't ready to be dismissed may be so now.
void Connection::dismissFurther() {
  dropIfSatisfied();
  dismiss();
}

void Connection::announceReload(znetengine* engine) {
  Roster::visitAll(engine, [](Connection& each) {
    if (each.outdated()) each.onOutdated();
  });
}

}  // namespace cvn
