/*
 * Translates between znetaddr, with its port in host order, and the system's sockaddr_in and
 * sockaddr_in6, with theirs in network order. Native addresses pass as untyped bytes and are
 * copied through a typed local, never read in place. On the way in, the family field is read first
 * and decides how many more bytes are touched.
 */
#include "platform/socket_address.h"

#include <net/if.h>
#include <netinet/in.h>

#include <cstring>

namespace zrt::platform {
namespace {

// nativeSize promises these sizes without the system's headers, and toNative copies the real
// structs, so the two must agree.
static_assert(sizeof(sockaddr_in) == kNativeIPv4Size && sizeof(sockaddr_in6) == kNativeIPv6Size);

template <class T>
T load(const void* source) {
  T value;
  std::memcpy(&value, source, sizeof value);
  return value;
}

}  // namespace

size_t toNative(const znetaddr& address, void* native) {
  // Whatever isn't IPv4 is written as IPv6, so the buffer needs 28 bytes unless the family is
  // known.
  if (address.Family == ZNET_FAMILY_IPV4) {
    sockaddr_in result{AF_INET, htons(address.Port), load<in_addr>(address.Address)};
    std::memcpy(native, &result, sizeof result);
  } else {
    // The 0 is the flow information, which znetaddr doesn't carry.
    sockaddr_in6 result{AF_INET6, htons(address.Port), 0, load<in6_addr>(address.Address),
                        address.Scope};
    std::memcpy(native, &result, sizeof result);
  }
  return nativeSize(address);
}

znetfamily nativeFamily(const void* native) {
  switch (load<sa_family_t>(native)) {
    case AF_INET:
      return ZNET_FAMILY_IPV4;
    case AF_INET6:
      return ZNET_FAMILY_IPV6;
    default:
      return ZNET_FAMILY_UNSPEC;
  }
}

znetaddr fromNative(const void* native) {
  znetaddr address{.Family = static_cast<uint16>(nativeFamily(native))};
  if (address.Family == ZNET_FAMILY_IPV4) {
    auto source = load<sockaddr_in>(native);
    address.Port = ntohs(source.sin_port);
    std::memcpy(address.Address, &source.sin_addr, sizeof source.sin_addr);
  } else if (address.Family == ZNET_FAMILY_IPV6) {
    auto source = load<sockaddr_in6>(native);
    address.Port = ntohs(source.sin6_port);
    address.Scope = source.sin6_scope_id;
    std::memcpy(address.Address, &source.sin6_addr, sizeof source.sin6_addr);
  }
  return address;
}

// IF_NAMESIZE is 16 and counts the closing zero, so a name of 15 characters fits and one of 16
// gives 0.
uint32 interfaceIndex(std::string_view name) {
  char terminated[IF_NAMESIZE] = {};
  // The system would end the name at a zero byte or a colon, and so find another interface.
  if (name.size() >= IF_NAMESIZE || name.find_first_of({":\0", 2}) != name.npos) return 0;
  // copy() adds no zero; the cleared array supplies it.
  name.copy(terminated, name.size());
  return if_nametoindex(terminated);
}

}  // namespace zrt::platform
