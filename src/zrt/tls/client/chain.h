// The server's certificates, parsed from a copy of its message.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/tls_client.h"

namespace zrt::tls {

class ServerChain {
 public:
  // From the body of a Certificate message, which must hold at least one.
  [[nodiscard]] bool read(ztlsversion version, zbytesview body);

  // The server's own comes first.
  std::span<const zx509cert> certificates() const { return certificates_; }
  const zx509pubkey& publicKey() const { return publicKey_; }

 private:
  Vector<uint8> body_;
  Vector<zx509cert> certificates_;
  zx509pubkey publicKey_{};
};

}  // namespace zrt::tls
