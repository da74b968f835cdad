// Making a UDP socket, and the public calls that only ask it or tell it something.
#include "zrt/net/address.h"
#include "zrt/net/engine.h"
#include "zrt/net/udp/udp.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr Call kOpen{kNetErrors, ZNET_ERROR_UDP_CREATE, "open-udp"};

// Fields that are not named are zero, so ReceiveErrors and ReceiveMeta are off. A -1 makes
// configure() leave that option to the system. Whoever starts from these values and wants
// ReuseAddress or ReusePort must also clear ExclusiveAddress, or isValid() refuses the
// combination. With these sizes one receive needs at most 16 * 2048 bytes, or 32 KiB, of scratch
// memory.
constexpr znetudpconfig kDefaults = {.ReceiveSize = 2048,
                                     .ReceiveConcurrency = 1,
                                     .ReceiveBatch = 16,
                                     .ReceiveQueueLimit = 256,
                                     .ReceiveQueueByteLimit = 1 << 20,
                                     .ErrorSize = 256,
                                     .ErrorQueueLimit = 64,
                                     .ErrorQueueByteLimit = 64 << 10,
                                     .SendHighWater = 256 << 10,
                                     .SendLowWater = 64 << 10,
                                     .SendLimit = 1 << 20,
                                     .SendPacketLimit = 1024,
                                     .SendConcurrency = 1,
                                     .ReceiveBuffer = -1,
                                     .SendBuffer = -1,
                                     .HopLimit = -1,
                                     .TrafficClass = -1,
                                     .ExclusiveAddress = true};

Failed failConfig(zerrkind kind, cstr operation, cstr message) {
  return kNetErrors.fail(kind, ZNET_ERROR_UDP_CONFIG, operation, message);
}

bool isValid(const znetudpconfig& config) {
  // Zero is refused too. For ReceiveSize that matters to receive(), which divides by it.
  auto upTo = [](size_t value, size_t most) { return value >= 1 && value <= most; };
  // Compares with the last enumerator, so a choice added after that one is refused until the
  // checks below name it.
  auto isChoice = [](uint32 value, uint32 last) { return value <= last; };
  auto isByteOrUnset = [](int32 value) { return value >= -1 && value <= UINT8_MAX; };
  // ReceiveMeta is a set of flags with SEGMENT_SIZE as the highest, so twice that flag is the
  // first value with an unknown bit. The marks must satisfy 1 <= SendHighWater <= SendLimit and
  // SendLowWater <= SendHighWater. The bound on ReceiveSize also leaves receive() room for at
  // least 8 datagrams in its scratch memory.
  return upTo(config.ReceiveSize, UINT16_MAX) && upTo(config.ErrorSize, UINT16_MAX) &&
         upTo(config.ReceiveConcurrency, 64) && upTo(config.SendConcurrency, 64) &&
         upTo(config.ReceiveBatch, 1024) && config.ReceiveMeta < 2 * ZNET_DGRAM_META_SEGMENT_SIZE &&
         isChoice(config.Overflow, ZNET_UDP_DROP_ERROR) &&
         isChoice(config.ErrorOverflow, ZNET_UDP_DROP_ERROR) &&
         isChoice(config.Truncation, ZNET_UDP_TRUNCATE_ERROR) &&
         isChoice(config.PathMtu, ZNET_PMTU_PROBE) &&
         upTo(config.SendHighWater, config.SendLimit) &&
         config.SendLowWater <= config.SendHighWater && config.SendPacketLimit >= 1 &&
         config.ReceiveBuffer >= -1 && config.SendBuffer >= -1 && isByteOrUnset(config.HopLimit) &&
         isByteOrUnset(config.TrafficClass) &&
         !(config.ExclusiveAddress && (config.ReuseAddress || config.ReusePort));
}

