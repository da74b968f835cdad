// The DNS messages (RFC 1035) of a question for TXT records, and the extension for answers of more
// than 512 bytes (RFC 6891). Nothing here sets an error.
#pragma once

#include "zrt/core/bytes.h"

namespace zrt::acme {

using TxtValue = char[256];

inline constexpr size_t kDnsHeaderSize = 12;

// False for a name that DNS can't express. One final dot is allowed. A `size` that isn't 0 is
// offered for the answer.
[[nodiscard]] bool writeTxtQuery(ByteWriter& out, uint16 id, std::string_view name,
                                 uint16 size = 0);

// Of a message with a whole header: whether values were left out for want of room.
bool isTruncated(ByteSpan message);

// Collects the values of the answer section for which there is room. False for a malformed message.
[[nodiscard]] bool readTxtAnswer(ByteSpan message, std::span<TxtValue> values, size_t& count);

}  // namespace zrt::acme
