// The server's side of TLS 1.2, which has only the full handshake. Braces mean the new keys.
//
//   ClientHello                                     ──▶
//           ◀──  ServerHello Certificate ServerKeyExchange ServerHelloDone
//   ClientKeyExchange ChangeCipherSpec {Finished}   ──▶
//           ◀──  ChangeCipherSpec {Finished}
#include "zrt/tls/policy.h"
#include "zrt/tls/server/handshake.h"
#include "zrt/tls/server/reply.h"

namespace zrt::tls {
namespace {

constexpr Call kBuild{kErrors, "build-tls12-server-flight"};

// A client has two ways to ask whether we know of RFC 5746.
bool asksForRenegotiationInfo(const Offer& offer) {
  // TLS_EMPTY_RENEGOTIATION_INFO_SCSV, a suite that is never chosen. It lets a client ask without
  // sending an extension.
  constexpr uint16 kSignallingSuite = 0x00FF;
  return offer.renegotiationInfo || offers(offer.hello.CipherSuites, kSignallingSuite);
}

bool addServerHello12(Flight& flight, const Offer& offer, const Choice& choice, ByteSpan random) {
  auto body = [&](ByteWriter& out) {
    // The empty session id tells the client that this session can't be resumed by id.
    writeHelloFields(out, choice, bytesView(random), {});
    auto extensions = out.prefixed<2>();
    writeExtension(out, ZTLS_EXTENSION_EXTENDED_MASTER_SECRET);
    if (asksForRenegotiationInfo(offer)) writeRenegotiationInfo(out);
    writeNameAndProtocol(out, offer, choice);
  };
  return flight.write(ZTLS_HANDSHAKE_SERVER_HELLO, body,
                      "TLS 1.2 ServerHello exceeds the handshake limit");
}

}  // namespace

bool ServerHandshake::reply12(const Offer& offer, const Choice& choice) {
  // Anything behind its length would be from an earlier handshake, which a third party has had.
  if (offer.renegotiationInfo && offer.renegotiationInfo->Size != 1) {
    return kBuild.failPeer(ZTLS_ERROR_EXTENSION, "TLS initial renegotiation_info is not empty");
  }
  // Kept because the signature in ServerKeyExchange covers the randoms of both sides.
  std::copy_n(offer.hello.Random.Data, clientRandom_.size(), clientRandom_.data());
  if (!session_.sources().random(serverRandom_) ||
      !share_.generate(choice.exchange.Share.Group, session_.sources()))
    return false;
  // RFC 8446 has a server that could speak TLS 1.3 end its random with this mark when it settles
  // for 1.2. A client that speaks 1.3 too can tell from it that its offer was tampered with. The
  // mark must be in place before the ServerHello is written and the random signed.
  if (contains(versionsOf(session_.policy()), ZTLS_VERSION_13)) {
    std::copy_backward(std::begin(kDowngradeMark), std::end(kDowngradeMark), serverRandom_.end());
  }
  Flight flight(session_, transcript_, kBuild.operation);
  // The messages are added in the order they are sent, and the first failure keeps send() from
  // being reached.
  return addServerHello12(flight, offer, choice, serverRandom_) &&
         addCertificate(flight, choice, "TLS 1.2 Certificate exceeds the handshake limit") &&
         addServerKeyExchange(flight, choice) &&
         flight.add(ZTLS_HANDSHAKE_SERVER_HELLO_DONE, 0, copying({})) &&
         flight.send("TLS send limit cannot hold the mandatory TLS 1.2 server flight");
}

bool ServerHandshake::addServerKeyExchange(Flight& flight, const Choice& choice) {
  // The 4 bytes are the curve type, 2 for the group and 1 for the key's length. With an X25519 key
  // of 32 bytes the content comes to 64 + 4 + 32 = 100 bytes.
  uint8 room[2 * ZTLS_RANDOM_SIZE + 4 + kMaxPublicKeySize];
  ByteWriter content(room);
  content.put(clientRandom_);
  content.put(serverRandom_);
  writeKeyExchangeParameters(content, share_.group(), share_.publicKey());
  Signature signature;
  auto body = [&](ByteWriter& out) {
    // The same call as for the signed content above. The client checks the signature against what
    // stands in the message, so the two must match to the byte.
    writeKeyExchangeParameters(out, share_.group(), share_.publicKey());
    signature.write(out);
  };
  // The signature has to exist before write() runs the body, which copies it out.
  return signature.make(choice, content.written()) &&
         flight.write(ZTLS_HANDSHAKE_SERVER_KEY_EXCHANGE, body,
                      "TLS 1.2 ServerKeyExchange exceeds the handshake limit");
}

// The message enters the transcript before the keys are derived, because the extended master
// secret covers the handshake up to and including ClientKeyExchange. A key that can't be parsed or
// agreed on leaves the transcript as it was.
bool ServerHandshake::onClientKeyExchange(const Message& message) {
  zbytesview peerKey;
  SharedSecret premaster;
  if (!zrtTls12ClientKeyExchangeParse(message.body, &peerKey) || !share_.agree(peerKey, &premaster))
    return false;
  transcript_.add(message.encoded);
  deriveKeys12(premaster);
  return true;
}

// A wrong Finished from the client ends the chain at once, and no Finished of ours is built in
// answer.
bool ServerHandshake::onFinished12(const Message& message) {
  Flight flight(session_, transcript_, "queue-tls12-server-finished");
  return verifyFinished(message) && addFinished(flight) &&
         flight.send("TLS send limit cannot hold the mandatory TLS 1.2 server Finished");
}

}  // namespace zrt::tls
