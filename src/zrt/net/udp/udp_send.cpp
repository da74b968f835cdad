// A UDP socket's output.
//
// The system has one way to tell that an earlier datagram met an error: it fails the next call,
// even a send to somebody else, and that datagram stays unsent. This happens to connected sockets
// and to those with an error queue. If the queue shows that it was so, the datagram is tried again.
// A connected socket that has no queue to ask gives each datagram a second try.
#include "zrt/core/checked.h"
#include "zrt/net/socket_checks.h"
#include "zrt/net/udp/udp.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// What one turn may send before other sockets come first.
constexpr size_t kDatagramsPerTurn = 1024;

constexpr Call kSendMessage{kNetErrors, ZNET_ERROR_UDP_SEND, "send-udp-message"};

bool measure(std::span<const znetspan> spans, size_t* total) {
  return std::all_of(spans.begin(), spans.end(), [&](const znetspan& span) {
    return (span.Data || !span.Size || fail(ZERR_ARGUMENT)) && addSizes(*total, span.Size, total);
  });
}

DatagramPtr newDatagram(znetbufpool* pool, std::span<const znetspan> spans, size_t size) {
  DatagramPtr datagram(Datagram::create(pool, size));
  if (!datagram) return nullptr;
  uint8* end = datagram->room();
  for (znetspan span : spans) end = std::copy_n(span.Data, span.Size, end);
  datagram->payload = {datagram->room(), size};
  return datagram;
}

}  // namespace

// ---- Accepting, on any thread ----

bool znetudp::checkRemote(const znetaddr* remote) const {
  if (!remote) return isConnected() || kSendUdp.refuse("unconnected UDP requires a remote address");
  bool valid = isConnected() ? zrtNetAddrEqual(remote, &peer)
                             : remote->Family == local.Family && remote->Port != 0;
  return valid || kSendUdp.refuse("invalid UDP remote address");
}

znetresult znetudp::send(const znetaddr* remote, const znetdgramcontrol* control,
                         std::span<const znetspan> spans, const znetref& borrowed) {
  size_t size = borrowed.Size;
  if (!measure(spans, &size) || !checkRemote(remote)) return ZNET_RESULT_ERROR;
  if (requested(kClose)) return ZNET_RESULT_CLOSED;
  auto family = static_cast<znetfamily>(local.Family);
  if (control && !checkControl(*control, family, controlAvailable, size, kSendMessage)) {
    return ZNET_RESULT_ERROR;
  }
  if (size > ZNET_UDP_PAYLOAD_MAX) {
    return kSendUdp.fail(ZERR_RANGE, "UDP payload exceeds the supported maximum")
        .as(ZNET_RESULT_ERROR);
  }
  DatagramPtr datagram =
      newDatagram(onWorker() ? worker()->pool() : nullptr, spans, size - borrowed.Size);
  if (!datagram) return ZNET_RESULT_ERROR;
  if (borrowed.Release) datagram->payload = borrowed;
  if (remote) datagram->remote = *remote;
  if (control) datagram->control = *control;

  znetresult result = outbox_.add(std::move(datagram));
  if (result != ZNET_RESULT_OK) return result;
  wake();
  if (onWorker()) checkHighWater();
  return ZNET_RESULT_OK;
}

// ---- Sending, on the worker ----

void znetudp::checkHighWater() {
  size_t bytes = sendLoad().bytes().used();
  if (backpressured_ || bytes < config.SendHighWater || requested(kAbort)) return;
  backpressured_ = true;
  if (events_.HighWater) events_.HighWater(this, bytes, sendLoad().packets().used(), data);
}

void znetudp::flush() {
  for (size_t sent = 0; sent < kDatagramsPerTurn;) {
    if (outbox_.line().empty() || !socket_->writes.ready || requested(kAbort)) return;
    BatchOutcome batch = offer();
    if (batch.result == ZNET_RESULT_ERROR) sendFailed(batch.systemCode);
    for (size_t i = 0; i < batch.count; i++) {
      sentPackets_ += 1;
      sentBytes_ += outbox_.line().front()->payload.Size;
      finishDatagram();
    }
    sent += std::max<size_t>(batch.count, 1);
  }
}

// Offers the front of the line to the socket in one system call. A batch that fails in its middle
// is offered again from there, which would put that error into the error queue twice. So a socket
// that has one sends its datagrams singly.
BatchOutcome znetudp::offer() {
  auto remoteOf = [&](const Datagram* datagram) {
    return isConnected() ? nullptr : &datagram->remote;
  };
  const Datagram* first = outbox_.line().front();
  if (first->control.Flags || config.ReceiveErrors) {
    znetspan payload{first->payload.Data, first->payload.Size};
    Outcome outcome = socket_->send({&payload, 1}, remoteOf(first), &first->control);
    return {outcome.result, outcome.systemCode, outcome.result == ZNET_RESULT_OK};
  }
  znetdgramsend items[ZNET_DGRAM_BATCH_MAX];
  size_t count = 0;
  for (const Datagram* datagram : outbox_.line()) {
    if (datagram->control.Flags || count == std::size(items)) break;
    items[count++] = {remoteOf(datagram), datagram->payload.Data, datagram->payload.Size};
  }
  return socket_->sendBatch({items, count});
}