bool configure(Socket* socket, const znetudpconfig& config) {
  // Rows that are not wanted are skipped, which leaves the system's own setting. IPV6_ONLY is the
  // exception: it is written for every IPv6 socket, even when it is false, because systems differ
  // in their default.
  const struct {
    bool wanted;
    znetoption option;
    int64 value = 1;
  } settings[] = {
      {config.ReuseAddress, ZNET_OPTION_REUSE_ADDRESS},
      {config.ReusePort, ZNET_OPTION_REUSE_PORT},
      {config.ExclusiveAddress, ZNET_OPTION_EXCLUSIVE_ADDRESS},
      {config.Broadcast, ZNET_OPTION_BROADCAST},
      {socket->family == ZNET_FAMILY_IPV6, ZNET_OPTION_IPV6_ONLY, config.IPv6Only},
      {config.ReceiveBuffer != -1, ZNET_OPTION_RECEIVE_BUFFER, config.ReceiveBuffer},
      {config.SendBuffer != -1, ZNET_OPTION_SEND_BUFFER, config.SendBuffer},
      {config.HopLimit != -1, ZNET_OPTION_HOP_LIMIT, config.HopLimit},
      {config.TrafficClass != -1, ZNET_OPTION_TRAFFIC_CLASS, config.TrafficClass},
      {config.PathMtu != ZNET_PMTU_SYSTEM, ZNET_OPTION_PATH_MTU_MODE, config.PathMtu},
      {config.ReceiveErrors, ZNET_OPTION_DGRAM_ERRORS},
  };
  // The first failure ends the loop with some options already set. That does no harm, as
  // openSocket() then discards the socket.
  for (auto [wanted, option, value] : settings) {
    if (wanted && !zrtNetSocketSet(socket, option, value)) return false;
  }
  return !config.ReceiveMeta || zrtNetSocketDgramMetaSet(socket, config.ReceiveMeta);
}

// Leaves the addresses at both ends in the setup. Connecting a datagram socket never has to wait.
SocketPtr openSocket(UdpSetup* setup) {
  SocketPtr socket(zrtNetSocketOpen(static_cast<znetfamily>(setup->local.Family), ZNET_SOCKET_DGRAM,
                                    ZNET_SOCKET_NONBLOCK));
  // The options come before the bind, because those on sharing an address have to be in place when
  // the address is claimed.
  if (!socket || !configure(socket.get(), setup->config) ||
      !zrtNetSocketBind(socket.get(), &setup->local)) {
    return nullptr;
  }
  // The peer is read back after the connect, since deliver() compares the origin of each datagram
  // with the system's form of the address and not with the caller's.
  if (setup->peer && (zrtNetSocketConnect(socket.get(), setup->peer) != ZNET_RESULT_OK ||
                      !zrtNetSocketRemote(socket.get(), &setup->sender))) {
    return nullptr;
  }
  // Read last, when the bind has replaced port 0 by a real port and a connect may have settled the
  // local address.
  return zrtNetSocketLocal(socket.get(), &setup->local) ? std::move(socket) : nullptr;
}

bool request(znetudp* udp, znetudp::Request request) {
  if (!udp) return fail(ZERR_ARGUMENT);
  // True means that the request was noted, not that the socket has closed. Repeating it is
  // harmless.
  udp->request(request);
  return true;
}

Socket* socketOnWorker(znetudp* udp, cstr operation) {
  // The socket is lent and stays valid only until closeSocket(). After that even the worker gets
  // the error.
  if (udp && udp->onWorker() && udp->socket()) return udp->socket();
  return failConfig(ZERR_STATE, operation, "UDP socket operation is only available on its worker");
}

}  // namespace

void zrtNetUdpConfigInit(znetudpconfig* config) {
  if (config) *config = kDefaults;
}

