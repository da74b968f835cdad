// A server session's own copy of its configuration.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/tls/identity.h"
#include "zrt/tls_server.h"

namespace zrt::tls {

// ALPN names in the order of preference.
class ProtocolList {
 public:
  [[nodiscard]] bool assign(std::span<const zstrview> names);

  // Empty for an index beyond the end.
  ByteSpan at(size_t index) const;
  // The index of the first that the client's extension lists, or ZTLS_SERVER_PROTOCOL_NONE.
  size_t firstOffered(zbytesview offered) const;

 private:
  Vector<uint8> names_;  // Each behind its length.
};

struct ServerSettings {
  IdentityPtr identity;
  ProtocolList protocols;
  bool requireProtocol = false;
  ztlsserverselectproc select = nullptr;
  ptr selectContext = nullptr;
  ztlsserverresumeproc resume = nullptr;
  ptr resumeContext = nullptr;
  uint32 resumeAgeTolerance = 0;
};

constexpr Call kCreateServer{kErrors, "create-tls-server"};

[[nodiscard]] bool readSettings(const ztlsserverconfig& config, ServerSettings* settings);
// Whether a server can work with what is a valid policy.
[[nodiscard]] bool checkServerPolicy(const ztlspolicy& policy);

}  // namespace zrt::tls
