// Each of the server's messages has a table of the extensions that may answer ours. Any other is
// refused. The parsers have already checked the form of those that they know.
#include "zrt/tls/client/answer.h"

#include "zrt/tls/message/extensions.h"

namespace zrt::tls {
namespace {

// Declared ahead because the rows below point to its members.
class Check;

// One row of a message's table. An extension without a row is refused, and one with a row may be
// absent unless `ifMissing` is set.
struct Allowed {
  ztlsextensiontype type;
  bool (Check::*read)(zbytesview data) = nullptr;  // Null if there is nothing to learn from it.
  cstr ifMissing = nullptr;
};

// What differs between the messages: the operation named in errors, the table, and the text for an
// extension that has no row.
struct Form {
  Call call;
  std::span<const Allowed> extensions;
  cstr ifNotAllowed;
};

// Checks one message against the offer and writes what it learns to the answer as it goes, so
// after a failure the answer may be partly filled. It only refers to its arguments, which must
// outlive it.
class Check {
 public:
  Check(const Form& form, const ClientOffer& offer, Answer& answer)
      : form_(form), offer_(offer), answer_(answer) {}

  bool retry(const ztlsserverhello& hello, uint16 version);
  bool hello13(const ztlsserverhello& hello, uint16 version);
  bool hello12(const ztlsserverhello& hello);
  bool encryptedExtensions(zbytesview extensions);

  bool retryGroup(zbytesview data);
  bool cookie(zbytesview data) { return zrtTlsRetryCookie(data, &answer_.cookie); }
  bool keyShare(zbytesview data);
  bool psk(zbytesview data);
  bool protocol(zbytesview data);
  bool name13(zbytesview) {
    return sentName() || badExtension("TLS server acknowledged a server name that was not offered");
  }
  bool name12(zbytesview) {
    return sentName() || badExtension("TLS server_name acknowledgement is invalid");
  }
  bool extendedMasterSecret(zbytesview data) {
    return !data.Size || badExtension("TLS extended_master_secret acknowledgement is not empty");
  }
  // The one byte is the length of the verify data, which is empty in a first handshake. A larger
  // size means that some data follows it.
  bool renegotiationInfo(zbytesview data) {
    return data.Size == 1 || badExtension("TLS initial renegotiation_info is not empty");
  }

 private:
  bool sentName() const { return !offer_.settings.serverName.empty(); }
  bool echoes(const ztlsserverhello& hello) const {
    return sameBytes(hello.SessionId, bytesView(offer_.sessionId));
  }
  bool takeSuite(uint16 suite, ztlsversion version, cstr ifNotOffered, cstr ifUnusable);
  bool readExtensions(zbytesview vector);

  Failed failPeer(ztlserror code, cstr message) const { return form_.call.failPeer(code, message); }
  Failed badExtension(cstr message) const { return failPeer(ZTLS_ERROR_EXTENSION, message); }

