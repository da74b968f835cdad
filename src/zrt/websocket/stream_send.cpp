// A stream's output. A frame is built in place, in room that the transport lends.
#include "zrt/core/vector.h"
#include "zrt/net/buffer.h"
#include "zrt/random.h"
#include "zrt/text/unicode.h"
#include "zrt/websocket/stream.h"

using namespace zrt;
using namespace zrt::websocket;
using net::kLargestPooledBlock;

namespace {

constexpr Call kMessage{kStreamErrors, "send-websocket-message"};
constexpr Call kCompress{kStreamErrors, "compress-websocket-message"};
constexpr Call kFrame{kStreamErrors, "send-websocket-frame"};
constexpr Call kWriteFrame{kStreamErrors, "write-websocket-frame"};

znetresult failLimit(const Call& call, cstr message) {
  return call.fail(ZERR_RANGE, ZWS_STREAM_ERROR_LIMIT, message).as(ZNET_RESULT_ERROR);
}

znetresult failFrameMemory() {
  return kWriteFrame.wrap(ZWS_STREAM_ERROR_MEMORY, "WebSocket frame allocation failed")
      .as(ZNET_RESULT_ERROR);
}

// Keys are drawn many at a time, to spare each frame a system call.
bool drawMask(uint8* key) {
  // Each thread has its own 64 keys, so no lock is needed. At 4 bytes a key, one draw brings 256
  // bytes.
  static thread_local constinit uint8 keys[64][ZWS_MASK_SIZE] = {};
  static thread_local constinit size_t left = 0;
  if (left == 0) {
    if (!zrtSecureRandom(keys, sizeof keys)) return false;
    // Set only after a successful draw, so a failure leaves nothing to use and the next frame
    // draws again. Keys are taken from the last to the first, each once.
    left = std::size(keys);
  }
  std::ranges::copy(keys[--left], key);
  return true;
}

// A piece that lies at `offset` in the frame's payload.
void copyPayload(const zwsframe& frame, ByteSpan piece, size_t offset, uint8* output) {
  // A mask repeats every 4 bytes from the start of the payload, so a piece must know its offset:
  // one at offset 5 begins with the mask's byte 1.
  if (frame.Flags & ZWS_FRAME_MASKED) return copyMasked(piece, output, frame.Mask, offset);
  std::copy_n(piece.data(), piece.size(), output);
}

// One message's compressed payload.
struct Compressed {
  size_t limit;
  Vector<uint8> payload = {};
  // Tells that add() has already set the precise error, which make() then leaves in place.
  bool refused = false;

  bool make(zwsdeflater* deflater, zbytesview message) {
    // The deflater hands its output to add() piece by piece, with this object as the context.
    if (zrtWsDeflaterBegin(deflater, true) && zrtWsDeflaterWrite(deflater, message, add, this) &&
        zrtWsDeflaterEnd(deflater, add, this)) {
      return true;
    }
    return !refused &&
           kCompress.wrap(ZWS_STREAM_ERROR_MESSAGE, "WebSocket message compression failed");
  }

  static bool add(zbytesview piece, ptr data) {
    auto& self = *static_cast<Compressed*>(data);
    // The payload never grows beyond the limit, so the subtraction cannot wrap. With a limit of
    // 1000 and 900 held, 100 more bytes pass and 101 do not.
    if (piece.Size > self.limit - self.payload.size()) {
      failLimit(kCompress, "compressed WebSocket message exceeds its permanent send capacity");
    } else if (!self.payload.append(asSpan(piece))) {
      kCompress.wrap(ZWS_STREAM_ERROR_MEMORY, "compressed WebSocket output allocation failed");
    } else {
      return true;
    }
    self.refused = true;
    return false;
  }
};

}  // namespace

// ---- Admission ----

znetresult zwsstream::admitMessage(zwsopcode opcode, zbytesview payload, bool compressed) {
  if (!isOpen()) return ZNET_RESULT_CLOSED;
  if (opcode != ZWS_OPCODE_TEXT && opcode != ZWS_OPCODE_BINARY) {
    return kMessage.refuse("WebSocket message opcode must be Text or Binary").as(ZNET_RESULT_ERROR);
  }
  if (!isValid(payload)) {
    return kMessage.refuse("WebSocket message range is invalid").as(ZNET_RESULT_ERROR);
  }
  // An uncompressed message travels as one frame, so the frame limit binds it as well. A
  // compressed one is held to that limit by its compressed size, which is known only later.
  if (payload.Size > config_.MessageLimit || (!compressed && payload.Size > config_.FrameLimit)) {
    return failLimit(kMessage, "WebSocket message exceeds its configured limit");
  }
  if (opcode == ZWS_OPCODE_TEXT && !text::requireUtf8(strView(asText(payload)), "utf8_valid")) {
    return kMessage.wrap(ZWS_STREAM_ERROR_MESSAGE, "WebSocket text message is not valid UTF-8")
        .as(ZNET_RESULT_ERROR);
  }
  if (compressed && !deflater_) {
    return kCompress
        .fail(ZERR_STATE, ZWS_STREAM_ERROR_CONFIG,
              "WebSocket connection did not negotiate compression")
        .as(ZNET_RESULT_ERROR);
  }
  // Compared with the room when nothing is waiting: such a message would never fit, so it is an
  // error and not ZNET_RESULT_AGAIN.
  if (!compressed && budget_.cost(payload.Size) > budget_.room(FrameSort::kData)) {
    return failLimit(kMessage, "WebSocket message exceeds its permanent send capacity");
  }
  return ZNET_RESULT_OK;
}

