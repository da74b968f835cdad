// What the connections of all classes share: a transport, a use of their generation, a place in
// their worker's roster, and the idle limit.
//
// Each worker keeps the roster of its own connections, whatever their server and generation, and
// only that worker touches it. So it needs no lock, and neither the idle sweep nor a reload nor a
// shut-down can come between a script and its response.
#pragma once

#include "server/generation/generation.h"
#include "zrt/core/linked_list.h"

namespace cvn {

class Connection : public Transport::Receiver {
 public:
  // Each has every worker go through its connections soon.
  static void dismissAll(znetengine* engine);
  static void abortAll(znetengine* engine);
  // Again and again after dismissAll(), for those who weren't ready then or only owe an answer.
  static void dismissFurther(znetengine* engine);
  // After slots have been handed on or closed.
  static void announceReload(znetengine* engine);

  virtual ~Connection();

 protected:
  // How long a dismissed peer may take nothing of what is left for it, in milliseconds. A slow
  // reader does so for seconds on end.
  static constexpr uint64 kTakingTime = 10'000;

  // On the transport's worker. It deletes itself when the stream has closed, and is dismissed after
  // its service's idleTimeout without a byte moving in either direction. A peer that then takes
  // nothing of what is left for it is cut off some seconds later.
  explicit Connection(Arrival arrival);

  void onInputEnd() override { transport_->close(); }
  // It has been idle for too long, or the process stops. The peer still gets what is left for it.
  virtual void dismiss() { transport_->close(); }
  // Later, if the peer has got that: no longer waits for its answer to the dismissal.
  virtual void dropIfSatisfied() { transport_->closeIfDelivered(); }
  // Whether silence is no reason to dismiss it.
  virtual bool mayRest() const { return false; }
  // A reload has left it outdated(). May be called again.
  virtual void onOutdated() {}

  // 0 for none.
  void setIdleTimeout(uint64 milliseconds);

  Transport& transport() const { return *transport_; }
  Generation& generation() const { return *use_; }

  // Whether new connections no longer go to its generation.
  bool outdated() const { return !slot_->isServedBy(use_.get()); }
  // Whether they go to none at all, because its server has moved or is gone.
  bool stranded() const { return slot_->isServedBy(nullptr); }
  // Changes to the generation that they go to, if there is one. That is of the same class.
  void moveOn();

 private:
  struct Roster;

  void streamClosed() override { zrt::destroy(this); }
  void dismissFurther();
  bool madeProgress();

  Use use_;
  SlotRef slot_;
  zrt::Owned<Transport> transport_;
  zrt::Link<Connection> link_;
  uint64 idleTimeout_ = 0, lastActive_ = 0;
  uint64 received_ = 0, delivered_ = 0;  // As of the last sweep.
};

}  // namespace cvn
