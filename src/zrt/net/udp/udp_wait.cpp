// Futures that wait for a UDP socket. A wish is first looked at by whoever makes it, and after that
// in the socket's turns. One that takes packets is served as they arrive.
#include "zrt/net/future_wait.h"
#include "zrt/net/udp/udp.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr size_t kLargestBatch = 256;

constexpr Call kWaitReceive{kNetErrors, ZNET_ERROR_UDP_RECEIVE_QUEUE, "wait-udp-receive"};
constexpr Call kWaitError{kNetErrors, ZNET_ERROR_UDP_RECEIVE_QUEUE, "wait-udp-error"};
constexpr Call kWaitWritable{kNetErrors, ZNET_ERROR_UDP_SEND, "wait-udp-writable"};

// By znetudpwait.
constexpr zneterror kWaitCodes[] = {ZNET_ERROR_UDP_CREATE, ZNET_ERROR_UDP_RECEIVE,
                                    ZNET_ERROR_UDP_RECEIVE, ZNET_ERROR_UDP_SEND,
                                    ZNET_ERROR_UDP_CLOSE};

// Tells the waits that depend on a queue of packets, and so on pull mode, from those that depend
// on the socket's state or its send load.
bool namesQueue(znetudpwait kind) {
  return kind == ZNET_UDP_WAIT_RECEIVE || kind == ZNET_UDP_WAIT_ERROR;
}

Failed failPushed(znetudpwait kind) {
  return kind == ZNET_UDP_WAIT_ERROR
             ? kWaitError.fail(ZERR_STATE, "UDP error Futures require pulled datagram errors")
             : kWaitReceive.fail(
                   ZERR_STATE, "UDP receive Futures require pull mode without a Receive callback");
}

Failed failMixed(znetudpwait kind) {
  return kind == ZNET_UDP_WAIT_ERROR
             ? kWaitError.fail(ZERR_STATE,
                               "readiness and consuming UDP error Futures cannot be mixed")
             : kWaitReceive.fail(ZERR_STATE,
                                 "readiness and consuming UDP receive Futures cannot be mixed");
}

// Null if the future failed, or is null itself.
template <class T>
T* awaitValue(zfuture* made, znetudp* udp, zdeadline deadline, zcancel* cancel, Call call,
              cstr message) {
  async::FuturePtr future(made);
  if (!await(future, zrtNetUdpWorker(udp), deadline, cancel, call, message)) return nullptr;
  auto* value = static_cast<T*>(zrtFutureValue(made));
  // The value belongs to the future, which is let go on return. The extra reference is what the
  // caller receives and must give back.
  value->references.retain();
  return value;
}

}  // namespace

// The caller holds the mutex, unlike with `countTakers`, which locks it itself.
znetudp::Waits::Waiter* znetudp::findWaiter(znetudpwait kind, bool takes) const {
  return waits_.find([&](const UdpWish& wish) { return wish.kind == kind && wish.takes == takes; });
}

size_t znetudp::countTakers(znetudpwait kind) const {
  Lock lock(waits_.mutex);
  return waits_.count([&](const UdpWish& wish) { return wish.kind == kind && wish.takes; });
}