// Tells "never" from "not now". If there are 1000 bytes of room when nothing waits and 600 at
// present, a cost of 1200 is an error, 700 gives ZNET_RESULT_AGAIN and 600 is admitted.
znetresult zwsstream::admitFrame(FrameSort sort, size_t payloadSize) {
  size_t cost = budget_.cost(payloadSize);
  if (cost > budget_.room(sort)) {
    return failLimit(kFrame, "WebSocket frame exceeds its permanent send capacity");
  }
  if (!takesSends()) return ZNET_RESULT_CLOSED;
  return cost <= budget_.room(sort, pending()) ? ZNET_RESULT_OK : ZNET_RESULT_AGAIN;
}

size_t zwsstream::writable() const {
  // Data gets no room once closing has begun, though a control frame may still be admitted.
  return state_ == ZWS_STREAM_OPEN ? budget_.room(FrameSort::kData, pending()) : 0;
}

// ---- Frames ----

znetresult zwsstream::sendFrame(FrameSort sort, zwsopcode opcode, ByteSpan payload, uint32 flags) {
  if (znetresult result = admitFrame(sort, payload.size()); result != ZNET_RESULT_OK) return result;
  if (budget_.masked) flags |= ZWS_FRAME_MASKED;
  zwsframe frame = {flags | ZWS_FRAME_FIN, uint8(opcode), {}, payload.size()};
  if (budget_.masked && !drawMask(frame.Mask)) {
    return kWriteFrame
        .wrap(ZWS_STREAM_ERROR_RANDOM, "WebSocket client could not generate a frame mask")
        .as(ZNET_RESULT_ERROR);
  }
  // The size must be exact before reserving, as header and payload are written straight into the
  // room and committed together.
  size_t size = headSize(payload.size(), budget_.masked) + payload.size();
  // Only plain TCP takes the blocks, which are given to its stream directly. Under TLS a large
  // frame is still reserved in one piece.
  if (size > kLargestPooledBlock && isPlain()) return sendInBlocks(frame, payload);
  uint8* room = reserve(size);
  // Another thread may have aborted the transport meanwhile.
  if (!room) return takesSends() ? failFrameMemory() : ZNET_RESULT_CLOSED;
  // writeHead() returns the header's length, so the payload lands right behind it.
  copyPayload(frame, payload, 0, room + writeHead(frame, room));
  // Set before the commit, from inside which the transport may raise its high water.
  drainOwed_ = true;
  commit(size);
  return ZNET_RESULT_OK;
}

// A large frame, in blocks that the pool keeps.
znetresult zwsstream::sendInBlocks(const zwsframe& frame, ByteSpan payload) {
  znetbuf blocks = {.Pool = worker()->pool()};
  // Covers each way out, a failed reservation halfway through included.
  Defer clear([&] { zrtNetBufClear(&blocks); });
  for (size_t done = 0; done < payload.size();) {
    znetwspan room;
    if (!zrtNetBufReserve(&blocks, kLargestPooledBlock, &room)) return failFrameMemory();
    // Only the first block holds the header. If each room is 1000 bytes, a header of 4 and a
    // payload of 2500 give rounds of 996, 1000 and 504 payload bytes.
    size_t head = done == 0 ? writeHead(frame, room.Data) : 0;
    size_t size = std::min(payload.size() - done, room.Size - head);
    // Passing `done` as the offset keeps the mask in step from block to block.
    copyPayload(frame, payload.subspan(done, size), done, room.Data + head);
    zrtNetBufCommit(&blocks, head + size);
    done += size;
  }
  drainOwed_ = true;
  return zrtNetStreamSendBuffer(&tcp(), &blocks);
}

// The header and the caller's bytes as two references, of which TCP takes both or neither.
znetresult zwsstream::sendWithoutCopy(zwsopcode opcode, const znetref& payload) {
  znetresult result = admitFrame(FrameSort::kData, payload.Size);
  if (result != ZNET_RESULT_OK) return result;
  // On the heap, because TCP refers to the header after this call has returned.
  Owned<uint8> head(static_cast<uint8*>(zrtMalloc(ZWS_FRAME_HEAD_MAX)));
  if (!head) {
    return Call{kStreamErrors, "write-websocket-ref"}
        .wrap(ZWS_STREAM_ERROR_MEMORY, "WebSocket reference frame header allocation failed")
        .as(ZNET_RESULT_ERROR);
  }
  // No mask is written: sendBorrowed() comes here only for a stream that does not mask.
  size_t size = writeHead({ZWS_FRAME_FIN, uint8(opcode), {}, payload.Size}, head.get());
  znetref both[] = {{head.get(), size, zrtNetReleaseFreeProc}, payload};
  result = zrtNetStreamSendRefs(&tcp(), both, std::size(both));
  if (result == ZNET_RESULT_ERROR) {
    kFrame.wrap(ZWS_STREAM_ERROR_SEND, "TCP rejected a WebSocket reference frame", ZERR_PROTOCOL);
  } else if (result == ZNET_RESULT_OK) {
    // TCP now frees the header. On any other result Owned frees it, and the payload stays with the
    // caller.
    head.release();
    drainOwed_ = true;
  }
  return result;
}

