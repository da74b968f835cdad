// A UDP socket's input: datagrams, and the errors that the network reports about those it has sent.
// Both are read into the worker's scratch memory, and from there lent to a callback or copied into
// a packet.
#include "zrt/net/udp/udp.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// A socket that expects large datagrams reads fewer at a time.
constexpr size_t kMostScratch = 512 << 10;
// Bounds one call of receiveErrors(), so that a flood of errors cannot hold the worker. A turn may
// make several such calls.
constexpr size_t kErrorsPerTurn = 64;

Failed failQueue(zerrkind kind, cstr operation, cstr message) {
  return kNetErrors.fail(kind, ZNET_ERROR_UDP_RECEIVE_QUEUE, operation, message);
}

}  // namespace

void znetudp::receive() {
  // Datagrams that the system has joined arrive as one, and would be cut as one.
  bool joined = config.ReceiveMeta & ZNET_DGRAM_META_SEGMENT_SIZE;
  size_t room = joined ? UINT16_MAX : config.ReceiveSize;
  // With 2048 bytes each, the scratch limit allows 256 datagrams and the other two bounds decide.
  // With joined datagrams it allows 524288 / 65535 = 8, even if ReceiveBatch is 16.
  size_t most = std::min<size_t>({config.ReceiveBatch, ZNET_DGRAM_BATCH_MAX, kMostScratch / room});
  uint8* scratch = worker()->scratch(most * room);
  if (!scratch) return failWith({}, receiveErrors_);
  znetdgramrecv items[ZNET_DGRAM_BATCH_MAX];
  for (size_t i = 0; i < most; i++) {
    items[i].Data = scratch + i * room;
    items[i].Capacity = room;
  }
  // ReceiveBatch bounds the turn and not the system call: 16 datagrams at 8 a call take at least
  // two calls. What remains is found by the next probe.
  for (size_t left = config.ReceiveBatch; left && socket_->reads.ready && !requested(kClose);) {
    BatchOutcome batch = socket_->receiveBatch({items, std::min(most, left)});
    if (batch.result == ZNET_RESULT_ERROR) return receiveFailed(batch.systemCode);
    // A callback may ask for a close, and the rest of the batch is then dropped.
    for (size_t i = 0; i < batch.count && !requested(kClose); i++) deliver(items[i]);
    left -= batch.count;
  }
}

// What is in the error queue also fails the next receive, and is told only once.
void znetudp::receiveFailed(int systemCode) {
  // An empty set means that the queue explained nothing, so the failure is reported as one of its
  // own. The socket goes on either way.
  if (config.ReceiveErrors && receiveErrors()) return;
  reportError(kReceiveUdp.failSystem(systemCode, "UDP receive failed"), receiveErrors_);
}

void znetudp::deliver(const znetdgramrecv& item) {
  // The system keeps strangers away only from the moment of the connect, and the port was bound
  // before that.
  if (isConnected() && !zrtNetAddrEqual(&item.Remote, &sender_)) return;
  // Counted before the check for truncation, so these figures include datagrams that are dropped
  // below.
  receivedPackets_ += 1;
  receivedBytes_ += item.Size;
  // The message borrows scratch memory and is good only during the callback. An empty datagram is
  // delivered too, with null data.
  znetudpmessage message{item.Remote, item.Meta,
                         item.Size ? static_cast<cbytes>(item.Data) : nullptr, item.Size};
  if (item.Result == ZNET_RESULT_TRUNCATED) {
    truncated_ += 1;
    if (config.Truncation == ZNET_UDP_TRUNCATE_ERROR) {
      reportError(kReceiveUdp.fail(ZERR_RANGE, "UDP datagram exceeded the configured receive size"),
                  receiveErrors_);
    }
    if (config.Truncation != ZNET_UDP_TRUNCATE_DELIVER) return;
    message.Flags = ZNET_UDP_MESSAGE_TRUNCATED;
  }
  if (events_.Receive) return events_.Receive(this, &message, data);
  enqueue(ZNET_UDP_WAIT_RECEIVE, newPacket<znetudppacket>(message));
}

uint32 znetudp::receiveErrors() {
  // This may overwrite what receive() has read. That is harmless, because receive() gets here only
  // after a failed batch and then returns.
  uint8* scratch = worker()->scratch(config.ErrorSize);
  if (!scratch) {
    failWith({}, receiveErrors_);
    return 0;
  }
  uint32 origins = 0;
  for (size_t count = 0; count < kErrorsPerTurn; count++) {
    znetdgramerror error;
    Outcome outcome = socket_->receiveError({scratch, config.ErrorSize}, &error);
    if (!kReceiveUdpError.check(outcome.systemCode, "UDP datagram error receive failed")) {
      reportError({}, receiveErrors_);
    }
    if (outcome.result == ZNET_RESULT_AGAIN || outcome.result == ZNET_RESULT_ERROR) break;
    // Noted even when closing, as sendFailed() needs the set to tell whose error it was. Origins 1
    // and 2 give 2 | 4 = 6.
    origins |= 1 << error.Origin;
    if (!requested(kClose)) deliver({error, outcome.bytes ? scratch : nullptr, outcome.bytes});
  }
  return origins;
}

