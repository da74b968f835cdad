// The DNS messages (RFC 1035) of a question for TXT records. Nothing here sets an error.
#pragma once

#include "zrt/core/bytes.h"

namespace zrt::acme {

using TxtValue = char[256];

inline constexpr size_t kDnsHeaderSize = 12;

// False for a name that DNS can't express. One final dot is allowed.
[[nodiscard]] bool writeTxtQuery(ByteWriter& out, uint16 id, std::string_view name);

// Collects the values of the answer section for which there is room. False for a malformed message.
[[nodiscard]] bool readTxtAnswer(ByteSpan message, std::span<TxtValue> values, size_t& count);

}  // namespace zrt::acme
