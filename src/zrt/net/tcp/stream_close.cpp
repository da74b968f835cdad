// How a stream ends.
//
// A graceful close discards input while its queue drains, and must not let more input reset the
// connection afterwards (see linger.h). For a peer that was seen sending, the stream itself
// lingers, so that an owner who stops the engine on Close loses nothing. For a quiet one Close
// comes at once, and the socket lingers alone.
#include "zrt/net/tcp/linger.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

bool request(znetstream* stream, znetstream::Request request) {
  if (!stream) return fail(ZERR_ARGUMENT);
  stream->request(request);
  return true;
}

}  // namespace

void znetstream::request(uint32 requests) {
  if (requests & ~requests_.fetch_or(requests) & ~kPause) wake();
}

// Only the first cause of an abort counts.
void znetstream::failWith(Failed, znetresult result) {
  ErrorPtr error(zrtTakeError());
  if (requested(kAbort)) return;
  error_ = std::move(error);
  result_ = result;
  request(kAbort);
}

void znetstream::applyRequests() {
  // Read once: what is requested after this has a round of its own.
  uint32 requests = requests_;
  if (requests & kShutdown) output_.seal();
  if ((requests & kClose) == kClose) {
    state_ = ZNET_STREAM_CLOSING;
    if (!opened_) requests = requests_ |= kAbort;
  }
  if (output_.collect()) checkHighWater();
  if ((requests & kAbort) == kAbort && socket_) {
    if (result_ == ZNET_RESULT_OK) result_ = ZNET_RESULT_CANCELLED;
    giveUpSocket()->setOption(platform::SocketOption::kLinger, 0);  // Closing it then resets it.
  }
}

// Carries out a shutdown or a close once all has been written.
void znetstream::endOutput() {
  if (!output_.drained() || !opened_ || !socket_ || requested(kAbort)) return;
  if (state_ == ZNET_STREAM_OPEN) {
    if (writeEnded_) return;
    if (!zrtNetSocketShutdown(socket_.get(), ZNET_SHUTDOWN_WRITE)) return failWith({});
    writeEnded_ = true;
  } else if (!linger()) {
    SocketPtr socket = giveUpSocket();
    if (!readEnded_) closeInBackground(std::move(socket));
  }
}

// Whether the stream is to keep its socket for now.
bool znetstream::linger() {
  if (timerRuns()) return !readEnded_;
  if (!readEnded_) discardInput();
  if (readEnded_ || !discarded_) return false;
  IsolateError ignored;
  writeEnded_ = writeEnded_ || zrtNetSocketShutdown(socket_.get(), ZNET_SHUTDOWN_WRITE);
  return writeEnded_ && startTimer(kLingerTime);
}

// The peer has had its time, unless it has yet to get the end of the output.
void znetstream::stopLingering() {
  SocketPtr socket = giveUpSocket();
  if (platform::undeliveredBytes(socket->descriptor.get())) closeInBackground(std::move(socket));
}

void znetstream::discardInput() {
  znetresult result = discardSome(*socket_);
  // What the buffer holds beyond `buffered_` was received ahead, and never delivered.
  if (result == ZNET_RESULT_OK || input_.Size > buffered_) discarded_ = true;
  if (result == ZNET_RESULT_CLOSED) readEnded_ = true;  // After an error a write fails too.
}

// The stream finishes at the end of this turn.
SocketPtr znetstream::giveUpSocket() {
  stopTimer();
  worker()->proactor().withdraw(readable_);
  worker()->proactor().withdraw(writable_);
  return std::move(socket_);
}

void znetstream::finish() {
  output_.clear();
  buffered_ = input_.Size;  // Which is still there at the Close event.
  state_ = ZNET_STREAM_CLOSED;
  if (events_.Close) events_.Close(this, result_, error_.get(), data_);
  if (sponsor_) sponsor_->failed(this, result_, error_.get());
  while (settleOne()) {
  }
  zrtNetBufClear(&input_);
  input_.Pool = nullptr;
  buffered_ = 0;
  if (keeper) keeper->streamClosed();
  release();
}

void zrtNetStreamPause(znetstream* stream) {
  if (stream) stream->request(znetstream::kPause);
}

bool zrtNetStreamShutdownWrite(znetstream* stream) {
  return request(stream, znetstream::kShutdown);
}
bool zrtNetStreamClose(znetstream* stream) { return request(stream, znetstream::kClose); }
bool zrtNetStreamAbort(znetstream* stream) { return request(stream, znetstream::kAbort); }
