// A stream's output. Each form of send only says how its bytes are appended to a buffer.
#include <cstring>

#include "zrt/core/checked.h"
#include "zrt/net/buffer.h"
#include "zrt/net/owned_file.h"
#include "zrt/net/tcp/stream.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// Gathering more than this saves nothing, and would keep the peer waiting.
constexpr size_t kGatherLimit = 64 << 10;

constexpr Call kSend{kNetErrors, ZNET_ERROR_STREAM_WRITE, "send-stream"};
constexpr Call kSendFile{kNetErrors, ZNET_ERROR_STREAM_WRITE, "send-stream-file"};

// Frees blocks whose memory goes back to the caller of a send that is refused.
void disown(znetbuf* blocks) {
  // With the release procedures gone, clearing frees the blocks alone. Otherwise the caller, told
  // that the send was refused, would still own memory that had just been released.
  for (znetblock* block = blocks->Head; block; block = block->next) block->release = nullptr;
  zrtNetBufClear(blocks);
}

// The total size of spans or references.
template <class Range>
bool measure(const Range* ranges, size_t count, size_t* total) {
  // Null ranges are fine with a count of 0, and give a total of 0.
  if (!ranges && count) return fail(ZERR_ARGUMENT);
  *total = 0;
  for (const Range& range : std::span(ranges, count)) {
    // An entry may lack its data only when it is empty: a null with size 0 passes, a null with
    // size 5 refuses the whole send. A reference with bytes needs its release procedure too.
    bool complete = range.Data;
    if constexpr (std::same_as<Range, znetref>) complete = complete && range.Release;
    if (range.Size && !complete) return fail(ZERR_ARGUMENT);
    if (!addSizes(*total, range.Size, total)) return false;
  }
  return true;
}

// A lone block that fits behind the last is copied. Else the echo of a peer that trickles and never
// reads would hold a whole block for each byte of the budget.
bool appendBuffer(znetbuf* target, znetbuf* source) {
  // There is a first block, since send() returns before it appends when the size is 0. With 100
  // bytes of room behind the last block, a lone block of 40 is copied and one of 200 is moved. A
  // block with a release procedure is moved at any size.
  const znetblock* block = source->Head;
  if (block->next || block->release || !target->Tail || target->Tail->room().Size < block->size()) {
    return zrtNetBufMove(target, source);
  }
  // The source is cleared only after the copy, so a failure leaves the caller its bytes.
  if (!zrtNetBufAppend(target, block->readable().Data, block->size())) return false;
  zrtNetBufClear(source);
  return true;
}

// Appends a range of the descriptor that `open(Descriptor*)` yields. The record stays this object's
// until the stream has accepted it.
template <class Open>
znetresult sendExtent(znetstream* stream, uint64 offset, size_t size, size_t limit, Open&& open) {
  Owned<OwnedFile> file;
  znetresult result = stream->send(size, limit, [&](znetbuf* buffer) {
    file.reset(new (onHeap()) OwnedFile);
    return file && open(&file->descriptor) && file->appendTo(buffer, offset, size);
  });
  // Gives up the pointer only. The record may be gone by now, since a send on the worker can flush
  // and so release what it has written. After any other result `file` deletes the record.
  if (result == ZNET_RESULT_OK) file.release();
  return result;
}

}  // namespace

template <class Append>
znetresult znetstream::send(size_t size, size_t limit, Append&& append) {
  // Comes before the test for size 0, so even an empty send tells that the stream is closed.
  if (!takesSends()) return ZNET_RESULT_CLOSED;
  if (size == 0) return ZNET_RESULT_OK;
  // From here on every failure must go through giveBack() with the same size, or the bytes would
  // count as queued for good.
  if (!output_.charge(size, limit)) return ZNET_RESULT_AGAIN;
  if (onWorker()) {
    if (!append(&output_.chainForAppend())) return giveBack(size, ZNET_RESULT_ERROR);
    afterSend();
  } else {
    // Only the worker may touch the chain, so another thread fills a buffer of its own, without a
    // pool, and hands it over whole.
    znetbuf blocks = {};
    if (!append(&blocks)) return giveBack(size, ZNET_RESULT_ERROR);
    // The stream may have stopped taking sends since the check above.
    if (!output_.hand(&blocks)) {
      disown(&blocks);
      return giveBack(size, ZNET_RESULT_CLOSED);
    }
    // The turn that this brings collects the blocks in applyRequests(), and raises HighWater there
    // if it is due.
    schedule();
  }
  return ZNET_RESULT_OK;
}

znetresult znetstream::giveBack(size_t size, znetresult result) {
  output_.refund(size);
  wake();  // Somebody may be waiting for the budget to fall.
  return result;
}

