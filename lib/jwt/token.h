// Taking a token apart: three texts in base64url with dots between them.
#pragma once

#include "fetch/json.h"
#include "jwt/algorithm.h"
#include "jwt/base64url.h"

namespace zrt::jwt {

using fetch::Json;
using fetch::ValuePtr;

inline constexpr size_t kKeyIdLimit = 256;

// A token that has passed every check but that of its signature.
struct Token {
  // The first half of every verification. The text must outlive this.
  [[nodiscard]] bool open(std::string_view text, const zjwtcheck* check);

  ValuePtr header, claims;
  const Algorithm* algorithm;
  std::string_view keyId;  // Empty if there is none.
  std::string_view signedPart;
  Bytes signature;
  // Nothing signs the signature's own spelling. If several were accepted, a changed character
  // would get a revoked token past a list of their texts.
  bool signatureIsCanonical;
};

}  // namespace zrt::jwt
