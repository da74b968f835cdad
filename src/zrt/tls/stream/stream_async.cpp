// A stream's futures. All of them wait in one list, in the order of their coming, and are looked at
// in the stream's turns; once the stream has ended and nothing changes any more, by whoever asks.
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

constexpr Call kSubmit{kErrors, "submit-tls-stream-async"};

constexpr uint32 kCrowd = 64;  // So many waits are worth looking for sends to join.

}  // namespace

// ---- Submitting, on any thread ----

zfuture* ztlsstream::submit(StreamWish wish) {
  async::FuturePtr future;
  Owned<Waits::Waiter> waiter = waits_.prepare(std::move(wish), &future);
  if (!waiter) return nullptr;
  if (waits_.size() >= std::min(config_.AsyncCountLimit, kCrowd)) joinSends();
  switch (admit(waiter)) {
    case Admission::kQueued:
      schedule();
      return future.release();
    case Admission::kDecided:
      settle(*waiter, decide(waiter->wish));
      return future.release();
    case Admission::kClosing:
      return kSubmit.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                          "TLS stream no longer accepts asynchronous sends");
    case Admission::kPushes:
      return kSubmit.fail(ZERR_STATE, ZTLS_ERROR_STATE,
                          "TLS stream pull reads require no Read callback");
    case Admission::kTooMany:
      return kSubmit.fail(ZERR_AGAIN, ZTLS_ERROR_LIMIT,
                          "TLS stream asynchronous operation queue is full");
    default:
      return kSubmit.fail(ZERR_AGAIN, ZTLS_ERROR_LIMIT,
                          "TLS stream asynchronous payload queue is full");
  }
}

// The worker looks for pending sends under the same mutex after it has seen a close. So a send is
// either refused here or goes out before the close_notify.
ztlsstream::Admission ztlsstream::admit(Owned<Waits::Waiter>& waiter) {
  const StreamWish& wish = waiter->wish;
  Lock lock(waits_.mutex);
  if (wish.reads() && events_.Read) return Admission::kPushes;
  // Until the stream is detached, only the worker touches the plaintext and knows of its end.
  bool forWorker = wish.take || wish.kind == ZTLS_STREAM_WAIT_CLOSE;
  if (state_ >= ZTLS_STREAM_CLOSED && (detached_ || !forWorker)) return Admission::kDecided;
  if (wish.sends() && requested(kClose)) return Admission::kClosing;
  if (waits_.size() + (sending_ != nullptr) >= config_.AsyncCountLimit) return Admission::kTooMany;
  if (wish.sends() && wish.payloadSize() > config_.AsyncBytesLimit - payloadBytes()) {
    return Admission::kTooMuch;
  }
  waits_.add(std::move(waiter));
  return Admission::kQueued;
}

size_t ztlsstream::payloadBytes() const {
  return waits_.count(std::mem_fn(&StreamWish::payloadSize)) +
         (sending_ ? sending_->wish.payloadSize() : 0);
}

size_t ztlsstream::asyncBytes() const {
  Lock lock(waits_.mutex);
  return payloadBytes();
}

uint32 ztlsstream::asyncCount() const {
  Lock lock(waits_.mutex);
  return waits_.size() + (sending_ != nullptr);
}

// ---- Sends ----

bool ztlsstream::hasSends() const {
  return sending_ || waits_.find(std::mem_fn(&StreamWish::sends));
}

bool ztlsstream::sendsArePending() const {
  Lock lock(waits_.mutex);
  return hasSends();
}

