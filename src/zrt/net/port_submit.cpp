// The public submissions: each is checked, copied into a request and given to the proactor.
#include "platform/file.h"
#include "zrt/net/port.h"
#include "zrt/net/socket_checks.h"

namespace zrt::net {
namespace {

constexpr cstr kDatagramMismatch = "network datagram address family mismatch";

cstr operationName(znetporteventtype type) {
  // The names stand in the order of the event types, starting with ZNET_PORT_EVENT_ACCEPT. A type
  // added in between needs its name at the same place, or later operations report the wrong one.
  constexpr cstr kNames[] = {"accept",    "connect",      "read-probe",   "recv",
                             "send",      "recv-from",    "recv-message", "receive-datagram-error",
                             "send-to",   "send-message", "send-file",    "read-file",
                             "write-file"};
  return kNames[type - ZNET_PORT_EVENT_ACCEPT];
}

// ---- Attempts ----

Outcome attemptProbe(Operation& operation) {
  // What the socket remembers may be out of date, so the system is asked.
  Socket* socket = operation.socket;
  // A socket that is not readable yet gives AGAIN, which leaves the probe waiting for another
  // attempt.
  return socket->reads.note(
      {platform::isReadable(socket->descriptor.get()) ? ZNET_RESULT_OK : ZNET_RESULT_AGAIN});
}

// One attempt serves three kinds of receive: a plain one passes no place for an address, a
// receive-from passes the address, and a receive-message passes the address and the metadata. Both
// places lie in the request, because the caller's call has long returned.
Outcome attemptReceive(Operation& operation) {
  Request& request = Request::of(operation);
  return request.socket->receive(
      request.spans<znetwspan>(), request.type == ZNET_PORT_EVENT_RECV ? nullptr : &request.address,
      request.type == ZNET_PORT_EVENT_RECV_MSG ? &request.meta : nullptr);
}

Outcome attemptReceiveError(Operation& operation) {
  Request& request = Request::of(operation);
  return request.socket->receiveError(request.spans<znetwspan>()[0], &request.error);
}

Outcome attemptSendDatagram(Operation& operation) {
  Request& request = Request::of(operation);
  // A family of zero means that send() stored no remote address, so the socket is given none. A
  // datagram goes out whole or not at all, which is why there is no afterPiece() here.
  return request.socket->send(request.spans<znetspan>(),
                              request.address.Family ? &request.address : nullptr,
                              &request.control);
}

// A send to a stream goes on, a piece a turn, until all is out: the next one must not overtake it.
Outcome afterPiece(Operation& operation, Outcome piece, bool more) {
  // The operation keeps the running total, and the outcome carries that total rather than the size
  // of the last piece. Sending 10 bytes as 4 and 6 gives AGAIN with 4, then OK with 10.
  piece.bytes = operation.outcome.bytes += piece.bytes;
  if (piece.result == ZNET_RESULT_OK && more) piece.result = ZNET_RESULT_AGAIN;
  return piece;
}

// Rebuilds the list of unsent bytes each turn from the total sent so far. With spans of 5 and 7
// bytes and 6 already sent, the first span is skipped whole, the second starts at its byte 1, and
// 6 bytes are left. The array cannot overflow, because checkSpans() allows no more than
// ZNET_DGRAM_BATCH_MAX spans.
Outcome attemptSendStream(Operation& operation) {
  znetspan piece[ZNET_DGRAM_BATCH_MAX];
  size_t count = 0, skip = operation.outcome.bytes, room = kSendTurn, left = 0;
  for (znetspan span : Request::of(operation).spans<znetspan>()) {
    size_t skipped = std::min(skip, span.Size), size = std::min(span.Size - skipped, room);
    if (size) piece[count++] = {span.Data + skipped, size};
    skip -= skipped;
    room -= size;
    // Counts beyond the room of this turn as well, so that comparing it with the bytes just sent
    // tells whether another turn is needed.
    left += span.Size - skipped;
  }
  Outcome outcome = operation.socket->send({piece, count});
  return afterPiece(operation, outcome, outcome.bytes < left);
}

Outcome attemptSendFile(Operation& operation) {
  const auto& file = Request::of(operation).file;
  size_t sent = operation.outcome.bytes, left = file.size - sent;
  Outcome outcome = operation.socket->sendFile(file.descriptor, file.offset + sent, left);
  // Zero bytes end the operation, or a file shorter than the requested range would be retried
  // forever. If 100 bytes are asked for and the file has 60, the event reports OK with 60.
  return afterPiece(operation, outcome, outcome.bytes != 0 && outcome.bytes < left);
}

// On the file queue's thread.
Outcome attemptFile(Operation& operation) {
  Request& request = Request::of(operation);
  auto [data, size] = request.spans<znetwspan>()[0];
  size_t done = 0;
  int error = 0;
  // Goes on after short transfers until the span is done, an error comes or nothing more moves, as
  // at the end of a file. Starting at 1 lets the loop begin.
  for (size_t moved = 1; !error && moved != 0 && done < size; done += moved) {
    uint64 offset = request.file.offset + done;
    // The loop adds this to the total even after an error, so the amount of the round before must
    // not remain in it.
    moved = 0;
    error =
        request.type == ZNET_PORT_EVENT_FILE_READ
            ? platform::readFile(request.file.descriptor, offset, data + done, size - done, &moved)
            : platform::writeFile(request.file.descriptor, offset, data + done, size - done,
                                  &moved);
  }
  // Bytes moved before an error are reported along with it, and a read that meets the end of the
  // file is OK with a smaller count.
  return {error ? ZNET_RESULT_ERROR : ZNET_RESULT_OK, error, done};
}

// ---- Checks ----

enum Need { kAnySocket = 0, kStream = ZNET_SOCKET_STREAM, kDatagram = ZNET_SOCKET_DGRAM };

// The arguments that all submissions have.
struct Submission {
  znetport* port;
  Socket* socket;
  znetporteventtype type;
  uint64 id;
  ptr user;
  // Built from the type, which must therefore be declared before it, as members are initialised in
  // the order of declaration.
  Call call{kNetErrors, ZNET_ERROR_PORT_SUBMIT, operationName(type)};

