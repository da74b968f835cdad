// What the connections of all classes share: a place in their worker's roster, and the idle limit.
//
// Each worker keeps the roster of its own connections, whatever their server and generation, and
// only that worker touches it. So it needs no lock, and neither the idle sweep nor a shut-down can
// come between a script and its response.
#pragma once

#include "server/generation/holders.h"
#include "zrt/core/linked_list.h"
#include "zrt/net/tcp/stream.h"

namespace cvn {

class Connection : public zrt::net::StreamKeeper {
 public:
  // Has every worker close its connections once what they have queued is sent, or reset them.
  static void closeAll(znetengine* engine);
  static void abortAll(znetengine* engine);

  virtual ~Connection();

 protected:
  // On the stream's worker. It takes over the stream's reference, and deletes itself when the
  // stream has closed. With an `idleTimeout` it is closed after so many milliseconds in which no
  // byte moved.
  Connection(znetstream* stream, Use use, uint64 idleTimeout);

  znetstream& stream() const { return *stream_; }

  void noteActivity() {
    if (idleTimeout_) lastActive_ = zrtClock();
  }
  void ignoreIdleness() { idleTimeout_ = 0; }

 private:
  struct Roster;

  void streamClosed() override { zrt::destroy(this); }

  Use use_;
  zrt::net::StreamPtr stream_;
  zrt::Link<Connection> link_;
  uint64 idleTimeout_;
  uint64 lastActive_ = 0;
  uint64 sentBySweep_ = 0;
};

}  // namespace cvn
