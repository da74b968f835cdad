// The system lists one entry for each interface's link, and one for each address with the name of
// its interface.
#include "platform/interfaces.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>

#include "platform/descriptor.h"
#include "platform/posix.h"
#include "platform/socket_address.h"

namespace zrt::platform {
namespace {

// What the views of one interface point to.
struct Names {
  char name[IF_NAMESIZE];
  uint8 hardware[sizeof sockaddr_ll::sll_addr];
};

constexpr std::pair<unsigned, znetinterfaceflag> kFlags[] = {
    {IFF_UP, ZNET_INTERFACE_UP},
    {IFF_RUNNING, ZNET_INTERFACE_RUNNING},
    {IFF_LOOPBACK, ZNET_INTERFACE_LOOPBACK},
    {IFF_BROADCAST, ZNET_INTERFACE_BROADCAST},
    {IFF_POINTOPOINT, ZNET_INTERFACE_POINT_TO_POINT},
    {IFF_MULTICAST, ZNET_INTERFACE_MULTICAST}};

// A tunnel's link has no address at all.
bool isLink(const ifaddrs* entry) {
  return !entry->ifa_addr || entry->ifa_addr->sa_family == AF_PACKET;
}

// An IPv4 address may carry a label such as "eth0:1".
bool isAddressOf(const ifaddrs* entry, zstrview interface) {
  std::string_view label = entry->ifa_name;
  // isLink() must come first, as it rules out the null address that nativeFamily() would be given.
  // Cutting at the colon makes "eth0:1" belong to "eth0"; a label without one is compared whole.
  return !isLink(entry) && nativeFamily(entry->ifa_addr) != ZNET_FAMILY_UNSPEC &&
         label.substr(0, label.find(':')) == std::string_view(interface.Data, interface.Size);
}

// The request goes by name, and the socket is only there because ioctl() needs one. If either
// fails, the result is 0.
uint32 mtuOf(const Names& names) {
  Descriptor any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  ifreq request = {};
  std::memcpy(request.ifr_name, names.name, sizeof names.name);
  return ioctl(any.get(), SIOCGIFMTU, &request) == 0 ? request.ifr_mtu : 0;
}

znetinterface describeLink(const ifaddrs* entry, Names* names) {
  *names = {};
  // Copies at most IF_NAMESIZE - 1 characters into the zeroed array, so the name stays terminated.
  // copy() returns the length, which becomes the size of the view.
  zstrview name{names->name, std::string_view(entry->ifa_name).copy(names->name, IF_NAMESIZE - 1)};
  auto* link = reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
  // A link without an address carries no index either, so it is looked up by name.
  uint32 index = link ? link->sll_ifindex : if_nametoindex(names->name);
  znetinterface interface { index, index, 0, mtuOf(*names), name, name };
  for (auto [native, flag] : kFlags) {
    if (entry->ifa_flags & native) interface.Flags |= flag;
  }
  if (link) {
    std::memcpy(names->hardware, link->sll_addr, sizeof names->hardware);
    // The reported length may exceed the array: 20 would be cut to the 8 bytes that sll_addr
    // holds.
    interface.HardwareAddress = {names->hardware,
                                 std::min<size_t>(link->sll_halen, sizeof names->hardware)};
  }
  return interface;
}

znetinterfaceaddress describeAddress(const ifaddrs* entry) {
  znetinterfaceaddress address{fromNative(entry->ifa_addr), ZNET_INTERFACE_PREFIX_UNKNOWN};
  if (!entry->ifa_netmask) return address;
  // From here the length is known and counts the set bits of the mask: bytes of 255, 255, 255 and
  // 0 add up to 24.
  address.PrefixLength = 0;
  for (uint8 byte : fromNative(entry->ifa_netmask).Address) {
    address.PrefixLength += std::popcount(byte);
  }
  return address;
}

}  // namespace

// Goes through the entries once to count and once more to fill, since everything has to fit in a
// single allocation.
int listInterfaces(void* (*allocate)(size_t size), znetinterfacelist* list) {
  ifaddrs* first;
  if (getifaddrs(&first) != 0) return errno;
  // Frees the system's list on every way out from here.
  std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> entries(first, freeifaddrs);
  size_t links = 0, others = 0;
  for (ifaddrs* entry = first; entry; entry = entry->ifa_next) ++(isLink(entry) ? links : others);
  *list = {};
  if (links == 0) return 0;

  // Room for the interfaces, then the addresses, then the names. Two links and three other entries
  // take 2 znetinterface, 3 znetinterfaceaddress and 2 Names. Names come last because they are
  // bytes and need no alignment. Entries that turn out to belong to no interface leave their slots
  // unused.
  auto* interfaces = static_cast<znetinterface*>(allocate(
      links * (sizeof(znetinterface) + sizeof(Names)) + others * sizeof(znetinterfaceaddress)));
  if (!interfaces) return ENOMEM;
  auto* address = reinterpret_cast<znetinterfaceaddress*>(interfaces + links);
  const znetinterfaceaddress* end = address + others;
  auto* names = reinterpret_cast<Names*>(address + others);
  // Searching all entries anew for each link puts the addresses of one interface next to each
  // other, so that a pointer to the first and a count describe them.
  for (ifaddrs* link = first; link; link = link->ifa_next) {
    if (!isLink(link)) continue;
    znetinterface& interface = interfaces[list->Count++] = describeLink(link, names++);
    // The bound matters only if a renaming under way has given two links one name.
    for (ifaddrs* entry = first; entry && address != end; entry = entry->ifa_next) {
      if (!isAddressOf(entry, interface.Name)) continue;
      if (interface.AddressCount++ == 0) interface.Addresses = address;
      *address++ = describeAddress(entry);
    }
  }
  // Moves only the interfaces. Their views and pointers lead to the two areas behind, which stay
  // in place.
  std::sort(interfaces, interfaces + links,
            [](const auto& left, const auto& right) { return left.IPv4Index < right.IPv4Index; });
  list->Items = interfaces;
  return 0;
}

int hostName(std::span<char, kHostNameSize> name) {
  return errorOf(gethostname(name.data(), name.size()));
}

}  // namespace zrt::platform
