// Taking a token apart: three texts in base64url with dots between them.
#pragma once

#include "common/json.h"
#include "jwt/algorithm.h"
#include "jwt/base64url.h"

namespace zrt::jwt {

using common::Json;
using common::ValuePtr;

inline constexpr size_t kKeyIdLimit = 256;

// A token on its way through a verification. What a stranger claims is read only once the signature
// is known to be good, since it may be long.
struct Token {
  // The first step. The text must outlive this.
  [[nodiscard]] bool open(std::string_view text);
  // The last step: the claims, if they pass the check.
  ValuePtr claims(const zjwtcheck* check) const;

  ValuePtr header;
  const Algorithm* algorithm;
  std::string_view keyId;       // Empty if there is none.
  std::string_view signedPart;  // The header, a dot and the claims.
  Bytes signature;
  // Nothing signs the signature's own spelling. If several were accepted, a changed character
  // would get a revoked token past a list of their texts.
  bool signatureIsCanonical;
};

}  // namespace zrt::jwt
