// Finished, KeyUpdate and alerts, which have no lengths inside.
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

constexpr cstr kInvalidLevel = "TLS alert level is invalid";

// Takes a plain number so that a byte from the wire and a caller's enum value pass through the
// same test.
bool isLevel(uint32 level) { return level == ZTLS_ALERT_WARNING || level == ZTLS_ALERT_FATAL; }

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// The body carries no length, so the caller states the one that the handshake calls for. Only the
// length is compared here, not the content. On success verifyData views the body itself and lives
// no longer than it.
bool zrtTlsFinishedParse(zbytesview body, size_t expectedSize, zbytesview* verifyData) {
  constexpr Call kParse{kErrors, "parse-finished"};
  if (!verifyData || !isValid(body) || !expectedSize || expectedSize > kMax24) {
    return kParse.refuse("TLS Finished input, expected size or output is invalid");
  }
  // A wrong length is the peer's fault and a protocol error, unlike the bad arguments refused
  // above.
  if (body.Size != expectedSize) {
    return kParse.failAt(ZERR_PROTOCOL, ZTLS_ERROR_VERIFY,
                         "TLS Finished verify data length is inconsistent", 0);
  }
  *verifyData = body;
  return true;
}

bool zrtTlsFinishedEncode(zbytesview verifyData, void* output, size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-finished"}, ZTLS_ERROR_VERIFY, "TLS Finished"};
  if (!output || !isFilled(verifyData, kMax24)) {
    return kEncoder.call.refuse("TLS Finished input or output is invalid");
  }
  if (!kEncoder.checkRoom(output, capacity, verifyData.Size)) return false;
  // memmove, because the verify data may overlap the output.
  std::memmove(output, verifyData.Data, verifyData.Size);
  return true;
}

bool zrtTlsKeyUpdateParse(zbytesview body, ztlskeyupdate* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-key-update"}, ZTLS_ERROR_HANDSHAKE};
  if (!kSyntax.checkCall(body, output, "TLS KeyUpdate input or output is invalid")) return false;
  Parser in(kSyntax, body);
  uint8 request = in.u8();
  // The byte must be one of the known requests and also the last, so a body of two bytes is
  // refused.
  in.require(request <= ZTLS_KEY_UPDATE_REQUESTED && in.empty(),
             "TLS KeyUpdate request value is invalid");
  return in.publish(ztlskeyupdate(request), output);
}

bool zrtTlsKeyUpdateEncode(ztlskeyupdate request, void* output, size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-key-update"}, ZTLS_ERROR_HANDSHAKE, "TLS KeyUpdate"};
  // The cast turns a negative value into a huge one, so one comparison covers both ends of the
  // range.
  if (uint32(request) > ZTLS_KEY_UPDATE_REQUESTED || !output) {
    return kEncoder.call.refuse("TLS KeyUpdate request or output is invalid");
  }
  return kEncoder.encode(output, capacity, 1, {}, [&](ByteWriter& out) { out.u8(request); });
}

bool zrtTlsAlertParse(zbytesview payload, ztlsalertlevel* level, ztlsalert* alert) {
  constexpr Syntax kSyntax{{kErrors, "parse-alert"}, ZTLS_ERROR_ALERT};
  if (!level || !alert || !isValid(payload)) {
    return kSyntax.call.refuse("TLS alert input or output is invalid");
  }
  // This must come before the payload is indexed below.
  if (payload.Size != 2)
    return kSyntax.failAt("TLS alert payload must contain exactly two bytes", 0);
  // Only the level is restricted. Any description byte is passed on, even one that zrtTlsAlertName
  // does not know.
  if (!isLevel(payload.Data[0])) return kSyntax.failAt(kInvalidLevel, 0);
  *level = ztlsalertlevel(payload.Data[0]);
  *alert = ztlsalert(payload.Data[1]);
  return true;
}

bool zrtTlsAlertEncode(ztlsalertlevel level, ztlsalert alert, void* output, size_t capacity) {
  constexpr Syntax kEncode{{kErrors, "encode-alert"}, ZTLS_ERROR_ALERT, ZERR_VALUE};
  // Bad values are reported as alert errors through kEncode, a buffer that does not suit as a
  // record-buffer error through this encoder.
  constexpr Encoder kEncoder{kEncode.call, ZTLS_ERROR_RECORD_BUFFER, "TLS alert"};
  if (!output) return kEncode.call.refuse("TLS alert output is invalid");
  if (!isLevel(level)) return kEncode.fail(kInvalidLevel);
  // Without this check the write of one byte would cut the number: 256 would go out as 0, which is
  // close_notify.
  if (uint32(alert) > kMax8) {
    return kEncode.fail("TLS alert description does not fit the wire format");
  }
  return kEncoder.encode(output, capacity, 2, {}, [&](ByteWriter& out) {
    out.u8(level);
    out.u8(alert);
  });
}