  // The first step of a socket submission. The public calls then make their own checks, call
  // admit(), fill in the request and hand it to the proactor; the later steps use the port and the
  // socket without testing them for null again. A need other than kAnySocket has the value of the
  // socket type and is compared with it directly.
  bool check(Need need) const {
    if (!port || !socket || id == 0 || (need != kAnySocket && +socket->type != need)) {
      return call.refuse("invalid network completion submission");
    }
    return port->checkOwner(call) &&
           offers(ZNET_PORT_CAP_COMPLETION, "network port backend has no completion capability");
  }

  bool offers(znetportcap capability, cstr message) const {
    return port->checkCapability(capability, call, message);
  }

  template <class Span>
  bool checkSpans(const Span* spans, size_t count) const {
    // Besides choosing the messages, this decides whether a transfer may be empty: sends may.
    constexpr bool kSends = std::is_same_v<Span, znetspan>;
    if (!spans || count == 0 || count > ZNET_DGRAM_BATCH_MAX) {
      return call.refuse(kSends ? "invalid network send spans" : "invalid network receive spans");
    }
    size_t total = 0;
    for (const Span& span : std::span(spans, count)) {
      if (!isValidBuffer(span.Data, span.Size)) {
        return call.refuse(kSends ? "invalid network send span" : "invalid network receive span");
      }
      if ((total += span.Size) > kMaxTransfer) {
        return call.fail(ZERR_RANGE, kSends ? "network send span total is too large"
                                            : "network receive span total is too large");
      }
    }
    // An empty receive passes on a datagram socket alone. A stream would give zero bytes, which
    // also marks its end, and a file read, which has no socket, is refused here too.
    return kSends || total != 0 || (socket && !socket->isStream()) ||
           call.refuse("stream receive requires a non-empty buffer");
  }

  // The last step that can fail.
  template <class Span = znetspan>
  Request* admit(const Span* spans = nullptr, size_t count = 0) const {
    if (port->requests.size() >= port->config.OperationLimit) {
      return call.fail(ZERR_AGAIN, "network completion operation limit reached");
    }
    // Sockets and files share one table, so an id in use by a file read cannot be given to a send
    // on the same port.
    if (port->requests.find(id)) {
      return call.fail(ZERR_EXISTS, "network completion operation id is already active");
    }
    if (socket && !attach()) return nullptr;
    Request* request = port->requests.add(id, count);
    if (!request) return nullptr;
    request->type = type;
    request->socket = socket;
    request->user = user;
    // Accepts, connects, probes and file sends pass no spans, and with a count of zero nothing is
    // copied.
    std::copy_n(spans, count, request->spans<Span>().begin());
    return request;
  }

