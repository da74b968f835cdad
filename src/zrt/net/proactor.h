// Completion of socket operations, built on edge-triggered readiness.
//
// A socket is registered once and remembers for each direction whether it is ready. An operation
// is attempted at its submission if that is so and no other is ahead of it; else it waits in the
// socket's lane for an edge. When it has ended it joins the ready list, from which the owning
// thread takes it later. So every submission has exactly one completion, never inside the call,
// and steady traffic needs no system calls but the transfers and the poll.
//
// Nothing here checks arguments, allocates for an operation, or fails: what goes wrong is the
// operation's outcome. Only wake() and dismiss() may be called from other threads.
#pragma once

#include <atomic>

#include "platform/poller.h"
#include "zrt/core/vector.h"
#include "zrt/net/socket.h"

namespace zrt::net {

class Proactor {
 public:
  Proactor() = default;
  Proactor(const Proactor&) = delete;
  // Operations in flight are forgotten, and their sockets are free to join another proactor.
  ~Proactor();

  // Returns an error code. A poll learns of up to `batch` sockets.
  int open(size_t batch);

  // ---- Submissions. The record is idle, and stays put until its completion. ----

  // Ends with OK when a receive is worth trying, and costs no system call. This is how to read with
  // no buffer while idle: probe, call Socket::receive in the completion, which may yet answer
  // AGAIN, and probe again.
  void probe(Operation& operation, Socket* socket);
  // The same for Socket::send and Socket::sendFile.
  void probeWritable(Operation& operation, Socket* socket);
  // The same for Socket::receiveError.
  void probeErrors(Operation& operation, Socket* socket);
  // OK comes with `operation.accepted` and `*remote`.
  void accept(Operation& operation, Socket* listener, znetaddr* remote);
  void connect(Operation& operation, Socket* socket, const znetaddr& remote);

  // What the above are made of. An attempt is made here and in collect().
  void submit(Operation& operation, Socket* socket, Lane& lane, Outcome (*attempt)(Operation&));
  void complete(Operation& operation, Outcome outcome);
  // Registers the socket unless it is. Returns an error code.
  int attach(Socket* socket);

  // Ends a waiting operation as CANCELLED; one that is idle or has ended stays as it is. Closing a
  // socket does this to all of its operations.
  void cancel(Operation& operation);
  // Makes a probe or a connect idle at once, without a completion.
  void withdraw(Operation& operation);

  // ---- The owning thread's loop ----

  // False while next() has something to give.
  bool needsPoll() const { return ready_.empty() || credit_ == 0; }
  bool hasEnded() const { return !ready_.empty(); }
  // Readable while a poll would find something.
  int descriptor() const { return poller_.descriptor(); }
  // Waits up to `timeout` microseconds, unless something is ready, and touches nothing but the
  // poller. Returns an error code.
  int poll(uint64 timeout);
  // Due after every poll: works on the sockets that it has found. If the poll wasn't needed yet,
  // next() still gives what was ready before it, and the rest after another.
  void collect();
  // The operation that ended first, now idle. Null when there is none, and when the sockets that
  // only a poll can find have waited long enough.
  Operation* next();

  // Ends the current poll, or the next one. Returns an error code.
  int wake() { return poller_.wake(); }

  bool isOwner() const;
  // Both return false when another thread is the owner.
  bool claim();
  bool release();

  // For a socket about to be closed. False when its proactor belongs to another thread, which has
  // then taken the socket over and will close it.
  static bool dismiss(Socket* socket);

 private:
  void work(Socket* socket, Lane& lane);
  void detach(Socket* socket);
  void closeAbandoned();

  platform::Poller poller_;
  Vector<platform::Poller::Event> events_;
  // By descriptor. An event for a socket that is gone finds nothing here, or makes the socket that
  // has its number now try a call in vain, so closing one needs no word to the poller.
  Vector<Socket*> sockets_;
  OperationList ready_;
  size_t found_ = 0;   // The events that collect() has yet to look at.
  size_t credit_ = 0;  // The completions that next() may give before another poll.
  std::atomic<uint32> owner_ = 0;
  std::atomic<Socket*> abandoned_ = nullptr;
};

}  // namespace zrt::net
