// Looking a host up on the calling thread.
#include "zrt/net/lookup.h"

#include "platform/host_lookup.h"
#include "zrt/core/vector.h"
#include "zrt/net/error.h"

namespace zrt::net {
namespace {

constexpr Call kResult{kNetErrors, ZNET_ERROR_DNS_RESULT, "resolve"};

// Collects the system's answers through a callback, then builds the list in one go. Null stands
// for a failed lookup, an address that couldn't be stored, or an empty answer.
znetaddrlist* askSystem(cstr host, uint16 port, znetfamily family) {
  struct Found {
    Vector<znetaddr> addresses;
    bool complete = true;
  } found;
  auto add = [](const znetaddr& address, ptr context) {
    auto& [addresses, complete] = *static_cast<Found*>(context);
    // After one failed push the flag stays false and later addresses are passed over, so a partial
    // answer is not returned as a full one.
    complete = complete && addresses.push(address);
  };
  if (int code = platform::lookUpHost(host, family, add, &found)) {
    return fail({platform::lookupErrorKind(code), ZNET_ERROR_DNS_RESOLVE, code, kNetErrors.name,
                 "resolve", "host name resolution failed"});
  }
  // Checked before the empty case, or a first push that failed would be reported as a host without
  // addresses.
  if (!found.complete) return nullptr;
  if (found.addresses.empty()) {
    return kResult.fail(ZERR_NOT_FOUND, "resolver returned no supported addresses");
  }
  // The lookup takes no port, so each address gets it here.
  for (znetaddr& address : found.addresses) address.Port = port;
  return zrtNetAddrListCreate(found.addresses.data(), found.addresses.size());
}

}  // namespace

bool checkQuestion(cstr host, znetfamily family, cstr operation) {
  if (!host || !*host) return fail(ZERR_ARGUMENT);
  return isLookupFamily(family) || kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_FAMILY, operation,
                                                   "unsupported DNS address family");
}

bool parseNumericHost(std::string_view host, uint16 port, znetaddr* address) {
  // Brackets go only as a pair: "[::1]" becomes "::1", while "[::1" is parsed as it stands. "[]"
  // leaves nothing and is refused below.
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  return !host.empty() && parseAddress(address, host, port, true) == AddressParse::kParsed;
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

znetaddrlist* zrtNetResolve(cstr host, uint16 port, znetfamily family) {
  if (!checkQuestion(host, family, "resolve")) return nullptr;
  znetaddr address;
  // Only a host that isn't numeric goes to the system, so an address as text is answered without a
  // lookup.
  if (!parseNumericHost(host, port, &address)) return askSystem(host, port, family);
  if (family != ZNET_FAMILY_UNSPEC && family != address.Family) {
    return kResult.fail(ZERR_NOT_FOUND, "numeric host does not match requested family");
  }
  return zrtNetAddrListCreate(&address, 1);
}

znetaddrlist* zrtNetLookup(cstr host, znetfamily family) { return zrtNetResolve(host, 0, family); }

bool zrtNetResolveOne(znetaddr* address, cstr host, uint16 port, znetfamily family) {
  if (!address) return fail(ZERR_ARGUMENT);
  AddressListPtr list(zrtNetResolve(host, port, family));
  // Copied out because the handle destroys the list on return. A list from zrtNetResolve holds at
  // least one address, so index 0 exists; on failure the caller's address is left as it was.
  if (list) *address = *zrtNetAddrListGet(list.get(), 0);
  return list != nullptr;
}
