#include "zrt/websocket/frame.h"

#include "zrt/websocket/errors.h"

namespace zrt::websocket {
namespace {

constexpr Call kParse{kFrameErrors, "parse-websocket-frame"};
constexpr Call kWrite{kFrameErrors, "write-websocket-frame"};
constexpr cstr kBadRanges = "WebSocket frame ranges are invalid or overlap";

constexpr zwsframeconfig kDefaults = {ZWS_FRAME_PAYLOAD_MAX, ZWS_OPCODES_STANDARD};

// The first byte's flags from its top bit down, and the second byte's fields.
constexpr uint32 kFirstByteFlags[] = {ZWS_FRAME_FIN, ZWS_FRAME_RSV1, ZWS_FRAME_RSV2,
                                      ZWS_FRAME_RSV3};
constexpr uint8 kMaskBit = 0x80, kLength16 = 126, kLength64 = 127;

// A broken rule. Without a kind it is the fault of whoever made the frame.
struct Breach {
  zwsframeerror code;
  size_t offset;
  cstr message = nullptr;  // Null for none.
  zerrkind kind = ZERR_NONE;

  explicit operator bool() const { return message; }
  Failed report(const Call& call, zerrkind makers) const {
    return call.fail(kind ? kind : makers, code, message);
  }
};

Breach checkRules(const zwsframe& frame, const zwsframeconfig& config) {
  bool masked = frame.Flags & ZWS_FRAME_MASKED, final = frame.Flags & ZWS_FRAME_FIN;
  if (frame.Flags & ~kFrameFlags) {
    return {ZWS_FRAME_ERROR_ARGUMENT, 0, "WebSocket frame contains unknown flags", ZERR_ARGUMENT};
  }
  if (frame.Opcode > 15 || !(config.AllowedOpcodes >> frame.Opcode & 1)) {
    return {ZWS_FRAME_ERROR_OPCODE, 0, "WebSocket frame uses a disabled opcode"};
  }
  if (frame.Flags & kRsvFlags & ~config.AllowedRsv) {
    return {ZWS_FRAME_ERROR_RSV, 0, "WebSocket frame uses an unnegotiated RSV bit"};
  }
  if (config.Mask == (masked ? ZWS_MASK_FORBIDDEN : ZWS_MASK_REQUIRED)) {
    return {ZWS_FRAME_ERROR_MASK, 1, "WebSocket frame violates the masking policy"};
  }
  if (frame.PayloadSize > config.MaxPayload) {
    return {ZWS_FRAME_ERROR_LENGTH, 1, "WebSocket frame payload length is invalid", ZERR_RANGE};
  }
  if (isControl(frame.Opcode) && (!final || frame.PayloadSize > kLargestControlPayload)) {
    return {ZWS_FRAME_ERROR_CONTROL, final, "WebSocket control frame is fragmented or too large"};
  }
  if (frame.Opcode == ZWS_OPCODE_CLOSE && frame.PayloadSize == 1) {
    return {ZWS_FRAME_ERROR_CLOSE, 1, "WebSocket close frame has a one-byte payload"};
  }
  return {};
}

Breach checkLengthForm(uint8 form, uint64 length) {
  auto breach = [](cstr message) { return Breach{ZWS_FRAME_ERROR_LENGTH, 2, message}; };
  if (form == kLength16 && length < kLength16) {
    return breach("WebSocket frame uses a noncanonical 16-bit length");
  }
  if (length > ZWS_FRAME_PAYLOAD_MAX) {
    return breach("WebSocket frame payload length exceeds 63 bits");
  }
  if (form == kLength64 && length <= UINT16_MAX) {
    return breach("WebSocket frame uses a noncanonical 64-bit length");
  }
  return {};
}

bool takeConfig(const zwsframeconfig* given, zwsframeconfig& config, const Call& call) {
  config = given ? loadUnaligned(given) : kDefaults;
  bool valid = config.MaxPayload <= ZWS_FRAME_PAYLOAD_MAX && config.AllowedOpcodes &&
               !(config.AllowedRsv & ~kRsvFlags) && uint32(config.Mask) <= ZWS_MASK_FORBIDDEN;
  return valid || call.fail(ZERR_ARGUMENT, ZWS_FRAME_ERROR_CONFIG,
                            "WebSocket frame configuration is invalid");
}

}  // namespace

zwsframestatus parseHead(ByteSpan input, const zwsframeconfig& config, zwsframe& frame,
                         zwsframeerrorinfo& fault) {
  ByteReader reader(input);
  uint8 first = reader.u8(), second = reader.u8(), form = second & ~kMaskBit;
  frame = {.Flags = second & kMaskBit ? uint32{ZWS_FRAME_MASKED} : 0, .Opcode = uint8(first & 15)};
  for (int i = 0; i < 4; i++) frame.Flags |= (first << i & 0x80) ? kFirstByteFlags[i] : 0;
  frame.PayloadSize = form == kLength16 ? reader.u16() : form == kLength64 ? reader.u64() : form;
  if (!reader.ok()) return ZWS_FRAME_MORE;

  Breach breach = checkLengthForm(form, frame.PayloadSize);
  if (breach || (breach = checkRules(frame, config))) {
    fault = {breach.code, breach.offset};
    return breach.report(kParse, ZERR_PROTOCOL).as(ZWS_FRAME_ERROR);
  }
  if (second & kMaskBit) storeBig(frame.Mask, reader.u32());
  frame.HeadSize = input.size() - reader.rest().size();
  return reader.ok() ? ZWS_FRAME_READY : ZWS_FRAME_MORE;
}

size_t writeHead(const zwsframe& frame, uint8* output) {
  ByteWriter writer(output, ZWS_FRAME_HEAD_MAX);
  uint8 first = frame.Opcode, maskBit = frame.Flags & ZWS_FRAME_MASKED ? kMaskBit : 0;
  for (int i = 0; i < 4; i++) first |= frame.Flags & kFirstByteFlags[i] ? 0x80 >> i : 0;
  writer.u8(first);
  if (frame.PayloadSize < kLength16) {
    writer.u8(maskBit | frame.PayloadSize);
  } else if (frame.PayloadSize <= UINT16_MAX) {
    writer.u8(maskBit | kLength16);
    writer.u16(frame.PayloadSize);
  } else {
    writer.u8(maskBit | kLength64);
    writer.u64(frame.PayloadSize);
  }
  if (maskBit) writer.put(ByteSpan(frame.Mask));
  return writer.size();
}

void copyMasked(ByteSpan piece, uint8* output, const uint8* key, uint64 offset) {
  using Block [[gnu::vector_size(16)]] = uint32;
  uint32 word = std::rotr(loadLittle<uint32>(key), offset % ZWS_MASK_SIZE * 8);
  size_t i = 0;
  for (; piece.size() - i >= sizeof(Block); i += sizeof(Block)) {
    Block block;
    std::memcpy(&block, &piece[i], sizeof block);
    block ^= word;
    std::memcpy(output + i, &block, sizeof block);
  }
  for (; i < piece.size(); i++, word = std::rotr(word, 8)) output[i] = piece[i] ^ word;
}

}  // namespace zrt::websocket