void znetudp::deliver(const znetudperrormessage& message) {
  datagramErrors_ += 1;
  if (message.Error.Flags & ZNET_DGRAM_ERROR_PATH_MTU) {
    // Stored before the event, so a callback that asks for the path MTU gets the new one.
    pathMtu_ = message.Error.PathMtu;
    pathMtuUpdates_ += 1;
  }
  if (events_.DatagramError) return events_.DatagramError(this, &message, data);
  enqueue(ZNET_UDP_WAIT_ERROR, newPacket<znetudperrorpacket>(message));
}

// `packet` is null if making it has failed.
void znetudp::enqueue(znetudpwait kind, PacketPtr packet) {
  PacketQueue& target = queue(kind);
  if (!packet) {
    // The packet counts as dropped, and the error is reported whatever the overflow policy says.
    target.droppedNewest += 1;
    return reportError({}, receiveErrors_);
  }
  Owned<Waits::Waiter> taker;
  {
    // The search and the push share one lock. Otherwise a future could begin to wait in between
    // and miss this packet while it lies in the queue.
    Lock lock(waits_.mutex);
    taker = waits_.take(findWaiter(kind, true));
    if (!taker && target.push(std::move(packet))) return;
  }
  // With a taker, push() was never called, so the packet is still here to give. It is served after
  // the lock is released.
  if (taker) return serve(*taker, std::move(packet));
  if (!target.reportsOverflow()) return;
  reportError(
      kind == ZNET_UDP_WAIT_RECEIVE
          ? failQueue(ZERR_AGAIN, "queue-udp-receive", "UDP receive queue limit reached")
          : failQueue(ZERR_AGAIN, "queue-udp-error", "UDP datagram error queue limit reached"),
      receiveErrors_);
}

// ---- Pulling, on any thread ----

template <class T>
std::optional<size_t> znetudp::pull(znetudpwait kind, std::span<T*> packets) {
  Lock lock(waits_.mutex);
  // A waiting future has the first claim. No value sets this case apart from 0, which means an
  // empty queue.
  if (findWaiter(kind, true)) return std::nullopt;
  size_t count = 0;
  while (count < packets.size() && !queue(kind).empty()) {
    // The packet's reference passes to the caller. The cast holds because enqueue() puts only one
    // type of packet into each queue.
    packets[count++] = static_cast<T*>(queue(kind).pop().release());
  }
  return count;
}

namespace {

struct Source {
  // `pushed` is the error text when this kind cannot be pulled, `awaited` when a future is already
  // waiting for it.
  znetudpwait kind;
  cstr pushed, awaited;
};

constexpr Source kPackets{ZNET_UDP_WAIT_RECEIVE, "UDP is configured for push receive callbacks",
                          "direct UDP receive cannot race an asynchronous receive waiter"};
constexpr Source kErrors{ZNET_UDP_WAIT_ERROR, "UDP is not configured for pulled datagram errors",
                         "direct UDP error receive cannot race an asynchronous waiter"};

template <class T>
size_t pull(znetudp* udp, const Source& source, cstr operation, T** packets, size_t capacity) {
  // Failures give 0 as an empty queue does, but only they set an error.
  if (!udp || (!packets && capacity)) return fail(ZERR_ARGUMENT).as(0);
  if (!udp->isPulled(source.kind)) return failQueue(ZERR_STATE, operation, source.pushed).as(0);
  std::optional<size_t> count = udp->pull(source.kind, std::span(packets, capacity));
  return count ? *count : failQueue(ZERR_STATE, operation, source.awaited).as(0);
}

}  // namespace

znetudppacket* zrtNetUdpReceive(znetudp* udp) {
  znetudppacket* packet;
  // `packet` is not initialised and may be read only if the count is 1.
  return pull(udp, kPackets, "receive-udp-packet", &packet, 1) ? packet : nullptr;
}

size_t zrtNetUdpReceiveBatch(znetudp* udp, znetudppacket** packets, size_t capacity) {
  return pull(udp, kPackets, "receive-udp-batch", packets, capacity);
}

znetudperrorpacket* zrtNetUdpReceiveError(znetudp* udp) {
  znetudperrorpacket* packet;
  return pull(udp, kErrors, "receive-udp-error", &packet, 1) ? packet : nullptr;
}

size_t zrtNetUdpReceiveErrorBatch(znetudp* udp, znetudperrorpacket** packets, size_t capacity) {
  // Takes what is there and never waits: with 5 queued and a capacity of 3, one call gives 3 and
  // the next 2.
  return pull(udp, kErrors, "receive-udp-error-batch", packets, capacity);
}
