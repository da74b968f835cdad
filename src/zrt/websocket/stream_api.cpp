// The exported functions of a stream that is attached.
#include "zrt/websocket/stream.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr cstr kSendMessage = "send-websocket-message";

// Looks only at the address range and reads nothing of the object, so it can come before any
// member call.
bool checkRange(const zwsstream* stream, cstr operation) {
  return Region(stream, sizeof *stream).valid() ||
         kStreamErrors.refuse(operation, "WebSocket connection range is invalid");
}

// For the queries that take null calmly.
bool exists(const zwsstream* stream, cstr operation) {
  // Null gives false without setting an error here, and the caller then answers with its neutral
  // value. A bad range does set one.
  return stream && checkRange(stream, operation);
}

// The range comes first because onWorker() already reads the object.
bool checkWorker(const zwsstream* stream, cstr operation,
                 cstr message = "WebSocket connection operation requires its network worker") {
  return checkRange(stream, operation) &&
         (stream->onWorker() ||
          kStreamErrors.fail(ZERR_STATE, ZWS_STREAM_ERROR_STATE, operation, message));
}

// These two exclude each other: a stream over TLS has a TCP stream beneath it, but does not hand
// it out here. Since detached() turns true only after the Close event, the transport can still be
// had inside that callback.
bool hasTcp(const zwsstream* stream) { return !stream->tls() && !stream->detached(); }
bool hasTls(const zwsstream* stream) { return stream->tls() && !stream->detached(); }

zbytesview asBytes(zstrview text) { return bytesView(asText(text)); }

}  // namespace

void zrtWsStreamConfigInit(zwsstreamconfig* result) {
  // Fields not named here are zero, so compression starts disabled and the protocol empty. The
  // record is built locally and stored only through initRecord(), which is given the message for a
  // bad range.
  zwsstreamconfig config = {.Role = ZWS_ROLE_SERVER,
                            .MessageLimit = ZWS_STREAM_MESSAGE_LIMIT_DEFAULT,
                            .FrameLimit = ZWS_STREAM_FRAME_LIMIT_DEFAULT,
                            .SendLimit = ZWS_STREAM_SEND_LIMIT_DEFAULT,
                            .ControlReserve = ZWS_STREAM_CONTROL_RESERVE_DEFAULT,
                            .CloseTimeout = ZWS_STREAM_CLOSE_TIMEOUT_DEFAULT,
                            .AutoPong = true};
  zrtWsDeflateInit(&config.Deflate);
  zrtWsInflaterConfigInit(&config.Inflater);
  zrtWsDeflaterConfigInit(&config.Deflater);
  initRecord(Call{kStreamErrors, "config-init-websocket"}, result, config,
             "WebSocket connection configuration range is invalid");
}

bool zrtWsStreamConfigValid(const zwsstreamconfig* source) {
  if (!areUsable({source})) return false;
  // prepareConfig() writes to the transforms, so it works on a copy and the caller's record stays
  // as it was.
  zwsstreamconfig config = loadUnaligned(source);
  return prepareConfig(config);
}

zwsstream* zrtWsStreamRef(zwsstream* stream) {
  // Retaining can fail even for a valid range, so the caller owns a reference only if the result
  // is not null.
  return checkRange(stream, "retain-websocket") && stream->tryRetain() ? stream : nullptr;
}

void zrtWsStreamDestroy(zwsstream* stream) {
  if (exists(stream, "release-websocket")) stream->release();
}

// ---- Queries ----

zwsstreamstate zrtWsStreamState(const zwsstream* stream) {
  // A null stream reads as closed, so a caller can test the state without testing the pointer.
  return exists(stream, "query-websocket-state") ? stream->state() : ZWS_STREAM_CLOSED;
}

zwsrole zrtWsStreamRole(const zwsstream* stream) {
  return exists(stream, "query-websocket-role") ? stream->config().Role : ZWS_ROLE_SERVER;
}

zstrview zrtWsStreamProtocol(const zwsstream* stream) {
  // The view points into the stream's own copy and must not outlive the caller's reference.
  return exists(stream, "query-websocket-protocol") ? stream->config().Protocol : zstrview{};
}

znetworker* zrtWsStreamWorker(const zwsstream* stream) {
  return exists(stream, "query-websocket-worker") ? stream->worker() : nullptr;
}

