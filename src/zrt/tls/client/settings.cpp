/*
 * Turns a caller's configuration into the copy that a client session keeps, and refuses what can't
 * work. readSettings() first lets a ticket fill in or restrict the names and protocols, then
 * checks modes and sizes, and only then copies the strings and takes references to the ticket and
 * the verifier. checkClientPolicy() holds the finished settings against a policy, so it comes
 * after. Refusals are raised through kCreateClient, and their result counts as false.
 */
#include "zrt/tls/client/settings.h"

#include "zrt/net/lookup.h"
#include "zrt/tls/message/extensions.h"
#include "zrt/tls/policy.h"

namespace zrt::tls {
namespace {

constexpr cstr kInvalidProtocols = "TLS client ALPN protocol list is invalid";

// Counts as false where a bool is wanted, so a check can be written as `holds || mismatch(...)`.
Failed mismatch(cstr message) {
  return kCreateClient.fail(ZERR_VALUE, ZTLS_ERROR_NEGOTIATION, message);
}

std::span<const zstrview> protocolsOf(const ztlsclientconfig& config) {
  return {config.Protocols, config.ProtocolCount};
}

// A ticket stands in for the certificate, so it may be shown only to the name that it came from.
bool bindNames(ztlsclientconfig& config, zstrview ticketName) {
  // The names must agree byte for byte: "Example.test" is refused for a ticket from
  // "example.test".
  if (config.VerifyName.Size) {
    return asText(config.VerifyName) == asText(ticketName) ||
           mismatch("TLS client resume server name does not match the request");
  }
  // ServerName is empty here as well, since readSettings() would have copied it to VerifyName. So
  // the ticket supplies both.
  config.VerifyName = ticketName;
  znetaddr address;  // An address is never sent as a name (RFC 6066 section 3).
  if (!net::parseNumericHost(asText(ticketName), 0, &address)) config.ServerName = ticketName;
  return true;
}

bool bindProtocols(ztlsclientconfig& config, const zstrview& ticketProtocol) {
  if (!config.ProtocolCount) {
    // This keeps a pointer to the caller's variable, which must live until the protocols are
    // copied.
    config.Protocols = &ticketProtocol;
    config.ProtocolCount = ticketProtocol.Size != 0;
    return true;
  }
  if (!ticketProtocol.Size) {
    return mismatch("TLS client resume without ALPN cannot be used with an ALPN request");
  }
  bool listed = false;
  // Goes on after a match, so that an empty name further down is still refused.
  for (zstrview name : protocolsOf(config)) {
    if (!name.Data || !name.Size) return kCreateClient.refuse(kInvalidProtocols);
    listed |= asText(name) == asText(ticketProtocol);
  }
  return listed || mismatch("TLS client resume ALPN is not present in the request");
}

bool checkModes(const ztlsclientconfig& config) {
  // Only a handshake that must resume can do without a verifier, as the server then shows no
  // certificate.
  if (!config.Verifier && !config.ResumeOnly) {
    return kCreateClient.fail(ZERR_ARGUMENT, ZTLS_ERROR_VERIFY,
                              "TLS client requires a verifier outside resume-only mode");
  }
  if (config.ResumeOnly && !config.Resume) {
    return kCreateClient.fail(ZERR_ARGUMENT, ZTLS_ERROR_RESUME,
                              "TLS resume-only mode requires a resume object");
  }
  return config.ResumeLimit <= ZTLS_CLIENT_RESUME_LIMIT_MAX ||
         kCreateClient.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT,
                            "TLS client resume queue limit is too large");
}

bool checkSizes(const ztlsclientconfig& config) {
  // The sizes are taken before a final dot is cut off, so the dot counts towards the limit.
  cstr excess =
      config.ProtocolCount > kMaxProtocolCount    ? "TLS client ALPN protocol count is too large"
      : config.ServerName.Size > kMaxHostNameSize ? "TLS client server name is too long"
      : config.VerifyName.Size > kMaxHostNameSize ? "TLS client verification name is too long"
                                                  : nullptr;
  return !excess || kCreateClient.fail(ZERR_RANGE, ZTLS_ERROR_EXTENSION, excess);
}

// A name is sent without the dot that may end it (RFC 6066 section 3). Some servers refuse one.
zstrview withoutFinalDot(zstrview name) {
  // The bool counts as 1 or 0: "example.test." shrinks from 13 bytes to 12. An empty name ends
  // with no dot, so its size can't wrap below zero.
  return {name.Data, name.Size - asText(name).ends_with('.')};
}

// A reader of C strings would stop at a zero byte and so see another name than the one checked.
bool copyName(zstrview name, Vector<char>* copy, cstr ifZeroInside) {
  if (asText(name).find('\0') == std::string_view::npos) return copy->append(asText(name));
  return kCreateClient.fail(ZERR_VALUE, ZTLS_ERROR_EXTENSION, ifZeroInside);
}

bool copyProtocols(std::span<const zstrview> names, Vector<uint8>* list) {
  size_t total = 0;
  for (zstrview name : names) {
    zbytesview data = bytesView(asText(name));
    // The size is pushed as a single byte below, so a longer name would get a wrong length.
    if (!isFilled(data, kMax8) || (total += data.Size) > kMax16 - 3) {
      return kCreateClient.fail(ZERR_RANGE, ZTLS_ERROR_EXTENSION, kInvalidProtocols);
    }
    // The names "h2" and "http/1.1" become 12 bytes: 2, "h2", 8, "http/1.1".
    if (!list->push(data.Size) || !list->append(asSpan(data))) return false;
  }
  return true;
}

}  // namespace

