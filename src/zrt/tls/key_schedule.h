// The transcript and the key schedules of TLS 1.3 (RFC 8446 section 7) and TLS 1.2 (RFC 5246
// section 5, RFC 7627). The hash is SHA-256 or SHA-384, and nothing here can fail.
#pragma once

#include "zrt/core/view.h"
#include "zrt/crypto/secret.h"
#include "zrt/tls_schedule.h"

namespace zrt::tls {

using crypto::Secret;

// Up to `kCapacity` bytes that wipe themselves.
template <size_t kCapacity>
class SmallSecret {
 public:
  SmallSecret() = default;
  explicit SmallSecret(size_t size) : size_(size) {}  // Zeros.
  explicit SmallSecret(ByteSpan from) : size_(from.size()) {
    std::copy(from.begin(), from.end(), data());
  }

  size_t size() const { return size_; }
  uint8* data() { return bytes_.data(); }
  const uint8* data() const { return bytes_.data(); }
  operator ByteSpan() const { return {data(), size_}; }

  // In constant time.
  [[nodiscard]] bool equals(ByteSpan other) const {
    return other.size() == size_ && crypto::equalSecrets(data(), other.data(), size_);
  }

 private:
  crypto::SecretBytes<kCapacity> bytes_{};
  uint8 size_ = 0;
};

// A hash, a MAC, or a secret of their size.
using Digest = SmallSecret<ZRT_SHA384_SIZE>;

inline zcryptohash hashOf(const ztlscipherinfo& suite) {
  return suite.Hash == ZTLS_HASH_SHA256 ? ZCRYPTO_HASH_SHA256 : ZCRYPTO_HASH_SHA384;
}

class Transcript : public Secret<ztlstranscript> {
 public:
  // Until the hash is known, messages pass without a trace.
  Transcript() : Secret{} {}
  explicit Transcript(zcryptohash hash);
  explicit Transcript(const ztlstranscript& other) : Secret{other} {}

  void add(ByteSpan message);
  Digest digest() const;
  // Before a HelloRetryRequest: replaces the first ClientHello by a message that holds its hash.
  void foldForRetry();
};

// ---- TLS 1.3 ----

Digest hmac(zcryptohash hash, ByteSpan key, ByteSpan data);  // Also HKDF-Extract.
void expandLabel(zcryptohash hash, ByteSpan secret, std::string_view label, ByteSpan context,
                 std::span<uint8> output);
// Expands to the hash's size.
Digest deriveSecret(zcryptohash hash, ByteSpan secret, std::string_view label, ByteSpan context);

// One rung of the schedule: its own secret, and the traffic secret of each side.
struct Stage {
  Digest secret, client, server;

  const Digest& of(ztlsrole role) const { return role == ZTLS_CLIENT ? client : server; }
};

// `psk` is empty in a full handshake.
Stage handshakeStage(zcryptohash hash, ByteSpan psk, ByteSpan shared, ByteSpan transcriptHash);
Stage applicationStage(zcryptohash hash, ByteSpan handshakeSecret, ByteSpan transcriptHash);

Digest finished13(zcryptohash hash, ByteSpan trafficSecret, ByteSpan transcriptHash);
// `before` holds what precedes the hello: nothing, or all up to a HelloRetryRequest.
Digest resumptionBinder(ByteSpan psk, Transcript before, ByteSpan helloUpToBinders);
Digest ticketSecret(zcryptohash hash, ByteSpan resumptionSecret, ByteSpan nonce);

// One direction's record key, and in TLS 1.3 the secret that it and its successors come from.
struct TrafficKey : Secret<ztlsrecordkey> {
  TrafficKey() : Secret{} {}  // Protects nothing.
  TrafficKey(const ztlscipherinfo& suite, ByteSpan trafficSecret);
  TrafficKey(const ztlscipherinfo& suite, const ztls12keymaterial& material, ztlsrole writer);

  // The key after a KeyUpdate.
  TrafficKey next() const;

  Digest secret;
};

// ---- TLS 1.2 ----

void prf(zcryptohash hash, ByteSpan secret, std::string_view label, ByteSpan seed,
         std::span<uint8> output);
void deriveKeys12(const ztlscipherinfo& suite, ByteSpan premaster, ByteSpan sessionHash,
                  ByteSpan clientRandom, ByteSpan serverRandom, ztls12keymaterial* material);

constexpr size_t kFinished12Size = 12;
Digest finished12(zcryptohash hash, ByteSpan masterSecret, ztlsrole sender,
                  ByteSpan transcriptHash);

}  // namespace zrt::tls
