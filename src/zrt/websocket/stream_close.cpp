// How a stream ends: by the closing handshake, by a fault of the peer, or by an abort.
#include "zrt/websocket/stream.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kClose{kStreamErrors, "close-websocket"};
constexpr uint32 kExchanged = ZWS_STREAM_CLOSE_SENT | ZWS_STREAM_CLOSE_RECEIVED;

}  // namespace

zwsstreamclose zwsstream::closeInfo() const {
  Lock lock(mutex_);
  zwsstreamclose info = closing_;
  // Clean is worked out on the copy and never stored. Both Closes must have passed and the
  // transport must have ended well: with both flags set but a transport error, the close is not
  // clean.
  if ((info.Flags & kExchanged) == kExchanged && info.Transport == ZNET_RESULT_OK) {
    info.Flags |= ZWS_STREAM_CLOSE_CLEAN;
  }
  return info;
}

void zwsstream::enterClosing() {
  zwsstreamstate open = ZWS_STREAM_OPEN;
  // Only OPEN is exchanged, so an abort from another thread cannot turn CLOSED back into CLOSING.
  state_.compare_exchange_strong(open, ZWS_STREAM_CLOSING);
}

bool zwsstream::abort() {
  if (state_ == ZWS_STREAM_CLOSED) return false;
  // Set before the transport is touched, so that delivers() stops the worker from handing out more
  // input.
  aborted_ = true;
  enterClosing();
  abortTransport();
  return true;
}

znetresult zwsstream::close(uint16 code, zstrview reason) {
  if (!isOpen()) return ZNET_RESULT_CLOSED;
  uint8 payload[ZWS_CLOSE_PAYLOAD_MAX];
  size_t size;
  if (!zrtWsCloseWrite(code, reason, payload, sizeof payload, &size)) {
    return kClose.wrap(ZWS_STREAM_ERROR_MESSAGE, "WebSocket Close code or reason is invalid")
        .as(ZNET_RESULT_ERROR);
  }
  return sendClose({payload, size}, false);
}

znetresult zwsstream::sendClose(ByteSpan payload, bool reply) {
  if (!isOpen()) return ZNET_RESULT_CLOSED;
  // Measured before our Close is queued, so that the Close itself is not taken for progress. With
  // 500 bytes ahead, the timer starts again only once fewer than 500 are left.
  size_t ahead = backlog();
  closeSent_ = true;  // Already now, since sending may call the owner.
  znetresult result = sendFrame(FrameSort::kClose, ZWS_OPCODE_CLOSE, payload);
  // A Close that did not go out leaves the stream open, and the owner may try again.
  closeSent_ = result == ZNET_RESULT_OK;
  if (!closeSent_) return result;
  {
    Lock lock(mutex_);
    closing_.Flags |= ZWS_STREAM_CLOSE_SENT | (reply ? ZWS_STREAM_CLOSE_REMOTE : 0);
    closing_.LocalCode = ByteReader(payload).u16();
  }
  enterClosing();
  if (paused_) resume();  // The peer's Close is still to be read.
  return startCloseTimer(ahead) ? ZNET_RESULT_OK : ZNET_RESULT_ERROR;
}

// The receiver has checked the payload.
bool zwsstream::takeClose(ByteSpan payload) {
  {
    // The lock ends with this block, because sendClose() takes the same mutex.
    Lock lock(mutex_);
    ByteReader reader(payload);
    closing_.Flags |= ZWS_STREAM_CLOSE_RECEIVED;
    closing_.RemoteCode = reader.u16();
    closing_.Reason = strView(asText(bytesView(reader.rest())));
  }
  // The reply repeats the peer's payload, code and reason alike. None is sent if our Close went
  // first.
  if (!closeSent_ && !checkReplied(sendClose(payload, true), "reply-websocket-close",
                                   "WebSocket Close reply could not be submitted")) {
    return false;
  }
  endTransport();
  return true;
}

// The current error says why.
void zwsstream::failConnection(uint16 code) {
  failing_ = true;
  reportError({});
  uint8 payload[sizeof code];
  storeBig(payload, code);
  // Also the case when our Close had gone out earlier: a second one is not possible, so the
  // connection is aborted.
  if (sendClose(payload, false) != ZNET_RESULT_OK) return void(abort());
  // If the fault lay in the peer's Close, nothing more is awaited. Otherwise the transport ends at
  // the next input, at the end of input or by the timer.
  if (receiver_.failedAtClose()) endTransport();
}

void zwsstream::endTransport() {
  if (std::exchange(transportEnding_, true)) return;
  // When the timer cannot be started, startCloseTimer() has already aborted.
  if (startCloseTimer(backlog())) closeTransport();
}

// With 300 bytes pending, 1000 sent and 900 delivered, the peer has yet to take 400.
size_t zwsstream::backlog() const { return pending() + tcp().sentBytes() - tcp().deliveredBytes(); }

bool zwsstream::startCloseTimer(size_t backlog) {
  // A limit beyond the clock's range is none.
  bool limited = config_.CloseTimeout && config_.CloseTimeout < ZRT_DEADLINE_NEVER / 2;
  // A running timer keeps its deadline, so endTransport() after our Close does not extend it.
  if (!limited || timerRuns()) return true;
  timedBacklog_ = backlog;
  if (startTimer(config_.CloseTimeout)) return true;
  reportError(
      kClose.wrap(ZWS_STREAM_ERROR_TIMEOUT, "WebSocket close timer could not be scheduled"));
  abort();
  return false;
}

void zwsstream::onTimer() {
  IsolateError isolated;
  if (size_t left = backlog(); left < timedBacklog_) {
    startCloseTimer(left);
    return;
  }
  // Read without the lock, as only the worker writes it. Once the peer's Close is here, just the
  // transport is late, and no handshake error is reported.
  if (!(closing_.Flags & ZWS_STREAM_CLOSE_RECEIVED)) {
    reportError(
        kClose.fail(ZERR_TIMEOUT, ZWS_STREAM_ERROR_TIMEOUT, "WebSocket close handshake timed out"));
  }
  abort();
}

void zwsstream::onTransportClosed(znetresult result, const zerror* error) {
  {
    Lock lock(mutex_);
    closing_.Transport = result;
  }
  // Set after the result, so a thread that sees CLOSED also finds the result in closeInfo().
  state_ = ZWS_STREAM_CLOSED;
  stopTimer();
  IsolateError isolated;
  if (result != ZNET_RESULT_OK && error) {
    reportError(fail({zrtErrorKind(error), ZWS_STREAM_ERROR_TRANSPORT, 0, kStreamErrors.name,
                      "close-websocket-transport", "WebSocket transport closed with an error",
                      nullptr, error}));
  }
  zwsstreamclose info = closeInfo();
  if (events_.Close) events_.Close(this, &info, data_);
  // After the Close event, so that the callback can still reach the transport. The release comes
  // last, since this object may be gone after it.
  detached_ = true;
  if (retire()) release();
}
