// From PEM texts to a TLS identity, with messages that tell an operator what is wrong with them.
#pragma once

#include "server/config/problem.h"
#include "zrt/tls/identity.h"

namespace cvn {

// Certificates in DER, the leaf first.
class Chain {
 public:
  // Adds all that the text holds. False if it holds none, or a damaged one.
  [[nodiscard]] bool append(std::string_view pem);

  std::span<const zbytesview> certificates() const { return views_; }

 private:
  zrt::Vector<zrt::Owned<uint8>> owners_;
  zrt::Vector<zbytesview> views_;
};

// Also if that is encrypted or damaged.
bool holdsPrivateKey(std::string_view pem);

// The leaf's key is RSA, P-256 or P-384. The text holds its private half, unencrypted, and no
// other.
zrt::tls::IdentityPtr makeIdentity(const Chain& chain, std::string_view keyPem, Problem& problem);

}  // namespace cvn
