// The server's side of TLS 1.3. What stands in braces is under the handshake keys.
//
//   ClientHello    ──▶
//                  ◀──  HelloRetryRequest      if the client sent no key that we can use
//   ClientHello    ──▶
//                  ◀──  ServerHello {EncryptedExtensions Certificate CertificateVerify Finished}
//   {Finished}     ──▶                                    └─ not when resuming ─────┘
#include "zrt/tls/server/handshake.h"
#include "zrt/tls/server/reply.h"

namespace zrt::tls {
namespace {

constexpr Call kBuild{kErrors, "build-server-flight"};
constexpr cstr kNoRoom = "TLS send limit cannot hold the mandatory server flight";

// On the wire this is a ServerHello, which a fixed random marks as a request to retry. Its
// key_share holds no key but just the group that the client should use.
bool addRetryRequest(Flight& flight, const Offer& offer, const Choice& choice) {
  auto body = [&](ByteWriter& out) {
    writeHelloFields(out, choice, retryRandom(), offer.hello.SessionId);
    auto extensions = out.prefixed<2>();
    writeNumberExtension(out, ZTLS_EXTENSION_SUPPORTED_VERSIONS, ZTLS_VERSION_13);
    writeNumberExtension(out, ZTLS_EXTENSION_KEY_SHARE, choice.exchange.Share.Group);
  };
  return flight.write(ZTLS_HANDSHAKE_SERVER_HELLO, body,
                      "TLS HelloRetryRequest exceeds the configured handshake limit");
}

// A client that sends a session id wants the handshake to pass for a resumed one of TLS 1.2, which
// takes a ChangeCipherSpec after our first message (RFC 8446 appendix D.4).
bool addDisguise(Flight& flight, const Offer& offer) {
  return offer.hello.SessionId.Size == 0 || flight.addChangeCipherSpec();
}

// TLS 1.3 requires this message even when neither a name nor a protocol has to be confirmed, and
// its list is then empty.
bool addEncryptedExtensions(Flight& flight, const Offer& offer, const Choice& choice) {
  auto body = [&](ByteWriter& out) {
    auto extensions = out.prefixed<2>();
    writeNameAndProtocol(out, offer, choice);
  };
  return flight.write(ZTLS_HANDSHAKE_ENCRYPTED_EXTENSIONS, body,
                      "TLS EncryptedExtensions exceeds the configured handshake limit");
}

}  // namespace

bool ServerHandshake::requestRetry(const Offer& offer, const Choice& choice) {
  // The hash is known only now that a suite is chosen. RFC 8446 has the first hello replaced by a
  // message that holds its hash, so with SHA-256 it counts as 4 + 32 = 36 bytes from here on.
  transcript_ = Transcript(hashOf(*choice.suite));
  transcript_.add(offer.encoded);
  transcript_.foldForRetry();

  Flight flight(session_, transcript_, "build-hello-retry-request");
  if (!addRetryRequest(flight, offer, choice) || !addDisguise(flight, offer)) return false;
  // Saved after the request was written, so that the copy of the transcript includes it. Later,
  // reply13() also sees from retry_ that the ChangeCipherSpec has been sent already.
  retry_ = {choice.suite, choice.exchange.Share.Group, transcript_};
  return flight.send(kNoRoom);
}

bool ServerHandshake::reply13(const Offer& offer, const Choice& choice) {
  SharedSecret shared;
  // Our share is made in the group of the client's share, as the two could not be combined
  // otherwise.
  if (!session_.sources().random(serverRandom_) ||
      !share_.generate(choice.exchange.Share.Group, session_.sources()) ||
      !share_.agree(choice.exchange.Share.Key, &shared)) {
    return kBuild.wrap(ZTLS_ERROR_HANDSHAKE, "TLS server random or key-share operation failed");
  }

  Flight flight(session_, transcript_, kBuild.operation);
  // The ChangeCipherSpec goes behind our first message alone, which after a retry was the retry
  // request.
  if (!addServerHello13(flight, offer, choice) || (!retry_ && !addDisguise(flight, offer)))
    return false;

  // Comes after the ServerHello because the handshake secrets cover the transcript up to there.
  // The ServerHello itself goes out unencrypted, and the key changes right behind it.
  deriveHandshakeSecrets(choice.psk, shared);
  if (!flight.changeKey(ownKey(handshakeStage_)) ||
      !addEncryptedExtensions(flight, offer, choice) ||
      (!choice.resumes() && !addProof13(flight, choice)) || !addFinished(flight)) {
    return false;
  }

  // These secrets cover the transcript up to our Finished and not the client's, so they can be
  // derived before the client answers.
  deriveApplicationSecrets();
  // From here the two directions differ: we read the client's Finished under the handshake key,
  // while what we write next is already under the application key. onFinished13() brings reading
  // up to the same stage.
  session_.setReadKey(peerKey(handshakeStage_));
  return flight.changeKey(ownKey(applicationStage_)) && flight.send(kNoRoom);
}

bool ServerHandshake::addServerHello13(Flight& flight, const Offer& offer, const Choice& choice) {
  auto body = [&](ByteWriter& out) {
    writeHelloFields(out, choice, bytesView(serverRandom_), offer.hello.SessionId);
    auto extensions = out.prefixed<2>();
    writeNumberExtension(out, ZTLS_EXTENSION_SUPPORTED_VERSIONS, ZTLS_VERSION_13);
    writeServerKeyShare(out, {share_.group(), share_.publicKey()});
    // Tells the client which of its tickets was taken, counted from 0.
    if (choice.resumes()) writeNumberExtension(out, ZTLS_EXTENSION_PRE_SHARED_KEY, choice.pskIndex);
  };
  return flight.write(ZTLS_HANDSHAKE_SERVER_HELLO, body,
                      "TLS ServerHello exceeds the configured handshake limit");
}

// Left out when resuming, where the shared key from the earlier session stands for the proof.
bool ServerHandshake::addProof13(Flight& flight, const Choice& choice) {
  if (!addCertificate(flight, choice, "TLS Certificate exceeds the configured handshake limit"))
    return false;
  uint8 room[kMaxSignedContentSize];
  ByteWriter content(room);
  // The digest is taken after addCertificate(), since the signature has to cover the certificate
  // too.
  writeSignedContent(content, ZTLS_SERVER, bytesView(transcript_.digest()));
  Signature signature;
  auto body = [&](ByteWriter& out) { signature.write(out); };
  return signature.make(choice, content.written()) &&
         flight.write(ZTLS_HANDSHAKE_CERTIFICATE_VERIFY, body,
                      "TLS CertificateVerify exceeds the configured handshake limit");
}

bool ServerHandshake::onFinished13(const Message& message) {
  // A Finished is as long as the suite's hash, so 32 bytes with SHA-256 and 48 with SHA-384.
  if (message.body.Size != session_.suite()->HashSize) return kNoFinished13.raise();
  if (!verifyFinished(message)) return false;
  // Has to wait for the client's Finished, which the resumption secret covers.
  server_.resumptionSecret_ = resumptionSecret();
  // The client changes to its application key right behind its Finished, so the next record would
  // not open under the old one.
  session_.setReadKey(peerKey(applicationStage_));
  return true;
}

}  // namespace zrt::tls
