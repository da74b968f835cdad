/*
 * Turns a peer's bytes into messages and control frames by small steps. Each step ends a frame,
 * reads a header or takes a chunk of payload, and what it knows of the frame stays in members, so
 * input may be cut anywhere. Payload is unmasked, inflated if need be and checked by the message
 * rules before the listener gets it. Any failure leaves a close code for the caller to send.
 */
#include "zrt/websocket/receiver.h"

namespace zrt::websocket {
namespace {

// Bounds the stack buffer for unmasking, and so the size of a masked chunk: 5000 bytes that are
// all at hand take five steps.
constexpr size_t kUnmaskedAtOnce = 1024;

uint16 allowedRsv(const zwsstreamconfig& config) {
  return config.DeflateEnabled ? ZWS_FRAME_RSV1 : 0;
}

}  // namespace

Receiver::Receiver(const zwsstreamconfig& config, Listener& listener)
    : listener_(listener),
      rules_{config.FrameLimit, ZWS_OPCODES_STANDARD, allowedRsv(config),
             config.Role == ZWS_ROLE_SERVER ? ZWS_MASK_REQUIRED : ZWS_MASK_FORBIDDEN},
      message_(initialMessageState(
          {.MaxSize = config.MessageLimit, .FirstRsv = allowedRsv(config), .ValidateText = true})) {
}

bool Receiver::enableInflater(const zwsinflaterconfig& config) {
  inflater_.reset(zrtWsInflaterCreate(&config));
  return inflater_ != nullptr;
}

Receiver::Progress Receiver::step(ByteSpan& input) {
  // A peer that has sent its Close still answers our pings until it gets ours.
  if (message_.Closed) input = {};
  // This comes before the test for empty input, because the end of a frame needs no further byte.
  // A ping without payload has 0 of 0 bytes taken right after its header and is answered at once.
  if (message_.FrameActive && taken_ == frame_.PayloadSize) return endFrame() ? kMoved : kFailed;
  if (input.empty()) return kHungry;
  if (!message_.FrameActive) return takeHead(input);
  return takePayload(input) ? kMoved : kFailed;
}

Receiver::Progress Receiver::takeHead(ByteSpan& input) {
  // This may copy payload bytes behind the header too. That does no harm, since `input` moves on
  // only by what belongs to the header.
  size_t added = std::min(input.size(), sizeof head_ - headSize_);
  std::copy_n(input.begin(), added, head_ + headSize_);
  zwsframeerrorinfo fault;
  switch (parseHead({head_, headSize_ + added}, rules_, frame_, fault)) {
    case ZWS_FRAME_MORE:
      headSize_ += added;
      input = input.subspan(added);
      return kHungry;
    case ZWS_FRAME_READY:
      // Only the part of the header that came with this input is skipped: if 4 of 6 bytes were
      // kept from before, 2 are. The exchange also empties `head_` for the next frame.
      input = input.subspan(frame_.HeadSize - std::exchange(headSize_, 0));
      return beginFrame() ? kMoved : kFailed;
    default:
      // A length beyond the limit is told apart from a malformed header by the kind of the current
      // error, so this must be read before the error is wrapped.
      closeCode_ = zrtErrorIs(zrtGetError(), ZERR_RANGE) ? ZWS_CLOSE_TOO_BIG : ZWS_CLOSE_PROTOCOL;
      return Call{kStreamErrors, "read-websocket-frame"}
          .wrap(ZWS_STREAM_ERROR_FRAME, "WebSocket frame header is invalid")
          .as(kFailed);
  }
}

bool Receiver::beginFrame() {
  MessageSteps steps(message_);
  zwsmessageinfo info;
  if (!steps.beginFrame(frame_, info)) {
    return failRules(steps, "begin-websocket-message",
                     "WebSocket frame violates message sequencing");
  }
  taken_ = 0;
  if (!(info.Flags & ZWS_MESSAGE_BEGIN) || isControl(frame_.Opcode)) return true;
  if (info.Rsv) info.Flags |= ZWS_MESSAGE_COMPRESSED;
  // Plain messages begin here too, with no reserved bit, because inflates() sends the payload of
  // all data frames through the inflater once there is one.
  if (inflater_ && !zrtWsInflaterBegin(inflater_.get(), info.Rsv)) {
    return failInflater("begin-websocket-inflate", "WebSocket compressed message could not begin");
  }
  listener_.onMessageBegin(info);
  return true;
}

bool Receiver::takePayload(ByteSpan& input) {
  // Bytes past this frame's payload are the next header and stay in `input`.
  ByteSpan chunk = input.first(std::min(input.size(), frame_.PayloadSize - taken_));
  uint8 unmasked[kUnmaskedAtOnce];
  if (frame_.Flags & ZWS_FRAME_MASKED) {
    chunk = chunk.first(std::min(chunk.size(), sizeof unmasked));
    // The mask goes on where the last chunk stopped: a chunk that starts at payload byte 1026
    // begins with mask byte 2. So `taken_` may be raised only after this.
    copyMasked(chunk, unmasked, frame_.Mask, taken_);
    chunk = {unmasked, chunk.size()};
  }
  input = input.subspan(chunk.size());
  taken_ += chunk.size();
  if (!inflates()) return accept(chunk);
  return zrtWsInflaterWrite(inflater_.get(), bytesView(chunk), acceptInflated, this) ||
         failInflater("inflate-websocket-message", "WebSocket compressed payload is invalid");
}

bool Receiver::accept(ByteSpan decoded) {
  // Read before addPayload() counts the new bytes. A control payload that comes as "ab" and "c" is
  // thus put together at offsets 0 and 2.
  size_t offset = message_.FrameSize;
  MessageSteps steps(message_);
  if (!steps.addPayload(decoded)) {
    return failRules(steps, "read-websocket-message", "WebSocket message payload is invalid");
  }
  if (isControl(frame_.Opcode)) {
    std::ranges::copy(decoded, control_ + offset);
  } else {
    listener_.onMessageData(decoded);
  }
  return true;
}

bool Receiver::acceptInflated(zbytesview decoded, ptr self) {
  return static_cast<Receiver*>(self)->accept(asSpan(decoded));
}

bool Receiver::endFrame() {
  bool final = frame_.Flags & ZWS_FRAME_FIN;
  // The inflater may still put out data here, which passes through accept(), so this has to happen
  // while the message's frame is open.
  if (final && inflates() && !zrtWsInflaterEnd(inflater_.get(), acceptInflated, this)) {
    return failInflater("finish-websocket-inflate",
                        "WebSocket compressed message could not finish");
  }
  MessageSteps steps(message_);
  if (!steps.endFrame()) {
    return failRules(steps, "finish-websocket-frame",
                     "WebSocket message frame is incomplete or invalid");
  }
  if (!isControl(frame_.Opcode)) {
    if (final) listener_.onMessageEnd();
    return true;
  }
  // The array has one byte more than the largest control payload, so this fits even then.
  control_[taken_] = 0;
  if (listener_.onControl(zwsopcode(frame_.Opcode), {control_, taken_})) return true;
  closeCode_ = ZWS_CLOSE_INTERNAL;
  return false;
}

Failed Receiver::failRules(const MessageSteps& steps, cstr operation, cstr message) {
  closeCode_ = steps.fault.CloseCode ? steps.fault.CloseCode : uint16{ZWS_CLOSE_PROTOCOL};
  return Call{kStreamErrors, operation}.wrap(ZWS_STREAM_ERROR_MESSAGE, message);
}

Failed Receiver::failInflater(cstr operation, cstr message) {
  // For instance, inflated text that is bad UTF-8 fails in accept(), which sets the code. The
  // inflater then fails as well, and wrapping that would hide the real cause.
  if (closeCode_) return {};  // What it put out broke the rules, and that is reported.
  bool tooBig = zrtErrorFind(zrtGetError(), kDeflateErrors.name, ZWS_DEFLATE_ERROR_LIMIT);
  closeCode_ = tooBig ? ZWS_CLOSE_TOO_BIG : ZWS_CLOSE_INVALID_DATA;
  return Call{kStreamErrors, operation}.wrap(ZWS_STREAM_ERROR_MESSAGE, message);
}

}  // namespace zrt::websocket
