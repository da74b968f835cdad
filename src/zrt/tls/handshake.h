// What a session needs only during its handshake, and the steps that are the same for both roles.
// "Own" and "peer" follow from the session's role.
//
// Every message joins the transcript: a flight adds those that are sent, and each handler the one
// that it has received.
#pragma once

#include "zrt/tls/flight.h"
#include "zrt/tls/key_schedule.h"
#include "zrt/tls/order.h"
#include "zrt/tls/registry.h"
#include "zrt/tls/sources.h"

namespace zrt::tls {

using Random = std::array<uint8, ZTLS_RANDOM_SIZE>;

// Ends the random of a server that could have spoken TLS 1.3 (RFC 8446 section 4.1.3).
constexpr uint8 kDowngradeMark[] = {'D', 'O', 'W', 'N', 'G', 'R', 'D', 1};

using SharedSecret = SmallSecret<kMaxSharedSecretSize>;

// An ephemeral key pair, good for one agreement.
class KeyShare {
 public:
  // The group must be available.
  [[nodiscard]] bool generate(uint16 group, Sources& sources);
  uint16 group() const { return group_->Group; }
  zbytesview publicKey() const { return {public_, group_->PublicSize}; }
  // Wipes the private key.
  [[nodiscard]] bool agree(zbytesview peerKey, SharedSecret* shared);

 private:
  using PrivateKey = SmallSecret<kMaxPrivateKeySize>;

  const ztlsgroupinfo* group_ = nullptr;
  PrivateKey private_;
  uint8 public_[kMaxPublicKeySize];
};

class Handshake {
 public:
  virtual ~Handshake() = default;

  // The step of TLS 1.2 at which the read key of `deriveKeys12` comes into use.
  [[nodiscard]] bool onChangeCipherSpec(const Message& message);

 protected:
  explicit Handshake(Session& session) : session_(session) {}

  // Settles the version and the suite, and starts the transcript unless a retry has done that.
  void useSuite(const ztlscipherinfo& suite);
  zcryptohash hash() const { return transcript_.Hash; }

  // ---- TLS 1.3 ----

  // With the transcript up to the ServerHello. `psk` is empty in a full handshake.
  void deriveHandshakeSecrets(ByteSpan psk, ByteSpan shared);
  // With the transcript up to the server's Finished.
  void deriveApplicationSecrets();
  // With the transcript up to the client's Finished.
  Digest resumptionSecret() const;
  TrafficKey ownKey(const Stage& stage) const;
  TrafficKey peerKey(const Stage& stage) const;

  // ---- TLS 1.2 ----

  // With the transcript up to the ClientKeyExchange.
  void deriveKeys12(ByteSpan premaster);

  // ---- Both ----

  // In TLS 1.2 with the ChangeCipherSpec and the change of key that come before it.
  [[nodiscard]] bool addFinished(Flight& flight);
  // Adds the message to the transcript.
  [[nodiscard]] bool verifyFinished(const Message& message);

  Session& session_;
  Transcript transcript_;
  KeyShare share_;
  Random clientRandom_{}, serverRandom_{};
  Stage handshakeStage_, applicationStage_;

 private:
  friend struct Insider;  // Of the tests.

  ztlsrole peerRole() const;
  Digest finishedOf(ztlsrole sender) const;

  Secret<ztls12keymaterial> keys12_{};
};

}  // namespace zrt::tls
