// The first certificate of a chain, and whether it is the one that is wanted.
#pragma once

#include "acme/csr.h"

namespace zrt::acme {

class Leaf {
 public:
  // Fails with the store's PARSE error.
  [[nodiscard]] bool read(std::string_view chainPem);

  bool endsWithin(int32 days) const;
  // Literally, but for the case: a wildcard stands only for itself.
  bool names(std::string_view domain) const;
  // Whether the text holds the certificate's key.
  bool fits(std::string_view keyPem) const;

 private:
  Owned<uint8> der_;
  zx509cert certificate_;  // Views of `der_`.
};

// Whether the chain begins with a certificate for all these domains and this key.
[[nodiscard]] bool serves(std::string_view chainPem, std::string_view keyPem, Domains domains);

}  // namespace zrt::acme
