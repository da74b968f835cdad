// One UDP socket on a worker.
//
// Like a TCP stream it works in turns. A turn begins with one cause (readiness, or somebody's
// request) and ends with advance(), which does whatever is due: sending, events, waits, closing. So
// a batch of datagrams comes in with one system call, the replies to them all leave with another,
// and no event but HighWater comes from inside a call. An idle socket holds no buffer.
#pragma once

#include <optional>

#include "zrt/net/error.h"
#include "zrt/net/udp/outbox.h"
#include "zrt/net/udp/packet.h"
#include "zrt/net/wait_list.h"

namespace zrt::net {

struct UdpWish {
  znetudpwait kind;
  bool takes = false;  // From the queue of its kind, which is empty for as long as it waits.
  Handle<znetudpbatch, zrtNetUdpBatchDestroy> batch;  // To take more than one packet.
  std::optional<size_t> room;  // Makes a DRAIN the wait for room for a datagram of this size.
};

struct UdpSetup {
  const znetudpconfig& config;  // Checked.
  const znetudpevents* events;
  ptr data;
  znetaddr local;
  const znetaddr* peer;
  znetaddr sender = {};  // The peer as the system names it.
};

}  // namespace zrt::net

struct znetudp final : zrt::net::WorkerObject {
 public:
  znetudp(znetworker* worker, zrt::net::SocketPtr socket, const zrt::net::UdpSetup& setup);

  // ---- Behind zrt/udp.h, which tells the threads ----

  // An abort includes a close.
  enum Request : uint32 { kClose = 1, kAbort = 2 | kClose };
  void request(Request request);

  znetudpstate state() const { return state_; }
  const zerror* error() const { return state_ == ZNET_UDP_CLOSED ? error_.get() : nullptr; }
  bool isConnected() const { return peer.Port != 0; }
  zrt::net::Socket* socket() const { return socket_.get(); }
  const zrt::net::Load& sendLoad() const { return outbox_.load(); }
  size_t pathMtu() const { return pathMtu_; }
  znetudpstats stats() const;

  // Sends the spans, or if there are none and `borrowed` has a release procedure, that memory.
  znetresult send(const znetaddr* remote, const znetdgramcontrol* control,
                  std::span<const znetspan> spans, const znetref& borrowed = {});

  // `kind` is RECEIVE or ERROR, and names one of the two queues.
  bool isPulled(znetudpwait kind) const {
    return kind == ZNET_UDP_WAIT_RECEIVE ? !events_.Receive
                                         : config.ReceiveErrors && !events_.DatagramError;
  }
  const zrt::net::Load& queueLoad(znetudpwait kind) const { return queue(kind).load(); }
  // Nothing while a future waits to take from that queue.
  template <class T>
  std::optional<size_t> pull(znetudpwait kind, std::span<T*> packets);

  zfuture* wait(zrt::net::UdpWish wish);

  const znetudpconfig config;
  const znetaddr local, peer;  // The second is all zeros without one.
  const uint32 controlAvailable;
  zrt::net::Published<ptr> data;

 private:
  using Waits = zrt::net::WaitList<zrt::net::UdpWish>;

  bool requested(Request request) const { return (requests_ & request) == request; }
  zrt::net::PacketQueue& queue(znetudpwait kind) const {
    return kind == ZNET_UDP_WAIT_RECEIVE ? packets_ : errorPackets_;
  }

  // udp.cpp: turns, and how the socket ends.
  template <class Cause>
  void turn(Cause&& cause);
  void advance();
  void wake();
  void onScheduled() override;
  void onTimer() override {}
  void onReadable(zrt::net::Outcome outcome);
  void onErrorQueued(zrt::net::Outcome outcome);
  void onWritable(zrt::net::Outcome outcome);
  void watchSocket();
  // Both take the current error and count it. The first goes on, the second ends the socket.
  void reportError(zrt::Failed, zrt::net::Published<uint64>& count);
  void failWith(zrt::Failed, zrt::net::Published<uint64>& count);
  void closeSocket();
  void finish();

  // udp_receive.cpp
  void receive();
  void receiveFailed(int systemCode);
  void deliver(const znetdgramrecv& item);
  // The origins of those that were there, as a set of `1 << origin`.
  uint32 receiveErrors();
  void deliver(const znetudperrormessage& message);
  void enqueue(znetudpwait kind, zrt::net::PacketPtr packet);

  // udp_send.cpp
  bool checkRemote(const znetaddr* remote) const;
  void checkHighWater();
  void flush();
  zrt::net::BatchOutcome offer();
  void sendFailed(int systemCode);
  void finishDatagram();

  // udp_wait.cpp
  Waits::Waiter* findWaiter(znetudpwait kind, bool takes) const REQUIRES(waits_.mutex);
  size_t countTakers(znetudpwait kind) const;
  zfuturestate decide(const zrt::net::UdpWish& wish) const;
  bool settleOne();
  static void serve(Waits::Waiter& waiter, zrt::net::PacketPtr packet);

  // Shared with other threads.
  const znetudpevents events_;
  std::atomic<uint32> requests_ = 0;
  zrt::net::Published<znetudpstate> state_;
  zrt::net::Published<uint64> receivedPackets_, receivedBytes_, sentPackets_, sentBytes_;
  zrt::net::Published<uint64> truncated_, receiveErrors_, sendErrors_;
  zrt::net::Published<uint64> datagramErrors_, pathMtuUpdates_;
  zrt::net::Published<size_t> pathMtu_;
  zrt::net::Outbox outbox_;
  Waits waits_;  // Its mutex also guards both queues.
  mutable zrt::net::PacketQueue packets_, errorPackets_;
  znetresult result_ = ZNET_RESULT_OK;  // This and the error are fixed once CLOSED.
  zrt::ErrorPtr error_;

  // The worker's.
  const znetaddr sender_;       // Of a connected socket, the only one that it hears.
  zrt::net::SocketPtr socket_;  // Null in the last steps of closing.
  zrt::net::Operation readable_, errorQueued_, writable_;
  bool advanceFollows_ = false;
  bool backpressured_ = false;
};

namespace zrt::net {

using UdpPtr = Handle<znetudp, zrtNetUdpDestroy>;

inline constexpr Call kReceiveUdp{kNetErrors, ZNET_ERROR_UDP_RECEIVE, "receive-udp"};
inline constexpr Call kReceiveUdpError{kNetErrors, ZNET_ERROR_UDP_RECEIVE, "receive-udp-error"};
inline constexpr Call kSendUdp{kNetErrors, ZNET_ERROR_UDP_SEND, "send-udp"};

}  // namespace zrt::net
