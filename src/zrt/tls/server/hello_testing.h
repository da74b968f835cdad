// ClientHellos made by hand, for what no real client sends.
#pragma once

#include <vector>

#include "zrt/tls/session_testing.h"

namespace zrt::tls {

// Each id takes two bytes whatever the width of the length before them. Two ids make 4 bytes, so
// the list starts with 00 04, or with a single 04 when prefixWidth is 1, as supported_versions has
// it.
inline std::string idList(std::initializer_list<int> ids, int prefixWidth = 2) {
  std::string list;
  for (int id : ids) list += bigEndian(id, 2);
  return prefixed(prefixWidth, list);
}

// Any 32 bytes but a few are an X25519 key.
inline const std::string kSomeKey(32, 9);

// One entry of a key share list: group, length, key, which is 2 + 2 + 32 = 36 bytes with the
// default key. The list's own length is left to the caller.
inline std::string keyShare(int group, std::string_view key = kSomeKey) {
  return bigEndian(group, 2) + prefixed(2, key);
}

// As it stands, good for TLS 1.3, and without its list of versions for TLS 1.2.
struct Hello {
  // Has to stay 32 bytes long, since message() writes it without a length.
  std::string random = std::string(32, 'r');
  std::string sessionId;
  // Already holds its length, so message() appends it as it is; a replacement must bring its own.
  std::string suites = idList({ZTLS_AES_128_GCM_SHA256, ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256});
  // Sent in this order. The strings are bodies only: message() puts the type and length before
  // each.
  std::vector<std::pair<int, std::string>> extensions = {
      {ZTLS_EXTENSION_SUPPORTED_VERSIONS, idList({ZTLS_VERSION_13, ZTLS_VERSION_12}, 1)},
      {ZTLS_EXTENSION_SUPPORTED_GROUPS, idList({ZTLS_GROUP_X25519})},
      {ZTLS_EXTENSION_SIGNATURE_ALGORITHMS,
       idList({ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256, ZTLS_SIGNATURE_ED25519})},
      {ZTLS_EXTENSION_EXTENDED_MASTER_SECRET, ""},
      {ZTLS_EXTENSION_KEY_SHARE, prefixed(2, keyShare(ZTLS_GROUP_X25519))},
  };

  // Replaces the extension where it stands, or adds it at the end.
  Hello with(int type, const std::string& data) const {
    Hello changed = *this;
    auto found = std::find_if(changed.extensions.begin(), changed.extensions.end(),
                              [&](auto& one) { return one.first == type; });
    if (found == changed.extensions.end()) {
      changed.extensions.emplace_back(type, data);
    } else {
      found->second = data;
    }
    return changed;
  }
  // Takes out every extension of the type, while with() changes just the first.
  Hello without(int type) const {
    Hello changed = *this;
    std::erase_if(changed.extensions, [&](auto& one) { return one.first == type; });
    return changed;
  }
  Hello for12() const { return without(ZTLS_EXTENSION_SUPPORTED_VERSIONS); }
  // Still lists X25519 among its groups but has no share for it, so a server can only ask for one.
  Hello forRetry() const { return with(ZTLS_EXTENSION_KEY_SHARE, prefixed(2, "")); }
  // The zero byte is the name's type. For "a" the data is 00 04 00 00 01 61: list length, type,
  // name length, name.
  Hello withName(std::string_view name) const {
    return with(ZTLS_EXTENSION_SERVER_NAME, prefixed(2, '\0' + prefixed(2, name)));
  }
  // With binders of zeros.
  Hello withTickets(std::initializer_list<std::string_view> tickets, uint32 age = 0) const {
    // Filled in step, because a binder belongs to the identity at the same position.
    std::string identities, binders;
    for (std::string_view ticket : tickets) {
      identities += prefixed(2, ticket) + bigEndian(age, 4);
      binders += prefixed(1, std::string(32, 0));
    }
    // TLS 1.3 wants pre_shared_key last, so it is added after the modes. An extension newly added
    // to the result would land behind it.
    return with(ZTLS_EXTENSION_PSK_KEY_EXCHANGE_MODES, {1, ZTLS_PSK_DHE_KE})
        .with(ZTLS_EXTENSION_PRE_SHARED_KEY, prefixed(2, identities) + prefixed(2, binders));
  }

  std::string message() const {
    std::string list;
    for (const auto& [type, data] : extensions) list += bigEndian(type, 2) + prefixed(2, data);
    return handshakeMessage(ZTLS_HANDSHAKE_CLIENT_HELLO,
                            bigEndian(ZTLS_VERSION_12, 2) + random + prefixed(1, sessionId) +
                                suites + prefixed(1, std::string(1, 0)) + prefixed(2, list));
  }
};

inline std::string clientKeyExchange() {
  return handshakeMessage(ZTLS_HANDSHAKE_CLIENT_KEY_EXCHANGE, prefixed(1, kSomeKey));
}

}  // namespace zrt::tls