znetudp* zrtNetUdpOpen(znetengine* engine, const znetaddr* local, const znetaddr* peer,
                       uint64 affinity, const znetudpconfig* config, const znetudpevents* events,
                       ptr data) {
  if (!engine || (!local && !peer)) {
    return kOpen.refuse("UDP requires an engine and an address family");
  }
  if (!engine->isRunning()) return kOpen.fail(ZERR_CLOSED, "UDP requires a running engine");
  // The setup only refers to the caller's config, events and peer. The constructor copies them, so
  // they need to last no longer than this call. Without a local address, the peer's family with
  // all else zero lets the system choose both address and port.
  UdpSetup setup{config ? *config : kDefaults, events, data,
                 local ? *local : znetaddr{peer->Family}, peer};
  // Port 0 is refused for a peer because isConnected() recognises a connected socket by a port
  // that is not 0.
  if (!isInternetFamily(setup.local.Family) ||
      (peer && (peer->Family != setup.local.Family || peer->Port == 0))) {
    return kOpen.refuse("invalid UDP local or peer address");
  }
  if (!isValid(setup.config)) {
    return failConfig(ZERR_ARGUMENT, "configure-udp", "invalid UDP configuration");
  }
  SocketPtr socket = openSocket(&setup);
  if (!socket) return nullptr;
  auto* udp = WorkerObject::create<znetudp>(engine->workerFor(affinity), std::move(socket), setup);
  // The first turn calls Open on the worker, possibly before the caller on another thread has the
  // pointer returned here. Open should use the pointer that it is passed.
  if (udp) udp->schedule();
  return udp;
}

znetudp* zrtNetUdpBind(znetengine* engine, const znetaddr* local, uint64 affinity,
                       const znetudpconfig* config, const znetudpevents* events, ptr data) {
  return zrtNetUdpOpen(engine, local, nullptr, affinity, config, events, data);
}

znetudp* zrtNetUdpConnect(znetengine* engine, const znetaddr* peer, uint64 affinity,
                          const znetudpconfig* config, const znetudpevents* events, ptr data) {
  return zrtNetUdpOpen(engine, nullptr, peer, affinity, config, events, data);
}

znetudp* zrtNetUdpRef(znetudp* udp) {
  if (!udp) return fail(ZERR_ARGUMENT);
  // Null when no further reference can be had, so the caller must go by the result and not by the
  // pointer it passed in.
  return udp->tryRetain() ? udp : nullptr;
}

void zrtNetUdpDestroy(znetudp* udp) {
  if (udp) udp->release();
}

bool zrtNetUdpClose(znetudp* udp) { return request(udp, znetudp::kClose); }
// Unlike a close, this drops the datagrams still in line, and Close reports CANCELLED unless an
// error came first.
bool zrtNetUdpAbort(znetudp* udp) { return request(udp, znetudp::kAbort); }

// ---- Queries ----

znetudpstate zrtNetUdpState(const znetudp* udp) { return udp ? udp->state() : ZNET_UDP_CLOSED; }
// For a null socket these short queries answer with a neutral value and set no error, while those
// further down that fill in a result fail.
znetworker* zrtNetUdpWorker(const znetudp* udp) { return udp ? udp->worker() : nullptr; }
ptr zrtNetUdpData(const znetudp* udp) { return udp ? ptr{udp->data} : nullptr; }
bool zrtNetUdpConnected(const znetudp* udp) { return udp && udp->isConnected(); }
// Null until the socket is CLOSED, even if the error that ends it has already happened.
const zerror* zrtNetUdpError(const znetudp* udp) { return udp ? udp->error() : nullptr; }
uint32 zrtNetUdpSendControlAvailable(const znetudp* udp) { return udp ? udp->controlAvailable : 0; }
size_t zrtNetUdpPending(const znetudp* udp) { return udp ? udp->sendLoad().bytes().used() : 0; }
size_t zrtNetUdpPathMtu(const znetudp* udp) { return udp ? udp->pathMtu() : 0; }

