/*
 * Translates between host names and addresses through getaddrinfo() and getnameinfo(), whose own
 * error codes are passed on for lookupErrorKind() to sort.
 */
#include "platform/host_lookup.h"

#include <netdb.h>

#include "platform/socket_address.h"

namespace zrt::platform {

int lookUpHost(cstr host, znetfamily family, void (*found)(const znetaddr& address, ptr context),
               ptr context) {
  // Without a socket type, every address would come once for each.
  addrinfo hints{.ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM};
  if (family != ZNET_FAMILY_UNSPEC)
    hints.ai_family = family == ZNET_FAMILY_IPV4 ? AF_INET : AF_INET6;
  addrinfo* results;
  if (int code = getaddrinfo(host, nullptr, &hints, &results)) return code;
  // `address` lives for one round, so `found` has to copy what it wants to keep. Results of other
  // families are skipped, so success doesn't prove that `found` was called.
  for (const addrinfo* result = results; result; result = result->ai_next) {
    znetaddr address = fromNative(result->ai_addr);
    if (address.Family != ZNET_FAMILY_UNSPEC) found(address, context);
  }
  freeaddrinfo(results);
  return 0;
}

int lookUpName(const znetaddr& address, std::span<char> name) {
  // Large enough for an IPv4 address as well; `size` tells which it is.
  sockaddr_in6 native;
  socklen_t size = toNative(address, &native);
  // Without NI_NAMEREQD, an address that has no name would come back as digits and look like
  // success.
  return getnameinfo(reinterpret_cast<sockaddr*>(&native), size, name.data(), name.size(), nullptr,
                     0, NI_NAMEREQD);
}

zerrkind lookupErrorKind(int code) {
  switch (code) {
    case EAI_NONAME:
    case EAI_NODATA:
    case EAI_ADDRFAMILY:
      return ZERR_NOT_FOUND;
    case EAI_AGAIN:
      return ZERR_AGAIN;
    case EAI_MEMORY:
      return ZERR_MEMORY;
    case EAI_FAMILY:
    case EAI_SOCKTYPE:
    case EAI_BADFLAGS:
      return ZERR_UNSUPPORTED;
    // Includes EAI_SYSTEM, whose real reason is in errno.
    default:
      return ZERR_IO;
  }
}

}  // namespace zrt::platform