// The configuration comes by value because a ticket may change it here. After a failure `settings`
// may be partly filled and must not be used.
bool readSettings(ztlsclientconfig config, ztime now, ClientSettings* settings) {
  if (!isValid(config.ServerName) || !isValid(config.VerifyName) ||
      (!config.Protocols && config.ProtocolCount)) {
    return kCreateClient.refuse("TLS client name or ALPN array is invalid");
  }
  // Must come before the ticket is bound, so that a caller who gave only ServerName has that name
  // held against the ticket's.
  if (!config.VerifyName.Size) config.VerifyName = config.ServerName;

  // Declared outside the block since config.Protocols may point at it until copyProtocols() has
  // read it.
  zstrview ticketProtocol{};
  if (config.Resume) {
    if (!zrtTlsResumeTicketAge(config.Resume, now, &settings->ticketAge)) {
      return kCreateClient.fail(ZERR_VALUE, ZTLS_ERROR_RESUME,
                                "TLS client resume object is expired or not valid yet");
    }
    const ztlsresumeinfo& ticket = config.Resume->info;
    ticketProtocol = strView(asText(ticket.Protocol));
    if (!bindNames(config, ticket.ServerName) || !bindProtocols(config, ticketProtocol))
      return false;
  }

  if (!checkModes(config) || !checkSizes(config) ||
      !copyName(withoutFinalDot(config.ServerName), &settings->serverName,
                "TLS client server name contains a null byte") ||
      !copyName(config.VerifyName, &settings->verifyName,
                "TLS client verification name contains a null byte") ||
      !copyProtocols(protocolsOf(config), &settings->protocols)) {
    return false;
  }
  settings->resumeLimit = config.ResumeLimit;
  settings->resumeOnly = config.ResumeOnly;
  if (config.Resume) settings->ticket.reset(zrtTlsResumeRetain(config.Resume));
  if (config.Verifier) settings->verifier.reset(zrtTlsVerifierRetain(config.Verifier));
  // Tells an object that was never given from one that could not be retained: only the second is a
  // failure.
  return (!config.Resume || settings->ticket) && (!config.Verifier || settings->verifier);
}

// Being in the policy is not enough. ECDSA with P-521, for example, is offered by a policy of TLS
// 1.2 alone, but not by one that also has TLS 1.3.
bool offersScheme(const ztlspolicy& policy, uint32 scheme) {
  if (!contains(signaturesOf(policy), scheme) || scheme == ZTLS_SIGNATURE_ED448) return false;
  // In TLS 1.2 this one means SHA-512 on any curve, but in TLS 1.3 a curve that we lack.
  return scheme != ZTLS_SIGNATURE_ECDSA_SECP521R1_SHA512 ||
         !contains(versionsOf(policy), ZTLS_VERSION_13);
}

bool checkClientPolicy(const ztlspolicy& policy, const ClientSettings& settings) {
  if (!policy.GroupCount) {
    return kCreateClient.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_KEY_EXCHANGE,
                              "TLS client has no enabled key exchange backend");
  }
  auto offered = [&](ztlssignature scheme) { return offersScheme(policy, scheme); };
  // A resume-only client gets no signature from the server, so its policy may lack a usable
  // scheme.
  if (!settings.resumeOnly && std::ranges::none_of(signaturesOf(policy), offered)) {
    return kCreateClient.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_NEGOTIATION,
                              "TLS client policy has no signature scheme for an enabled version");
  }
  return !settings.ticket || contains(ciphersOf(policy), settings.ticket->info.Cipher) ||
         kCreateClient.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_CIPHER,
                            "TLS client resume cipher is disabled by the current policy");
}

}  // namespace zrt::tls