using namespace zrt;
using namespace zrt::websocket;

void zrtWsFrameConfigInit(zwsframeconfig* config) {
  initRecord(Call{kFrameErrors, "init-websocket-frame-config"}, config, kDefaults,
             "WebSocket frame config range is invalid");
}

void zrtWsFrameInit(zwsframe* frame) {
  initRecord(Call{kFrameErrors, "init-websocket-frame"}, frame, {},
             "WebSocket frame range is invalid");
}

zwsframestatus zrtWsFrameParse(zbytesview input, zwsframe* result, const zwsframeconfig* given,
                               zwsframeerrorinfo* error) {
  if (!areUsable({input, Argument::optional(given)}, {result, Argument::optional(error)})) {
    return kParse.refuse(kBadRanges).as(ZWS_FRAME_ERROR);
  }
  zwsframeconfig config;
  zwsframe frame;
  zwsframeerrorinfo fault = {ZWS_FRAME_ERROR_CONFIG, 0};
  zwsframestatus status = takeConfig(given, config, kParse)
                              ? parseHead(asSpan(input), config, frame, fault)
                              : ZWS_FRAME_ERROR;
  if (status == ZWS_FRAME_READY) storeUnaligned(result, frame);
  if (status == ZWS_FRAME_ERROR) {
    storeUnaligned(result, {});
    if (error) storeUnaligned(error, fault);
  }
  return status;
}

bool zrtWsFrameWrite(const zwsframe* source, const zwsframeconfig* given, void* output,
                     size_t capacity, size_t* size) {
  if (!areUsable({source, Argument::optional(given)}, {{output, capacity}, size})) {
    return kWrite.refuse(kBadRanges);
  }
  zwsframeconfig config;
  if (!takeConfig(given, config, kWrite)) return false;
  zwsframe frame = loadUnaligned(source);
  if (Breach breach = checkRules(frame, config)) return breach.report(kWrite, ZERR_VALUE);
  uint8 head[ZWS_FRAME_HEAD_MAX];
  return deliver(kWrite, {head, writeHead(frame, head)}, output, capacity, size,
                 ZWS_FRAME_ERROR_OUTPUT, "WebSocket frame output capacity is insufficient");
}

bool zrtWsMask(void* data, size_t size, const uint8* key, uint64 offset) {
  if (!areUsable({{data, size}, {key, ZWS_MASK_SIZE}})) {
    return Call{kFrameErrors, "mask-websocket-payload"}.refuse(
        "WebSocket payload or mask pointer is invalid");
  }
  copyMasked({static_cast<uint8*>(data), size}, static_cast<uint8*>(data), key, offset);
  return true;
}