std::span<uint8> znetstream::reserve(size_t size) {
  znetwspan room = {};
  // Nothing is charged yet, as only commit() learns how much of the room is used: of 16 KiB
  // reserved, a commit of 300 queues 300 bytes.
  if (takesSends()) zrtNetBufReserve(&output_.chainForAppend(), size, &room);
  return {room.Data, room.Size};
}

void znetstream::commit(size_t size) {
  if (!zrtNetBufCommit(&output_.chain(), size) || !output_.charge(size)) {
    panic("a stream was committed more than it had reserved");
  }
  if (size) afterSend();
}

znetresult znetstream::sendFile(platform::Descriptor file, uint64 offset, size_t size) {
  // The procedure runs once at most, so it may move the descriptor out.
  return sendExtent(this, offset, size, SIZE_MAX, [&](platform::Descriptor* descriptor) {
    *descriptor = std::move(file);
    return true;
  });
}

znetresult znetstream::sendLasting(zbytesview data) {
  return send(data.Size, SIZE_MAX,
              [&](znetbuf* buffer) { return zrtNetBufAppendBorrow(buffer, data.Data, data.Size); });
}

znetresult znetstream::sendBlocks(znetbuf* blocks, size_t limit) {
  // After CLOSED or AGAIN the blocks are untouched, since both come before the append or, for
  // AGAIN, in place of it.
  return send(blocks->Size, limit, [&](znetbuf* buffer) { return appendBuffer(buffer, blocks); });
}

uint64 znetstream::deliveredBytes() const {
  // With 1000 bytes sent and 200 of them still in the kernel, this is 800.
  return sentBytes() - (socket_ ? platform::undeliveredBytes(socket_->descriptor.get()) : 0);
}

void znetstream::afterSend() {
  wake();
  checkHighWater();
  // Sixteen sends of 4 KiB in one callback reach the limit and are written at once, if the socket
  // is ready. Fewer wait for the end of the turn.
  if (output_.chain().Size >= kGatherLimit) flush();
}

void znetstream::checkHighWater() {
  size_t queued = output_.queued();
  if (backpressured_ || queued < config_.WriteHighWater || requested(kAbort)) return;
  // Set before the event, so that a send inside HighWater does not raise it again.
  backpressured_ = true;
  if (events_.HighWater) events_.HighWater(this, queued, data_);
}

void znetstream::flush() {
  // The exchange must stay last: an earlier reason to return would otherwise leave `writing_` set,
  // and nothing would be written any more. It turns away the flush of a release procedure that
  // sends during a write; the loop below picks up those bytes.
  if (output_.empty() || !opened_ || std::exchange(writing_, true)) return;
  while (!output_.empty() && !requested(kAbort) && socket_->writes.ready && turnBudget_) {
    Outcome outcome = output_.write(*socket_);
    // A write may exceed what is left of the budget, which then stops at 0 instead of wrapping
    // around.
    turnBudget_ -= std::min(turnBudget_, outcome.bytes);
    if (outcome.bytes) {
      drainOwed_ = true;
    } else if (outcome.result != ZNET_RESULT_AGAIN) {
      // This leaves an abort requested, which ends the loop.
      failSend(outcome);
    }
  }
  writing_ = false;
}

void znetstream::failSend(Outcome outcome) {
  IsolateError isolated;  // This may be inside a send, which has succeeded.
  failWith(outcome.result == ZNET_RESULT_OK
               ? kSend.fail(ZERR_CLOSED, "TCP send completed without progress")
               : kSend.failSystem(outcome.systemCode, "TCP send failed"));
}

void znetstream::reportProgress() {
  size_t queued = output_.queued();
  if (backpressured_ && queued <= config_.WriteLowWater && opened_ && !requested(kAbort)) {
    // Cleared first, so that sends inside LowWater can raise HighWater anew.
    backpressured_ = false;
    if (events_.LowWater) events_.LowWater(this, queued, data_);
  }
  // The queue is asked again because LowWater may have sent: if it queued 100 bytes, Drain waits
  // until those are written too.
  if (drainOwed_ && output_.queued() == 0 && !requested(kAbort)) {
    drainOwed_ = false;
    if (events_.Drain) events_.Drain(this, data_);
  }
}

// ---- The public calls ----

size_t zrtNetStreamPending(const znetstream* stream) { return stream ? stream->queuedBytes() : 0; }

size_t zrtNetStreamWriteLimit(const znetstream* stream) {
  return stream ? stream->config().WriteLimit : 0;
}