// A waiting send takes 400 bytes beside its own, and sealed alone it takes a record. So those whose
// futures nobody holds any more are joined, as many at a time as a record can carry.
void ztlsstream::joinSends() {
  IsolateError isolated;
  Waits::List joined;
  Defer tidy([&] {  // Without the mutex, for which a cancel may be waiting.
    while (Waits::Waiter* waiter = joined.popFront()) destroy(waiter);
  });
  Lock lock(waits_.mutex);
  for (Waits::Waiter* first = waits_.oldest(); first; first = Waits::next(first)) {
    size_t size = 0;
    Waits::Waiter* end = first;
    for (; end && end->wish.sends() && async::isForgotten(end->promise.get());
         end = Waits::next(end)) {
      if (size + end->wish.payloadSize() > kMaxContent) break;
      size += end->wish.payloadSize();
    }
    if (end == first || end == Waits::next(first)) continue;
    znetbytes* payload = net::newBytes(size);
    if (!payload) return;
    uint8* room = payload->data();
    for (Waits::Waiter* each = first; each != end; each = Waits::next(each)) {
      room = std::copy_n(each->wish.payload->data(), each->wish.payloadSize(), room);
    }
    first->wish.payload.reset(payload);
    while (Waits::next(first) != end) joined.pushBack(waits_.take(Waits::next(first)).release());
  }
}

void ztlsstream::sendPayloads() {
  if (waits_.size() > 1 && hasRoom()) joinSends();
  while ((sending_ || waits_.size()) && batchLeft_ && state() == ZTLS_STREAM_OPEN && hasRoom()) {
    if (!sending_) {
      Lock lock(waits_.mutex);
      sending_ = waits_.take(waits_.find(std::mem_fn(&StreamWish::sends)));
      if (!sending_) return;
      sentOfPayload_ = 0;
    }
    const znetbytes& payload = *sending_->wish.payload;
    znetspan rest{payload.data() + sentOfPayload_, payload.size - sentOfPayload_};
    size_t written = 0;
    if (write({&rest, 1}, rest.Size, &written) != ZTLS_OK) return;
    sentOfPayload_ += written;
    if (written == rest.Size) endSend(ZFUTURE_RESOLVED);
  }
}

void ztlsstream::endSend(zfuturestate state) {
  Owned<Waits::Waiter> waiter;
  {
    Lock lock(waits_.mutex);
    waiter = std::move(sending_);
  }
  batchLeft_ -= batchLeft_ != 0;
  settle(*waiter, state);
}

// ---- Waits ----

// With the mutex held, unless the stream has ended. After an abort all is left to that end.
zfuturestate ztlsstream::decide(const StreamWish& wish) const {
  if (wish.reads() && available_) return ZFUTURE_RESOLVED;
  // Whoever waits for the close may want to end the engine next, so a failure is not enough.
  if (wish.kind == ZTLS_STREAM_WAIT_CLOSE && !transportClosed_) return ZFUTURE_PENDING;
  ztlsstreamstate state = state_;
  if (state == ZTLS_STREAM_FAILED) return net::stateAfterClose(result_);
  bool closed = state == ZTLS_STREAM_CLOSED;
  if (!closed && requested(kAbort)) return ZFUTURE_PENDING;

  // Whether the condition holds, and whether it is too late for it.
  bool holds = false, over = state >= ZTLS_STREAM_CLOSING;
  switch (wish.kind) {
    case ZTLS_STREAM_WAIT_OPEN:
      holds = takesSends();
      break;
    case ZTLS_STREAM_WAIT_READ:
      over = closed || endReported_;
      break;
    case ZTLS_STREAM_WAIT_WRITE:
      holds = !wish.sends() && takesSends() && hasRoom() && !hasSends();
      break;
    case ZTLS_STREAM_WAIT_DRAIN:
      holds = closed || (queuedBytes() == 0 && !hasSends());
      over = false;
      break;
    case ZTLS_STREAM_WAIT_END:
    case ZTLS_STREAM_WAIT_CLOSE:
      holds = closed || (wish.kind == ZTLS_STREAM_WAIT_END && endReported_);
      over = false;
      break;
  }
  return holds ? ZFUTURE_RESOLVED : over ? ZFUTURE_CLOSED : ZFUTURE_PENDING;
}

void ztlsstream::settleWaits() {
  if (sending_ && state_ >= ZTLS_STREAM_CLOSING) endSend(net::stateAfterClose(result_));
  for (; waits_.size() && batchLeft_; batchLeft_--) {
    auto [waiter, state] = waits_.takeDecided([&](const StreamWish& wish) { return decide(wish); });
    if (!waiter) return;
    settle(*waiter, state);
  }
}