const zerror* zrtWsStreamError(const zwsstream* stream) {
  // Borrowed: the stream frees the error in its destructor. Once set it is not replaced, so the
  // pointer stays good while the caller holds a reference.
  return exists(stream, "query-websocket-error") ? stream->error() : nullptr;
}

size_t zrtWsStreamPending(const zwsstream* stream) {
  // Leaves out what the kernel has taken but the peer has not; only backlog() counts that.
  return exists(stream, "query-websocket-pending") ? stream->pending() : 0;
}

size_t zrtWsStreamWritable(const zwsstream* stream) {
  // Zero has several meanings: no stream, a stream no longer open, or no room at present. The
  // state tells them apart.
  return exists(stream, "query-websocket-writable") ? stream->writable() : 0;
}

bool zrtWsStreamPaused(const zwsstream* stream) {
  return exists(stream, "query-websocket-paused") && stream->paused();
}

bool zrtWsStreamDeflate(const zwsstream* stream, zwsdeflate* deflate) {
  if (!areUsable({stream}, {deflate})) {
    return kStreamErrors.refuse("query-websocket-deflate",
                                "WebSocket connection or disjoint Deflate output is invalid");
  }
  // The output is written only when compression is on. False without an error therefore means that
  // it is off, and false with one that the arguments were refused.
  if (stream->config().DeflateEnabled) storeUnaligned(deflate, stream->config().Deflate);
  return stream->config().DeflateEnabled;
}

bool zrtWsStreamCloseInfo(const zwsstream* stream, zwsstreamclose* info) {
  if (!areUsable({stream}, {info})) {
    return kStreamErrors.refuse("query-websocket-close",
                                "WebSocket connection or disjoint Close output is invalid");
  }
  // May be asked before the end, and then tells only what has happened so far.
  storeUnaligned(info, stream->closeInfo());
  return true;
}

znetstream* zrtWsStreamTcp(zwsstream* stream) {
  bool lent = checkWorker(stream, "query-websocket-tcp",
                          "borrowed WebSocket TCP Stream requires its network worker");
  // Null has two causes: the wrong thread, which sets an error, and a stream over TLS or already
  // detached, which sets none.
  return lent && hasTcp(stream) ? &stream->tcp() : nullptr;
}

znetstream* zrtWsStreamTcpRef(zwsstream* stream) {
  bool there = exists(stream, "retain-websocket-tcp") && hasTcp(stream);
  // Needs no worker, as the stream keeps its transport for life. The caller gets a reference of
  // its own to give back.
  return there ? zrtNetStreamRef(&stream->tcp()) : nullptr;
}

ztlsstream* zrtWsStreamTls(zwsstream* stream) {
  bool lent = checkWorker(stream, "query-websocket-tls",
                          "borrowed WebSocket TLS Stream requires its network worker");
  return lent && hasTls(stream) ? stream->tls() : nullptr;
}

ztlsstream* zrtWsStreamTlsRef(zwsstream* stream) {
  bool there = exists(stream, "retain-websocket-tls") && hasTls(stream);
  return there ? zrtTlsStreamRef(stream->tls()) : nullptr;
}

// ---- Control ----

void zrtWsStreamPause(zwsstream* stream) {
  if (exists(stream, "pause-websocket-read")) stream->pause();
}

bool zrtWsStreamResume(zwsstream* stream) {
  constexpr Call kResume{kStreamErrors, "resume-websocket-read"};
  // Unlike pausing, resuming reports a null stream and a closed one, since its result tells the
  // caller whether reading goes on.
  if (!stream) return kResume.refuse("WebSocket connection is null");
  if (!checkRange(stream, kResume.operation)) return false;
  // Only CLOSED is refused. In CLOSING there is still input to read, the peer's Close among it.
  if (stream->state() == ZWS_STREAM_CLOSED) {
    return kResume.fail(ZERR_CLOSED, ZWS_STREAM_ERROR_STATE, "WebSocket connection is closed");
  }
  stream->resume();
  return true;
}

znetresult zrtWsStreamClose(zwsstream* stream, uint16 code, zstrview reason) {
  return checkWorker(stream, "close-websocket") ? stream->close(code, reason) : ZNET_RESULT_ERROR;
}

bool zrtWsStreamAbort(zwsstream* stream) {
  // False also when the stream is already closed, in which case no error is set.
  return exists(stream, "abort-websocket") && stream->abort();
}

// ---- Sending ----

