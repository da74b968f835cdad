/*
 * Builds the ClientHello, both the first one and the one that answers a retry. encode() runs
 * writeHello() twice, first to count the bytes and then into a buffer of just that size, so both
 * runs must write the same amount. The extensions end with the ticket, whose binder is zeros at
 * first. bind() fills it in last, because it covers nearly all of the finished message, lengths
 * included.
 */
#include "zrt/tls/client/offer.h"

#include "zrt/tls/message/messages.h"
#include "zrt/tls/session.h"

namespace zrt::tls {
namespace {

// A list of the policy in the width that it has on the wire.
class IdList {
 public:
  explicit IdList(auto values) : IdList(values, [](uint32) { return true; }) {}
  // Doesn't check the room, so no list may keep more than kSignatureCount values.
  IdList(auto values, auto keeps) {
    for (uint32 value : values) {
      if (keeps(value)) ids_[count_++] = value;
    }
  }

  std::span<const uint16> all() const { return {ids_, count_}; }

 private:
  uint16 ids_[kSignatureCount];  // The longest.
  size_t count_ = 0;
};

constexpr uint8 kPskModes[] = {ZTLS_PSK_DHE_KE};

// The binder is left as zeros.
void writeTicket(ByteWriter& out, const ztlsresumeinfo& ticket, uint32 age) {
  // The zeros have the size of the real binder, so the lengths in the message are final before the
  // binder is computed over them.
  constexpr uint8 kZeros[kMaxHashSize] = {};
  const ztlspsk psk{ticket.Ticket, age, {kZeros, ticket.Secret.Size}};
  writeClientPsks(out, {&psk, 1});
}

void writeExtensions(ByteWriter& out, const ClientOffer& offer, zbytesview cookie) {
  const ClientSettings& settings = offer.settings;
  const ztlspolicy& policy = offer.context.policy;
  const IdList schemes(signaturesOf(policy), [&](uint32 id) { return offer.hasScheme(id); });
  const ztlskeyshare share{offer.share.group(), offer.share.publicKey()};

  if (!settings.serverName.empty())
    writeHostName(out, bytesView(asText(viewOf(settings.serverName))));
  writeClientVersions(out, IdList(versionsOf(policy)).all());
  // These two mean something only to a TLS 1.2 server, so a client of TLS 1.3 alone leaves them
  // out.
  if (offer.hasVersion(ZTLS_VERSION_12)) {
    writeExtension(out, ZTLS_EXTENSION_EXTENDED_MASTER_SECRET);
    writeRenegotiationInfo(out);
  }
  writeIds(out, ZTLS_EXTENSION_SUPPORTED_GROUPS, groupsOf(policy));
  if (!schemes.all().empty()) writeIds(out, ZTLS_EXTENSION_SIGNATURE_ALGORITHMS, schemes.all());
  if (!settings.protocols.empty()) {
    auto extension = beginExtension(out, ZTLS_EXTENSION_ALPN);
    out.putPrefixed<2>(ByteSpan(settings.protocols));
  }
  writeClientKeyShares(out, {&share, 1});
  if (cookie.Size) writeCookie(out, cookie);
  // Many servers send no ticket to a client that doesn't say how it would use one.
  if (settings.ticket || (settings.resumeLimit && offer.hasVersion(ZTLS_VERSION_13))) {
    writePskModes(out, kPskModes);
  }
  // Has to stay the last extension: TLS 1.3 demands it, and bind() looks for the binder at the
  // very end of the message.
  if (offer.ticket) writeTicket(out, *offer.ticket, settings.ticketAge);
}

void writeHello(ByteWriter& out, const ClientOffer& offer, zbytesview cookie) {
  constexpr uint8 kNoCompression[] = {0};
  uint8 room[2 * kCipherCount];
  ByteWriter suites(room);
  for (ztlscipher suite : ciphersOf(offer.context.policy)) suites.u16(suite);

  auto message = beginMessage(out, ZTLS_HANDSHAKE_CLIENT_HELLO);
  writeClientHelloFields(out, {.LegacyVersion = ZTLS_VERSION_12,
                               .Random = bytesView(offer.random),
                               .SessionId = bytesView(offer.sessionId),
                               .CipherSuites = {bytesView(suites.written())},
                               .CompressionMethods = bytesView(kNoCompression)});
  auto extensions = out.prefixed<2>();
  writeExtensions(out, offer, cookie);
}

// The binder ends the message, and signs all that precedes its list.
void bind(std::span<uint8> hello, const ztlsresumeinfo& ticket, const Transcript& before) {
  // The list's length takes two bytes, the binder's length one, and the binder is as long as the
  // secret. With SHA-256 the last 35 bytes stay out of the hash, and the last 32 of them are
  // overwritten.
  const size_t listSize = 2 + 1 + ticket.Secret.Size;
  const Digest binder =
      resumptionBinder(asSpan(ticket.Secret), before, hello.first(hello.size() - listSize));
  std::ranges::copy(ByteSpan(binder), hello.last(binder.size()).begin());
}

}  // namespace

bool ClientOffer::encode(zbytesview cookie, const Transcript& before,
                         Vector<uint8>* message) const {
  const Call call = retrySuite ? Call{kErrors, "build-client-hello"} : kCreateClient;
  ByteWriter counter;
  writeHello(counter, *this, cookie);
  // A counting writer has no buffer to run out of; what overflows is a length field, such as the
  // 16 bits for the extensions.
  if (counter.overflowed()) {
    return call.fail(ZERR_RANGE, ZTLS_ERROR_EXTENSION, "TLS client extension vector is too long");
  }
  if (counter.size() > context.limits.HandshakeLimit) {
    return call.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                     "TLS ClientHello exceeds the configured handshake limit");
  }
  if (!message->resize(counter.size())) {
    return retrySuite ? call.wrap(ZTLS_ERROR_HANDSHAKE, "TLS retry ClientHello allocation failed")
                      : failSessionAllocation();
  }
  ByteWriter out(*message);
  writeHello(out, *this, cookie);
  if (ticket) {
    // A first hello has nothing before it, so its binder starts from an empty transcript with the
    // ticket's hash. After a retry the binder must also cover the first hello and the retry.
    bind(*message, *ticket, retrySuite ? before : Transcript(hashOf(*findCipher(ticket->Cipher))));
  }
  return true;
}

}  // namespace zrt::tls
