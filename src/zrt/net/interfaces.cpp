// Questions about this machine. Each takes a list of the interfaces for itself.
#include "platform/interfaces.h"

#include <algorithm>
#include <cstring>

#include "platform/host_lookup.h"
#include "zrt/codec.h"
#include "zrt/core/view.h"
#include "zrt/net/address.h"
#include "zrt/net/error.h"
#include "zrt/string.h"

using namespace zrt;
using namespace zrt::net;

namespace {

// Holds one list for a scope. Freeing is right even after a failed take(), which leaves the list
// empty. Pointers into the items die with this object, so results must be copied out first.
class Interfaces {
 public:
  Interfaces() = default;
  Interfaces(const Interfaces&) = delete;
  ~Interfaces() { zrtNetInterfacesFree(&list_); }

  [[nodiscard]] bool take() { return zrtNetInterfaces(&list_); }
  const znetinterface* begin() const { return list_.Items; }
  const znetinterface* end() const { return list_.Items + list_.Count; }

 private:
  znetinterfacelist list_ = {};
};

// Keeps the first of the candidates with the highest score.
template <class T>
struct Best {
  void consider(const T& candidate, int points) {
    // On a tie the earlier candidate stays. Starting from -1 lets even a score of 0 win. Only the
    // address is kept, so the candidate must outlive this object.
    if (points <= score) return;
    value = &candidate;
    score = points;
  }

  const T* value = nullptr;
  int score = -1;
};

// Each weight exceeds all the lower ones together, those for addresses included: 64 is more than
// 32 + 16 + 8 + 1. So being up counts first, then running, then not being loopback.
int scoreOf(const znetinterface& interface) {
  return (interface.Flags & ZNET_INTERFACE_UP ? 64 : 0) +
         (interface.Flags & ZNET_INTERFACE_RUNNING ? 32 : 0) +
         (interface.Flags & ZNET_INTERFACE_LOOPBACK ? 0 : 16);
}

// Adds at most 9, less than the smallest weight of an interface, so the address only decides
// between interfaces that are equally good. IPv6 wins over IPv4 if nothing else differs.
int scoreOf(const znetaddr& address) {
  return (zrtNetAddrIsLinkLocal(&address) ? 0 : 8) + (address.Family == ZNET_FAMILY_IPV6);
}

// A copy, because the list that the address comes from is freed when findHardware() returns.
struct Hardware {
  uint8 data[8];
  size_t size;
};

bool findHardware(Hardware* hardware) {
  Interfaces interfaces;
  if (!interfaces.take()) return false;
  Best<zbytesview> best;
  for (const znetinterface& interface : interfaces) {
    // An address that is empty or all zeros counts as none, so a result has at least one byte.
    bool isSet =
        asText(interface.HardwareAddress).find_first_not_of('\0') != std::string_view::npos;
    if (isSet) best.consider(interface.HardwareAddress, scoreOf(interface));
  }
  if (!best.value) {
    return kNetErrors.fail(ZERR_NOT_FOUND, ZNET_ERROR_INTERFACE_HARDWARE, "local-hardware",
                           "no usable local hardware address was found");
  }
  hardware->size = best.value->Size;
  std::memcpy(hardware->data, best.value->Data, hardware->size);
  return true;
}

bool findHostName(std::span<char, platform::kHostNameSize> name) {
  constexpr Call call{kNetErrors, ZNET_ERROR_HOST_NAME, "host-name"};
  return call.check(platform::hostName(name), "host name query failed") &&
         (name[0] || call.fail(ZERR_NOT_FOUND, "host name is empty"));
}

// A null buffer is allowed only with no capacity, which is how a caller asks for the size alone.
bool checkRoom(const void* buffer, size_t capacity) {
  return buffer || capacity == 0 || fail(ZERR_ARGUMENT);
}

bool checkFamily(znetfamily family) {
  return family == ZNET_FAMILY_UNSPEC || isInternetFamily(family) || fail(ZERR_ARGUMENT);
}

}  // namespace

bool zrtNetInterfaces(znetinterfacelist* list) {
  if (!list) return fail(ZERR_ARGUMENT);
  // Filled in first, so that the caller's list stays as it was if the query fails.
  znetinterfacelist found;
  if (int error = platform::listInterfaces([](size_t size) { return zrtMalloc(size); }, &found)) {
    return kNetErrors.failSystem(ZNET_ERROR_INTERFACE_QUERY, "interfaces", error,
                                 "failed to enumerate network interfaces");
  }
  *list = found;
  return true;
}

void zrtNetInterfacesFree(znetinterfacelist* list) {
  // Leaves an empty list behind, so freeing it again does no harm.
  if (list) destroy(std::exchange(*list, {}).Items);
}

uint32 zrtNetInterfaceIndex(cstr name, znetfamily family) {
  if (!name || !*name) return fail(ZERR_ARGUMENT).as(0);
  Interfaces interfaces;
  // The family is only checked for validity and doesn't narrow the search.
  if (!checkFamily(family) || !interfaces.take()) return 0;
  for (const znetinterface& interface : interfaces) {
    // An index of 0 is passed over even if the name matches, because 0 is how this function
    // reports failure.
    if (asText(interface.Name) == name && interface.IPv4Index) return interface.IPv4Index;
  }
  constexpr Call call{kNetErrors, ZNET_ERROR_INTERFACE_INDEX, "interface-index"};
  return call.fail(ZERR_NOT_FOUND, "network interface name was not found").as(0);
}