void znetudp::sendFailed(int systemCode) {
  uint32 queued = config.ReceiveErrors ? receiveErrors() : 0;
  // A local error is what the system says about this very datagram.
  bool isLocal = queued & 1 << ZNET_DGRAM_ERROR_LOCAL;
  if (queued && !isLocal) return;  // It was about others, and the error queue has told of it.
  int earlier = std::exchange(outbox_.line().front()->error, systemCode);
  if (systemCode != earlier) {
    reportError(kSendUdp.failSystem(systemCode, "UDP send failed"), sendErrors_);
  }
  if (earlier || isLocal || !isConnected()) finishDatagram();
}

void znetudp::finishDatagram() {
  outbox_.finishFirst();
  const Budget &bytes = sendLoad().bytes(), &packets = sendLoad().packets();
  if (backpressured_ && bytes.used() <= config.SendLowWater && !requested(kAbort)) {
    backpressured_ = false;
    if (events_.LowWater) events_.LowWater(this, bytes.used(), packets.used(), data);
  }
  if (events_.Drain && packets.used() == 0 && !requested(kAbort)) events_.Drain(this, data);
}

// ---- The public calls ----

znetresult zrtNetUdpSendMsg(znetudp* udp, const znetaddr* remote, const znetdgramcontrol* control,
                            const void* data, size_t size) {
  if (!udp) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  znetspan span{static_cast<cbytes>(data), size};
  return udp->send(remote, control, {&span, 1});
}

znetresult zrtNetUdpSendVecTo(znetudp* udp, const znetaddr* remote, const znetspan* spans,
                              size_t count) {
  if (!udp || (!spans && count)) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  return udp->send(remote, nullptr, {spans, count});
}

znetresult zrtNetUdpSendMsgRef(znetudp* udp, const znetaddr* remote,
                               const znetdgramcontrol* control, const void* data, size_t size,
                               znetreleaseproc release, ptr context) {
  if (!udp || (!data && size) || !release) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  return udp->send(remote, control, {}, {static_cast<cbytes>(data), size, release, context});
}

znetresult zrtNetUdpSendBatch(znetudp* udp, const znetdgramsend* items, size_t count,
                              size_t* accepted) {
  if (!resetCount(accepted)) return ZNET_RESULT_ERROR;
  if (!udp || (!items && count)) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  for (const znetdgramsend& item : std::span(items, count)) {
    znetresult result = zrtNetUdpSendTo(udp, item.Remote, item.Data, item.Size);
    if (result != ZNET_RESULT_OK) return result;
    ++*accepted;
  }
  return ZNET_RESULT_OK;
}

znetresult zrtNetUdpSendTo(znetudp* udp, const znetaddr* remote, const void* data, size_t size) {
  return zrtNetUdpSendMsg(udp, remote, nullptr, data, size);
}

znetresult zrtNetUdpSend(znetudp* udp, const void* data, size_t size) {
  return zrtNetUdpSendTo(udp, nullptr, data, size);
}

znetresult zrtNetUdpSendVec(znetudp* udp, const znetspan* spans, size_t count) {
  return zrtNetUdpSendVecTo(udp, nullptr, spans, count);
}

znetresult zrtNetUdpSendRefTo(znetudp* udp, const znetaddr* remote, const void* data, size_t size,
                              znetreleaseproc release, ptr context) {
  return zrtNetUdpSendMsgRef(udp, remote, nullptr, data, size, release, context);
}

znetresult zrtNetUdpSendRef(znetudp* udp, const void* data, size_t size, znetreleaseproc release,
                            ptr context) {
  return zrtNetUdpSendRefTo(udp, nullptr, data, size, release, context);
}

znetresult zrtNetUdpSendMsgTake(znetudp* udp, const znetaddr* remote,
                                const znetdgramcontrol* control, ptr data, size_t size) {
  return zrtNetUdpSendMsgRef(udp, remote, control, data, size, zrtNetReleaseFreeProc, nullptr);
}

znetresult zrtNetUdpSendTakeTo(znetudp* udp, const znetaddr* remote, ptr data, size_t size) {
  return zrtNetUdpSendMsgTake(udp, remote, nullptr, data, size);
}

znetresult zrtNetUdpSendTake(znetudp* udp, ptr data, size_t size) {
  return zrtNetUdpSendTakeTo(udp, nullptr, data, size);
}
