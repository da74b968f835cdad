// Reading the Base64 for URLs in which tokens and key sets hold all their bytes.
#pragma once

#include "common/base64url.h"
#include "zrt/core/vector.h"

namespace zrt::jwt {

using Bytes = Vector<uint8>;
using common::appendBase64Url;

// The last character may have bits that belong to no byte. Decoding ignores them.
[[nodiscard]] bool decodeBase64Url(std::string_view text, Bytes& data);
// Whether any of those is set, in a text that decodes.
bool hasSpareBits(std::string_view text);

}  // namespace zrt::jwt