  bool attach() const {
    // The first submission ties a socket to a port, and later ones must go to the same port. The
    // attach call below is made for each of them, so it also has to accept a socket that it
    // already knows.
    if (socket->proactor && socket->proactor != &port->proactor) {
      return call.fail(ZERR_EXISTS, "socket is already associated with another network port");
    }
    return call.check(port->proactor.attach(socket), "associating socket with network port failed");
  }

  bool receive(const znetwspan* spans, size_t count) const {
    // A plain receive takes streams and datagram sockets. The other two kinds report an address
    // for each datagram and so need a datagram socket.
    if (!check(type == ZNET_PORT_EVENT_RECV ? kAnySocket : kDatagram) ||
        !checkSpans(spans, count)) {
      return false;
    }
    if (type == ZNET_PORT_EVENT_RECV_MSG && socket->metaEnabled == 0) {
      return call.fail(ZERR_STATE, "datagram metadata is not enabled on the socket");
    }
    Request* request = admit(spans, count);
    if (request) port->proactor.submit(*request, socket, socket->reads, attemptReceive);
    return request;
  }

  bool send(const znetspan* spans, size_t count, const znetaddr* remote = nullptr,
            const znetdgramcontrol& control = {}) const {
    if (!check(type == ZNET_PORT_EVENT_SEND ? kAnySocket : kDatagram) ||
        !checkSpans(spans, count)) {
      return false;
    }
    // ZNET_PORT_EVENT_SEND_TO goes through this check even with a null remote, while other sends
    // treat null as having no address.
    if ((remote || type == ZNET_PORT_EVENT_SEND_TO) &&
        !checkFamily(socket, remote, call, kDatagramMismatch)) {
      return false;
    }
    if (!checkControl(socket, control, totalSize(std::span(spans, count)), call)) return false;
    Request* request = admit(spans, count);
    if (!request) return false;
    // Address and control are copied because the request outlives this call. Without a remote the
    // address is left alone, which attemptSendDatagram() reads as none.
    if (remote) request->address = *remote;
    request->control = control;
    // Streams take the attempt that goes on piece by piece. It ignores address and control, which
    // the public calls pass for datagram sockets alone.
    port->proactor.submit(*request, socket, socket->writes,
                          socket->isStream() ? attemptSendStream : attemptSendDatagram);
    return true;
  }

  template <class Span>
  bool transferFile(intptr_t file, uint64 offset, Span span, bool* associated) const {
    // Does its own checks instead of calling check(), which would refuse the missing socket.
    if (!port || !isDescriptor(file) || id == 0) {
      return call.refuse("invalid native file completion submission");
    }
    if (!port->checkOwner(call) ||
        !offers(ZNET_PORT_CAP_FILE_IO, "network port backend has no native file I/O capability") ||
        !checkSpans(&span, 1)) {
      return false;
    }
    // Reached with zero by writes alone, since checkSpans() has already refused an empty read.
    if (span.Size == 0) return call.refuse("native file write requires a non-empty buffer");
    if (!checkFileRange(offset, span.Size, call)) return false;
    // The queue is started before the request is admitted, so a failed start leaves no request
    // behind.
    Request* request = port->files.start() ? admit(&span, 1) : nullptr;
    if (!request) return false;
    // The size is left out, because attemptFile() takes it from the span.
    request->file = {static_cast<int>(file), offset};
    port->files.submit(*request, attemptFile);
    // Written on success alone; after a failure the caller's value is unchanged.
    if (associated) *associated = true;
    return true;
  }

