// How a stream ends: always with its TCP stream, which it closes once a close_notify has gone both
// ways or an alert is on its way, and aborts when the peer is not worth waiting for.
//
// The peer's close_notify ends only its own direction, as the end of the input does in TCP, since
// many clients send their request and the end of it together. Who closes after the End event?
//  - A protocol driver, which asks for that with stayOpen(), because it may have a request in its
//    buffer, or a script that is still making the answer.
//  - Else the stream, once what the owner has sent by the last Drain event is on its way. Many
//    owners don't listen for the End, and most have nothing more to say.
//
// A close may have megabytes to deliver to a slow reader first, many of them in the kernel. So its
// timeout measures only the time in which the peer has taken nothing. The server's clients get more
// of it while they lack something: a player whose buffer is full takes nothing for a while.
#include "zrt/tls/stream/stream.h"

using namespace zrt;
using namespace zrt::tls;

namespace {

constexpr Call kCloseStream{kErrors, "close-tls-stream"};

// How often the peer's progress is looked at within one CloseTimeout.
constexpr uint8 kTicksPerTimeout = 8;
// For a peer that is given time to read: a minute by default.
constexpr uint8 kTicksToRead = 12 * kTicksPerTimeout;

}  // namespace

void ztlsstream::request(Request request) {
  if (request & ~requests_.fetch_or(request)) wake();
}

void ztlsstream::abort() {
  if (transportClosed_) return;
  requests_ |= kAbort;
  zrtNetStreamAbort(transport_.get());
}

// Only the first cause counts. The current error stays.
void ztlsstream::failWith(Failed, znetresult result) {
  if (broken()) return;
  if (!zrtGetError()) {
    Call{kErrors, "drive-tls-stream"}.failPeer(ZTLS_ERROR_INTERNAL, "TLS stream failed");
  }
  error_.reset(zrtErrorRef(zrtGetError()));
  result_ = result;
  state_ = ZTLS_STREAM_FAILED;
  wake();
}

void ztlsstream::endOutput() {
  if (requested(kAbort)) return;
  bool peerIsDone = session().closeReceived() && !staysOpen_;
  if (peerIsDone && endReported_ && !owesDrain()) request(kClose);
  if (requested(kClose) && !failed() && !session().closeSent()) sendCloseNotify();
  if (session().state() == ZTLS_STATE_FAILED) failWith({});
  if (failed()) transmit(SIZE_MAX);  // The alert.
  if (failed() || (endReported_ && session().state() == ZTLS_STATE_CLOSED)) {
    zrtNetStreamClose(transport_.get());
  }
  bool ending = failed() || (opened_ && (requested(kClose) || peerIsDone));
  if (ending && !std::exchange(watchesClose_, true)) {
    stopTimer();
    watchClose();
  }
}

// Once all that was accepted before the close is sealed.
void ztlsstream::sendCloseNotify() {
  if (!backlog_.empty() || sendsArePending()) return;
  if (!opened_) {
    failWith(kCloseStream.fail(ZERR_CANCELLED, ZTLS_ERROR_CLOSED,
                               "TLS stream closed before the handshake completed"),
             ZNET_RESULT_CANCELLED);
    zrtNetStreamAbort(transport_.get());
    return;
  }
  state_ = ZTLS_STREAM_CLOSING;
  transmit(SIZE_MAX);  // Which makes room.
  accepted_ = transport_->sentBytes() + transport_->queuedBytes();
  if (session().close() == ZTLS_ERROR) failWith({});
  transmit(SIZE_MAX);
  changed_ |= session().closeSent();
}

void ztlsstream::watchClose() {
  if (!config_.CloseTimeout || startTimer(config_.CloseTimeout / kTicksPerTimeout + 1)) return;
  failWith({});
  zrtNetStreamAbort(transport_.get());
}

void ztlsstream::onCloseTick() {
  uint64 taken = transport_->deliveredBytes();
  quietTicks_ = taken == std::exchange(peerHasTaken_, taken) ? quietTicks_ + 1 : 0;
  bool lacksSome = queuedBytes() || taken != transport_->sentBytes();
  uint8 patience = lacksSome && givesTimeToRead_ ? kTicksToRead : kTicksPerTimeout;
  if (quietTicks_ < patience) return watchClose();
  if (session().closeReceived() && queuedBytes() == 0) {
    inputEnded_ = true;  // Only the owner is late, with plaintext that will stay readable.
    quietTicks_ = 0;
    return watchClose();
  }
  failWith(kCloseStream.fail(ZERR_TIMEOUT, ZTLS_ERROR_CLOSED, "TLS authenticated close timed out"),
           ZNET_RESULT_TIMEOUT);
  // A peer that has got everything may not have read it yet, and could lose it to a reset.
  if (lacksSome) zrtNetStreamAbort(transport_.get());
}

// ---- After the TCP stream has closed ----

void ztlsstream::blameTransport() {
  zrtClearError();
  if (const zerror* cause = transport_->error()) zrtSetError(cause);
  if (requested(kAbort)) {
    Call{kErrors, "abort-tls-stream"}.wrapAs(ZERR_CANCELLED, ZTLS_ERROR_CLOSED,
                                             "TLS stream was aborted");
    result_ = ZNET_RESULT_CANCELLED;
  } else {
    Call{kErrors, "close-tls-transport"}.wrap(
        ZTLS_ERROR_CLOSED, "TLS transport closed before authenticated shutdown", ZERR_IO);
    result_ = transportResult_ == ZNET_RESULT_OK ? ZNET_RESULT_ERROR : transportResult_;
  }
  error_.reset(zrtTakeError());
  state_ = ZTLS_STREAM_FAILED;
}

// The stream may outlive the worker's pool, and be freed on any thread.
void ztlsstream::leaveWorker() {
  backlog_.clear();
  backlog_.usePool(nullptr);
  if (!session().leavePool()) failWith({});
  unsent_ = 0;
  available_ = input().Size;
}

void ztlsstream::finish() {
  bool clean = session().state() == ZTLS_STATE_CLOSED && !requested(kAbort);
  leaveWorker();
  if (!failed() && clean) {
    state_ = ZTLS_STREAM_CLOSED;
  } else if (!failed()) {
    blameTransport();
  }
  if (sponsor) sponsor->closed(this);
  if (events_.Close) events_.Close(this, result_, error_.get(), data_);
  if (sponsor) sponsor->finished(this);
  detachWaits();
  if (keeper) keeper->streamClosed();
  release();
}
