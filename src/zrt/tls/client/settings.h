// A client session's own copy of its configuration.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/tls/error.h"
#include "zrt/tls/resume.h"
#include "zrt/tls/verifier.h"
#include "zrt/tls_client.h"

namespace zrt::tls {

struct ClientSettings {
  Vector<char> serverName;  // Empty for none.
  Vector<char> verifyName;
  Vector<uint8> protocols;  // As in the extension: each name behind its length.
  VerifierPtr verifier;     // Null only with `resumeOnly`.

  ResumePtr ticket;
  uint32 ticketAge = 0;  // Obfuscated.
  size_t resumeLimit = 0;
  bool resumeOnly = false;
};

inline zstrview viewOf(const Vector<char>& name) { return {name.data(), name.size()}; }

constexpr Call kCreateClient{kErrors, "create-tls-client"};

[[nodiscard]] bool readSettings(ztlsclientconfig config, ztime now, ClientSettings* settings);
// Whether a client with these settings can work with what is a valid policy.
[[nodiscard]] bool checkClientPolicy(const ztlspolicy& policy, const ClientSettings& settings);

// A client offers the whole policy, but for the schemes that it couldn't verify.
bool offersScheme(const ztlspolicy& policy, uint32 scheme);

}  // namespace zrt::tls