znetresult zrtWsStreamSend(zwsstream* stream, zwsopcode opcode, zbytesview payload) {
  return checkWorker(stream, kSendMessage) ? stream->sendCopy(opcode, payload) : ZNET_RESULT_ERROR;
}

znetresult zrtWsStreamSendCompressed(zwsstream* stream, zwsopcode opcode, zbytesview payload) {
  if (!checkWorker(stream, kSendMessage)) return ZNET_RESULT_ERROR;
  return stream->sendCompressed(opcode, payload);
}

znetresult zrtWsStreamSendRef(zwsstream* stream, zwsopcode opcode, const znetref* source) {
  constexpr cstr kOperation = "send-websocket-ref";
  if (!areUsable({source}, {stream})) {
    return kStreamErrors.refuse(kOperation, "WebSocket connection or reference range is invalid")
        .as(ZNET_RESULT_ERROR);
  }
  // The record is copied once, and the checks and the send both use that copy.
  znetref ref = loadUnaligned(source);
  // Ownership passes through Release, so a reference without it is refused, as is an empty one.
  // For every result but ZNET_RESULT_OK the bytes stay with the caller and Release is not called.
  if (ref.Size == 0 || !ref.Release || !areUsable({{ref.Data, ref.Size}}, {stream})) {
    return kStreamErrors
        .refuse(kOperation, "WebSocket reference is incomplete, empty, or overlaps its connection")
        .as(ZNET_RESULT_ERROR);
  }
  return checkWorker(stream, kOperation) ? stream->sendBorrowed(opcode, ref) : ZNET_RESULT_ERROR;
}

znetresult zrtWsStreamSendTake(zwsstream* stream, zwsopcode opcode, ptr data, size_t size) {
  // The data must come from the allocator that zrtNetReleaseFreeProc gives back to. If the send
  // fails, the caller still has to free it. The local record may go away on return, since
  // zrtWsStreamSendRef() copies it.
  znetref ref = {static_cast<cbytes>(data), size, zrtNetReleaseFreeProc};
  return zrtWsStreamSendRef(stream, opcode, &ref);
}

znetresult zrtWsStreamText(zwsstream* stream, zstrview text) {
  // The text is checked as UTF-8 later, in admitMessage(), as it is for every form of sending a
  // message.
  return zrtWsStreamSend(stream, ZWS_OPCODE_TEXT, asBytes(text));
}
znetresult zrtWsStreamBinary(zwsstream* stream, zbytesview payload) {
  return zrtWsStreamSend(stream, ZWS_OPCODE_BINARY, payload);
}
znetresult zrtWsStreamTextCompressed(zwsstream* stream, zstrview text) {
  return zrtWsStreamSendCompressed(stream, ZWS_OPCODE_TEXT, asBytes(text));
}
znetresult zrtWsStreamBinaryCompressed(zwsstream* stream, zbytesview payload) {
  return zrtWsStreamSendCompressed(stream, ZWS_OPCODE_BINARY, payload);
}
znetresult zrtWsStreamTextRef(zwsstream* stream, const znetref* ref) {
  return zrtWsStreamSendRef(stream, ZWS_OPCODE_TEXT, ref);
}
znetresult zrtWsStreamBinaryRef(zwsstream* stream, const znetref* ref) {
  return zrtWsStreamSendRef(stream, ZWS_OPCODE_BINARY, ref);
}
znetresult zrtWsStreamTextTake(zwsstream* stream, ptr data, size_t size) {
  return zrtWsStreamSendTake(stream, ZWS_OPCODE_TEXT, data, size);
}
znetresult zrtWsStreamBinaryTake(zwsstream* stream, ptr data, size_t size) {
  return zrtWsStreamSendTake(stream, ZWS_OPCODE_BINARY, data, size);
}

znetresult zrtWsStreamPing(zwsstream* stream, zbytesview payload) {
  if (!checkWorker(stream, "send-websocket-ping")) return ZNET_RESULT_ERROR;
  // Control frames do not pass through afterData(), so ZNET_RESULT_AGAIN comes back here without a
  // Backpressure event, and no Writable follows on its account.
  return stream->sendControl(ZWS_OPCODE_PING, payload);
}

znetresult zrtWsStreamPong(zwsstream* stream, zbytesview payload) {
  if (!checkWorker(stream, "send-websocket-pong")) return ZNET_RESULT_ERROR;
  // Also the way to answer a Ping by hand when AutoPong is off.
  return stream->sendControl(ZWS_OPCODE_PONG, payload);
}
