// The client's side of TLS 1.3. What stands in braces is under the handshake keys.
//
//   ClientHello              ──▶
//                            ◀──  HelloRetryRequest     if the server wants a key of another group
//   ClientHello              ──▶
//                            ◀──  ServerHello {EncryptedExtensions
//                                   CertificateRequest? Certificate CertificateVerify  unless
//                                   resumed Finished}
//   {Certificate? Finished}  ──▶
#include "zrt/tls/client/handshake.h"

namespace zrt::tls {

bool ClientHandshake::retry(const Message& request, const Answer& answer) {
  // The server's choice of suite settles the hash, so the transcript starts anew and takes in the
  // first hello again.
  transcript_ = Transcript(hashOf(*answer.suite));
  transcript_.add(hello_);
  // RFC 8446 section 4.4.1 puts a hash of the first hello in its place. So the fold must come
  // after that hello and before the request, which is added whole.
  transcript_.foldForRetry();
  transcript_.add(request.encoded);
  offer_.retrySuite = answer.suite;
  // A ticket is tied to a hash. One that doesn't go with the chosen suite must be dropped before
  // the second hello is written.
  if (!offer_.hasTicketFor(*answer.suite)) offer_.ticket = nullptr;
  return sendHello(answer.share.Group, answer.cookie);
}

bool ClientHandshake::enterTls13(const Answer& answer) {
  SharedSecret shared;
  if (!share_.agree(answer.share.Key, &shared)) return false;
  // The ticket's secret is mixed with the fresh shared one, so a resumed connection doesn't rest
  // on the ticket alone. Without resumption the first input is empty.
  deriveHandshakeSecrets(answer.resumes ? asSpan(offer_.ticket->Secret) : ByteSpan{}, shared);
  // From here on both directions are encrypted: the server's next message is already under its
  // handshake key.
  session_.setReadKey(peerKey(handshakeStage_));
  session_.setWriteKey(ownKey(handshakeStage_));
  client_.resumed_ = answer.resumes;
  return true;
}

bool ClientHandshake::onEncryptedExtensions(const Message& message) {
  zbytesview extensions;
  // Whether the server took the ticket was settled in enterTls13(), and the check of the
  // extensions is told so.
  Answer answer{.resumes = client_.resumed_};
  if (!zrtTlsEncryptedExtensionsParse(message.body, &extensions) ||
      !checkEncryptedExtensions(offer_, extensions, &answer)) {
    return false;
  }
  session_.setProtocol(asSpan(answer.protocol));
  transcript_.add(message.encoded);
  return true;
}

bool ClientHandshake::onCertificateRequest13(const Message& message) {
  constexpr Refusal kHasContext{"process-certificate-request",
                                "TLS server CertificateRequest context is not empty",
                                ZTLS_ERROR_CERTIFICATE};
  ztls13certificaterequest request;
  if (!zrtTls13CertificateRequestParse(message.body, &request)) return false;
  // A context is for requests after the handshake; within it RFC 8446 wants an empty one.
  if (request.RequestContext.Size) return kHasContext.raise();
  certificateRequested_ = true;
  transcript_.add(message.encoded);
  return true;
}

bool ClientHandshake::onCertificateVerify(const Message& message) {
  constexpr Refusal kNotOffered{"process-server-certificate-verify",
                                "TLS server used a signature scheme that was not offered",
                                ZTLS_ERROR_VERIFY};
  ztlscertificateverify verify;
  if (!zrtTlsCertificateVerifyParse(message.body, &verify)) return false;
  if (!offer_.hasScheme(verify.Scheme)) return kNotOffered.raise();
  // The signature covers the transcript up to Certificate, so this message is added only after the
  // check.
  if (!zrtTls13CertificateVerifySignature(ZTLS_SERVER, ztlssignature(verify.Scheme),
                                          bytesView(transcript_.digest()), verify.Signature,
                                          &client_.chain_.publicKey())) {
    return false;
  }
  transcript_.add(message.encoded);
  return true;
}

bool ClientHandshake::onFinished13(const Message& message) {
  zbytesview verifyData;
  if (!zrtTlsFinishedParse(message.body, session_.suite()->HashSize, &verifyData) ||
      !verifyFinished(message)) {
    return false;
  }
  // The application secrets cover the transcript up to the server's Finished, so they must be
  // derived before the flight adds the client's own messages.
  deriveApplicationSecrets();
  Flight flight(session_, transcript_, "process-server-finished");
  if (!declineCertificateRequest(flight) || !addFinished(flight)) return false;
  // The resumption secret also covers the client's Finished and so has to wait for addFinished().
  client_.resumptionSecret_ = resumptionSecret();
  // The server's next record is under its application key. The client's Finished still belongs
  // under the handshake key, so the write key changes behind it in the flight.
  session_.setReadKey(peerKey(applicationStage_));
  return flight.changeKey(ownKey(applicationStage_)) &&
         flight.send("TLS send limit cannot hold the mandatory client Finished");
}

}  // namespace zrt::tls
