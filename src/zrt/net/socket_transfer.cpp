// Sending and receiving. All the public forms are checks in front of the same two calls.
#include "zrt/net/socket_checks.h"

namespace zrt::net {
namespace {

using platform::Blocking;

// Makes one attempt for either kind of socket. A stream has no use for `remote` and `meta`, so
// they are dropped there; the forms that take them refuse stream sockets beforehand.
Outcome receiveOnce(const Socket* socket, std::span<const znetwspan> spans, Blocking blocking,
                    znetaddr* remote, znetdgrammeta* meta) {
  int descriptor = socket->descriptor.get();
  if (!socket->isStream()) {
    return outcomeOf(
        platform::receiveDatagram(descriptor, spans, blocking, remote, meta, socket->metaEnabled));
  }
  platform::Transfer transfer = platform::receiveStream(descriptor, spans, blocking);
  // Zero bytes without an error is how a stream reports its end. A read with no room would move
  // zero bytes too and look closed, which is why receive() answers that case before it gets here.
  return transfer.error || transfer.bytes ? outcomeOf(transfer) : Outcome{ZNET_RESULT_CLOSED};
}

// The sending counterpart of receiveOnce(). `remote` and `control` reach the system only for
// datagrams.
Outcome sendOnce(const Socket* socket, std::span<const znetspan> spans, Blocking blocking,
                 const znetaddr* remote, const znetdgramcontrol* control) {
  int descriptor = socket->descriptor.get();
  return outcomeOf(socket->isStream() ? platform::sendStream(descriptor, spans, blocking)
                                      : platform::sendDatagram(descriptor, socket->family, spans,
                                                               blocking, remote, control));
}

// Runs only the batch's error through the lane, then puts the count back in. Items that were moved
// before an error are thus still reported along with it.
BatchOutcome noteBatch(Lane& lane, platform::BatchTransfer batch) {
  Outcome outcome = lane.note(outcomeOf({batch.error}));
  return {outcome.result, outcome.systemCode, batch.count};
}

template <class Span>
bool checkVector(const Span* spans, size_t count, Call call) {
  // A null array is fine as long as the count is 0. Otherwise the pointer has to be checked before
  // the loop below reads from it.
  if (count > ZNET_DGRAM_BATCH_MAX || (count && !spans)) {
    return call.refuse("invalid socket vector");
  }
  size_t total = 0;
  for (const Span& span : std::span(spans, count)) {
    if (!isValidBuffer(span.Data, span.Size)) {
      return call.fail(ZERR_RANGE, "socket vector size is out of range");
    }
    total += span.Size;
  }
  // Spans that are valid one by one can still be too much together. A total of exactly
  // kMaxTransfer passes.
  return total <= kMaxTransfer || call.fail(ZERR_RANGE, "socket vector total is out of range");
}

// The checks that every form starts with, for one buffer and for a vector.
bool begin(Socket* socket, const void* data, size_t size, size_t* moved, Call call) {
  // The count is reset first, so that a caller who ignores a refusal by the later checks finds no
  // stale number in it.
  return resetCount(moved) && checkSocket(socket, call) && checkBuffer(data, size, call);
}

template <class Span>
bool beginVector(Socket* socket, const Span* spans, size_t count, size_t* moved, Call call) {
  return resetCount(moved) && checkSocket(socket, call) && checkVector(spans, count, call);
}

znetresult receive(Socket* socket, std::span<const znetwspan> spans, size_t* received, Call call,
                   znetaddr* remote = nullptr, znetdgrammeta* meta = nullptr) {
  // Leaves `*received` alone and so relies on begin() or beginVector() having reset it. Datagrams
  // go on even without room, since receiving one is an event of its own whatever its size.
  if (socket->isStream() && totalSize(spans) == 0) return ZNET_RESULT_OK;
  Outcome outcome = receiveOnce(socket, spans, Blocking::kAsSocket, remote, meta);
  *received = outcome.bytes;
  // The count has been stored by now, so the caller has it for results other than ZNET_RESULT_OK
  // as well.
  return report(outcome, call, "receiving socket data failed");
}

znetresult send(Socket* socket, std::span<const znetspan> spans, size_t* sent, Call call,
                const znetaddr* remote = nullptr, const znetdgramcontrol* control = nullptr) {
  // Nothing to write on a stream is a success without a system call. An empty datagram, however,
  // is a real message and has to be sent.
  if (socket->isStream() && totalSize(spans) == 0) return ZNET_RESULT_OK;
  Outcome outcome = sendOnce(socket, spans, Blocking::kAsSocket, remote, control);
  *sent = outcome.bytes;
  return report(outcome, call, "sending socket data failed");
}

}  // namespace
}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

