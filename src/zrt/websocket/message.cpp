/*
 * Checks that a run of frames forms legal WebSocket messages. A frame goes through beginFrame(),
 * then addPayload() for its pieces, if there are any, then endFrame(), all on one shared state.
 * That state holds the open frame, the open message and the Close payload apart, because control
 * frames may come between the fragments of a message. A broken rule ends in fail(), which fills
 * `fault` and sets the current error.
 */
#include "zrt/websocket/message.h"

#include "zrt/websocket/frame.h"

namespace zrt::websocket {
namespace {

constexpr size_t kCodeSize = 2;

// A character cut off at the end of the chunk passes, and stays in the validator until the next
// chunk, which may belong to a later frame. finish() refuses one that is still incomplete.
bool feed(zutf8state& validator, ByteSpan chunk) {
  return zrtUtf8StateFeed(&validator, strView(asText(bytesView(chunk))), false) != ZUTF_INVALID;
}

bool finish(zutf8state& validator) { return zrtUtf8StateFeed(&validator, {}, true) == ZUTF_OK; }

}  // namespace

zwsmessagestate initialMessageState(const zwsmessageconfig& config) {
  zwsmessagestate state = {.Config = config, .Initialized = true};
  zrtUtf8StateInit(&state.Utf8);
  zrtUtf8StateInit(&state.CloseUtf8);
  return state;
}

bool MessageSteps::beginFrame(const zwsframe& frame, zwsmessageinfo& info) {
  operation_ = kBeginFrame.operation;
  if (!admitFrame(frame)) return false;
  bool control = isControl(frame.Opcode), first = frame.Opcode != ZWS_OPCODE_CONTINUATION;
  state_.FrameActive = true;
  state_.FrameFinal = frame.Flags & ZWS_FRAME_FIN;
  state_.FrameOpcode = frame.Opcode;
  state_.FrameRsv = frame.Flags & kRsvFlags;
  state_.FramePayloadSize = frame.PayloadSize;
  // A continuation keeps the opcode and RSV bits of the frame that opened its message, and a
  // control frame between fragments must not disturb them. rsvInEffect() reads these fields, so it
  // comes after.
  if (first && !control) {
    state_.Opcode = frame.Opcode;
    state_.MessageRsv = state_.FrameRsv;
  }
  uint16 rsv = rsvInEffect();
  // Without an extension the size is known now, and the peer need not be heard out.
  if (!control && !rsv && !checkRoom(frame.PayloadSize)) return false;

  auto flag = [](bool set, uint32 bit) { return set ? bit : 0; };
  // A text message of 5 bytes in frames of 3 and 2 gets offsets 0 and 3, with BEGIN on the first
  // and END on the second. A control frame gets both flags, since it can't be fragmented.
  info = {.Flags = flag(first, ZWS_MESSAGE_BEGIN) | flag(state_.FrameFinal, ZWS_MESSAGE_END) |
                   flag(control, ZWS_MESSAGE_CONTROL) | flag(rsv, ZWS_MESSAGE_EXTENDED),
          .Rsv = rsv,
          .Opcode = control ? frame.Opcode : state_.Opcode,
          .FrameOpcode = frame.Opcode,
          .PayloadSize = frame.PayloadSize,
          .Offset = control ? 0 : state_.Size};
  return true;
}

bool MessageSteps::admitFrame(const zwsframe& frame) {
  size_t at = state_.Size;
  if (frame.Flags & ~kFrameFlags) {
    return failPeer(ZWS_MESSAGE_ERROR_RSV, at, "WebSocket frame contains unknown flags");
  }
  // The range test guards the shift, which is undefined for a count as large as the type's width.
  if (frame.Opcode > 15 || !(ZWS_OPCODES_STANDARD >> frame.Opcode & 1)) {
    return failPeer(ZWS_MESSAGE_ERROR_OPCODE, at, "WebSocket frame contains an unsupported opcode");
  }
  if (frame.PayloadSize > ZWS_FRAME_PAYLOAD_MAX) {
    return failPeer(ZWS_MESSAGE_ERROR_PAYLOAD, at,
                    "WebSocket frame payload length exceeds the wire limit");
  }
  uint16 allowedRsv = state_.Config.FirstRsv;
  if (isControl(frame.Opcode)) {
    allowedRsv = state_.Config.ControlRsv;
    at = 0;
    if (frame.PayloadSize > kLargestControlPayload || !(frame.Flags & ZWS_FRAME_FIN) ||
        (frame.Opcode == ZWS_OPCODE_CLOSE && frame.PayloadSize == 1)) {
      return failPeer(ZWS_MESSAGE_ERROR_PAYLOAD, 0, "invalid WebSocket control frame");
    }
  } else if (frame.Opcode == ZWS_OPCODE_CONTINUATION) {
    allowedRsv = state_.Config.ContinuationRsv;
    if (!state_.Fragmented) {
      return failPeer(ZWS_MESSAGE_ERROR_FRAGMENT, 0,
                      "WebSocket continuation frame has no fragmented message");
    }
  } else if (state_.Fragmented) {
    return failPeer(ZWS_MESSAGE_ERROR_FRAGMENT, at,
                    "new WebSocket data frame interrupts a fragmented message");
  }
  return !(frame.Flags & kRsvFlags & ~allowedRsv) ||
         failPeer(ZWS_MESSAGE_ERROR_RSV, at,
                  "WebSocket frame uses an RSV bit outside its negotiated position");
}

bool MessageSteps::addPayload(ByteSpan chunk) {
  operation_ = kAddPayload.operation;
  zwsmessageerrorinfo miscounted = {ZWS_MESSAGE_ERROR_PAYLOAD, 0, state_.FrameSize};
  if (chunk.size() > SIZE_MAX - state_.FrameSize) {
    return fail(ZERR_RANGE, miscounted, "WebSocket frame payload accounting overflowed");
  }
  // With an RSV bit in effect an extension may have changed the payload's length, so the declared
  // size can't be held against these bytes.
  if (!rsvInEffect() && state_.FrameSize + chunk.size() > state_.FramePayloadSize) {
    return fail(ZERR_STATE, miscounted,
                "more semantic payload was supplied than the frame declares");
  }
  if (state_.FrameOpcode == ZWS_OPCODE_CLOSE && !addToClose(chunk)) return false;
  if (!isControl(state_.FrameOpcode) && !addToMessage(chunk)) return false;
  state_.FrameSize += chunk.size();
  return true;
}

bool MessageSteps::addToClose(ByteSpan chunk) {
  // The code may come split, one byte at a time. What follows its two bytes is the reason. UTF-8
  // error offsets count from the payload's start, hence the added kCodeSize below.
  for (; state_.CloseHeadSize < kCodeSize && !chunk.empty(); chunk = chunk.subspan(1)) {
    state_.CloseHead[state_.CloseHeadSize++] = chunk[0];
  }
  if (state_.CloseHeadSize == kCodeSize &&
      !zrtWsCloseCodeValid(loadBig<uint16>(state_.CloseHead))) {
    return failPeer(ZWS_MESSAGE_ERROR_CLOSE, 0,
                    "WebSocket Close payload contains a forbidden status code");
  }
  return feed(state_.CloseUtf8, chunk) ||
         failUtf8(kCodeSize + state_.CloseUtf8.Error, "WebSocket Close reason is not valid UTF-8");
}

bool MessageSteps::addToMessage(ByteSpan chunk) {
  if (!checkRoom(chunk.size())) return false;
  if (validatesText() && !feed(state_.Utf8, chunk)) {
    return failUtf8(state_.Utf8.Error, "WebSocket text message is not valid UTF-8");
  }
  // Grows after the checks, so Size stays within MaxSize and the subtraction in checkRoom() can't
  // wrap.
  state_.Size += chunk.size();
  return true;
}

bool MessageSteps::endFrame() {
  operation_ = kEndFrame.operation;
  if (!rsvInEffect() && state_.FrameSize != state_.FramePayloadSize) {
    return fail(ZERR_STATE, {ZWS_MESSAGE_ERROR_PAYLOAD, 0, state_.FrameSize},
                "semantic payload size does not match the frame");
  }
  if (state_.FrameOpcode == ZWS_OPCODE_CLOSE && !endClose()) return false;
  if (!isControl(state_.FrameOpcode)) {
    state_.Fragmented = !state_.FrameFinal;
    if (state_.FrameFinal && !endMessage()) return false;
  }
  // Comes last, as the checks above read these fields, and leaves FrameSize at zero for the next
  // beginFrame(), which doesn't set it.
  state_.FrameSize = state_.FramePayloadSize = state_.FrameRsv = state_.FrameOpcode = 0;
  state_.FrameActive = state_.FrameFinal = false;
  return true;
}

bool MessageSteps::endClose() {
  // admitFrame() refuses a declared size of one. This catches a payload that an extension turned
  // into one byte, which is half a status code. An empty Close passes.
  if (state_.FrameSize == 1) {
    return failPeer(ZWS_MESSAGE_ERROR_CLOSE, 0, "WebSocket Close payload cannot contain one byte");
  }
  if (!finish(state_.CloseUtf8)) {
    return failUtf8(kCodeSize + state_.CloseUtf8.Error,
                    "WebSocket Close reason ends with incomplete UTF-8");
  }
  zrtUtf8StateInit(&state_.CloseUtf8);
  state_.CloseHead[0] = state_.CloseHead[1] = state_.CloseHeadSize = 0;
  state_.Closed = true;
  return true;
}

bool MessageSteps::endMessage() {
  if (validatesText()) {
    if (!finish(state_.Utf8)) {
      return failUtf8(state_.Utf8.Error, "WebSocket text message ends with incomplete UTF-8");
    }
    zrtUtf8StateInit(&state_.Utf8);
  }
  state_.Size = state_.MessageRsv = state_.Opcode = 0;
  return true;
}

bool MessageSteps::checkRoom(uint64 size) {
  // Compares with what is left, because adding the sizes could overflow. With a limit of 10 and 7
  // counted, 3 more pass and 4 fail.
  return size <= state_.Config.MaxSize - state_.Size ||
         fail(ZERR_RANGE, {ZWS_MESSAGE_ERROR_SIZE, ZWS_CLOSE_TOO_BIG, state_.Size},
              "WebSocket message exceeds its configured size limit");
}

bool MessageSteps::validatesText() const {
  return state_.Opcode == ZWS_OPCODE_TEXT && state_.Config.ValidateText;
}

uint32 MessageSteps::rsvInEffect() const {
  // A continuation is under its message's RSV bits though it may carry none itself. A control
  // frame answers for its own bits alone.
  return state_.FrameRsv | (isControl(state_.FrameOpcode) ? 0 : state_.MessageRsv);
}

// The three public steps set operation_ before anything else, so that the shared checks report
// under the step that called them.
Failed MessageSteps::fail(zerrkind kind, const zwsmessageerrorinfo& info, cstr message) {
  fault = info;
  return kMessageErrors.fail(kind, info.Code, operation_, message);
}

Failed MessageSteps::failPeer(zwsmessageerror code, size_t offset, cstr message) {
  return fail(ZERR_PROTOCOL, {code, ZWS_CLOSE_PROTOCOL, offset}, message);
}

Failed MessageSteps::failUtf8(size_t offset, cstr message) {
  return fail(ZERR_PROTOCOL, {ZWS_MESSAGE_ERROR_UTF8, ZWS_CLOSE_INVALID_DATA, offset}, message);
}

}  // namespace zrt::websocket