void ztlsstream::detachWaits() {
  while (true) {
    batchLeft_ = UINT32_MAX;
    settleWaits();
    Lock lock(waits_.mutex);
    if ((detached_ = waits_.size() == 0)) return;
  }
}

void ztlsstream::settle(const Waits::Waiter& waiter, zfuturestate state) {
  zpromise* promise = waiter.promise.get();
  if (state != ZFUTURE_RESOLVED || !waiter.wish.take) {
    return net::settlePromise(promise, state, state == ZFUTURE_FAILED ? error_.get() : nullptr);
  }
  FreshError fresh;
  if (znetbytes* received = takeInput(waiter.wish.take)) {
    net::resolveWith<zrtNetBytesDestroy>(promise, received);
  } else if (fresh.raised()) {
    zrtPromiseReject(promise, ErrorPtr(zrtTakeError()).get());
  } else {
    net::settlePromise(promise, net::stateAfterClose(result_), error_.get());
  }
}

// Null without an error when another thread has taken the last of it from a detached stream.
znetbytes* ztlsstream::takeInput(size_t most) {
  znetbytes* received = net::newBytes(std::min<size_t>(most, available_));
  if (!received) return nullptr;
  {
    Lock lock(waits_.mutex);
    received->size = zrtNetBufPeek(&input(), 0, received->data(), received->size);
    if (consume(received->size)) return received;
  }
  zrtNetBytesDestroy(received);
  return nullptr;
}

// ---- The public calls ----

namespace {

zfuture* submitSend(ztlsstream* stream, std::span<const znetspan> spans, size_t size) {
  if (size > stream->config().AsyncBytesLimit) {
    return kSubmit.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                        "TLS stream asynchronous payload exceeds its hard byte limit");
  }
  StreamWish wish{ZTLS_STREAM_WAIT_WRITE};
  wish.payload.reset(net::newBytes(size));
  if (!wish.payload) return nullptr;
  uint8* next = wish.payload->data();
  for (znetspan span : spans) next = std::copy_n(span.Data, span.Size, next);
  return stream->submit(std::move(wish));
}

}  // namespace

zfuture* zrtTlsStreamSendAsync(ztlsstream* stream, const void* data, size_t size) {
  if (!stream || (!data && size)) {
    return Call{kErrors, "send-tls-stream-async"}.refuse(
        "TLS stream asynchronous send argument is invalid");
  }
  znetspan span{static_cast<cbytes>(data), size};
  return submitSend(stream, {&span, 1}, size);
}

zfuture* zrtTlsStreamSendVecAsync(ztlsstream* stream, const znetspan* spans, size_t count) {
  constexpr SpanTexts kTexts{{kErrors, "send-tls-stream-vector-async"},
                             "TLS stream asynchronous send vector is invalid",
                             "TLS stream asynchronous send span is invalid",
                             "TLS stream asynchronous send vector size overflows"};
  if (!stream) return kTexts.call.refuse(kTexts.vector);
  size_t size;
  if (!measureSpans(spans, count, kTexts, &size)) return nullptr;
  return submitSend(stream, {spans, count}, size);
}

zfuture* zrtTlsStreamRecvAsync(ztlsstream* stream, size_t maxBytes) {
  if (!stream) return Call{kErrors, "receive-tls-stream-async"}.refuse("TLS stream is null");
  return stream->submit({ZTLS_STREAM_WAIT_READ, maxBytes ? maxBytes : SIZE_MAX});
}

zfuture* zrtTlsStreamWaitAsync(ztlsstream* stream, ztlsstreamwait kind) {
  if (!stream || static_cast<uint32>(kind) > ZTLS_STREAM_WAIT_CLOSE) {
    return Call{kErrors, "wait-tls-stream-async"}.refuse(
        "TLS stream asynchronous wait argument is invalid");
  }
  return stream->submit({kind});
}

size_t zrtTlsStreamAsyncBytes(const ztlsstream* stream) {
  return stream ? stream->asyncBytes() : 0;
}

uint32 zrtTlsStreamAsyncCount(const ztlsstream* stream) {
  return stream ? stream->asyncCount() : 0;
}
