// What the rest of the runtime needs of addresses beyond zrt/net_addr.h.
#pragma once

#include <string_view>

#include "zrt/core/error.h"
#include "zrt/net_addr.h"

namespace zrt::net {

constexpr bool isInternetFamily(int family) {
  return family == ZNET_FAMILY_IPV4 || family == ZNET_FAMILY_IPV6;
}

// "unsupported network address family"
[[gnu::cold]] Failed failAddressFamily(cstr operation);

// Writes a text as zrtNetAddrText does, with this error if it is cut, and returns its length.
size_t copyText(std::string_view text, char* buffer, size_t capacity, cstr operation,
                cstr tooSmall);

enum class AddressParse { kMalformed, kParsed, kBadScope };

// zrtNetAddrParse without an error. A scope that is no number is looked up only with `allowNames`.
AddressParse parseAddress(znetaddr* address, std::string_view text, uint16 port, bool allowNames);

// The first entry of a family at or after `cursor`, which moves past it; null when none is left.
const znetaddr* nextOfFamily(const znetaddrlist& list, znetfamily family, size_t* cursor);

}  // namespace zrt::net