// Under the mutex the wish is decided, and then it either joins the waiting ones or gets its
// packets. Promises are completed after the lock is released. Returns null with an error set if
// the wish can't be accepted.
zfuture* znetudp::wait(UdpWish given) {
  // Copied, because `given` is moved from and the waiter may already belong to the list when the
  // kind is read for the last time.
  znetudpwait kind = given.kind;
  if (namesQueue(kind) && !isPulled(kind)) return failPushed(kind);
  async::FuturePtr future;
  Owned<Waits::Waiter> waiter = waits_.prepare(std::move(given), &future);
  if (!waiter) return nullptr;

  const UdpWish& wish = waiter->wish;
  zfuturestate state;
  PacketPtr packet;
  {
    Lock lock(waits_.mutex);
    if (namesQueue(kind) && findWaiter(kind, !wish.takes)) {
      Unlock unlock(waits_.mutex);
      return failMixed(kind);
    }
    state = decide(wish);
    if (state == ZFUTURE_PENDING) {
      // Leaves `waiter` null, which is how the code below knows that the wish is pending. From the
      // unlock on, a turn may settle and free it, so `wish` must not be used there.
      waits_.add(std::move(waiter));
    } else if (state == ZFUTURE_RESOLVED && wish.takes) {
      packet = queue(kind).pop();
      // Stops one short, since `packet` is still in hand and `serve` adds it. With a capacity of 3
      // and five packets queued, the loop adds two, `serve` adds the third, and two stay queued.
      while (wish.batch && wish.batch->count + 1 < wish.batch->capacity && !packets_.empty()) {
        wish.batch->add(std::exchange(packet, packets_.pop()));
      }
    }
  }
  if (packet) {
    serve(*waiter, std::move(packet));
  } else if (waiter) {
    settlePromise(waiter->promise.get(), state, error());
  } else if (!namesQueue(kind)) {
    schedule();  // These conditions change without the mutex, and may have done so just now.
  }
  return future.release();
}

// With the mutex held. Between the request to close and the end, only a DRAIN can come true.
zfuturestate znetudp::decide(const UdpWish& wish) const {
  znetudpstate state = state_;
  // A requested close already counts as not open, so packets left in the queue no longer satisfy a
  // wait.
  bool closed = state == ZNET_UDP_CLOSED, open = state == ZNET_UDP_OPEN && !requested(kClose);
  bool holds = false;
  switch (wish.kind) {
    case ZNET_UDP_WAIT_OPEN:
      holds = open;
      break;
    case ZNET_UDP_WAIT_RECEIVE:
    case ZNET_UDP_WAIT_ERROR:
      holds = open && !queue(wish.kind).empty();
      break;
    case ZNET_UDP_WAIT_DRAIN:
      // With `room` set this is the wish for space for one datagram of that size, not for an empty
      // queue.
      if (wish.room) {
        holds = open && sendLoad().fits(*wish.room);
      } else if (closed) {
        holds = result_ == ZNET_RESULT_OK;
      } else {
        // Counts packets rather than bytes, because an empty datagram that is still queued has no
        // bytes.
        holds = sendLoad().packets().used() == 0 && !requested(kAbort);
      }
      break;
    case ZNET_UDP_WAIT_CLOSE:
      holds = closed && result_ == ZNET_RESULT_OK;
      break;
  }
  if (holds) return ZFUTURE_RESOLVED;
  // A closed socket leaves nothing pending. A wish that didn't come true ends according to how the
  // socket was closed.
  return closed ? stateAfterClose(result_) : ZFUTURE_PENDING;
}

// Completes the oldest wait that is decided, if there is one.
bool znetudp::settleOne() {
  auto [waiter, state] = waits_.takeDecided([&](const UdpWish& wish) { return decide(wish); });
  if (waiter) settlePromise(waiter->promise.get(), state, error());
  return waiter != nullptr;
}

// `packet` is the last, or the only one, that the waiter gets.
void znetudp::serve(Waits::Waiter& waiter, PacketPtr packet) {
  if (auto& batch = waiter.wish.batch) {
    batch->add(std::move(packet));
    resolveWith<zrtNetUdpBatchDestroy>(waiter.promise.get(), batch.release());
  } else {
    resolveWith<Packet::release>(waiter.promise.get(), packet.release());
  }
}

zfuture* zrtNetUdpWaitAsync(znetudp* udp, znetudpwait kind) {
  // The cast turns a negative value into a large one, so one comparison rejects both ends of the
  // range.
  if (!udp || static_cast<uint32>(kind) > ZNET_UDP_WAIT_CLOSE) return fail(ZERR_ARGUMENT);
  return udp->wait({kind});
}

