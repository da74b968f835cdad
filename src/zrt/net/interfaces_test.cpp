/*
 * Holds the interface calls against what the system itself says: if_nametoindex for the indexes,
 * /sys/class/net for MTU and hardware address, and uname for the host name. The list test needs a
 * loopback interface in first place. Buffers that are too small are tried on purpose, to pin down
 * what is returned and what is left in them.
 */
#include <net/if.h>
#include <sys/utsname.h>

#include <fstream>

#include "testing/memory_testing.h"
#include "zrt/net/socket_testing.h"
#include "zrt/net_interface.h"

namespace zrt::test {
namespace {

// Nothing where the system doesn't show its interfaces as files.
std::string systemSays(const znetinterface& interface, const char* fact) {
  // Stays empty when the file can't be read, which the caller takes as the sign to skip the
  // comparison.
  std::string text;
  std::ifstream("/sys/class/net/" + std::string(interface.Name.Data) + "/" + fact) >> text;
  // Without colons "00:1a" becomes "001a", the plain hex digits that the test compares with.
  std::erase(text, ':');
  return text;
}

TEST(Interfaces, AgreeWithTheSystem) {
  ExpectNoLeaks noLeaks;
  znetinterfacelist list;
  ASSERT_TRUE(zrtNetInterfaces(&list));
  for (const znetinterface& interface : std::span(list.Items, list.Count)) {
    EXPECT_EQ(interface.IPv4Index, if_nametoindex(interface.Name.Data));
    EXPECT_EQ(zrtNetInterfaceIndex(interface.Name.Data, ZNET_FAMILY_IPV6), interface.IPv6Index);
    if (systemSays(interface, "mtu").empty()) continue;
    EXPECT_EQ(std::to_string(interface.Mtu), systemSays(interface, "mtu"));
    // Sixteen digits are eight bytes, so of a longer system address just that much is compared.
    EXPECT_EQ(toHex(asText(interface.HardwareAddress)),
              systemSays(interface, "address").substr(0, 16));
  }
  const znetinterface& first = list.Items[0];
  EXPECT_EQ(first.Flags, ZNET_INTERFACE_UP | ZNET_INTERFACE_RUNNING | ZNET_INTERFACE_LOOPBACK);
  ASSERT_GE(first.AddressCount, 1u);
  EXPECT_EQ(takeText(zrtNetAddrString(&first.Addresses[0].Address)), "127.0.0.1");
  EXPECT_EQ(first.Addresses[0].PrefixLength, 8);
  zrtNetInterfacesFree(&list);

  // Room for one character and the terminator. The name "lo" is cut to "l", yet the result is its
  // full length, 2.
  char name[2];
  EXPECT_EQ(zrtNetInterfaceName(1, ZNET_FAMILY_UNSPEC, name, sizeof name), 2u);
  EXPECT_STREQ(name, "l");
  EXPECT_ERROR(ZERR_RANGE, "interface name buffer is too small");
  EXPECT_FAILS(zrtNetInterfaceIndex("no such", ZNET_FAMILY_IPV4), ZERR_NOT_FOUND);
}

TEST(Interfaces, TheLocalAddressCanBeBound) {
  znetaddr address;
  ASSERT_TRUE(zrtNetLocalAddress(&address, ZNET_FAMILY_IPV4));
  EXPECT_TRUE(zrtNetSocketBind(openSocket(ZNET_SOCKET_DGRAM).get(), &address));
}

TEST(Interfaces, AHardwareAddressIsNeverWrittenInPart) {
  // A null buffer with no capacity asks for the size alone.
  size_t size = zrtNetLocalHardware(nullptr, 0);
  if (size == SIZE_MAX) GTEST_SKIP() << "no hardware address";
  // Eight bytes make sixteen digits and a terminator. The "x" is there to show that the failing
  // call below clears the text.
  char data[8], text[17] = "x";
  ASSERT_EQ(zrtNetLocalHardware(data, size), size);
  // One byte short, as the terminator has no room: six bytes make 12 digits and need 13. The
  // length comes back all the same.
  EXPECT_EQ(zrtNetLocalHardwareText(text, 2 * size), 2 * size);
  EXPECT_STREQ(text, "");
  EXPECT_ERROR(ZERR_RANGE, "hardware address text buffer is too small");
  zrtNetLocalHardwareText(text, 2 * size + 1);
  EXPECT_EQ(fromHex(text), std::string_view(data, size));
  EXPECT_EQ(takeText(zrtNetLocalHardwareString()), text);
}

TEST(Interfaces, NamesOfTheHost) {
  utsname system;
  uname(&system);
  EXPECT_EQ(takeText(zrtNetHostNameString()), system.nodename);
  znetaddr address = ipAddress("127.0.0.1");
  EXPECT_TRUE(takeText(zrtNetReverse(&address)).starts_with("localhost"));
}

}  // namespace
}  // namespace zrt::test
