/*
 * Turns a finished Choice into parts of the reply; the version of its suite settles the form of
 * the certificate entries and of the signature.
 */
#include "zrt/tls/server/reply.h"

namespace zrt::tls {

void writeNameAndProtocol(ByteWriter& out, const Offer& offer, const Choice& choice) {
  const zbytesview protocol = bytesView(choice.protocol);
  // The extension goes out without data, which is all the acknowledgement there is.
  if (offer.hostName.Size) writeExtension(out, ZTLS_EXTENSION_SERVER_NAME);
  if (protocol.Size) writeProtocols(out, {&protocol, 1});
}

void writeHelloFields(ByteWriter& out, const Choice& choice, zbytesview random,
                      zbytesview sessionId) {
  writeServerHelloFields(out, {ZTLS_VERSION_12, random, sessionId, uint16(choice.suite->Cipher)});
}

bool addCertificate(Flight& flight, const Choice& choice, cstr ifTooLarge) {
  auto body = [&](ByteWriter& out) {
    auto entries = beginCertificates(out, choice.suite->Version);
    for (zbytesview certificate : choice.identity->chain()) {
      writeCertificateEntry(out, choice.suite->Version, {certificate});
    }
  };
  return flight.write(ZTLS_HANDSHAKE_CERTIFICATE, body, ifTooLarge);
}

bool Signature::make(const Choice& choice, ByteSpan content) {
  auto sign = [&](size_t* size) {
    return zrtTlsIdentitySign(choice.identity.get(), choice.suite->Version, choice.signature,
                              bytesView(content), bytes_.data(), bytes_.size(), size);
  };
  // Only an external signer has no bound, and must be asked.
  size_t size = choice.identity->sizeBound();
  // A bound above UINT16_MAX marks a signer whose size isn't known: it is called once with an
  // empty buffer to learn the size, then again to sign. Others are called once, with a buffer of
  // their bound.
  if ((size > UINT16_MAX && !sign(&size)) || !bytes_.resize(size) || !sign(&size)) return false;
  // Points into bytes_, so write() needs a make() that succeeded.
  verify_ = {uint16(choice.signature), {bytes_.data(), size}};
  return true;
}

}  // namespace zrt::tls
