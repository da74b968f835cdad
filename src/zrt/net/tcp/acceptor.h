// One worker's part in a listener's accepting.
//
// All acceptors of a listener wait on its one socket, and the system tells a worker that has
// nothing else to do. That one takes every client who waits, before a callback can come between. So
// a script that holds up its worker keeps nobody out.
#pragma once

#include "zrt/net/socket.h"
#include "zrt/net/worker_object.h"

namespace zrt::net {

// Whoever listens. It is called on the acceptors' workers, outside any callback.
class AcceptorOwner {
 public:
  // `offers` is the owner's own count among those who are accepted together, from 0.
  virtual void accepted(SocketPtr client, const znetaddr& remote, size_t* offers) = 0;
  virtual void acceptFailed(int systemCode) = 0;
  // The last call of each acceptor, which no longer uses the socket.
  virtual void acceptorClosed() = 0;

 protected:
  ~AcceptorOwner() = default;
};

class Acceptor final : public WorkerObject {
 public:
  // The socket stays open until acceptorClosed().
  Acceptor(znetworker* worker, AcceptorOwner* owner, const Socket* listening);
  ~Acceptor() override { socket_.descriptor.release(); }

  // From any thread.
  void start() { schedule(); }
  void close() {
    closing_ = true;
    schedule();
  }
  bool isWaiting() const { return waiting_ && !closing_; }

  // For one that was never started, instead of close(), and without a call to the owner.
  using WorkerObject::abandon;

 private:
  void onScheduled() override;
  void onTimer() override { onScheduled(); }
  static Outcome acceptAll(Operation& operation);
  void onEnded(Outcome outcome);
  void end();

  AcceptorOwner& owner_;
  Socket socket_;  // The listener's descriptor, with this worker's view of it.
  Operation operation_;
  uint64 nextPause_;
  std::atomic<bool> closing_ = false;
  Published<bool> waiting_;
};

}  // namespace zrt::net
