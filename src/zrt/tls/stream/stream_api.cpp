// The public calls on a stream, but for its futures.
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

// zrtTlsStreamSend goes through zrtTlsStreamSendVec, so a plain send and a vector send report
// failures under this one name.
constexpr SpanTexts kSend{{kErrors, "send-tls-stream"},
                          "TLS stream send vector is invalid",
                          "TLS stream send span is invalid",
                          "TLS stream send vector size overflows"};

// refuse() raises the error and counts as false, so the result can stand directly in a condition.
bool checkStream(const ztlsstream* stream, const Call& call) {
  return stream || call.refuse("TLS stream is null");
}

// The condition is evaluated before the call. A check that goes through a pointer must therefore
// follow the null check in an && chain.
bool check(bool holds, const Call& call, cstr otherwise) {
  return holds || call.fail(ZERR_STATE, ZTLS_ERROR_STATE, otherwise);
}

// onWorker() comes first, so the transport's state is looked at only on its own thread.
bool isOpenHere(const znetstream* transport) {
  return transport->onWorker() && transport->state() == ZNET_STREAM_OPEN && transport->takesSends();
}

}  // namespace

bool tls::checkWorker(const ztlsstream* stream, const Call& call) {
  return checkStream(stream, call) &&
         check(stream->onWorker(), call, "TLS stream operation requires its network worker");
}

// Adds up the spans into *total and stops at the first bad one. A null span of size 0 is allowed,
// and so is a null vector with a count of 0: sizes 5, 0 and 7 give 12. The texts say on whose
// behalf it fails.
bool tls::measureSpans(const znetspan* spans, size_t count, const SpanTexts& texts, size_t* total) {
  if (!spans && count) return texts.call.refuse(texts.vector);
  *total = 0;
  for (znetspan span : std::span(spans, count)) {
    if (!span.Data && span.Size) return texts.call.refuse(texts.span);
    // The builtin stores the wrapped sum even when it overflows, so *total means nothing after a
    // false return.
    if (__builtin_add_overflow(*total, span.Size, total)) {
      return texts.call.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, texts.overflow);
    }
  }
  return true;
}

// ---- Making streams ----

void zrtTlsStreamConfigInit(ztlsstreamconfig* config) {
  // Times are in microseconds: ten seconds for the handshake and five for a close. The byte limit
  // for asynchronous payloads is 1 MiB.
  if (!config)
    return void(Call{kErrors, "init-tls-stream-config"}.refuse("TLS stream config is null"));
  *config = {.HandshakeTimeout = 10'000'000,
             .CloseTimeout = 5'000'000,
             .AsyncBytesLimit = 1 << 20,
             .AsyncCountLimit = 1024,
             .AsyncBatch = 64};
}

// Everything that can be checked without a connection is checked first. The transport is then
// prepared, given its TLS stream, and only after that scheduled.
ztlsstream* zrtTlsStreamConnect(znetengine* engine, const znetaddr* remote, uint64 affinity,
                                const znetstreamconfig* given, const ztlsclientconfig* tls,
                                const ztlsstreamconfig* config, const ztlsstreamevents* events,
                                ptr data) {
  if (!engine || !remote) {
    return Call{kErrors, "connect-tls-stream"}.refuse(
        "TLS stream engine or remote address is null");
  }
  znetstreamconfig limits;
  zrtNetStreamConfigInit(&limits);
  // The caller's configuration replaces the defaults as a whole; the two are not merged field by
  // field.
  if (given) limits = *given;
  if (!net::checkStreamConfig(limits)) return nullptr;
  StreamSetup setup(config, events, data);
  SessionPtr session(Session::of(zrtTlsClientCreate(tls, nullptr)));
  if (!session || !checkStreamLimits(limits, *session, setup.config)) return nullptr;

  znetstream* transport = znetstream::prepare(engine, remote, affinity, &limits);
  if (!transport) return nullptr;
  ztlsstream* stream = ztlsstream::attach(transport, session, setup);
  // If attaching failed, the StreamPtr takes over the prepared transport, asks it to abort and
  // drops the reference. Otherwise nobody would hold it.
  stream ? transport->schedule() : net::StreamPtr(transport)->request(znetstream::kAbort);
  return stream;
}

