// A public key, wherever it came from.
#pragma once

#include "jwt/token.h"

namespace zrt::jwt {

struct PublicKey {
  // Reads a key of the family, which is RSA or EC.
  [[nodiscard]] bool readPem(std::string_view pem, Family wanted);
  // Whether the token's algorithm is of this key's family.
  bool suits(const Token& token) const { return token.algorithm->family == family; }
  // For a token that it suits. Sets no error.
  [[nodiscard]] bool hasSigned(const Token& token) const;

  Family family;
  Bytes modulus, exponent;  // RSA: without leading zeros.
  Bytes point;              // EC: uncompressed, on P-256 or refused when it is used.
};

}  // namespace zrt::jwt