zfuture* zrtNetUdpWritableAsync(znetudp* udp, size_t size) {
  if (!udp) return fail(ZERR_ARGUMENT);
  // A size that not even an empty queue could take would wait forever, so it is refused at once.
  if (size > ZNET_UDP_PAYLOAD_MAX || !udp->sendLoad().fitsAlone(size)) {
    return kWaitWritable.fail(ZERR_RANGE,
                              "requested UDP datagram can never fit the configured send limit");
  }
  return udp->wait({.kind = ZNET_UDP_WAIT_DRAIN, .room = size});
}

zfuture* zrtNetUdpReceiveAsync(znetudp* udp) {
  if (!udp) return fail(ZERR_ARGUMENT);
  // With `takes` the future delivers the packet itself. Without it, as in `zrtNetUdpWaitAsync`, it
  // only tells that one is there.
  return udp->wait({.kind = ZNET_UDP_WAIT_RECEIVE, .takes = true});
}

zfuture* zrtNetUdpReceiveErrorAsync(znetudp* udp) {
  if (!udp) return fail(ZERR_ARGUMENT);
  return udp->wait({.kind = ZNET_UDP_WAIT_ERROR, .takes = true});
}

zfuture* zrtNetUdpReceiveBatchAsync(znetudp* udp, size_t capacity) {
  if (!udp || capacity == 0 || capacity > kLargestBatch) return fail(ZERR_ARGUMENT);
  UdpWish wish{.kind = ZNET_UDP_WAIT_RECEIVE, .takes = true};
  // Allocated before the wish is made, so that serving it later needs no new batch. If this fails,
  // no wait is started.
  wish.batch.reset(znetudpbatch::create(capacity));
  return wish.batch ? udp->wait(std::move(wish)) : nullptr;
}

bool zrtNetUdpWait(znetudp* udp, znetudpwait kind, zdeadline deadline, zcancel* cancel) {
  async::FuturePtr future(zrtNetUdpWaitAsync(udp, kind));
  // The table is read only if there is a future, which means that `kind` has passed the range
  // check.
  return future && await(future, zrtNetUdpWorker(udp), deadline, cancel,
                         {kNetErrors, kWaitCodes[kind], "wait-udp"}, "UDP wait did not complete");
}

bool zrtNetUdpWritable(znetudp* udp, size_t size, zdeadline deadline, zcancel* cancel) {
  return await(async::FuturePtr(zrtNetUdpWritableAsync(udp, size)), zrtNetUdpWorker(udp), deadline,
               cancel, kWaitWritable, "UDP writable wait did not complete");
}

znetudppacket* zrtNetUdpReceiveWait(znetudp* udp, zdeadline deadline, zcancel* cancel) {
  return awaitValue<znetudppacket>(zrtNetUdpReceiveAsync(udp), udp, deadline, cancel, kReceiveUdp,
                                   "UDP receive did not complete");
}

znetudperrorpacket* zrtNetUdpReceiveErrorWait(znetudp* udp, zdeadline deadline, zcancel* cancel) {
  return awaitValue<znetudperrorpacket>(zrtNetUdpReceiveErrorAsync(udp), udp, deadline, cancel,
                                        kReceiveUdpError,
                                        "UDP datagram error receive did not complete");
}

// Returns as soon as there is at least one packet and doesn't wait for the batch to fill, so it
// may hold fewer than `capacity`.
znetudpbatch* zrtNetUdpReceiveBatchWait(znetudp* udp, size_t capacity, zdeadline deadline,
                                        zcancel* cancel) {
  return awaitValue<znetudpbatch>(zrtNetUdpReceiveBatchAsync(udp, capacity), udp, deadline, cancel,
                                  {kNetErrors, ZNET_ERROR_UDP_RECEIVE, "receive-udp-batch"},
                                  "UDP batch receive did not complete");
}
