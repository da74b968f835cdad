// A stream's input: one receive a turn, straight into the buffer, and only when the socket is
// ready.
//
// Small receives run ahead of the turns: the poll that finds the sockets ready empties them one
// after another. A request costs the server about 5% less that way, since the system's code for
// receiving stays in the processor's caches. Of a large receive it is the bytes that should.
#include <algorithm>

#include "platform/clock.h"
#include "platform/system_error.h"
#include "zrt/net/buffer.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

constexpr size_t kBlocksPerRead = ReadSize::kLargest / kLargestPooledBlock;
// Room at the end of the buffer that is worth a receive of its own. Insisting on more would give
// every byte of a trickling peer a new block.
constexpr size_t kUsefulRoom = 256;
constexpr size_t kSmallRead = 4096;  // The most that is received ahead of a turn.

// One receive of up to `size` bytes into `room`, which `input` has reserved, and further blocks.
Outcome receiveScattered(Socket& socket, znetbuf& input, znetwspan room, size_t size) {
  znetwspan rooms[kBlocksPerRead] = {room};
  znetbuf further[kBlocksPerRead] = {};  // The first stands for `input`, and stays empty.
  size_t count = 1;
  for (size -= room.Size; size && count < kBlocksPerRead; count++) {
    IsolateError ignored;
    further[count].Pool = input.Pool;
    if (!zrtNetBufReserve(&further[count], kLargestPooledBlock, &rooms[count])) break;
    size -= rooms[count].Size = std::min(rooms[count].Size, size);
  }
  Outcome outcome = socket.receive({rooms, count});
  for (size_t i = 0, left = outcome.bytes; i < count; i++) {
    size_t filled = std::min(left, rooms[i].Size);
    left -= filled;
    zrtNetBufCommit(i == 0 ? &input : &further[i], filled);
    zrtNetBufMove(&input, &further[i]);
  }
  return outcome;
}

Outcome receiveInto(Socket& socket, znetbuf& input, znetwspan room) {
  Outcome outcome = socket.receive({&room, 1});
  zrtNetBufCommit(&input, outcome.bytes);
  return outcome;
}

}  // namespace

bool znetstream::wantsInput() const {
  if (readEnded_ || requested(kAbort)) return false;
  if (requested(kClose)) return true;
  return !requested(kPause) && !readsAgain_ && input_.Size < config_.ReadLimit;
}

Outcome znetstream::receiveAhead(Operation& operation) {
  auto* self = static_cast<znetstream*>(operation.owner);
  // A broken connection is left to the turns: of a send and a receive, the first to run learns why.
  bool may = self->readSize_ <= kSmallRead && self->socket_->shortReadDrains;
  return may && !self->requested(kClose) && self->wantsInput() ? self->receive() : Outcome{};
}

Outcome znetstream::receive() {
  size_t wanted = std::min<size_t>(readSize_, config_.ReadLimit - input_.Size);
  bool tailHasRoom = input_.Tail && input_.Tail->room().Size >= kUsefulRoom;
  size_t blockSize = readsInBulk_ ? std::min(wanted, kLargestPooledBlock) : wanted;
  znetwspan room;
  if (!zrtNetBufReserve(&input_, tailHasRoom ? 1 : blockSize, &room)) {
    zrtClearError();
    return {ZNET_RESULT_ERROR, platform::kOutOfMemory};
  }
  room.Size = std::min(room.Size, wanted);
  return wanted > blockSize ? receiveScattered(*socket_, input_, room, wanted)
                            : receiveInto(*socket_, input_, room);
}

void znetstream::afterReceive(Outcome outcome) {
  if (outcome.result == ZNET_RESULT_OK) {
    received_ += outcome.bytes;
    receives_ += 1;
    size_t size = input_.Size;
    uint64 began = platform::coarseMicroseconds();
    deliverInput();
    // An owner who takes nothing waits for a whole message, however long it looks at the beginning.
    bool waits = input_.Size == size;
    if (readsInBulk_) {
      readSize_.adapt(outcome.bytes, waits ? 0 : platform::coarseMicroseconds() - began);
    }
  } else if (outcome.result == ZNET_RESULT_CLOSED) {
    readEnded_ = true;
    if (keeper) keeper->inputEnded();
    if (events_.End) events_.End(this, data_);
  } else if (outcome.result == ZNET_RESULT_ERROR) {
    failWith(kNetErrors.failSystem(ZNET_ERROR_STREAM_READ, "receive-stream", outcome.systemCode,
                                   "TCP receive failed"));
  }
}

void znetstream::deliverInput() {
  buffered_ = input_.Size;
  readsAgain_ = false;
  if (events_.Read && input_.Size && !requested(kClose)) events_.Read(this, &input_, data_);
  buffered_ = input_.Size;
}

void znetstream::readAgain() {
  readsAgain_ = true;
  wake();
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
