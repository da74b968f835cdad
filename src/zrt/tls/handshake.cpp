/*
 * Carries out the steps that client and server handshakes share: key agreement, key derivation and
 * the Finished messages. Secrets are drawn from the transcript's digest at the moment of the call,
 * so the order of calls decides the result: the handshake stage comes before the application
 * stage, and a Finished is computed before it joins the transcript itself. TLS 1.2 takes its
 * Finished and record keys from keys12_, TLS 1.3 from the stages.
 */
#include "zrt/tls/handshake.h"

#include "zrt/tls/session.h"

namespace zrt::tls {
namespace {

// By the version and the sender.
constexpr Refusal kWrongFinished[2][2] = {
    {{"process-tls12-client-finished", "TLS 1.2 client Finished verification failed",
      ZTLS_ERROR_VERIFY},
     {"process-tls12-server-finished", "TLS 1.2 server Finished verification failed",
      ZTLS_ERROR_VERIFY}},
    {{"process-client-finished", "TLS client Finished verification failed", ZTLS_ERROR_VERIFY},
     {"process-server-finished", "TLS server Finished verification failed", ZTLS_ERROR_VERIFY}}};

}  // namespace

bool KeyShare::generate(uint16 group, Sources& sources) {
  group_ = zrtTlsGroupInfo(group);
  private_ = PrivateKey(group_->PrivateSize);
  return sources.keyPair(*group_, private_.data(), public_);
}

bool KeyShare::agree(zbytesview peerKey, SharedSecret* shared) {
  // Moving the key out leaves the member empty even if the derivation fails, so one pair cannot
  // serve two agreements.
  const PrivateKey key = std::exchange(private_, {});
  *shared = SharedSecret(group_->SharedSize);
  return zrtTlsKeyShareDerive(group(), bytesView(key), peerKey, shared->data(), shared->size());
}

void Handshake::useSuite(const ztlscipherinfo& suite) {
  session_.setSuite(suite);
  // After a retry the transcript already holds messages, and a fresh one would lose them.
  if (!transcript_.Ready) transcript_ = Transcript(hashOf(suite));
}

ztlsrole Handshake::peerRole() const {
  return session_.role() == ZTLS_CLIENT ? ZTLS_SERVER : ZTLS_CLIENT;
}

void Handshake::deriveHandshakeSecrets(ByteSpan psk, ByteSpan shared) {
  handshakeStage_ = handshakeStage(hash(), psk, shared, transcript_.digest());
}

void Handshake::deriveApplicationSecrets() {
  applicationStage_ = applicationStage(hash(), handshakeStage_.secret, transcript_.digest());
}

Digest Handshake::resumptionSecret() const {
  return deriveSecret(hash(), applicationStage_.secret, "res master", transcript_.digest());
}

TrafficKey Handshake::ownKey(const Stage& stage) const {
  return {*session_.suite(), stage.of(session_.role())};
}

TrafficKey Handshake::peerKey(const Stage& stage) const {
  return {*session_.suite(), stage.of(peerRole())};
}

void Handshake::deriveKeys12(ByteSpan premaster) {
  tls::deriveKeys12(*session_.suite(), premaster, transcript_.digest(), clientRandom_,
                    serverRandom_, &keys12_);
}

bool Handshake::onChangeCipherSpec(const Message&) {
  session_.setReadKey({*session_.suite(), keys12_, peerRole()});
  return true;
}

Digest Handshake::finishedOf(ztlsrole sender) const {
  if (session_.version() == ZTLS_VERSION_12) {
    return finished12(hash(), keys12_.MasterSecret, sender, transcript_.digest());
  }
  return finished13(hash(), handshakeStage_.of(sender), transcript_.digest());
}

bool Handshake::addFinished(Flight& flight) {
  // The ChangeCipherSpec still goes out without the new key; the Finished after it is the first
  // message sealed under that key.
  if (session_.version() == ZTLS_VERSION_12 &&
      !(flight.addChangeCipherSpec() &&
        flight.changeKey({*session_.suite(), keys12_, session_.role()}))) {
    return false;
  }
  // Covers what this flight has added so far, since messages join the transcript when they are
  // added and not when they are sent.
  const Digest verifyData = finishedOf(session_.role());
  return flight.add(ZTLS_HANDSHAKE_FINISHED, verifyData.size(), copying(verifyData),
                    "TLS Finished exceeds the configured handshake limit");
}

bool Handshake::verifyFinished(const Message& message) {
  if (!finishedOf(peerRole()).equals(asSpan(message.body))) {
    return kWrongFinished[session_.version() == ZTLS_VERSION_13][peerRole() == ZTLS_SERVER].raise();
  }
  // Joins only after the check, which covers just the messages before this one.
  transcript_.add(message.encoded);
  return true;
}

}  // namespace zrt::tls