// Never blocks, whatever the socket's own mode, and records the outcome in the read lane. The
// public functions use the free receive() instead, which follows the socket's mode and leaves the
// lanes alone.
Outcome Socket::receive(std::span<const znetwspan> spans, znetaddr* remote, znetdgrammeta* meta) {
  Outcome outcome = reads.note(receiveOnce(this, spans, Blocking::kNever, remote, meta));
  // With room for 4096 bytes, a read of 100 has emptied the stream, so the lane stops being ready
  // and a futile further read is spared. A read of all 4096 may have left more behind and changes
  // nothing. Zero bytes are left to what note() made of the outcome.
  if (isStream() && shortReadDrains && outcome.bytes != 0 && outcome.bytes < totalSize(spans)) {
    reads.ready = false;
  }
  return outcome;
}

Outcome Socket::send(std::span<const znetspan> spans, const znetaddr* remote,
                     const znetdgramcontrol* control) {
  return writes.note(sendOnce(this, spans, Blocking::kNever, remote, control));
}

// With 8 items of which 3 were filled, the lane stops being ready; with all 8 filled, more may be
// waiting. A count of 0 is left to noteBatch().
BatchOutcome Socket::receiveBatch(std::span<znetdgramrecv> items) {
  BatchOutcome batch =
      noteBatch(reads, platform::receiveDatagrams(descriptor.get(), items, metaEnabled));
  // It stopped at an empty socket, or at an error that has yet to be announced.
  if (batch.count != 0 && batch.count < items.size()) reads.ready = false;
  return batch;
}

// Unlike in receiveBatch(), a short count does not touch the lane by itself; only the noted error
// can.
BatchOutcome Socket::sendBatch(std::span<const znetdgramsend> items) {
  return noteBatch(writes, platform::sendDatagrams(descriptor.get(), items));
}

// Has a lane of its own, so that running out of queued errors says nothing about whether data can
// be read.
Outcome Socket::receiveError(znetwspan room, znetdgramerror* error) {
  return errors.note(outcomeOf(platform::receiveDatagramError(descriptor.get(), room, error)));
}

// For stream sockets only: it calls sendStream() without looking at the socket's type. The final
// `true` is what sets it apart from send().
Outcome Socket::sendMore(std::span<const znetspan> spans) {
  return writes.note(
      outcomeOf(platform::sendStream(descriptor.get(), spans, Blocking::kNever, true)));
}

// Does not ask for a kind of socket, so it serves datagram sockets too when the sender's address
// is of no interest. The single buffer becomes a vector of one span.
znetresult zrtNetSocketRecv(znetsocket socket, void* data, size_t size, size_t* received) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "recv"};
  if (!begin(socket, data, size, received, call)) return ZNET_RESULT_ERROR;
  znetwspan span{static_cast<bytes>(data), size};
  return receive(socket, {&span, 1}, received, call);
}

// A count of 0 passes the checks even with a null array. On a stream it then yields ZNET_RESULT_OK
// and no bytes.
znetresult zrtNetSocketRecvVec(znetsocket socket, znetwspan* spans, size_t count,
                               size_t* received) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "recv-vec"};
  if (!beginVector(socket, spans, count, received, call)) return ZNET_RESULT_ERROR;
  return receive(socket, {spans, count}, received, call);
}

znetresult zrtNetSocketRecvFrom(znetsocket socket, void* data, size_t size, size_t* received,
                                znetaddr* remote) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "recv-from"};
  // The common checks come first because they cover the socket itself, before its type is looked
  // at.
  if (!begin(socket, data, size, received, call) ||
      !checkDatagramSocket(socket, call, "recv-from requires a datagram socket")) {
    return ZNET_RESULT_ERROR;
  }
  znetwspan span{static_cast<bytes>(data), size};
  return receive(socket, {&span, 1}, received, call, remote);
}

znetresult zrtNetSocketRecvFromVec(znetsocket socket, znetwspan* spans, size_t count,
                                   size_t* received, znetaddr* remote) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "recv-from-vec"};
  if (!beginVector(socket, spans, count, received, call) ||
      !checkDatagramSocket(socket, call, "recv-from-vec requires a datagram socket")) {
    return ZNET_RESULT_ERROR;
  }
  return receive(socket, {spans, count}, received, call, remote);
}

