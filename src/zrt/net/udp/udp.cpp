// A UDP socket's turns, and how it ends.
#include "zrt/net/udp/udp.h"

using namespace zrt;
using namespace zrt::net;

// Members are initialised in the order of their declaration, and two steps rest on it: the queues
// read their limits from the copy in `config`, and `controlAvailable` asks the socket before
// `socket_` takes it from the parameter.
znetudp::znetudp(znetworker* worker, SocketPtr socket, const UdpSetup& setup)
    : WorkerObject(worker),
      config(setup.config),
      local(setup.local),
      peer(setup.peer ? *setup.peer : znetaddr{}),
      controlAvailable(zrtNetSocketDgramControlAvailable(socket.get())),
      events_(setup.events ? *setup.events : znetudpevents{}),
      outbox_(config.SendPacketLimit, config.SendLimit),
      packets_(config.ReceiveQueueLimit, config.ReceiveQueueByteLimit, config.Overflow),
      errorPackets_(config.ErrorQueueLimit, config.ErrorQueueByteLimit, config.ErrorOverflow),
      sender_(setup.sender),
      socket_(std::move(socket)) {
  data = setup.data;
  readable_.bind<&znetudp::onReadable>(this);
  errorQueued_.bind<&znetudp::onErrorQueued>(this);
  writable_.bind<&znetudp::onWritable>(this);
}

// ---- Turns ----

template <class Cause>
void znetudp::turn(Cause&& cause) {
  // While this is set, wake() on the worker schedules nothing, because advance() is still to come.
  // It is cleared before advance(), whose early steps do not run again in this turn.
  advanceFollows_ = true;
  cause();
  advanceFollows_ = false;
  if (socket_) advance();
  // Tested again, since advance() may have closed the socket, and no probe can start without one.
  if (socket_) {
    watchSocket();
  } else if (retire()) {
    finish();
  }
}

// What the owner asks for in one of these steps has a turn of its own.
void znetudp::advance() {
  if (requested(kClose)) state_ = ZNET_UDP_CLOSING;
  // Fixed for the rest of this turn. A close that a callback below asks for has not been through
  // collect(true), so it has to wait for the next turn.
  bool closing = state_ == ZNET_UDP_CLOSING;
  outbox_.collect(closing);
  checkHighWater();
  flush();
  // Not those that the completions add, or there might be no end.
  for (size_t left = waits_.size(); left && settleOne();) left--;
  // A close lets the line empty first, over several turns if need be. An abort does not wait.
  if (closing && (requested(kAbort) || outbox_.line().empty())) closeSocket();
}

// Sees to it that advance() runs after this moment.
void znetudp::wake() {
  // The thread is tested first, since `advanceFollows_` belongs to the worker.
  if (!onWorker() || !advanceFollows_) schedule();
}

void znetudp::watchSocket() {
  Proactor& proactor = worker()->proactor();
  // With nothing to send there is no probe, or a writable socket would wake the worker in vain.
  if (!outbox_.line().empty() && !writable_.pending) {
    proactor.probeWritable(writable_, socket_.get());
  }
  if (requested(kClose)) return;
  if (config.ReceiveErrors && !errorQueued_.pending) {
    proactor.probeErrors(errorQueued_, socket_.get());
  }
  if (!readable_.pending) proactor.probe(readable_, socket_.get());
}

void znetudp::onScheduled() {
  turn([&] {
    // Later scheduled turns do nothing here and run only for advance(). After an early close Open
    // is never called, though Close still is.
    if (state_ != ZNET_UDP_OPENING || requested(kClose)) return;
    noteCallbacks(events_);
    state_ = ZNET_UDP_OPEN;
    if (events_.Open) events_.Open(this, data);
  });
}

// A probe fails only when the socket cannot be watched at all.
void znetudp::onReadable(Outcome outcome) {
  turn([&] {
    if (outcome.result == ZNET_RESULT_OK) return receive();
    failWith(kReceiveUdp.failSystem(outcome.systemCode, "UDP receive failed"), receiveErrors_);
  });
}

// The probe for input shares any failure of this one, and deals with it.
void znetudp::onErrorQueued(Outcome) {
  turn([&] { receiveErrors(); });
}

