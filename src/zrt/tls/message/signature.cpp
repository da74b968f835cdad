// The messages in which a peer signs: CertificateVerify, and the key exchange of TLS 1.2.
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

// The curve type that announces a group by its number. The parser refuses every other type.
constexpr uint8 kNamedCurve = 3;

}  // namespace

// Serves as the whole CertificateVerify body and also as the tail of a TLS 1.2 ServerKeyExchange.
void writeSignature(ByteWriter& out, const ztlscertificateverify& verify) {
  out.u16(verify.Scheme);
  out.putPrefixed<2>(verify.Signature);
}

// Takes 1 + 2 + 1 bytes ahead of the key, so a key of 65 bytes makes 69. The one-byte length
// limits the key to 255, which the size function checks beforehand.
void writeKeyExchangeParameters(ByteWriter& out, uint16 group, zbytesview publicKey) {
  out.u8(kNamedCurve);
  out.u16(group);
  out.putPrefixed<1>(publicKey);
}

// Builds the bytes that a TLS 1.3 signature covers, which are not themselves a message: 64 spaces,
// a context string, a zero byte and the transcript hash. Both strings have 33 characters, so the
// length does not depend on the signer.
void writeSignedContent(ByteWriter& out, ztlsrole signer, zbytesview transcriptHash) {
  for (int i = 0; i < 64; ++i) out.put(' ');
  out.put(std::string_view(signer == ZTLS_SERVER ? "TLS 1.3, server CertificateVerify"
                                                 : "TLS 1.3, client CertificateVerify"));
  out.u8(0);
  out.put(transcriptHash);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// Reads the scheme as a bare number, without asking whether it is supported or fits the key. The
// signature is a view into the body.
bool zrtTlsCertificateVerifyParse(zbytesview body, ztlscertificateverify* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-certificate-verify"}, ZTLS_ERROR_VERIFY};
  if (!kSyntax.checkCall(body, output, "TLS CertificateVerify input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  in.requireSize(4, "TLS CertificateVerify body is truncated");
  // The braces matter: they guarantee evaluation from left to right, so the scheme is read before
  // the signature. Arguments in parentheses would have no such order.
  ztlscertificateverify verify{in.u16(), in.vector<2>()};
  // Refuses an empty signature as well as bytes left over after it.
  in.require(verify.Signature.Size && in.empty(),
             "TLS CertificateVerify signature length is inconsistent");
  return in.publish(verify, output);
}

size_t zrtTlsCertificateVerifySize(const ztlscertificateverify* verify) {
  constexpr Syntax kSize{{kErrors, "size-certificate-verify"}, ZTLS_ERROR_VERIFY, ZERR_VALUE};
  if (!verify || !isFilled(verify->Signature, kMax16)) {
    return kSize.fail("TLS CertificateVerify signature is not encodable").as(0);
  }
  return measure([&](ByteWriter& out) { writeSignature(out, *verify); });
}

bool zrtTlsCertificateVerifyEncode(const ztlscertificateverify* verify, void* output,
                                   size_t capacity) {
  constexpr Encoder kEncoder{
      {kErrors, "write-certificate-verify"}, ZTLS_ERROR_VERIFY, "TLS CertificateVerify"};
  size_t size = zrtTlsCertificateVerifySize(verify);
  // The size check has refused a null verify by the time the capture dereferences it.
  return size &&
         kEncoder.encodeAround(verify->Signature, output, capacity, size,
                               [copy = *verify](ByteWriter& out) { writeSignature(out, copy); });
}

size_t zrtTls13CertificateVerifyContentSize(ztlsrole signer, size_t hashSize) {
  // These are the output sizes of SHA-256 and SHA-384. With 32 the content takes 64 + 33 + 1 + 32
  // = 130 bytes; the prefix constant has to match what writeSignedContent puts before the hash.
  if ((signer == ZTLS_CLIENT || signer == ZTLS_SERVER) && (hashSize == 32 || hashSize == 48)) {
    return kSignedContentPrefixSize + hashSize;
  }
  Call{kErrors, "size-tls13-certificate-verify-content"}.refuse(
      "TLS 1.3 CertificateVerify signer or transcript hash size is invalid");
  return 0;
}

bool zrtTls13CertificateVerifyContentEncode(ztlsrole signer, zbytesview hash, void* output,
                                            size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-tls13-certificate-verify-content"},
                             ZTLS_ERROR_VERIFY,
                             "TLS 1.3 CertificateVerify"};
  size_t size = zrtTls13CertificateVerifyContentSize(signer, hash.Size);
  // Skipped when the size is zero, so that the refusal already recorded is not replaced by this
  // one. The zero then goes on to encodeAround.
  if (size && (!hash.Data || !output)) {
    return kEncoder.call.refuse("TLS 1.3 CertificateVerify transcript or output is invalid");
  }
  return kEncoder.encodeAround(hash, output, capacity, size,
                               [&](ByteWriter& out) { writeSignedContent(out, signer, hash); });
}

bool zrtTls12ServerKeyExchangeParse(zbytesview body, ztls12serverkeyexchange* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-tls12-server-key-exchange"}, ZTLS_ERROR_HANDSHAKE};
  if (!kSyntax.checkCall(body, output, "TLS 1.2 ServerKeyExchange input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  ztls12serverkeyexchange exchange;
  // The shortest body is 1 (curve type) + 2 (group) + 1 (key length) + 1 (key) + 2 (scheme) + 2
  // (signature length) + 1 (signature) = 10.
  in.require(in.u8() == kNamedCurve && body.Size >= 10,
             "TLS 1.2 ServerKeyExchange lacks named-curve parameters");
  exchange.Group = in.u16();
  exchange.PublicKey =
      in.filledVector<1>("TLS 1.2 ServerKeyExchange public key is empty or truncated");
  // Everything from the curve type to the end of the key, which is the part of this message that
  // the signature covers. It has to be taken now, while the offset still stands right after the
  // key: at 69 for a key of 65 bytes.
  exchange.Parameters = {body.Data, in.offset()};
  // From here on a failure concerns the signature and is reported as a verify error.
  in.blame(ZTLS_ERROR_VERIFY);
  in.requireMore(5, "TLS 1.2 ServerKeyExchange signature is truncated");
  // The rest has the layout of a CertificateVerify body. Testing ok() first keeps that parser from
  // running on, and reporting about, a body that has already failed.
  return in.ok() && zrtTlsCertificateVerifyParse(in.takeRest(), &exchange.Verify) &&
         in.publish(exchange, output);
}

size_t zrtTls12ServerKeyExchangeSize(uint16 group, zbytesview key,
                                     const ztlscertificateverify* verify) {
  constexpr Syntax kSize{
      {kErrors, "size-tls12-server-key-exchange"}, ZTLS_ERROR_HANDSHAKE, ZERR_VALUE};
  // Unusable pointers are refused as bad arguments, while the lengths below are refused as bad
  // values.
  if (!verify || !isValid(key) || !isValid(verify->Signature)) {
    return kSize.call.refuse("TLS 1.2 ServerKeyExchange fields are invalid").as(0);
  }
  if (!isFilled(key, kMax8) || !isFilled(verify->Signature, kMax16)) {
    return kSize.fail("TLS 1.2 ServerKeyExchange key or signature is not encodable").as(0);
  }
  // The signature was checked above, so the second term cannot be the zero of a refusal, which
  // would make the sum too small. A key of 65 bytes and a signature of 256 give 69 + 260 = 329.
  return measure([&](ByteWriter& out) { writeKeyExchangeParameters(out, group, key); }) +
         zrtTlsCertificateVerifySize(verify);
}

bool zrtTls12ServerKeyExchangeEncode(uint16 group, zbytesview key,
                                     const ztlscertificateverify* verify, void* output,
                                     size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-tls12-server-key-exchange"},
                             ZTLS_ERROR_HANDSHAKE,
                             "TLS 1.2 ServerKeyExchange"};
  size_t size = zrtTls12ServerKeyExchangeSize(group, key, verify);
  if (!size) return false;
  // The group and key are parameters and can be captured by reference. The struct behind verify
  // belongs to the caller, so it is copied.
  auto write = [&, copy = *verify](ByteWriter& out) {
    writeKeyExchangeParameters(out, group, key);
    writeSignature(out, copy);
  };
  return kEncoder.encode(output, capacity, size, {key, verify->Signature}, write);
}

bool zrtTls12ClientKeyExchangeParse(zbytesview body, zbytesview* key) {
  constexpr Syntax kSyntax{{kErrors, "parse-tls12-client-key-exchange"}, ZTLS_ERROR_HANDSHAKE};
  if (!kSyntax.checkCall(body, key, "TLS 1.2 ClientKeyExchange input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  // A length byte and at least one more. Together with finalVector this rules out an empty key: in
  // a body of two bytes, a length of 0 would leave one byte over.
  in.requireMore(2, "TLS 1.2 ClientKeyExchange public key is empty or truncated");
  zbytesview read =
      in.finalVector<1>("TLS 1.2 ClientKeyExchange public-key length is inconsistent");
  return in.publish(read, key);
}

size_t zrtTls12ClientKeyExchangeSize(zbytesview key) {
  constexpr Syntax kSize{
      {kErrors, "size-tls12-client-key-exchange"}, ZTLS_ERROR_HANDSHAKE, ZERR_VALUE};
  // One length byte and the key, so a key of 32 bytes takes 33.
  if (isFilled(key, kMax8)) return 1 + key.Size;
  return kSize.fail("TLS 1.2 ClientKeyExchange public key is not encodable").as(0);
}

bool zrtTls12ClientKeyExchangeEncode(zbytesview key, void* output, size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-tls12-client-key-exchange"},
                             ZTLS_ERROR_HANDSHAKE,
                             "TLS 1.2 ClientKeyExchange"};
  // A key that does not fit gives a size of zero, which is passed on without a test here, so
  // encodeAround has to refuse it.
  return kEncoder.encodeAround(key, output, capacity, zrtTls12ClientKeyExchangeSize(key),
                               [&](ByteWriter& out) { out.putPrefixed<1>(key); });
}
