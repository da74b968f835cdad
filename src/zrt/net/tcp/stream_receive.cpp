// A stream's input: one receive a turn, straight into the buffer, and only when the socket is
// ready.
#include <algorithm>

#include "zrt/net/buffer.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// A stream that reads in bulk and fills its receives asks for more, up to this.
constexpr size_t kLargeRead = 64 << 10;
// Room at the end of the buffer that is worth a receive of its own. Insisting on more would give
// every byte of a trickling peer a new block.
constexpr size_t kUsefulRoom = 256;

}  // namespace

bool znetstream::wantsInput() const {
  if (readEnded_ || requested(kAbort)) return false;
  return requested(kClose) || (!requested(kPause) && input_.Size < config_.ReadLimit);
}

void znetstream::receive() {
  size_t wanted = std::min(readSize_, config_.ReadLimit - input_.Size);
  bool tailHasRoom = input_.Tail && input_.Tail->room().Size >= kUsefulRoom;
  znetwspan room;
  if (!zrtNetBufReserve(&input_, tailHasRoom ? 1 : wanted, &room)) return failWith({});
  room.Size = std::min(room.Size, wanted);
  Outcome outcome = socket_->receive({&room, 1});
  zrtNetBufCommit(&input_, outcome.bytes);

  if (outcome.result == ZNET_RESULT_OK) {
    if (readsInBulk_) adaptReadSize(outcome.bytes);
    received_ += outcome.bytes;
    receives_ += 1;
    deliverInput();
  } else if (outcome.result == ZNET_RESULT_CLOSED) {
    readEnded_ = true;
    if (events_.End) events_.End(this, data_);
  } else if (outcome.result == ZNET_RESULT_ERROR) {
    failWith(kNetErrors.failSystem(ZNET_ERROR_STREAM_READ, "receive-stream", outcome.systemCode,
                                   "TCP receive failed"));
  }
}

void znetstream::deliverInput() {
  buffered_ = input_.Size;
  if (events_.Read && input_.Size && !requested(kClose)) events_.Read(this, &input_, data_);
  buffered_ = input_.Size;
}

void znetstream::adaptReadSize(size_t received) {
  if (received >= readSize_) {
    readSize_ = std::max(config_.ReadSize, std::min(readSize_ * 4, kLargeRead));
  } else if (received < readSize_ / 8) {
    readSize_ = std::max(config_.ReadSize, readSize_ / 4);
  }
}

size_t znetstream::consume(size_t size) {
  size = zrtNetBufConsume(&input_, size);
  buffered_ = input_.Size;
  // Reading may have stopped at the limit. The end of a turn sees that by itself.
  if (!inTurn_ && !readable_.pending) schedule();
  return size;
}

bool znetstream::resume() {
  if (state_ != ZNET_STREAM_OPEN || requested(kClose) || readEnded_) return false;
  if (requests_.fetch_and(~kPause) & kPause) wake();
  return true;
}

bool zrtNetStreamResume(znetstream* stream) {
  if (!stream) return fail(ZERR_ARGUMENT);
  return stream->resume() || kNetErrors.fail(ZERR_CLOSED, ZNET_ERROR_STREAM_READ, "resume-stream",
                                             "TCP stream is not open");
}

size_t zrtNetStreamAvailable(const znetstream* stream) {
  return stream ? stream->bufferedBytes() : 0;
}

const znetbuf* zrtNetStreamBuffer(znetstream* stream) {
  if (stream && stream->hasBuffers()) return &stream->input();
  return kNetErrors.fail(ZERR_STATE, ZNET_ERROR_STREAM_READ, "get-stream-buffer",
                         "stream buffer is only available on its worker");
}

size_t zrtNetStreamRead(znetstream* stream, void* output, size_t size) {
  if (!stream || (!output && size)) return fail(ZERR_ARGUMENT).as(0);
  if (size == 0 || !zrtNetStreamBuffer(stream)) return 0;
  return stream->consume(zrtNetBufPeek(&stream->input(), 0, output, size));
}

size_t zrtNetStreamConsume(znetstream* stream, size_t size) {
  if (!stream) return fail(ZERR_ARGUMENT).as(0);
  return size && zrtNetStreamBuffer(stream) ? stream->consume(size) : 0;
}
