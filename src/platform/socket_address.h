// The system's form of a socket address, and its names for network interfaces.
#pragma once

#include <string_view>

#include "zrt/net_addr.h"

namespace zrt::platform {

constexpr size_t kNativeIPv4Size = 16;
constexpr size_t kNativeIPv6Size = 28;

// nativeSize and toNative take an IPv4 or IPv6 address. `native` needs no alignment.
constexpr size_t nativeSize(const znetaddr& address) {
  return address.Family == ZNET_FAMILY_IPV4 ? kNativeIPv4Size : kNativeIPv6Size;
}
// Writes nativeSize(address) bytes and returns that size.
size_t toNative(const znetaddr& address, void* native);

// UNSPEC for anything but an internet address.
znetfamily nativeFamily(const void* native);
// Reads as much as the family needs. All zeros for anything but an internet address.
znetaddr fromNative(const void* native);

// 0 when no interface has the name.
uint32 interfaceIndex(std::string_view name);

}  // namespace zrt::platform