  const Form& form_;
  const ClientOffer& offer_;
  Answer& answer_;
};

// The version has no reader in this table or the next, because checkServerHello reads it before it
// chooses the form.
constexpr Allowed kInRetry[] = {
    {ZTLS_EXTENSION_SUPPORTED_VERSIONS},
    {ZTLS_EXTENSION_KEY_SHARE, &Check::retryGroup,
     "TLS HelloRetryRequest is missing a required extension"},
    {ZTLS_EXTENSION_COOKIE, &Check::cookie},
};
constexpr Form kRetry{{kErrors, "process-hello-retry-request"},
                      kInRetry,
                      "TLS HelloRetryRequest contains a forbidden extension"};

constexpr Allowed kInHello13[] = {
    {ZTLS_EXTENSION_SUPPORTED_VERSIONS},
    {ZTLS_EXTENSION_KEY_SHARE, &Check::keyShare,
     "TLS ServerHello is missing supported_versions or key_share"},
    {ZTLS_EXTENSION_PRE_SHARED_KEY, &Check::psk},
};
constexpr Form kHello13{{kErrors, "process-server-hello"},
                        kInHello13,
                        "TLS ServerHello contains an extension not offered for this message"};

// No row is required here, since the server may leave all of these unanswered. The groups are
// accepted and ignored.
constexpr Allowed kInEncrypted[] = {
    {ZTLS_EXTENSION_SUPPORTED_GROUPS},
    {ZTLS_EXTENSION_SERVER_NAME, &Check::name13},
    {ZTLS_EXTENSION_ALPN, &Check::protocol},
};
constexpr Form kEncrypted{{kErrors, "process-encrypted-extensions"},
                          kInEncrypted,
                          "TLS EncryptedExtensions contains an extension not allowed here"};

// The first two rows are required, so a TLS 1.2 server that lacks either is refused even if its
// cipher suite would do.
constexpr Allowed kInHello12[] = {
    {ZTLS_EXTENSION_EXTENDED_MASTER_SECRET, &Check::extendedMasterSecret,
     "TLS 1.2 server did not negotiate extended master secret"},
    {ZTLS_EXTENSION_RENEGOTIATION_INFO, &Check::renegotiationInfo,
     "TLS 1.2 server did not acknowledge secure renegotiation"},
    {ZTLS_EXTENSION_SERVER_NAME, &Check::name12},
    {ZTLS_EXTENSION_ALPN, &Check::protocol},
    {ZTLS_EXTENSION_SUPPORTED_GROUPS},  // Doesn't belong there, but some load balancers send it.
};
constexpr Form kHello12{{kErrors, "process-tls12-server-hello"},
                        kInHello12,
                        "TLS 1.2 ServerHello contains an unoffered extension"};

// Shared by hello13 and hello12, so both report the same operation.
constexpr Refusal kWrongVersion{kHello13.call.operation,
                                "TLS server selected a version that the client did not offer",
                                ZTLS_ERROR_VERSION};
constexpr Refusal kNotResumed{kHello13.call.operation,
                              "TLS server rejected the required resume object", ZTLS_ERROR_RESUME};

// ---- Messages ----

bool Check::retry(const ztlsserverhello& hello, uint16 version) {
  if (version != ZTLS_VERSION_13 || !offer_.hasVersion(version)) {
    return failPeer(ZTLS_ERROR_VERSION,
                    "TLS HelloRetryRequest did not select an offered TLS version");
  }
  // A suite is on record here once a retry has been accepted, and a handshake may have only one.
  if (offer_.retrySuite) {
    return failPeer(ZTLS_ERROR_HANDSHAKE, "TLS peer sent an invalid or repeated HelloRetryRequest");
  }
  if (!echoes(hello)) {
    return failPeer(ZTLS_ERROR_HANDSHAKE,
                    "TLS HelloRetryRequest did not echo the session identifier");
  }
  // The order matters: takeSuite sets the suite that hasTicketFor needs. If only resumption will
  // do, a retry whose suite doesn't fit the ticket fails now, not after another round trip.
  return takeSuite(hello.CipherSuite, ZTLS_VERSION_13,
                   "TLS HelloRetryRequest selected an unoffered cipher",
                   "TLS HelloRetryRequest selected an unusable cipher") &&
         readExtensions(hello.Extensions) &&
         (!offer_.settings.resumeOnly || offer_.hasTicketFor(*answer_.suite) ||
          kNotResumed.raise());
}

bool Check::hello13(const ztlsserverhello& hello, uint16 version) {
  // This also catches every version other than 1.2 and 1.3, since checkServerHello sends them all
  // here.
  if (version != ZTLS_VERSION_13 || !offer_.hasVersion(version)) return kWrongVersion.raise();
  if (!echoes(hello)) {
    return failPeer(ZTLS_ERROR_HANDSHAKE,
                    "TLS ServerHello did not echo the client session identifier");
  }
  // The test for resumption has to come last, because `resumes` is set by psk while the extensions
  // are read. Without a pre_shared_key extension it stays false.
  return takeSuite(hello.CipherSuite, ZTLS_VERSION_13,
                   "TLS server selected a cipher that the client did not offer",
                   "TLS server selected an unusable TLS 1.3 cipher") &&
         readExtensions(hello.Extensions) &&
         (!offer_.settings.resumeOnly || answer_.resumes || kNotResumed.raise());
}

// Nothing in the TLS 1.2 table can set `resumes`, so a client that insists on resumption refuses
// this version outright.
bool Check::hello12(const ztlsserverhello& hello) {
  // A retry has already settled on TLS 1.3.
  if (!offer_.hasVersion(ZTLS_VERSION_12) || offer_.settings.resumeOnly || offer_.retrySuite) {
    return kWrongVersion.raise();
  }
  // A server that knows TLS 1.3 ends its random with this mark when it settles for 1.2. It was
  // offered 1.3 and should have taken it, so the mark shows that the offer didn't arrive as sent.
  if (offer_.hasVersion(ZTLS_VERSION_13) &&
      asText(hello.Random).ends_with(asText(bytesView(kDowngradeMark)))) {
    return failPeer(ZTLS_ERROR_VERSION, "TLS 1.2 ServerHello contains a TLS 1.3 downgrade marker");
  }
  return takeSuite(hello.CipherSuite, ZTLS_VERSION_12,
                   "TLS 1.2 server selected a cipher that was not offered",
                   "TLS server selected an unusable TLS 1.2 cipher") &&
         readExtensions(hello.Extensions);
}

bool Check::encryptedExtensions(zbytesview extensions) {
  if (!readExtensions(extensions)) return false;
  // A resumed connection must keep the ticket's protocol, and choosing none counts as a change:
  // with a ticket for "h2", a server that leaves out ALPN is refused. The ticket can't be null
  // here if `resumes` came from psk, which fails without one.
  return !answer_.resumes || sameBytes(answer_.protocol, offer_.ticket->Protocol) ||
         failPeer(ZTLS_ERROR_NEGOTIATION, "TLS resumed connection changed its bound ALPN protocol");
}

bool Check::takeSuite(uint16 suite, ztlsversion version, cstr ifNotOffered, cstr ifUnusable) {
  // After a retry the ServerHello must name the retry's suite again, even if others were offered.
  if (!offer_.hasSuite(suite) || (offer_.retrySuite && offer_.retrySuite->Cipher != suite)) {
    return failPeer(ZTLS_ERROR_CIPHER, ifNotOffered);
  }
  answer_.suite = findCipher(suite);
  // An offered suite can still belong to the other version. If both versions are offered, 0x1301
  // in a TLS 1.2 ServerHello passes the first test and fails here.
  return answer_.suite->Version == version || failPeer(ZTLS_ERROR_CIPHER, ifUnusable);
}

// Goes through the message first, then through the table. The second pass is needed because an
// extension that is absent never reaches its reader.
bool Check::readExtensions(zbytesview vector) {
  const Extensions extensions(vector);
  for (const ztlsextension& extension : extensions) {
    auto row = std::ranges::find(form_.extensions, extension.Type, &Allowed::type);
    if (row == form_.extensions.end()) return badExtension(form_.ifNotAllowed);
    // Readers run in the order of the message, not of the table, so none may depend on what
    // another has stored. They raise their own errors.
    if (row->read && !(this->*row->read)(extension.Data)) return false;
  }
  for (const Allowed& row : form_.extensions) {
    if (row.ifMissing && !extensions.find(row.type)) return badExtension(row.ifMissing);
  }
  return true;
}

// ---- Extensions ----

bool Check::retryGroup(zbytesview data) {
  // Only the group of the share is filled, since a retry carries no key.
  uint16& group = answer_.share.Group;
  if (!zrtTlsRetryGroup(data, &group)) return false;
  // A retry must ask for something new. If the first hello already held a share for the group,
  // asking for that group again would change nothing.
  return (offer_.hasGroup(group) && group != offer_.share.group()) ||
         failPeer(ZTLS_ERROR_KEY_EXCHANGE, "TLS HelloRetryRequest selected an invalid retry group");
}

bool Check::keyShare(zbytesview data) {
  if (!zrtTlsServerKeyShare(data, &answer_.share)) return false;
  // The client sends a single share, so the server's must be of the same group. Having offered the
  // group isn't enough.
  return answer_.share.Group == offer_.share.group() ||
         failPeer(ZTLS_ERROR_KEY_EXCHANGE,
                  "TLS server selected a key share that the client did not send");
}

bool Check::psk(zbytesview data) {
  if (!offer_.ticket)
    return badExtension("TLS server selected a PSK that the client did not offer");
  uint16 index;
  if (!zrtTlsServerPsk(data, &index)) return false;
  // The client offers one ticket at most, so 0 is the only index that can be valid.
  if (index != 0) {
    return failPeer(ZTLS_ERROR_NEGOTIATION, "TLS server selected an unknown PSK identity");
  }
  // The suite must already be set, which is why takeSuite runs before the extensions are read. The
  // ticket's secret is bound to a hash, and a suite with another hash can't use it.
  answer_.resumes = offer_.hasTicketFor(*answer_.suite);
  return answer_.resumes ||
         failPeer(ZTLS_ERROR_CIPHER, "TLS server selected a cipher with the wrong PSK hash");
}

bool Check::protocol(zbytesview data) {
  // An answer to ALPN that wasn't offered is treated like an extension without a row.
  if (offer_.settings.protocols.empty()) return badExtension(form_.ifNotAllowed);
  zbytesview selected;
  if (!zrtTlsProtocolSelected(data, &selected)) return false;
  for (zbytesview name : Protocols(bytesView(offer_.settings.protocols))) {
    // Keeps the name from the settings, not the equal one from the message, so that the answer
    // doesn't depend on the message's bytes.
    if (sameBytes(name, selected)) answer_.protocol = name;
  }
  // Still empty if no offered name matched.
  return answer_.protocol.Size ||
         badExtension("TLS server selected an ALPN protocol that the client did not offer");
}

}  // namespace

bool checkServerHello(const ClientOffer& offer, const ztlsserverhello& hello, Answer* answer) {
  // TLS 1.3 leaves 0x0303 in the legacy field and names the real version in an extension. A hello
  // with 0x0303 and an extension of 0x0304 is thus checked as 1.3, and one without the extension
  // as 1.2.
  uint16 version = hello.LegacyVersion;
  auto selected = Extensions(hello.Extensions).find(ZTLS_EXTENSION_SUPPORTED_VERSIONS);
  if (selected && !zrtTlsServerVersion(selected->Data, &version)) return false;
  // Comes before the choice by version, so that a retry for another version is refused with the
  // retry's own error.
  if (hello.Retry) return Check(kRetry, offer, *answer).retry(hello, version);
  if (version == ZTLS_VERSION_12) return Check(kHello12, offer, *answer).hello12(hello);
  return Check(kHello13, offer, *answer).hello13(hello, version);
}

bool checkEncryptedExtensions(const ClientOffer& offer, zbytesview extensions, Answer* answer) {
  return Check(kEncrypted, offer, *answer).encryptedExtensions(extensions);
}

}  // namespace zrt::tls