// Checks nothing itself. The span merely carries the pointer and the size, and the vector form
// judges them, so errors about the buffer speak of a socket vector.
znetresult zrtNetSocketRecvMsg(znetsocket socket, void* data, size_t size, size_t* received,
                               znetaddr* remote, znetdgrammeta* meta) {
  znetwspan span{static_cast<bytes>(data), size};
  return zrtNetSocketRecvMsgVec(socket, &span, 1, received, remote, meta);
}

znetresult zrtNetSocketRecvMsgVec(znetsocket socket, znetwspan* spans, size_t count,
                                  size_t* received, znetaddr* remote, znetdgrammeta* meta) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_READ, "recv-message"};
  // Both outputs have to be usable before either is relied on. The metadata is then cleared ahead
  // of the remaining checks, so that a refused call leaves none from an earlier message. That
  // beginVector() resets the count again does no harm.
  if (!resetCount(received) || !meta) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  *meta = {};
  if (!beginVector(socket, spans, count, received, call) ||
      !checkDatagramSocket(socket, call, "recv-message requires a datagram socket")) {
    return ZNET_RESULT_ERROR;
  }
  return receive(socket, {spans, count}, received, call, remote, meta);
}

znetresult zrtNetSocketSend(znetsocket socket, const void* data, size_t size, size_t* sent) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_WRITE, "send"};
  if (!begin(socket, data, size, sent, call)) return ZNET_RESULT_ERROR;
  znetspan span{static_cast<cbytes>(data), size};
  return send(socket, {&span, 1}, sent, call);
}

znetresult zrtNetSocketSendVec(znetsocket socket, const znetspan* spans, size_t count,
                               size_t* sent) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_WRITE, "send-vec"};
  if (!beginVector(socket, spans, count, sent, call)) return ZNET_RESULT_ERROR;
  return send(socket, {spans, count}, sent, call);
}

znetresult zrtNetSocketSendTo(znetsocket socket, const void* data, size_t size, size_t* sent,
                              const znetaddr* remote) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_WRITE, "send-to"};
  // The order matters for which error the caller sees: first the socket and buffer, then the type,
  // and the address last.
  if (!begin(socket, data, size, sent, call) ||
      !checkDatagramSocket(socket, call, "send-to requires a datagram socket") ||
      !checkFamily(socket, remote, call)) {
    return ZNET_RESULT_ERROR;
  }
  znetspan span{static_cast<cbytes>(data), size};
  return send(socket, {&span, 1}, sent, call, remote);
}

znetresult zrtNetSocketSendToVec(znetsocket socket, const znetspan* spans, size_t count,
                                 size_t* sent, const znetaddr* remote) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_WRITE, "send-to-vec"};
  if (!beginVector(socket, spans, count, sent, call) ||
      !checkDatagramSocket(socket, call, "send-to-vec requires a datagram socket") ||
      !checkFamily(socket, remote, call)) {
    return ZNET_RESULT_ERROR;
  }
  return send(socket, {spans, count}, sent, call, remote);
}

// Leaves all checks to the vector form, as zrtNetSocketRecvMsg() does.
znetresult zrtNetSocketSendMsg(znetsocket socket, const void* data, size_t size, size_t* sent,
                               const znetaddr* remote, const znetdgramcontrol* control) {
  znetspan span{static_cast<cbytes>(data), size};
  return zrtNetSocketSendMsgVec(socket, &span, 1, sent, remote, control);
}

znetresult zrtNetSocketSendMsgVec(znetsocket socket, const znetspan* spans, size_t count,
                                  size_t* sent, const znetaddr* remote,
                                  const znetdgramcontrol* control) {
  constexpr Call call{kNetErrors, ZNET_ERROR_SOCKET_WRITE, "send-message"};
  if (!beginVector(socket, spans, count, sent, call) ||
      !checkDatagramSocket(socket, call, "send-message requires a datagram socket")) {
    return ZNET_RESULT_ERROR;
  }
  // Without flags the other control fields are ignored and the plain forms do the work. They
  // repeat the checks, and from there on errors name "send-to-vec" or "send-vec" rather than
  // "send-message".
  if (!control || control->Flags == 0) {
    return remote ? zrtNetSocketSendToVec(socket, spans, count, sent, remote)
                  : zrtNetSocketSendVec(socket, spans, count, sent);
  }
  // The address is optional here: without one the family check is skipped and the send relies on
  // the socket's connected peer. The control is checked against the payload's total size, not span
  // by span.
  if ((remote && !checkFamily(socket, remote, call)) ||
      !checkControl(socket, *control, totalSize(std::span(spans, count)), call)) {
    return ZNET_RESULT_ERROR;
  }
  return send(socket, {spans, count}, sent, call, remote, control);
}