// On success the stream owns the session; on failure the session stays with the caller. The output
// is null after a failure, provided there is one.
bool zrtTlsStreamAttach(znetstream* transport, ztlssession* given, const ztlsstreamconfig* config,
                        const ztlsstreamevents* events, ptr data, ztlsstream** stream) {
  constexpr Call kAttach{kErrors, "attach-tls-stream"};
  if (stream) *stream = nullptr;
  if (!transport || !given || !stream) {
    return kAttach.refuse("TLS transport, session or output is null");
  }
  // A transport still being adopted belongs to zrtTlsStreamAccept, and one whose input has ended
  // could not bring the peer's part of the handshake. The session is looked at only if the
  // transport passes.
  if (!check(isOpenHere(transport) && !transport->isBeingAdopted() && !transport->stats().ReadEnded,
             kAttach, "TLS attach requires a bidirectional open TCP stream on its worker") ||
      !check(Session::of(given)->state() == ZTLS_STATE_HANDSHAKE, kAttach,
             "TLS attach requires a session in handshake state")) {
    return false;
  }
  SessionPtr session(Session::of(given));
  *stream = ztlsstream::attach(transport, session, {config, events, data});
  session.release();  // After a failure it is still the caller's.
  return *stream;
}

// Makes the client session itself and leaves the rest to zrtTlsStreamAttach, so a transport in the
// wrong state is reported under that call's name.
bool zrtTlsStreamClient(znetstream* transport, const ztlsclientconfig* tls,
                        const ztlsstreamconfig* config, const ztlsstreamevents* events, ptr data,
                        ztlsstream** stream) {
  if (stream) *stream = nullptr;
  if (!transport || !stream) {
    return Call{kErrors, "start-tls-client"}.refuse("TLS client transport or output is null");
  }
  SessionPtr session(Session::of(zrtTlsClientCreate(tls, nullptr)));
  // release() runs only after the attach has succeeded and the stream owns the session; its
  // non-null pointer makes the result true. After a failure the SessionPtr still owns the session
  // and frees it.
  return session && zrtTlsStreamAttach(transport, session.get(), config, events, data, stream) &&
         session.release();
}

// The counterpart of zrtTlsStreamAttach for servers: here the transport must still be in the
// middle of its adoption, which the other refuses.
bool zrtTlsStreamAccept(znetstream* transport, const ztlsserverconfig* tls,
                        const ztlsstreamconfig* config, const ztlsstreamevents* events, ptr data,
                        ztlsstream** stream) {
  constexpr Call kAccept{kErrors, "accept-tls-stream"};
  if (stream) *stream = nullptr;
  if (!transport || !stream) return kAccept.refuse("TLS stream transport or output is null");
  return check(isOpenHere(transport) && transport->isBeingAdopted(), kAccept,
               "TLS accept requires an unpublished TCP stream on its worker") &&
         (*stream = ztlsstream::accept(transport, tls, {config, events, data}));
}

// Returns the same pointer with one more reference, to be given back with zrtTlsStreamDestroy. If
// the count is exhausted, the result is null and no reference was added.
ztlsstream* zrtTlsStreamRef(ztlsstream* stream) {
  constexpr Call kRetain{kErrors, "retain-tls-stream"};
  bool retained = checkStream(stream, kRetain) &&
                  check(stream->tryRetain(), kRetain, "TLS stream reference count is exhausted");
  return retained ? stream : nullptr;
}

void zrtTlsStreamDestroy(ztlsstream* stream) {
  if (stream) stream->release();
}

// ---- Queries and control ----

ztlsstreamstate zrtTlsStreamState(const ztlsstream* stream) {
  // A null stream counts as failed and raises an error. The simple queries after this one answer
  // null or 0 instead and leave the current error alone.
  return checkStream(stream, {kErrors, "state-tls-stream"}) ? stream->state() : ZTLS_STREAM_FAILED;
}

