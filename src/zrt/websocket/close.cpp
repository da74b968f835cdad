// The payload of a Close frame: nothing, or a status code and a reason.
#include "zrt/text/unicode.h"
#include "zrt/websocket/errors.h"

using namespace zrt;
using namespace zrt::websocket;

namespace {

constexpr Call kParse{kCloseErrors, "parse"};
constexpr Call kWrite{kCloseErrors, "write"};
constexpr cstr kBadReason = "WebSocket Close reason is not valid UTF-8";

}  // namespace

bool zrtWsCloseCodeValid(uint16 code) {
  return (code >= ZWS_CLOSE_NORMAL && code <= ZWS_CLOSE_UNSUPPORTED) ||
         (code >= ZWS_CLOSE_INVALID_DATA && code <= ZWS_CLOSE_BAD_GATEWAY) ||
         (code >= 3000 && code <= 4999);
}

bool zrtWsCloseParse(zbytesview payload, zwsclose* result) {
  if (!areUsable({payload}, {result})) {
    return kParse.refuse("invalid WebSocket Close parse arguments");
  }
  if (payload.Size > ZWS_CLOSE_PAYLOAD_MAX) {
    return kParse.fail(ZERR_RANGE, ZWS_CLOSE_ERROR_SIZE,
                       "WebSocket Close payload exceeds 125 bytes");
  }
  if (payload.Size == 1) {
    return kParse.failPeer(ZWS_CLOSE_ERROR_SIZE, "WebSocket Close payload cannot contain one byte");
  }
  ByteReader reader(payload);
  uint16 code = reader.u16();
  std::string_view reason = asText(bytesView(reader.rest()));
  if (payload.Size && !zrtWsCloseCodeValid(code)) {
    return kParse.failPeer(ZWS_CLOSE_ERROR_CODE,
                           "WebSocket Close payload contains a forbidden status code");
  }
  if (!text::isUtf8(reason)) return kParse.failPeer(ZWS_CLOSE_ERROR_UTF8, kBadReason);
  storeUnaligned(result, {code, strView(reason)});
  return true;
}

bool zrtWsCloseWrite(uint16 code, zstrview reason, void* output, size_t capacity, size_t* size) {
  if (!areUsable({reason, {output, output ? capacity : 0}}, {size})) {
    return kWrite.refuse("invalid WebSocket Close write arguments");
  }
  if (code == 0 && reason.Size) {
    return kWrite.fail(ZERR_VALUE, ZWS_CLOSE_ERROR_CODE,
                       "a WebSocket Close reason requires a status code");
  }
  if (code != 0 && !zrtWsCloseCodeValid(code)) {
    return kWrite.fail(ZERR_VALUE, ZWS_CLOSE_ERROR_CODE,
                       "WebSocket Close status code is forbidden on the wire");
  }
  if (reason.Size > ZWS_CLOSE_REASON_MAX) {
    return kWrite.fail(ZERR_RANGE, ZWS_CLOSE_ERROR_SIZE,
                       "WebSocket Close reason exceeds 123 bytes");
  }
  if (!text::isUtf8(asText(reason))) {
    return kWrite.fail(ZERR_VALUE, ZWS_CLOSE_ERROR_UTF8, kBadReason);
  }
  uint8 payload[ZWS_CLOSE_PAYLOAD_MAX];
  ByteWriter writer(payload);
  if (code) writer.u16(code);
  writer.put(reason);
  return deliver(kWrite, writer.written(), output, capacity, size, ZWS_CLOSE_ERROR_OUTPUT,
                 "WebSocket Close output capacity is too small");
}
