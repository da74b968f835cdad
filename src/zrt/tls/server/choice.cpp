/*
 * Settles how the server answers one ClientHello: version, identity, protocol, suite, proof and
 * key exchange group. The order counts, because later steps read what earlier ones stored: the
 * suite depends on the version and the identity's type, the signature on the identity and on
 * whether a ticket was taken. Results gather in choice_ and reach the caller only once every step
 * has passed; the first step to return false ends the choice. With a retry behind it, the hello
 * must also arrive at the suite and group settled then.
 */
#include "zrt/tls/server/choice.h"

#include "zrt/tls/policy.h"

namespace zrt::tls {
namespace {

Failed failPeer(ztlserror code, cstr message) { return kSelectFlight.failPeer(code, message); }

// ZTLS_ITEM_DONE means that nothing matched and becomes the caller's error. A result that is
// neither DONE nor VALUE gives false with no error added here.
bool found(ztlsitemresult result, ztlserror code, cstr ifNone) {
  return result == ZTLS_ITEM_DONE ? failPeer(code, ifNone) : result == ZTLS_ITEM_VALUE;
}

// Tests for presence only. An extension with an empty body passes and is left to the parser that
// the callers run next.
bool require(const Offer::Extension& extension) {
  return extension ||
         failPeer(ZTLS_ERROR_EXTENSION, "TLS ClientHello is missing a required extension");
}

// A missing or unreadable list counts as not offering TLS 1.3.
bool offers13(const Offer& offer) {
  ztlsids versions;
  return offer.versions && zrtTlsClientVersions(*offer.versions, &versions) &&
         offers(versions, ZTLS_VERSION_13);
}

}  // namespace

// Success moves choice_ out, so one Chooser serves one hello. On failure *choice isn't touched.
bool Chooser::choose(Choice* choice) {
  if (!chooseVersion() || !askHost() || !chooseSuite()) return false;
  if (version_ == ZTLS_VERSION_13 && !choosePsk()) return false;
  // Has to follow choosePsk: a ticket's key replaces the signature, so a resuming client may leave
  // out its signature schemes. In TLS 1.2 the psk stays empty and a signature is always needed.
  if (!choice_.resumes() && !chooseSignature()) return false;
  ztlsids groups;
  if (!require(offer_.groups) || !zrtTlsGroups(*offer_.groups, &groups)) return false;
  if (!(version_ == ZTLS_VERSION_13 ? chooseKeyShare(groups) : chooseGroup12(groups))) return false;
  *choice = std::move(choice_);
  return true;
}

bool Chooser::chooseVersion() {
  // Clients add this signal when they try again with a lower version. With TLS 1.3 in the policy,
  // a signalling hello that offers only TLS 1.2 points to a forced downgrade and is refused; with
  // a policy of TLS 1.2 alone it goes on.
  if (offers(offer_.hello.CipherSuites, ZTLS_FALLBACK_SCSV) &&
      contains(versionsOf(policy_), ZTLS_VERSION_13) && !offers13(offer_)) {
    return failPeer(ZTLS_ERROR_VERSION, "TLS client sent an inappropriate fallback signal");
  }
  return found(
      zrtTlsClientVersionSelect(&offer_.hello, policy_.Versions, policy_.VersionCount, &version_),
      ZTLS_ERROR_VERSION, "TLS client and server have no supported protocol version");
}

bool Chooser::askHost() {
  const ztlsserverrequest request{offer_.hostName, offer_.protocols.value_or(zbytesview{})};
  // The answer is filled in before the selector runs, so a selector need only change what it wants
  // different.
  ztlsserverchoice answer{settings_.identity.get(), ZTLS_SERVER_PROTOCOL_NONE};
  if (offer_.protocols) answer.Protocol = settings_.protocols.firstOffered(*offer_.protocols);
  if (settings_.select && !settings_.select(settings_.selectContext, &request, &answer)) {
    return failPeer(ZTLS_ERROR_IDENTITY, "TLS server identity selector rejected the ClientHello");
  }
  // Still null if the settings have no identity and the selector set none.
  if (!answer.Identity)
    return failPeer(ZTLS_ERROR_IDENTITY, "TLS server did not select an identity");
  // The choice holds its own reference, apart from the one in the settings or the host's.
  choice_.identity.reset(zrtTlsIdentityRetain(answer.Identity));
  if (!choice_.identity) {
    return kSelectFlight.wrap(ZTLS_ERROR_HANDSHAKE,
                              "TLS server could not retain the selected identity");
  }
  choice_.cookie = answer.Cookie;
  return chooseProtocol(answer.Protocol);
}

bool Chooser::chooseProtocol(size_t index) {
  if (index == ZTLS_SERVER_PROTOCOL_NONE) {
    return !settings_.requireProtocol ||
           failPeer(ZTLS_ERROR_NEGOTIATION, "TLS server requires an ALPN protocol");
  }
  choice_.protocol = settings_.protocols.at(index);
  // The index may come from the selector instead of firstOffered, so the name is looked up in the
  // client's list again.
  return (offer_.protocols && !choice_.protocol.empty() &&
          zrtTlsProtocolFind(*offer_.protocols, bytesView(choice_.protocol)) == ZTLS_ITEM_VALUE) ||
         failPeer(ZTLS_ERROR_NEGOTIATION,
                  "TLS server selected an ALPN protocol that was not offered");
}

bool Chooser::chooseSuite() {
  ztlscipher cipher;
  if (!found(zrtTlsCipherSelect(version_, &offer_.hello.CipherSuites, choice_.identity->type(),
                                policy_.Ciphers, policy_.CipherCount, &cipher),
             ZTLS_ERROR_CIPHER,
             "TLS client and server have no usable cipher for the selected version")) {
    return false;
  }
  choice_.suite = zrtTlsCipherInfo(cipher);
  // The HelloRetryRequest has already named a suite, and the transcript kept from it continues
  // under that suite's hash.
  return !retry_ || choice_.suite == retry_->suite ||
         failPeer(ZTLS_ERROR_NEGOTIATION, "TLS second ClientHello changed the retry negotiation");
}

bool Chooser::chooseSignature() {
  ztlsids offered;
  if (!require(offer_.signatures) || !zrtTlsSignatures(*offer_.signatures, &offered)) return false;
  // The policy's order decides. If it lists A then B and the client offers B then A, A wins as
  // long as the identity can sign with it.
  for (ztlssignature scheme : signaturesOf(policy_)) {
    if (offers(offered, scheme) && choice_.identity->canSign(version_, scheme)) {
      choice_.signature = scheme;
      return true;
    }
  }
  return failPeer(ZTLS_ERROR_NEGOTIATION, "TLS client and server have no usable signature scheme");
}

bool Chooser::chooseGroup12(const ztlsids& groups) {
  // Absence and a non-empty body are refused alike.
  if (!offer_.extendedMasterSecret || offer_.extendedMasterSecret->Size != 0) {
    return failPeer(ZTLS_ERROR_EXTENSION,
                    "TLS 1.2 requires an empty extended_master_secret extension");
  }
  return found(
      zrtTlsIdsSelect(&groups, policy_.Groups, policy_.GroupCount, &choice_.exchange.Share.Group),
      ZTLS_ERROR_KEY_EXCHANGE, "TLS client and server have no common TLS 1.2 key exchange group");
}

bool Chooser::chooseKeyShare(const ztlsids& groups) {
  if (!require(offer_.keyShares) ||
      !found(zrtTlsKeyShareSelect(&groups, *offer_.keyShares, policy_.Groups, policy_.GroupCount,
                                  policy_.KeySharePolicy, &choice_.exchange),
             ZTLS_ERROR_KEY_EXCHANGE, "TLS client and server have no common key share")) {
    return false;
  }
  if (!retry_) return true;
  // The client was told which group to send a key for, so a second retry would never settle
  // anything.
  if (choice_.exchange.Retry) {
    return failPeer(ZTLS_ERROR_KEY_EXCHANGE, "TLS second ClientHello requested another retry");
  }
  // A key for another group is refused even if the policy would accept that group.
  return choice_.exchange.Share.Group == retry_->group ||
         failPeer(ZTLS_ERROR_KEY_EXCHANGE, "TLS second ClientHello used the wrong retry group");
}

}  // namespace zrt::tls
