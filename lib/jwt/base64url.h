// Base64 for URLs without padding, in which tokens and key sets hold all their bytes.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/text/text.h"

namespace zrt::jwt {

using Bytes = Vector<uint8>;

// A failure is remembered by `output`.
void appendBase64Url(text::StringBuilder& output, zbytesview data);

// The last character may have bits that belong to no byte. Decoding ignores them.
[[nodiscard]] bool decodeBase64Url(std::string_view text, Bytes& data);
// Whether any of those is set, in a text that decodes.
bool hasSpareBits(std::string_view text);

}  // namespace zrt::jwt
