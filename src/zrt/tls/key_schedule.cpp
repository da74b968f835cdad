/*
 * Hashes the handshake messages and derives from secrets the record keys, Finished values and PSK
 * binders of TLS 1.3 and TLS 1.2. In TLS 1.3 the early secret leads to the handshake stage and its
 * secret to the application stage; the client and server secrets of a stage then become record
 * keys, which can be stepped on for a KeyUpdate. In TLS 1.2 one function expands the premaster
 * secret to the master secret and that to both sides' keys. No function here reports an error, so
 * callers must pass a supported hash and fitting sizes.
 */
#include "zrt/tls/key_schedule.h"

#include "zrt/core/bytes.h"
#include "zrt/crypto/hmac.h"
#include "zrt/tls/record.h"
#include "zrt/tls/registry.h"

namespace zrt::tls {
namespace {

// The TLS 1.2 structure sets these limits, and the TLS 1.3 keys are derived into buffers of the
// same sizes.
constexpr size_t kMaxKeySize = sizeof(ztls12keymaterial::ClientWriteKey);
constexpr size_t kMaxIvSize = sizeof(ztls12keymaterial::ClientWriteIv);

// Whatever is not SHA-256 is treated as SHA-384, so any other hash has to be turned away before it
// gets here.
bool isShort(zcryptohash hash) { return hash == ZCRYPTO_HASH_SHA256; }
Digest zeros(zcryptohash hash) { return Digest(zrtCryptoHashSize(hash)); }
Region regionOf(ByteSpan data) { return {data.data(), data.size()}; }

// The pieces are authenticated as if joined, without copying them into one buffer.
Digest hmacOf(zcryptohash hash, ByteSpan key, std::initializer_list<Region> pieces) {
  Digest mac = zeros(hash);
  (isShort(hash) ? crypto::Hmac<crypto::Sha256>::of : crypto::Hmac<crypto::Sha384>::of)(
      regionOf(key), pieces, mac.data());
  return mac;
}

// The context is the hash of no messages, a full digest, and not an empty context. The two give
// different secrets.
Digest deriveWithoutMessages(zcryptohash hash, ByteSpan secret, std::string_view label) {
  return deriveSecret(hash, secret, label, Transcript(hash).digest());
}

Digest earlySecret(zcryptohash hash, ByteSpan psk) {
  // Without a PSK the input is a hash's length of zeros. The empty salt needs no such care, since
  // HMAC pads a short key with zeros anyway. The temporary zeros live until `hmac` returns.
  return hmac(hash, {}, psk.empty() ? ByteSpan(zeros(hash)) : psk);
}

Stage nextStage(zcryptohash hash, ByteSpan previous, ByteSpan input, std::string_view clientLabel,
                std::string_view serverLabel, ByteSpan transcriptHash) {
  // The previous secret does not serve as the salt itself but goes through the label "derived"
  // first.
  Digest secret = hmac(hash, deriveWithoutMessages(hash, previous, "derived"), input);
  return {secret, deriveSecret(hash, secret, clientLabel, transcriptHash),
          deriveSecret(hash, secret, serverLabel, transcriptHash)};
}

}  // namespace

Transcript::Transcript(zcryptohash hash) : Secret{{.Hash = hash, .Ready = true}} {
  isShort(hash) ? zrtSha256Init(&State.Sha256) : zrtSha384Init(&State.Sha384);
}

void Transcript::add(ByteSpan message) {
  if (!Ready) return;
  isShort(Hash) ? zrtSha256Update(&State.Sha256, message.data(), message.size())
                : zrtSha384Update(&State.Sha384, message.data(), message.size());
}

// The running state is left as it is, so messages can be added after a digest was taken.
Digest Transcript::digest() const {
  Digest digest = zeros(Hash);
  isShort(Hash) ? zrtSha256Final(&State.Sha256, digest.data())
                : zrtSha384Final(&State.Sha384, digest.data());
  return digest;
}

void Transcript::foldForRetry() {
  const Digest firstHello = digest();
  // A handshake header is a type and a length of three bytes, here 0, 0, 32 for SHA-256. The
  // digest must be taken before the next line resets the state.
  const uint8 header[] = {ZTLS_HANDSHAKE_MESSAGE_HASH, 0, 0, uint8(firstHello.size())};
  *this = Transcript(Hash);
  add(header);
  add(firstHello);
}

Digest hmac(zcryptohash hash, ByteSpan key, ByteSpan data) {
  return hmacOf(hash, key, {regionOf(data)});
}

void expandLabel(zcryptohash hash, ByteSpan secret, std::string_view label, ByteSpan context,
                 std::span<uint8> output) {
  // Two bytes for the output size, then a label and a context of up to 255 bytes, each after its
  // length byte: 514 in all. The label's 255 include the prefix "tls13 ".
  uint8 info[sizeof(uint16) + 2 * (1 + UINT8_MAX)];
  ByteWriter writer(info);
  writer.u16(output.size());
  {
    // The length byte covers prefix and label together, 9 for "key". The block ends before the
    // context is written, so that the context is not counted.
    auto fullLabel = writer.prefixed<1>();
    writer.put("tls13 ");
    writer.put(label);
  }
  writer.putPrefixed<1>(context);
  (isShort(hash) ? zrtHkdfSha256Expand : zrtHkdfSha384Expand)(
      secret.data(), secret.size(), info, writer.size(), output.data(), output.size());
}

Digest deriveSecret(zcryptohash hash, ByteSpan secret, std::string_view label, ByteSpan context) {
  Digest derived = zeros(hash);
  expandLabel(hash, secret, label, context, {derived.data(), derived.size()});
  return derived;
}

Stage handshakeStage(zcryptohash hash, ByteSpan psk, ByteSpan shared, ByteSpan transcriptHash) {
  return nextStage(hash, earlySecret(hash, psk), shared, "c hs traffic", "s hs traffic",
                   transcriptHash);
}

Stage applicationStage(zcryptohash hash, ByteSpan handshakeSecret, ByteSpan transcriptHash) {
  // No new key material enters at this stage, so zeros take the place of the shared secret.
  return nextStage(hash, handshakeSecret, zeros(hash), "c ap traffic", "s ap traffic",
                   transcriptHash);
}

Digest finished13(zcryptohash hash, ByteSpan trafficSecret, ByteSpan transcriptHash) {
  // The context is truly empty here, unlike in `deriveWithoutMessages`.
  return hmac(hash, deriveSecret(hash, trafficSecret, "finished", {}), transcriptHash);
}

// The transcript is passed by value, so the partial hello does not enter the caller's. A binder is
// computed like a Finished value, with the binder key as its secret.
Digest resumptionBinder(ByteSpan psk, Transcript before, ByteSpan helloUpToBinders) {
  const zcryptohash hash = before.Hash;
  before.add(helloUpToBinders);
  return finished13(hash, deriveWithoutMessages(hash, earlySecret(hash, psk), "res binder"),
                    before.digest());
}

Digest ticketSecret(zcryptohash hash, ByteSpan resumptionSecret, ByteSpan nonce) {
  return deriveSecret(hash, resumptionSecret, "resumption", nonce);
}

TrafficKey::TrafficKey(const ztlscipherinfo& suite, ByteSpan trafficSecret)
    : secret(trafficSecret) {
  crypto::SecretBytes<kMaxKeySize> key;
  crypto::SecretBytes<kMaxIvSize> iv;
  expandLabel(hashOf(suite), secret, "key", {}, {key.data(), suite.KeySize});
  expandLabel(hashOf(suite), secret, "iv", {}, {iv.data(), suite.IvSize});
  initKey(*this, suite, key.data(), iv.data());
}

// `secret` stays empty, since TLS 1.2 has no KeyUpdate; `next` is not meant for such a key.
TrafficKey::TrafficKey(const ztlscipherinfo& suite, const ztls12keymaterial& material,
                       ztlsrole writer) {
  if (writer == ZTLS_CLIENT) {
    initKey(*this, suite, material.ClientWriteKey, material.ClientWriteIv);
  } else {
    initKey(*this, suite, material.ServerWriteKey, material.ServerWriteIv);
  }
}

TrafficKey TrafficKey::next() const {
  // The lookup is not checked, so the key must have been made for a known suite.
  const ztlscipherinfo& suite = *findCipher(Cipher);
  return {suite, deriveSecret(hashOf(suite), secret, "traffic upd", {})};
}

void prf(zcryptohash hash, ByteSpan secret, std::string_view label, ByteSpan seed,
         std::span<uint8> output) {
  // Each output block authenticates a link, the label and the seed, and each link is the HMAC of
  // the one before. For 48 bytes with SHA-256 that makes two blocks, the second cut to 16 bytes.
  Digest link = hmacOf(hash, secret, {strView(label), regionOf(seed)});
  while (!output.empty()) {
    const Digest block = hmacOf(hash, secret, {regionOf(link), strView(label), regionOf(seed)});
    const size_t size = std::min(block.size(), output.size());
    std::memcpy(output.data(), block.data(), size);
    output = output.subspan(size);
    if (!output.empty()) link = hmac(hash, secret, link);
  }
}

void deriveKeys12(const ztlscipherinfo& suite, ByteSpan premaster, ByteSpan sessionHash,
                  ByteSpan clientRandom, ByteSpan serverRandom, ztls12keymaterial* material) {
  const zcryptohash hash = hashOf(suite);
  // The keys are collected here and copied out at the end, so no input is overwritten while it is
  // still needed.
  Secret<ztls12keymaterial> keys{
      {.KeySize = suite.KeySize, .IvSize = suite.IvSize, .HashSize = suite.HashSize, .Hash = hash}};
  prf(hash, premaster, "extended master secret", sessionHash, keys.MasterSecret);

  uint8 seed[2 * ZTLS_RANDOM_SIZE];
  ByteWriter randoms(seed);
  // The server's random comes first in the key expansion; swapping the two gives other keys.
  randoms.put(serverRandom);
  randoms.put(clientRandom);
  // The block has the largest size any suite needs. What a smaller suite leaves unread does no
  // harm, as the start of the output does not depend on its length.
  crypto::SecretBytes<2 * (kMaxKeySize + kMaxIvSize)> block;
  prf(hash, keys.MasterSecret, "key expansion", seed, block);

  ByteReader reader(ByteSpan{block});
  // Both keys precede both IVs. With 16-byte keys and 4-byte IVs the client's key is bytes 0 to
  // 15, the server's 16 to 31, and the IVs start at 32 and 36.
  for (bytes key : {keys.ClientWriteKey, keys.ServerWriteKey}) {
    std::memcpy(key, reader.take(keys.KeySize).data(), keys.KeySize);
  }
  for (bytes iv : {keys.ClientWriteIv, keys.ServerWriteIv}) {
    std::memcpy(iv, reader.take(keys.IvSize).data(), keys.IvSize);
  }
  *material = keys;
}

Digest finished12(zcryptohash hash, ByteSpan masterSecret, ztlsrole sender,
                  ByteSpan transcriptHash) {
  Digest verifyData(kFinished12Size);
  prf(hash, masterSecret, sender == ZTLS_SERVER ? "server finished" : "client finished",
      transcriptHash, {verifyData.data(), verifyData.size()});
  return verifyData;
}

}  // namespace zrt::tls