ptr zrtTlsStreamData(const ztlsstream* stream) { return stream ? stream->data() : nullptr; }

const zerror* zrtTlsStreamError(const ztlsstream* stream) {
  return stream ? stream->error() : nullptr;
}

size_t zrtTlsStreamAvailable(const ztlsstream* stream) {
  return stream ? stream->availableBytes() : 0;
}

// Payloads of asynchronous sends that still wait are not in here; zrtTlsStreamAsyncBytes counts
// them. A drain wait needs both to be gone.
size_t zrtTlsStreamPending(const ztlsstream* stream) { return stream ? stream->queuedBytes() : 0; }

znetstream* zrtTlsStreamTransport(const ztlsstream* stream) {
  return stream ? &stream->transport() : nullptr;
}

ztlssession* zrtTlsStreamSession(ztlsstream* stream) {
  return checkWorker(stream, {kErrors, "session-tls-stream"}) ? stream->lendSession() : nullptr;
}

// Null events remove the callbacks. Pull reads and a Read callback exclude each other from both
// sides: this call fails while such reads are pending, and submit() refuses them while a Read
// callback is set.
bool zrtTlsStreamSetEvents(ztlsstream* stream, const ztlsstreamevents* events, ptr data) {
  constexpr Call kSet{kErrors, "set-tls-stream-events"};
  return checkWorker(stream, kSet) &&
         check(stream->state() == ZTLS_STREAM_OPEN, kSet,
               "TLS stream events require an open stream") &&
         check(!stream->carriesAnother, kSet,
               "the TLS stream's events and data belong to the WebSocket on top of it") &&
         check(!stream->wantsMore(), kSet, "TLS stream has a pending incremental read") &&
         check(stream->setEvents(events ? *events : ztlsstreamevents{}, data), kSet,
               "TLS stream has pending asynchronous read operations");
}

// May be called on any thread. True means that the close was requested, not that it is complete;
// ZTLS_STREAM_WAIT_CLOSE tells when it is. Sends accepted before it still go out first.
bool zrtTlsStreamClose(ztlsstream* stream) {
  if (!checkStream(stream, {kErrors, "close-tls-stream"})) return false;
  stream->close();
  return true;
}

// Also for any thread, but it does not wait for accepted sends to be delivered. Once the transport
// has closed it changes nothing and still returns true.
bool zrtTlsStreamAbort(ztlsstream* stream) {
  if (!checkStream(stream, {kErrors, "abort-tls-stream"})) return false;
  stream->abort();
  return true;
}

// ---- Receiving ----

const znetbuf* zrtTlsStreamBuffer(ztlsstream* stream) {
  return checkWorker(stream, {kErrors, "buffer-tls-stream"}) ? &stream->input() : nullptr;
}

bool zrtTlsStreamPullup(ztlsstream* stream, size_t size, znetspan* span) {
  if (!checkWorker(stream, {kErrors, "pullup-tls-stream"})) return false;
  if (!span || size == 0) return fail(ZERR_ARGUMENT);
  // Asking for more than has arrived, say 10 bytes when 6 are there, returns false without raising
  // an error here, and *span stays as it was. The bytes remain in the input until they are
  // consumed.
  cbytes front =
      size <= stream->input().Size ? stream->session().plainQueue().front(size) : nullptr;
  if (front) *span = {front, size};
  return front;
}

ztlsresult zrtTlsStreamRead(ztlsstream* stream, void* output, size_t capacity, size_t* read) {
  if (!checkWorker(stream, {kErrors, "read-tls-stream"})) return ZTLS_ERROR;
  ztlsresult result = zrtTlsSessionRead(&stream->session(), output, capacity, read);
  // The session has already taken the bytes out, so the stream must be told, or its own count of
  // the plaintext would be wrong.
  if (result == ZTLS_OK) stream->consumed(*read);
  return result;
}