size_t zrtNetUdpQueued(const znetudp* udp) {
  // Read without the lock, so another thread may have changed the figure by the time the caller
  // sees it.
  return udp ? udp->queueLoad(ZNET_UDP_WAIT_RECEIVE).packets().used() : 0;
}

size_t zrtNetUdpQueuedBytes(const znetudp* udp) {
  return udp ? udp->queueLoad(ZNET_UDP_WAIT_RECEIVE).bytes().used() : 0;
}

size_t zrtNetUdpQueuedErrors(const znetudp* udp) {
  // Stays 0 if the config has no ReceiveErrors or if there is a DatagramError callback, since
  // nothing is queued then.
  return udp ? udp->queueLoad(ZNET_UDP_WAIT_ERROR).packets().used() : 0;
}

size_t zrtNetUdpQueuedErrorBytes(const znetudp* udp) {
  return udp ? udp->queueLoad(ZNET_UDP_WAIT_ERROR).bytes().used() : 0;
}

bool zrtNetUdpLocal(const znetudp* udp, znetaddr* address) {
  // The address is the one read back after the bind, so it shows the port that the system chose
  // for port 0.
  if (!udp || !address) return fail(ZERR_ARGUMENT);
  *address = udp->local;
  return true;
}

bool zrtNetUdpPeer(const znetudp* udp, znetaddr* address) {
  if (!udp || !address) return fail(ZERR_ARGUMENT);
  if (!udp->isConnected()) {
    return failConfig(ZERR_STATE, "get-udp-peer", "UDP is not connected to a fixed peer");
  }
  *address = udp->peer;
  return true;
}

bool zrtNetUdpStats(const znetudp* udp, znetudpstats* stats) {
  if (!udp || !stats) return fail(ZERR_ARGUMENT);
  *stats = udp->stats();
  return true;
}

// ---- Worker only ----

bool zrtNetUdpSetData(znetudp* udp, ptr data) {
  if (!udp || !udp->onWorker()) {
    return failConfig(ZERR_STATE, "set-udp-data", "UDP data can only be changed on its worker");
  }
  // Other threads may read the pointer at any time through zrtNetUdpData(). Since only the worker
  // changes it, it cannot change while an event is being handed over, except by the callback
  // itself.
  udp->data = data;
  return true;
}

znetsocket zrtNetUdpSocket(znetudp* udp) { return socketOnWorker(udp, "get-udp-socket"); }

bool zrtNetUdpJoin(znetudp* udp, const znetaddr* group, const znetaddr* interface) {
  Socket* socket = socketOnWorker(udp, "join-udp-multicast");
  // If there is no socket, socketOnWorker() has already set the error, so false is enough. The
  // calls below work alike.
  return socket && zrtNetSocketMulticastJoin(socket, group, interface);
}

bool zrtNetUdpLeave(znetudp* udp, const znetaddr* group, const znetaddr* interface) {
  Socket* socket = socketOnWorker(udp, "leave-udp-multicast");
  return socket && zrtNetSocketMulticastLeave(socket, group, interface);
}

// This can also affect datagrams that were accepted earlier but are still in line, because they
// reach the system only in flush().
bool zrtNetUdpMulticastLoop(znetudp* udp, bool enabled) {
  Socket* socket = socketOnWorker(udp, "set-udp-multicast-loop");
  return socket && zrtNetSocketMulticastLoop(socket, enabled);
}

// Separate from HopLimit in the config, which configure() applies once and which this leaves as it
// is.
bool zrtNetUdpMulticastHopLimit(znetudp* udp, int limit) {
  Socket* socket = socketOnWorker(udp, "set-udp-multicast-hop-limit");
  return socket && zrtNetSocketMulticastHopLimit(socket, limit);
}

bool zrtNetUdpMulticastInterface(znetudp* udp, const znetaddr* interface) {
  Socket* socket = socketOnWorker(udp, "set-udp-multicast-interface");
  return socket && zrtNetSocketMulticastInterface(socket, interface);
}
