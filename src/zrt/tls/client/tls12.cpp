// The client's side of TLS 1.2. What stands in braces is encrypted.
//
//   ClientHello                     ──▶
//                                   ◀──  ServerHello Certificate ServerKeyExchange
//                                          CertificateRequest? ServerHelloDone
//   Certificate? ClientKeyExchange
//     ChangeCipherSpec {Finished}   ──▶
//                                   ◀──  ChangeCipherSpec {Finished}
#include "zrt/tls/client/handshake.h"

namespace zrt::tls {

// The server's key is used only after its signature was checked with the certificate's key, so the
// chain must have been read before this message.
bool ClientHandshake::onServerKeyExchange(const Message& message) {
  constexpr Refusal kNotOffered{"process-tls12-server-key-exchange",
                                "TLS 1.2 server selected an unoffered or oversized key exchange",
                                ZTLS_ERROR_KEY_EXCHANGE};
  ztls12serverkeyexchange exchange;
  if (!zrtTls12ServerKeyExchangeParse(message.body, &exchange)) return false;
  const auto scheme = ztlssignature(exchange.Verify.Scheme);
  // The order matters: findSignature() is dereferenced only for a scheme that was offered. The
  // last test refuses a scheme whose kind of key doesn't go with the suite.
  if (!offer_.hasGroup(exchange.Group) || !offer_.hasScheme(scheme) ||
      !zrtTlsCipherCompatible(ZTLS_VERSION_12, session_.suite()->Cipher,
                              findSignature(scheme)->Identity)) {
    return kNotOffered.raise();
  }
  if (!zrtTls12ServerKeyExchangeVerify(scheme, bytesView(clientRandom_), bytesView(serverRandom_),
                                       exchange.Parameters, exchange.Verify.Signature,
                                       &client_.chain_.publicKey())) {
    return false;
  }
  transcript_.add(message.encoded);
  // The key pair is made only now because the group is the server's choice. onServerHelloDone()
  // sends its public half.
  return share_.generate(exchange.Group, session_.sources()) &&
         share_.agree(exchange.PublicKey, &premaster_);
}

bool ClientHandshake::onCertificateRequest12(const Message& message) {
  ztls12certificaterequest request;
  if (!zrtTls12CertificateRequestParse(message.body, &request)) return false;
  // Only noted here, as the answer has its place at the head of the client's flight.
  certificateRequested_ = true;
  transcript_.add(message.encoded);
  return true;
}

bool ClientHandshake::onServerHelloDone(const Message& message) {
  if (message.body.Size) return kNoServerHelloDone.raise();
  transcript_.add(message.encoded);
  Flight flight(session_, transcript_, "queue-tls12-client-flight");
  auto writeKey = [&](ByteWriter& out) { out.putPrefixed<1>(share_.publicKey()); };
  if (!declineCertificateRequest(flight) ||
      !flight.write(ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE, writeKey)) {
    return false;
  }
  // Must follow ClientKeyExchange, since the extended master secret covers the transcript up to
  // that message (RFC 7627). The exchange leaves an empty value behind, so the premaster secret
  // isn't kept past its one use.
  deriveKeys12(std::exchange(premaster_, {}));
  return addFinished(flight) &&
         flight.send("TLS send limit cannot hold the mandatory TLS 1.2 client flight");
}

}  // namespace zrt::tls