// Drops bytes that were examined in place through zrtTlsStreamBuffer or zrtTlsStreamPullup. The
// stream is told only after the session has agreed to the size.
bool zrtTlsStreamConsume(ztlsstream* stream, size_t size) {
  if (!checkWorker(stream, {kErrors, "consume-tls-stream"}) ||
      !zrtTlsSessionPlainConsume(&stream->session(), size)) {
    return false;
  }
  stream->consumed(size);
  return true;
}

bool zrtTlsStreamReadMore(ztlsstream* stream) {
  constexpr Call kReadMore{kErrors, "read-more-tls-stream"};
  if (!checkWorker(stream, kReadMore) ||
      !check(stream->canReadMore(), kReadMore,
             "TLS ReadMore requires a published plaintext callback")) {
    return false;
  }
  size_t kept = stream->input().Size;
  // There must be something to keep, and room for one more full record beside it. With a
  // kMaxContent of 16384 and a PlainLimit of 65536, 49152 kept bytes pass and 49153 do not. A
  // repeated call skips this, as the request already stands.
  if (!stream->wantsMore() &&
      (kept == 0 || kept + kMaxContent > stream->session().limits().PlainLimit)) {
    return kReadMore.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                          "TLS retained plaintext has no full-record growth space");
  }
  stream->readMore();
  return true;
}

// ---- Sending ----

ztlsresult zrtTlsStreamSendVec(ztlsstream* stream, const znetspan* spans, size_t count,
                               size_t* written) {
  if (!written) return kSend.call.refuse("TLS stream send result is null").as(ZTLS_ERROR);
  *written = 0;
  size_t size;
  if (!checkWorker(stream, kSend.call) || !measureSpans(spans, count, kSend, &size)) {
    return ZTLS_ERROR;
  }
  // A cleanly closed stream is an ordinary result and raises no error, unlike the other states in
  // which nothing can be written.
  if (stream->state() == ZTLS_STREAM_CLOSED) return ZTLS_CLOSED;
  if (!check(stream->state() == ZTLS_STREAM_OPEN, kSend.call,
             "TLS stream is not open for writing")) {
    return ZTLS_ERROR;
  }
  // ZTLS_OK may cover only part of the data. The caller has to look at *written and offer the rest
  // again.
  return stream->write({spans, count}, size, written);
}

ztlsresult zrtTlsStreamSend(ztlsstream* stream, const void* data, size_t size, size_t* written) {
  znetspan span{static_cast<cbytes>(data), size};
  return zrtTlsStreamSendVec(stream, &span, 1, written);
}

bool zrtTlsStreamSendBound(ztlsstream* stream, size_t plainSize, size_t* bound) {
  constexpr Call kBound{kErrors, "bound-tls-stream-send"};
  if (!checkWorker(stream, kBound)) return false;
  // The result is written through this pointer, so it must not point into the stream or its
  // session, whose fields it would overwrite.
  if (!bound || zrtMemRangesOverlap(bound, sizeof *bound, stream, sizeof *stream) ||
      zrtMemRangesOverlap(bound, sizeof *bound, &stream->session(), sizeof(Session))) {
    return kBound.refuse("TLS stream send bound output is invalid");
  }
  if (!check(stream->state() == ZTLS_STREAM_OPEN, kBound,
             "TLS stream is not open for send sizing")) {
    return false;
  }
  // Rounds up without adding to plainSize, which could overflow. With a kMaxContent of 16384,
  // 40000 bytes make 2 full records and a partial one, so 3; 0 bytes make none and give a bound of
  // 0.
  size_t records = plainSize / kMaxContent + (plainSize % kMaxContent != 0);
  size_t overhead = records * stream->session().recordOverhead();
  // Compares by subtraction, since the sum itself could wrap around.
  if (overhead > SIZE_MAX - plainSize) {
    return kBound.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, "TLS stream send bound is not representable");
  }
  *bound = plainSize + overhead;
  return true;
}