size_t zrtNetStreamWritable(const znetstream* stream) {
  size_t limit = zrtNetStreamWriteLimit(stream);
  // A driver's sends may exceed the limit. With a limit of 100 and 130 bytes pending the answer is
  // 0.
  return limit - std::min(limit, zrtNetStreamPending(stream));
}

znetresult zrtNetStreamSend(znetstream* stream, const void* data, size_t size) {
  if (!stream || (!data && size)) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  return stream->send(size, stream->config().WriteLimit,
                      [&](znetbuf* buffer) { return zrtNetBufAppend(buffer, data, size); });
}

znetresult zrtNetStreamSendVec(znetstream* stream, const znetspan* spans, size_t count) {
  if (!stream) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  size_t size;
  if (!measure(spans, count, &size)) return ZNET_RESULT_ERROR;
  return stream->send(size, stream->config().WriteLimit, [&](znetbuf* buffer) {
    znetwspan room;
    // One reservation for the total, 8 bytes for spans of 3 and 5, so that no copy can fail
    // halfway.
    if (!zrtNetBufReserve(buffer, size, &room)) return false;
    for (znetspan span : std::span(spans, count)) {
      room.Data = std::copy_n(span.Data, span.Size, room.Data);
    }
    return zrtNetBufCommit(buffer, size);
  });
}

znetresult zrtNetStreamSendRefs(znetstream* stream, const znetref* refs, size_t count) {
  if (!stream) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  size_t size;
  if (!measure(refs, count, &size)) return ZNET_RESULT_ERROR;
  return stream->send(size, stream->config().WriteLimit, [&](znetbuf* buffer) {
    // Collected apart, so that a failure at the third reference leaves the queue without the first
    // two, and their memory with the caller.
    znetbuf batch = {.Pool = buffer->Pool};
    for (auto [data, length, release, context] : std::span(refs, count)) {
      if (length && !zrtNetBufAppendRef(&batch, data, length, release, context)) {
        disown(&batch);
        return false;
      }
    }
    return zrtNetBufMove(buffer, &batch);
  });
}

znetresult zrtNetStreamSendRef(znetstream* stream, const void* data, size_t size,
                               znetreleaseproc release, ptr context) {
  znetref ref{static_cast<cbytes>(data), size, release, context};
  return zrtNetStreamSendRefs(stream, &ref, 1);
}

znetresult zrtNetStreamSendTake(znetstream* stream, ptr data, size_t size) {
  // send() accepts size 0 without appending anything, so the memory would be neither sent nor
  // freed.
  if (data && size == 0) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  return zrtNetStreamSendRef(stream, data, size, zrtNetReleaseFreeProc, nullptr);
}

znetresult zrtNetStreamSendBuffer(znetstream* stream, znetbuf* source) {
  auto failState = [](zneterror code, cstr message) {
    return kNetErrors.fail(ZERR_STATE, code, "send-stream-buffer", message).as(ZNET_RESULT_ERROR);
  };
  if (!stream || !source) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  if (!stream->onWorker()) {
    return failState(ZNET_ERROR_STREAM_WRITE, "network buffer send requires the stream worker");
  }
  // A move would put the block into the queue while somebody still holds its room for writing.
  if (source->Reserved) {
    return failState(ZNET_ERROR_BUFFER_STATE, "network buffer has an active write reservation");
  }
  return stream->sendBlocks(source, stream->config().WriteLimit);
}

znetresult zrtNetStreamSendFile(znetstream* stream, zfile* file, uint64 offset, size_t size) {
  if (!stream || !file) return fail(ZERR_ARGUMENT).as(ZNET_RESULT_ERROR);
  if (size == 0) return ZNET_RESULT_OK;
  uint64 fileSize;
  if (!zrtFileSize(file, &fileSize)) return ZNET_RESULT_ERROR;
  // Subtracts because offset + size could overflow. In a file of 100 bytes, 20 from offset 90 are
  // refused, as only 10 are left.
  if (offset > fileSize || size > fileSize - offset) {
    return kSendFile.fail(ZERR_RANGE, "file send range exceeds the current file size")
        .as(ZNET_RESULT_ERROR);
  }
  // Runs only once the bytes are charged, so a send that ends in AGAIN costs no duplicate. The
  // queue then has a descriptor of its own.
  auto duplicate = [&](platform::Descriptor* copy) -> bool {
    if (!(zrtFileFlags(file) & ZFILE_READ)) {
      return kSendFile.fail(ZERR_PERMISSION, "file range send requires a readable file");
    }
    return kSendFile.check(platform::duplicate(zrtFileNative(file), copy),
                           "duplicating file handle failed");
  };
  return sendExtent(stream, offset, size, stream->config().WriteLimit, duplicate);
}