void znetudp::onWritable(Outcome outcome) {
  turn([&] {
    if (outcome.result == ZNET_RESULT_OK) return;
    failWith(kSendUdp.failSystem(outcome.systemCode, "UDP send failed"), sendErrors_);
  });
}

void znetudp::reportError(Failed, Published<uint64>& count) {
  ErrorPtr error(zrtTakeError());
  count += 1;
  if (events_.Error) events_.Error(this, error.get(), data);
}

// ---- Ending ----

void znetudp::request(Request request) {
  // Wakes only for bits that are new. An abort after a close gives 3 & ~1 = 2 and wakes; a close
  // after an abort gives 1 & ~3 = 0 and does nothing.
  if (request & ~requests_.fetch_or(request)) wake();
}

// Only the first cause of an abort counts.
void znetudp::failWith(Failed, Published<uint64>& count) {
  ErrorPtr error(zrtTakeError());
  count += 1;
  // By now the error has been taken and counted, even if it comes too late to become the socket's
  // result.
  if (requested(kAbort)) return;
  error_ = std::move(error);
  result_ = ZNET_RESULT_ERROR;
  request(kAbort);
}

void znetudp::closeSocket() {
  // Without an error the abort was the owner's. A plain close keeps the initial OK.
  if (requested(kAbort) && !error_) result_ = ZNET_RESULT_CANCELLED;
  while (!outbox_.line().empty()) outbox_.finishFirst();
  // This comes before the reset, because the probes were started on the bare socket pointer.
  for (Operation* probe : {&readable_, &errorQueued_, &writable_}) {
    worker()->proactor().withdraw(*probe);
  }
  socket_.reset();
}

void znetudp::finish() {
  state_ = ZNET_UDP_CLOSED;
  if (events_.Close) events_.Close(this, result_, error_.get(), data);
  while (settleOne()) continue;
  // This may drop the last reference, so nothing may touch the object afterwards, in turn()
  // either.
  release();
}

znetudpstats znetudp::stats() const {
  const Load &sends = outbox_.load(), &packets = packets_.load(), &errors = errorPackets_.load();
  // An open socket counts as one active receive, or as two when it also reads the error queue.
  bool listens = state_ == ZNET_UDP_OPEN;
  return {
      .State = state_,
      .ReceivedPackets = receivedPackets_,
      .ReceivedBytes = receivedBytes_,
      .SentPackets = sentPackets_,
      .SentBytes = sentBytes_,
      .Truncated = truncated_,
      .TruncatedDropped = config.Truncation == ZNET_UDP_TRUNCATE_DELIVER ? 0 : uint64{truncated_},
      .DroppedNewest = packets_.droppedNewest,
      .DroppedOldest = packets_.droppedOldest,
      .ReceiveErrors = receiveErrors_,
      .SendErrors = sendErrors_,
      .SendRejected = outbox_.refusals(),
      .DatagramErrors = datagramErrors_,
      .DatagramErrorsDropped = errorPackets_.droppedNewest + errorPackets_.droppedOldest,
      .PathMtuUpdates = pathMtuUpdates_,
      .PathMtu = pathMtu_,
      .QueuedBytes = sends.bytes().used(),
      .PeakQueuedBytes = sends.bytes().peak(),
      .QueuedPackets = sends.packets().used(),
      .PeakQueuedPackets = sends.packets().peak(),
      .ReceiveQueued = packets.packets().used(),
      .PeakReceiveQueued = packets.packets().peak(),
      .ReceiveQueuedBytes = packets.bytes().used(),
      .PeakReceiveQueuedBytes = packets.bytes().peak(),
      .ErrorQueued = errors.packets().used(),
      .PeakErrorQueued = errors.packets().peak(),
      .ErrorQueuedBytes = errors.bytes().used(),
      .PeakErrorQueuedBytes = errors.bytes().peak(),
      .ReceiveWaiters = countTakers(ZNET_UDP_WAIT_RECEIVE),
      .ErrorWaiters = countTakers(ZNET_UDP_WAIT_ERROR),
      .ActiveReceives = listens ? 1u + config.ReceiveErrors : 0,
      .ActiveSends = state_ != ZNET_UDP_OPENING && sends.packets().used() != 0,
      .PeakActiveSends = sentPackets_ + sendErrors_ != 0,
      .Connected = isConnected()};
}
