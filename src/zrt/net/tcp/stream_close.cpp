// How a stream ends.
//
// Closing a socket that has unread input, or that receives more afterwards, makes the kernel reset
// the connection and drop what it has yet to send. So a graceful close discards input while its
// queue drains, and where more is likely it lingers: it ends its own direction and goes on
// discarding until the peer has ended too, or the time is up.
#include "platform/socket.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;

namespace {

constexpr uint64 kLingerTime = 2'000'000;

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
    socket_->setOption(platform::SocketOption::kLinger, 0);  // Closing it then resets it.
    closeSocket();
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
    closeSocket();
  }
}

// Whether the socket is to stay open for now.
bool znetstream::linger() {
  if (timerRuns()) return !readEnded_;
  if (!peerMaySend()) return false;
  IsolateError ignored;
  writeEnded_ = writeEnded_ || zrtNetSocketShutdown(socket_.get(), ZNET_SHUTDOWN_WRITE);
  return writeEnded_ && startTimer(kLingerTime);
}

bool znetstream::peerMaySend() {
  if (!readEnded_) discardInput();
  if (readEnded_) return false;
  // Unconsumed input is the start of something. And a peer that has yet to get the reply has no
  // reason to stop.
  return requested(kLinger) || input_.Size || platform::unsentBytes(socket_->descriptor.get());
}

void znetstream::discardInput() {
  uint8 scrap[16 << 10];
  znetwspan room{scrap, sizeof scrap};
  znetresult result = socket_->receive({&room, 1}).result;
  if (result == ZNET_RESULT_OK) {
    requests_ |= kLinger;
  } else if (result != ZNET_RESULT_AGAIN) {
    readEnded_ = true;  // After an error a write fails too, if one is left.
  }
}

// Probes that are pending end with it, each in a turn of its own.
void znetstream::closeSocket() {
  stopTimer();
  socket_.reset();
}

void znetstream::finish() {
  output_.clear();
  zrtNetBufClear(&input_);
  buffered_ = 0;
  state_ = ZNET_STREAM_CLOSED;
  if (events_.Close) events_.Close(this, result_, error_.get(), data_);
  if (sponsor_) sponsor_->failed(this, result_, error_.get());
  while (settleOne()) {
  }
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
