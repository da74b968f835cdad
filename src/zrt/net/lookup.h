// What the resolver and the dials share with the blocking lookups.
#pragma once

#include "zrt/net/address.h"
#include "zrt/net_resolver.h"

namespace zrt::net {

using AddressListPtr = Handle<znetaddrlist, zrtNetAddrListDestroy>;

constexpr bool isLookupFamily(int family) {
  return family == ZNET_FAMILY_UNSPEC || isInternetFamily(family);
}

// Sets the error of a host or a family that can't be looked up.
[[nodiscard]] bool checkQuestion(cstr host, znetfamily family, cstr operation);

// True for an address as text, with or without brackets. Sets no error.
[[nodiscard]] bool parseNumericHost(std::string_view host, uint16 port, znetaddr* address);

}  // namespace zrt::net