  // The handle type can be wider than int, so the range is tested before the casts to int. Zero is
  // a valid descriptor.
  static bool isDescriptor(intptr_t file) { return file >= 0 && file <= INT_MAX; }
};

}  // namespace

bool checkFileRange(uint64 offset, size_t size, Call call) {
  // The last byte, at offset + size - 1, must not lie beyond INT64_MAX: at offset INT64_MAX a size
  // of 1 passes and a size of 2 fails. A size of zero would make size - 1 wrap, so callers refuse
  // it first.
  return (size <= kMaxTransfer && offset <= INT64_MAX - (size - 1)) ||
         call.fail(ZERR_RANGE, "native file operation range is too large");
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

bool zrtNetPortAccept(znetport* port, znetsocket socket, uint64 id, ptr user) {
  Submission submission{port, socket, ZNET_PORT_EVENT_ACCEPT, id, user};
  Request* request = submission.check(kStream) ? submission.admit() : nullptr;
  // The address is written into the request, which lives on after this call returns.
  if (request) port->proactor.accept(*request, socket, &request->address);
  return request;
}

bool zrtNetPortConnect(znetport* port, znetsocket socket, const znetaddr* remote, uint64 id,
                       ptr user) {
  Submission submission{port, socket, ZNET_PORT_EVENT_CONNECT, id, user};
  if (!submission.check(kStream) ||
      !checkFamily(socket, remote, submission.call, "network connect address family mismatch")) {
    return false;
  }
  // One connect at a time for each socket. This is tested before admit(), so a refusal has no
  // request to undo.
  if (socket->connectPending) {
    return submission.call.fail(ZERR_AGAIN, "socket already has an active connect");
  }
  Request* request = submission.admit();
  if (!request) return false;
  request->address = *remote;
  port->proactor.connect(*request, socket, *remote);
  return true;
}

bool zrtNetPortReadProbe(znetport* port, znetsocket socket, uint64 id, ptr user) {
  Submission submission{port, socket, ZNET_PORT_EVENT_READ_PROBE, id, user};
  if (!submission.check(kStream) ||
      !submission.offers(ZNET_PORT_CAP_READ_PROBE,
                         "network port backend cannot probe stream readability")) {
    return false;
  }
  Request* request = submission.admit();
  // Uses the same queue as receives, so a probe takes its turn among them.
  if (request) port->proactor.submit(*request, socket, socket->reads, attemptProbe);
  return request;
}

bool zrtNetPortSendFileOp(znetport* port, znetsocket socket, intptr_t file, uint64 offset,
                          size_t size, uint64 id, ptr user) {
  Submission submission{port, socket, ZNET_PORT_EVENT_SEND_FILE, id, user};
  if (!submission.check(kStream) ||
      !submission.offers(ZNET_PORT_CAP_SEND_FILE, "network port backend cannot send file ranges")) {
    return false;
  }
  // The sum is unsigned, so a range past the largest offset wraps to a smaller number: an offset
  // 10 below the wrap with a size of 20 gives 10, which is less than the offset.
  if (size > kMaxTransfer || offset + size < offset) {
    return submission.call.fail(ZERR_RANGE, "network file send range is too large");
  }
  if (!Submission::isDescriptor(file) || size == 0) {
    return submission.call.refuse("invalid network file send");
  }
  Request* request = submission.admit();
  if (!request) return false;
  request->file = {static_cast<int>(file), offset, size};
  port->proactor.submit(*request, socket, socket->writes, attemptSendFile);
  return true;
}

bool zrtNetPortRecv(znetport* port, znetsocket socket, void* data, size_t size, uint64 id,
                    ptr user) {
  // The span may be a local, because admit() copies it; the same holds for the other calls that
  // take a single buffer.
  znetwspan span{static_cast<bytes>(data), size};
  return zrtNetPortRecvVec(port, socket, &span, 1, id, user);
}

bool zrtNetPortRecvVec(znetport* port, znetsocket socket, const znetwspan* spans, size_t count,
                       uint64 id, ptr user) {
  return Submission{port, socket, ZNET_PORT_EVENT_RECV, id, user}.receive(spans, count);
}

bool zrtNetPortRecvFrom(znetport* port, znetsocket socket, void* data, size_t size, uint64 id,
                        ptr user) {
  znetwspan span{static_cast<bytes>(data), size};
  return zrtNetPortRecvFromVec(port, socket, &span, 1, id, user);
}

bool zrtNetPortRecvFromVec(znetport* port, znetsocket socket, const znetwspan* spans, size_t count,
                           uint64 id, ptr user) {
  return Submission{port, socket, ZNET_PORT_EVENT_RECV_FROM, id, user}.receive(spans, count);
}

bool zrtNetPortRecvMsg(znetport* port, znetsocket socket, void* data, size_t size, uint64 id,
                       ptr user) {
  znetwspan span{static_cast<bytes>(data), size};
  return zrtNetPortRecvMsgVec(port, socket, &span, 1, id, user);
}

bool zrtNetPortRecvMsgVec(znetport* port, znetsocket socket, const znetwspan* spans, size_t count,
                          uint64 id, ptr user) {
  return Submission{port, socket, ZNET_PORT_EVENT_RECV_MSG, id, user}.receive(spans, count);
}

bool zrtNetPortSend(znetport* port, znetsocket socket, const void* data, size_t size, uint64 id,
                    ptr user) {
  znetspan span{static_cast<cbytes>(data), size};
  return zrtNetPortSendVec(port, socket, &span, 1, id, user);
}

bool zrtNetPortSendVec(znetport* port, znetsocket socket, const znetspan* spans, size_t count,
                       uint64 id, ptr user) {
  return Submission{port, socket, ZNET_PORT_EVENT_SEND, id, user}.send(spans, count);
}

bool zrtNetPortSendTo(znetport* port, znetsocket socket, const void* data, size_t size,
                      const znetaddr* remote, uint64 id, ptr user) {
  znetspan span{static_cast<cbytes>(data), size};
  return zrtNetPortSendToVec(port, socket, &span, 1, remote, id, user);
}

bool zrtNetPortSendToVec(znetport* port, znetsocket socket, const znetspan* spans, size_t count,
                         const znetaddr* remote, uint64 id, ptr user) {
  return Submission{port, socket, ZNET_PORT_EVENT_SEND_TO, id, user}.send(spans, count, remote);
}

bool zrtNetPortSendMsg(znetport* port, znetsocket socket, const void* data, size_t size,
                       const znetaddr* remote, const znetdgramcontrol* control, uint64 id,
                       ptr user) {
  znetspan span{static_cast<cbytes>(data), size};
  return zrtNetPortSendMsgVec(port, socket, &span, 1, remote, control, id, user);
}

bool zrtNetPortSendMsgVec(znetport* port, znetsocket socket, const znetspan* spans, size_t count,
                          const znetaddr* remote, const znetdgramcontrol* control, uint64 id,
                          ptr user) {
  Submission submission{port, socket, ZNET_PORT_EVENT_SEND_MSG, id, user};
  // Without control flags the message is sent as an ordinary datagram, and the request has the
  // type ZNET_PORT_EVENT_SEND_TO or ZNET_PORT_EVENT_SEND instead.
  if (control && control->Flags != 0) return submission.send(spans, count, remote, *control);
  // Needed because zrtNetPortSendVec would also accept a stream.
  if (!submission.check(kDatagram)) return false;
  return remote ? zrtNetPortSendToVec(port, socket, spans, count, remote, id, user)
                : zrtNetPortSendVec(port, socket, spans, count, id, user);
}

bool zrtNetPortRecvError(znetport* port, znetsocket socket, void* data, size_t size, uint64 id,
                         ptr user) {
  Submission submission{port, socket, ZNET_PORT_EVENT_RECV_ERROR, id, user};
  znetwspan span{static_cast<bytes>(data), size};
  if (!submission.check(kDatagram) || !submission.checkSpans(&span, 1)) return false;
  if (!socket->errorsEnabled) {
    return submission.call.fail(ZERR_UNSUPPORTED,
                                "datagram error queue is not supported by the socket");
  }
  Request* request = submission.admit(&span, 1);
  // Errors have a queue of their own, apart from the one that receives wait in.
  if (request) port->proactor.submit(*request, socket, socket->errors, attemptReceiveError);
  return request;
}

bool zrtNetPortFileRead(znetport* port, intptr_t file, uint64 offset, void* data, size_t size,
                        uint64 id, ptr user, bool* associated) {
  // The null socket marks a file request, and zrtNetPortCancel uses it to find the right queue.
  Submission submission{port, nullptr, ZNET_PORT_EVENT_FILE_READ, id, user};
  return submission.transferFile(file, offset, znetwspan{static_cast<bytes>(data), size},
                                 associated);
}

bool zrtNetPortFileWrite(znetport* port, intptr_t file, uint64 offset, const void* data,
                         size_t size, uint64 id, ptr user, bool* associated) {
  Submission submission{port, nullptr, ZNET_PORT_EVENT_FILE_WRITE, id, user};
  return submission.transferFile(file, offset, znetspan{static_cast<cbytes>(data), size},
                                 associated);
}
