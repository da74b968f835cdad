/*
 * Turns the caller's configuration into settings that a session can keep. readSettings() checks
 * that there is an identity or a selector, copies the ALPN names into one buffer and takes a
 * reference to the identity. During a handshake the names are walked from the front, which makes
 * their order the server's preference. checkServerPolicy() looks for what a server needs beyond a
 * valid policy.
 */
#include "zrt/tls/server/settings.h"

#include "zrt/core/bytes.h"

namespace zrt::tls {

bool ProtocolList::assign(std::span<const zstrview> names) {
  // 65535 less the 2 bytes of the list's own length leaves 65533, and each name takes one byte
  // more than its text.
  constexpr size_t kMaxSize = UINT16_MAX - sizeof(uint16);  // What fits the extension.
  for (const zstrview& name : names) {
    if (!name.Data || name.Size == 0 || name.Size > UINT8_MAX ||
        names_.size() + 1 + name.Size > kMaxSize) {
      return kCreateServer.fail(ZERR_VALUE, ZTLS_ERROR_EXTENSION,
                                "TLS server ALPN protocol list is invalid");
    }
    // Compares with the names before this one, which finds each pair once.
    if (std::any_of(names.data(), &name,
                    [&](zstrview other) { return asText(other) == asText(name); })) {
      return kCreateServer.fail(ZERR_EXISTS, ZTLS_ERROR_EXTENSION,
                                "TLS server ALPN protocol list contains a duplicate");
    }
    if (!names_.push(name.Size) || !names_.append(asSpan(bytesView(asText(name))))) return false;
  }
  return true;
}

ByteSpan ProtocolList::at(size_t index) const {
  // Names have no fixed width, so the way to the one at index leads through all before it.
  ByteReader reader(ByteSpan{names_});
  for (; index && !reader.empty(); index--) reader.takePrefixed<1>();
  return reader.takePrefixed<1>();
}

// The outer loop runs over our names, so our order decides and not the client's.
size_t ProtocolList::firstOffered(zbytesview offered) const {
  ByteReader reader(ByteSpan{names_});
  for (size_t index = 0; !reader.empty(); index++) {
    if (zrtTlsProtocolFind(offered, bytesView(reader.takePrefixed<1>())) == ZTLS_ITEM_VALUE)
      return index;
  }
  return ZTLS_SERVER_PROTOCOL_NONE;
}

bool readSettings(const ztlsserverconfig& config, ServerSettings* settings) {
  if (!config.Identity && !config.Select) {
    return kCreateServer.fail(ZERR_ARGUMENT, ZTLS_ERROR_IDENTITY,
                              "TLS server requires a static identity or selector");
  }
  if (!config.Protocols && config.ProtocolCount) {
    return kCreateServer.refuse("TLS server ALPN protocol array is null");
  }
  *settings = {.requireProtocol = config.RequireProtocol,
               .select = config.Select,
               .selectContext = config.SelectContext,
               .resume = config.Resume,
               .resumeContext = config.ResumeContext,
               .resumeAgeTolerance = config.ResumeAgeTolerance};
  if (!settings->protocols.assign({config.Protocols, config.ProtocolCount})) return false;
  if (config.Identity) settings->identity.reset(zrtTlsIdentityRetain(config.Identity));
  // Without an identity there is nothing to fail here. With one, a null pointer means that the
  // reference could not be taken.
  return !config.Identity || settings->identity;
}

bool checkServerPolicy(const ztlspolicy& policy) {
  if (policy.GroupCount == 0) {
    return kCreateServer.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_KEY_EXCHANGE,
                              "TLS server has no enabled key exchange backend");
  }
  // Without a signature scheme a server could not prove who it is in a full handshake.
  return policy.SignatureCount != 0 ||
         kCreateServer.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_NEGOTIATION,
                            "TLS server policy has no signature scheme");
}

}  // namespace zrt::tls