size_t zrtNetInterfaceName(uint32 index, znetfamily family, char* buffer, size_t capacity) {
  constexpr Call call{kNetErrors, ZNET_ERROR_INTERFACE_NAME, "interface-name"};
  // Refused before the search, which could otherwise match an entry whose index is 0.
  if (index == 0) return fail(ZERR_ARGUMENT).as(SIZE_MAX);
  Interfaces interfaces;
  if (!checkFamily(family) || !checkRoom(buffer, capacity) || !interfaces.take()) return SIZE_MAX;
  for (const znetinterface& interface : interfaces) {
    if (interface.IPv4Index != index) continue;
    return copyText(asText(interface.Name), buffer, capacity, call.operation,
                    "interface name buffer is too small");
  }
  return call.fail(ZERR_NOT_FOUND, "network interface index was not found").as(SIZE_MAX);
}

bool zrtNetLocalAddress(znetaddr* result, znetfamily family) {
  if (!result) return fail(ZERR_ARGUMENT);
  Interfaces interfaces;
  if (!checkFamily(family) || !interfaces.take()) return false;
  // Points into the list, so the winner is copied out before `interfaces` goes.
  Best<znetaddr> best;
  for (const znetinterface& interface : interfaces) {
    for (const auto& [address, prefix] : std::span(interface.Addresses, interface.AddressCount)) {
      bool usable = (family == ZNET_FAMILY_UNSPEC || family == address.Family) &&
                    !zrtNetAddrIsUnspecified(&address) && !zrtNetAddrIsMulticast(&address);
      // Loopback isn't excluded, it just scores lower, so a machine with nothing else still gets
      // an answer. With both interfaces up and running, a global IPv4 address on a network card
      // has 64 + 32 + 16 + 8 = 120, a link-local IPv6 one there 113, and ::1 on loopback 105.
      if (usable) best.consider(address, scoreOf(interface) + scoreOf(address));
    }
  }
  if (!best.value) {
    return kNetErrors.fail(ZERR_NOT_FOUND, ZNET_ERROR_INTERFACE_ADDRESS, "local-address",
                           "no usable local interface address was found");
  }
  *result = *best.value;
  return true;
}

size_t zrtNetLocalAddressText(znetfamily family, char* buffer, size_t capacity) {
  znetaddr address;
  // After a failure the error is already set by whichever call failed, and the text is not
  // attempted.
  if (!checkRoom(buffer, capacity) || !zrtNetLocalAddress(&address, family)) return SIZE_MAX;
  return zrtNetAddrText(&address, buffer, capacity);
}

str zrtNetLocalAddressString(znetfamily family) {
  znetaddr address;
  return zrtNetLocalAddress(&address, family) ? zrtNetAddrString(&address) : nullptr;
}

size_t zrtNetLocalHardware(void* buffer, size_t capacity) {
  Hardware hardware;
  if (!checkRoom(buffer, capacity) || !findHardware(&hardware)) return SIZE_MAX;
  // The size is returned even if it doesn't fit, so the caller must compare it with the capacity.
  // For 6 bytes and a capacity of 4 the result is 6, with ZERR_RANGE set and nothing copied. A
  // null buffer can't get into this branch: its capacity is 0 and the size is at least 1.
  if (capacity >= hardware.size) {
    std::memcpy(buffer, hardware.data, hardware.size);
  } else if (buffer) {
    kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_BUFFER, "local-hardware",
                    "hardware address buffer is too small");
  }
  return hardware.size;
}

size_t zrtNetLocalHardwareText(char* buffer, size_t capacity) {
  Hardware hardware;
  if (!checkRoom(buffer, capacity) || !findHardware(&hardware)) return SIZE_MAX;
  size_t length = 2 * hardware.size;
  // Strictly greater, to leave room for the terminator: 6 bytes make 12 digits and need a capacity
  // of 13. The length returned leaves the terminator out.
  if (capacity > length) {
    zrtHexEncode(hardware.data, hardware.size, buffer, capacity, &length, ZHEX_UPPER);
  } else if (buffer) {
    // A buffer that is too small still ends up as a valid, empty string, if it has room for one
    // character.
    if (capacity) buffer[0] = '\0';
    kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_BUFFER, "local-hardware-text",
                    "hardware address text buffer is too small");
  }
  return length;
}

str zrtNetLocalHardwareString(void) {
  Hardware hardware;
  if (!findHardware(&hardware)) return nullptr;
  return zrtHexEncodeNew(hardware.data, hardware.size, ZHEX_UPPER);
}

size_t zrtNetHostName(char* buffer, size_t capacity) {
  char name[platform::kHostNameSize];
  // The name is fetched whole before the caller's buffer is touched, so a failed query leaves that
  // buffer alone.
  if (!checkRoom(buffer, capacity) || !findHostName(name)) return SIZE_MAX;
  return copyText(name, buffer, capacity, "host-name", "host name buffer is too small");
}

str zrtNetHostNameString(void) {
  char name[platform::kHostNameSize];
  return findHostName(name) ? zrtStrDup(name) : nullptr;
}

str zrtNetReverse(const znetaddr* address) {
  if (!address) return fail(ZERR_ARGUMENT);
  // Only internet addresses have names to look up, so others are refused before the resolver is
  // asked.
  if (!isInternetFamily(address->Family)) return failAddressFamily("to-native-address");
  char name[1025];
  if (int code = platform::lookUpName(*address, name)) {
    // Built by hand because the resolver has its own error codes, which are not errno values: the
    // code is kept as it is and also translated into a general kind.
    return fail({platform::lookupErrorKind(code), ZNET_ERROR_DNS_REVERSE, code, kNetErrors.name,
                 "reverse", "reverse host name resolution failed"});
  }
  return zrtStrDup(name);
}