// A transport that is ending takes no reply, but what it has brought is still delivered.
bool zwsstream::checkReplied(znetresult result, cstr operation, cstr message) {
  Call reply{kStreamErrors, operation};
  if (result == ZNET_RESULT_ERROR) return reply.wrap(ZWS_STREAM_ERROR_SEND, message, ZERR_PROTOCOL);
  // Nobody would retry an automatic reply, so ZNET_RESULT_AGAIN becomes an error here, while
  // ZNET_RESULT_CLOSED counts as success.
  return result != ZNET_RESULT_AGAIN || reply.fail(ZERR_AGAIN, ZWS_STREAM_ERROR_SEND, message);
}

// ---- The forms of sending ----

znetresult zwsstream::sendCopy(zwsopcode opcode, zbytesview payload) {
  znetresult result = admitMessage(opcode, payload, false);
  if (result != ZNET_RESULT_OK) return result;
  return afterData(sendFrame(FrameSort::kData, opcode, asSpan(payload)));
}

znetresult zwsstream::sendCompressed(zwsopcode opcode, zbytesview payload) {
  znetresult result = admitMessage(opcode, payload, true);
  if (result != ZNET_RESULT_OK) return result;
  result = admitFrame(FrameSort::kData, 0);  // Else compressing would be in vain.
  if (result != ZNET_RESULT_OK) return afterData(result);
  // Bounds the payload alone. The frame's full cost is checked again in sendFrame(), when its size
  // is known.
  Compressed compressed{std::min(budget_.room(FrameSort::kData), config_.FrameLimit)};
  // RSV1 marks the message as compressed for the peer.
  result = compressed.make(deflater_.get(), payload)
               ? sendFrame(FrameSort::kData, opcode, compressed.payload, ZWS_FRAME_RSV1)
               : ZNET_RESULT_ERROR;
  // Before the owner is called and sends again: nothing may refer to a message that was not sent.
  if (result != ZNET_RESULT_OK) zrtWsDeflaterAbort(deflater_.get());
  return afterData(result);
}

znetresult zwsstream::sendBorrowed(zwsopcode opcode, const znetref& payload) {
  zbytesview view{payload.Data, payload.Size};
  // Masking would have to alter the caller's bytes, and TLS has to encrypt them, so only an
  // unmasked stream on plain TCP can send them as they lie.
  if (isPlain() && !budget_.masked) {
    znetresult result = admitMessage(opcode, view, false);
    return result == ZNET_RESULT_OK ? afterData(sendWithoutCopy(opcode, payload)) : result;
  }
  znetresult result = sendCopy(opcode, view);
  // The copy is complete, so the bytes are given back at once. After a failure the caller keeps
  // them.
  if (result == ZNET_RESULT_OK) payload.Release(payload.Context, payload.Data, payload.Size);
  return result;
}

znetresult zwsstream::sendControl(zwsopcode opcode, zbytesview payload) {
  if (!isOpen()) return ZNET_RESULT_CLOSED;
  if (!isValid(payload)) {
    return kFrame.refuse("WebSocket payload range is invalid").as(ZNET_RESULT_ERROR);
  }
  if (payload.Size > kLargestControlPayload) {
    return failLimit(kFrame, "WebSocket control payload exceeds 125 bytes");
  }
  return sendFrame(FrameSort::kControl, opcode, asSpan(payload));
}

// ---- Back pressure ----

znetresult zwsstream::afterData(znetresult result) {
  if (result == ZNET_RESULT_AGAIN) raiseBackpressure();
  return result;
}

void zwsstream::raiseBackpressure() {
  // One event for each spell of back pressure. The flag is set before the callback, so a send from
  // within it that is held up again raises no second one.
  if (std::exchange(backpressured_, true)) return;
  if (events_.Backpressure) events_.Backpressure(this, pending(), data_);
}

void zwsstream::checkWritable() {
  // Any room at all ends the spell, even less than the refused message needs; sending that again
  // may start a new one. When the stream is not open, writable() is 0 and Writable is not raised.
  if (!backpressured_ || writable() == 0) return;
  backpressured_ = false;
  if (events_.Writable) events_.Writable(this, pending(), data_);
}

// The owner may send again when it hears Writable, and then nothing is drained.
void zwsstream::checkDrained() {
  checkWritable();
  if (!drainOwed_ || pending() != 0) return;
  // Cleared before the callback, so a frame sent from within Drain earns a Drain of its own.
  drainOwed_ = false;
  if (events_.Drain) events_.Drain(this, data_);
}
