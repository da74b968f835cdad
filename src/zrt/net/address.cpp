// Addresses as values: making, comparing, classifying and converting them.
#include "zrt/net/address.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>
#include <tuple>

#include "platform/socket_address.h"
#include "zrt/net/error.h"

namespace zrt::net {
namespace {

struct Network {
  znetfamily family;
  uint8 prefix[16];
  int bits;

  bool contains(const znetaddr& address) const {
    if (address.Family != family || std::memcmp(address.Address, prefix, bits / 8)) return false;
    // The test for whole bytes has to come first: with 128 bits the next index would be 16, past
    // the end of both arrays.
    return bits % 8 == 0 || (address.Address[bits / 8] ^ prefix[bits / 8]) >> (8 - bits % 8) == 0;
  }
};

// Null is in no network and gives plain false without an error. The networks may mix families,
// since each one matches its own family only.
bool isIn(const znetaddr* address, std::initializer_list<Network> networks) {
  return address && std::any_of(networks.begin(), networks.end(),
                                [&](const Network& network) { return network.contains(*address); });
}

// What tells hosts apart, without the bytes that the family does not use.
auto hostKey(const znetaddr& address) {
  // The order of the tuple is also the sort order: family, then bytes from the most significant
  // one, then scope. An IPv4 scope counts as 0, so leftovers in that field cannot make equal hosts
  // differ.
  bool isIPv6 = address.Family == ZNET_FAMILY_IPV6;
  std::array<uint8, 16> used{};
  if (isInternetFamily(address.Family)) std::memcpy(used.data(), address.Address, isIPv6 ? 16 : 4);
  return std::tuple(address.Family, used, isIPv6 ? address.Scope : 0);
}

}  // namespace

Failed failAddressFamily(cstr operation) {
  return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_FAMILY, operation,
                         "unsupported network address family");
}

}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

bool zrtNetAddrAny(znetaddr* address, znetfamily family, uint16 port) {
  if (!address) return fail(ZERR_ARGUMENT);
  // Checked before the assignment below, which replaces the whole record and so zeroes the address
  // bytes and the scope. On failure the caller's record stays as it was.
  if (!isInternetFamily(family)) return failAddressFamily("initialize-address");
  *address = {static_cast<uint16>(family), port};
  return true;
}

bool zrtNetAddrLoopback(znetaddr* address, znetfamily family, uint16 port) {
  if (!zrtNetAddrAny(address, family, port)) return false;
  if (family == ZNET_FAMILY_IPV4) address->Address[0] = 127;
  address->Address[family == ZNET_FAMILY_IPV4 ? 3 : 15] = 1;
  return true;
}

// Testing the left family is enough, because keys of different families differ. An IPv4 address
// and its mapped IPv6 form are therefore not the same, nor are IPv6 addresses with different
// scopes.
bool zrtNetAddrSameIP(const znetaddr* left, const znetaddr* right) {
  return left && right && isInternetFamily(left->Family) && hostKey(*left) == hostKey(*right);
}

bool zrtNetAddrEqual(const znetaddr* left, const znetaddr* right) {
  return zrtNetAddrSameIP(left, right) && left->Port == right->Port;
}

// Null yields 0, the same number as for equal addresses. The port decides only between equal
// hosts.
int zrtNetAddrCompare(const znetaddr* left, const znetaddr* right) {
  if (!left || !right) return fail(ZERR_ARGUMENT).as(0);
  auto order = std::pair(hostKey(*left), left->Port) <=> std::pair(hostKey(*right), right->Port);
  return (order > 0) - (order < 0);
}

bool zrtNetAddrIsUnspecified(const znetaddr* address) {
  return isIn(address, {{ZNET_FAMILY_IPV4, {}, 32}, {ZNET_FAMILY_IPV6, {}, 128}});
}

bool zrtNetAddrIsLoopback(const znetaddr* address) {
  return isIn(address, {{ZNET_FAMILY_IPV4, {127}, 8},
                        {ZNET_FAMILY_IPV6, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}, 128}});
}

bool zrtNetAddrIsMulticast(const znetaddr* address) {
  // Four bits of 224 cover first bytes 224 to 239.
  return isIn(address, {{ZNET_FAMILY_IPV4, {224}, 4}, {ZNET_FAMILY_IPV6, {0xff}, 8}});
}

bool zrtNetAddrIsLinkLocal(const znetaddr* address) {
  // Ten bits are the byte 0xfe and the top two bits of the next, so fe80 to febf match and fec0
  // does not.
  return isIn(address, {{ZNET_FAMILY_IPV4, {169, 254}, 16}, {ZNET_FAMILY_IPV6, {0xfe, 0x80}, 10}});
}

bool zrtNetAddrIsPrivate(const znetaddr* address) {
  return isIn(address, {{ZNET_FAMILY_IPV4, {10}, 8},
                        {ZNET_FAMILY_IPV4, {172, 16}, 12},
                        {ZNET_FAMILY_IPV4, {192, 168}, 16},
                        {ZNET_FAMILY_IPV6, {0xfc}, 7}});
}

bool zrtNetAddrIsMapped(const znetaddr* address) {
  return isIn(address, {{ZNET_FAMILY_IPV6, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff}, 96}});
}

bool zrtNetAddrUnmap(const znetaddr* address, znetaddr* result) {
  if (!address || !result) return fail(ZERR_ARGUMENT);
  if (!isInternetFamily(address->Family)) return failAddressFamily("unmap-address");
  const uint8* quad = address->Address + 12;
  // Built before `result` is written, so both arguments may be the same object. The port is kept
  // and the scope is dropped, as IPv4 has none here.
  znetaddr unmapped{ZNET_FAMILY_IPV4, address->Port, 0, {quad[0], quad[1], quad[2], quad[3]}};
  *result = zrtNetAddrIsMapped(address) ? unmapped : *address;
  return true;
}

bool zrtNetAddrToNative(const znetaddr* address, void* native, size_t* size) {
  if (!address || !size) return fail(ZERR_ARGUMENT);
  if (!isInternetFamily(address->Family)) return failAddressFamily("to-native-address");
  // `size` brings in the room and takes out the need in one step. It is set before the checks
  // below, so a caller can ask with a null buffer, or retry after ZERR_RANGE with the size it was
  // given.
  size_t room = std::exchange(*size, platform::nativeSize(*address));
  if (!native) return true;
  if (room < *size) {
    return kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_BUFFER, "to-native-address",
                           "native address buffer is too small");
  }
  platform::toNative(*address, native);
  return true;
}

bool zrtNetAddrFromNative(znetaddr* address, const void* native, size_t size) {
  // The family must be read from the native block before its full length is known, so this demands
  // only the IPv4 size. The longer IPv6 form is checked below, before it is converted.
  if (!address || !native || size < platform::kNativeIPv4Size) return fail(ZERR_ARGUMENT);
  znetfamily family = platform::nativeFamily(native);
  if (family == ZNET_FAMILY_UNSPEC) {
    return kNetErrors.fail(ZERR_UNSUPPORTED, ZNET_ERROR_NATIVE, "from-native-address",
                           "unsupported native address family");
  }
  if (family == ZNET_FAMILY_IPV6 && size < platform::kNativeIPv6Size) {
    return kNetErrors.fail(ZERR_VALUE, ZNET_ERROR_NATIVE, "from-native-address",
                           "truncated IPv6 native address");
  }
  *address = platform::fromNative(native);
  return true;
}
