// CertificateStatus and CompressedCertificate, which only scripts use.
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

// One byte of type and three bytes of response length.
constexpr size_t kStatusHeadSize = 4;
// Two bytes of algorithm, three of uncompressed size and three of data length.
constexpr size_t kCompressedHeadSize = 8;

// Shared by the parser and the Size function, so both accept the same messages. The head is taken
// off the limit so that head and response together still fit a 24-bit handshake length.
bool checkFields(const Syntax& syntax, const ztlscertificatestatusmessage& status) {
  return (status.Type == ZTLS_CERTIFICATE_STATUS_OCSP &&
          isFilled(status.Response, kMax24 - kStatusHeadSize)) ||
         syntax.fail("TLS CertificateStatus type or response is invalid");
}

bool checkFields(const Syntax& syntax, const ztlscompressedcertificate& compressed) {
  // The uncompressed size may not be zero, but nothing compares it with the compressed length. The
  // algorithm isn't checked at all, so an unknown one passes through to the caller.
  return (compressed.UncompressedSize && compressed.UncompressedSize <= kMax24 &&
          isFilled(compressed.Data, kMax24 - kCompressedHeadSize)) ||
         syntax.fail("TLS CompressedCertificate length is invalid");
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsCertificateStatusParse(zbytesview body, ztlscertificatestatusmessage* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-certificate-status"}, ZTLS_ERROR_CERTIFICATE};
  if (!kSyntax.checkCall(body, output, "TLS CertificateStatus input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  // At least one byte of response must follow the head, so 01 000000 fails here, before its empty
  // vector is read.
  in.requireSize(kStatusHeadSize + 1, "TLS CertificateStatus response is empty or truncated");
  ztlscertificatestatusmessage status{
      in.u8(), in.finalVector<3>("TLS CertificateStatus response length is inconsistent")};
  // The output is written last and only if every rule held, so a failed parse leaves the caller's
  // struct as it was.
  return in.ok() && checkFields(kSyntax, status) && in.publish(status, output);
}

size_t zrtTlsCertificateStatusSize(const ztlscertificatestatusmessage* status) {
  constexpr Syntax kSize{{kErrors, "size-certificate-status"}, ZTLS_ERROR_CERTIFICATE, ZERR_VALUE};
  if (!status || !isValid(status->Response)) {
    return kSize.call.refuse("TLS CertificateStatus fields are invalid").as(0);
  }
  // A valid message takes at least 5 bytes, which leaves 0 free to mean failure.
  return checkFields(kSize, *status) ? kStatusHeadSize + status->Response.Size : 0;
}

bool zrtTlsCertificateStatusEncode(const ztlscertificatestatusmessage* status, void* output,
                                   size_t capacity) {
  constexpr Encoder kEncoder{
      {kErrors, "write-certificate-status"}, ZTLS_ERROR_CERTIFICATE, "TLS CertificateStatus"};
  size_t size = zrtTlsCertificateStatusSize(status);
  if (!size) return false;
  // The fields are copied before any byte moves, so they are still intact if the struct itself
  // lies in the output.
  auto write = [copy = *status](ByteWriter& out) {
    out.u8(copy.Type);
    out.putPrefixed<3>(copy.Response);
  };
  return kEncoder.encodeAround(status->Response, output, capacity, size, write);
}

bool zrtTlsCompressedCertificateParse(zbytesview body, ztlscompressedcertificate* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-compressed-certificate"}, ZTLS_ERROR_CERTIFICATE};
  if (!kSyntax.checkCall(body, output, "TLS CompressedCertificate input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  in.requireAt(0, body.Size > kCompressedHeadSize && body.Size <= kMax24,
               "TLS CompressedCertificate body is empty, truncated or too long");
  // Braces evaluate their items from left to right, so the reads follow the wire order.
  // Parentheses would not promise that. In 0001 001000 000001 aaaa the vector leaves one byte
  // over, and the fault is placed at offset 5, where the length field starts.
  ztlscompressedcertificate compressed{
      in.u16(), in.u24(), in.finalVector<3>("TLS CompressedCertificate length is invalid")};
  return in.ok() && checkFields(kSyntax, compressed) && in.publish(compressed, output);
}

size_t zrtTlsCompressedCertificateSize(const ztlscompressedcertificate* compressed) {
  constexpr Syntax kSize{
      {kErrors, "size-compressed-certificate"}, ZTLS_ERROR_CERTIFICATE, ZERR_VALUE};
  if (!compressed || !isValid(compressed->Data)) {
    return kSize.call.refuse("TLS CompressedCertificate fields are invalid").as(0);
  }
  return checkFields(kSize, *compressed) ? kCompressedHeadSize + compressed->Data.Size : 0;
}

bool zrtTlsCompressedCertificateEncode(const ztlscompressedcertificate* compressed, void* output,
                                       size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-compressed-certificate"},
                             ZTLS_ERROR_CERTIFICATE,
                             "TLS CompressedCertificate"};
  size_t size = zrtTlsCompressedCertificateSize(compressed);
  if (!size) return false;
  auto write = [copy = *compressed](ByteWriter& out) {
    out.u16(copy.Algorithm);
    out.u24(copy.UncompressedSize);
    out.putPrefixed<3>(copy.Data);
  };
  // The compressed data may already lie in the output: it is moved to offset 8 first, and the head
  // is written in front of it.
  return kEncoder.encodeAround(compressed->Data, output, capacity, size, write);
}
