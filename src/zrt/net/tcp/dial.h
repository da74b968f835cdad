// A race of connection attempts to the addresses of one host.
//
// Whatever happens to a dial (the answer of the resolver, the end of an attempt, its timer, a
// cancel) only changes its fields and has advance() run, which does what is due then. One timer
// serves both the deadline and the next attempt's start. The completion waits for every attempt,
// but not for the resolver, whose threads may all be hanging.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/net/cancellable.h"
#include "zrt/net/resolver.h"
#include "zrt/net/tcp/stream.h"
#include "zrt/tcp_dial.h"

struct znetdial final : zrt::net::Cancellable {
 public:
  struct Order {
    znetdialconfig config;  // Checked.
    uint16 port;
    znetstreamevents streamEvents;
    ptr streamData;
    znetdialproc done;
    ptr doneData;
  };

  znetdial(znetworker* worker, zrt::Owned<char> host, const Order& order);
  // After a failure only the caller's reference is left.
  [[nodiscard]] bool start(znetresolver* resolver);

  znetdialstate state() const { return state_; }
  const zerror* error() const { return state_ >= ZNET_DIAL_FAILED ? error_.get() : nullptr; }
  znetdialstats stats() const;

 private:
  struct Attempt final : zrt::net::StreamSponsor {
    bool adopt(znetstream*) override { return dial->adopt(*this); }
    void opened(znetstream*) override { dial->endAttempt(); }
    void failed(znetstream*, znetresult, const zerror* error) override { dial->lose(*this, error); }

    znetdial* dial;
    znetaddr address;
    zrt::net::StreamPtr stream;
    bool racing = false;
  };

  void onScheduled() override { advance(); }
  void onTimer() override { advance(); }
  void advance();
  void race();
  bool planAttempts();
  void startDueAttempts();
  bool setAlarm();
  void finish();

  void start(Attempt& attempt);
  bool adopt(Attempt& attempt);
  void lose(Attempt& attempt, const zerror* error);
  void noteFailure(const Attempt& attempt, const zerror* cause);
  void leaveRace(Attempt& attempt);
  void endAttempt();

  void failWith(zrt::Call call, zerrkind kind, cstr message, const zerror* cause,
                znetresult result = ZNET_RESULT_ERROR);

  const zrt::Owned<char> host_;
  const Order order_;
  const zdeadline deadline_;  // 0 for none.
  // Owned. Until the creator has stored it, the worker has nothing to do.
  zrt::net::Published<znetresolveop*> lookup_;

  // Any thread reads these.
  zrt::net::Published<znetdialstate> state_;
  zrt::net::Published<uint32> addresses_, started_, failed_, racing_, peakRacing_;
  zrt::ErrorPtr error_;  // It and the winner are fixed once the state is final.
  Attempt* winner_ = nullptr;

  zrt::Vector<Attempt> attempts_;
  uint32 sponsored_ = 0;  // Streams that have yet to make their last call on an attempt.
  zdeadline nextStart_ = 0;
  zrt::ErrorPtr lastFailure_;
  znetresult result_ = ZNET_RESULT_OK;
};

namespace zrt::net {

using DialPtr = Handle<znetdial, zrtNetDialDestroy>;

}  // namespace zrt::net
