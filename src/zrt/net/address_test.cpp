/*
 * Checks addresses and address lists with tables of border cases and with round trips through text
 * and the native socket form. Most cases are written as text: one helper parses it with a default
 * port of 7 and another writes the value back, so expected results can be compared as strings.
 * Failing calls are checked by error code and often by message. For random text, the C library's
 * own parser and formatter decide what is right.
 */
#include "zrt/net/address.h"

#include <arpa/inet.h>
#include <net/if.h>

#include <random>

#include "testing/test.h"

namespace zrt::net {
namespace {

// The default port 7 shows up in a result only if the text gave no port. A text that fails to
// parse is reported, but the test goes on.
znetaddr endpoint(const char* text) {
  znetaddr address{};
  EXPECT_TRUE(zrtNetAddrParseEndpoint(&address, text, 7)) << text;
  return address;
}

std::string text(const znetaddr& address) {
  return test::takeText(zrtNetAddrEndpointString(&address));
}

TEST(Address, EndpointsReadAndWriteCanonically) {
  // The cases cover leading zeros in a port, two zero runs of equal length of which the first is
  // shortened, a single zero group that is not, and the largest scope. The number of "lo" depends
  // on the machine and is looked up.
  const std::pair<std::string, std::string> cases[] = {
      {"1.2.3.4:0000080", "1.2.3.4:80"},
      {"1.2.3.4", "1.2.3.4:7"},
      {"[::1]", "[::1]:7"},
      {"[::1%3]:443", "[::1%3]:443"},
      {"2001:DB8:0:0:1:0:0:1", "[2001:db8::1:0:0:1]:7"},
      {"1:0:2:3:4:5:6:7", "[1:0:2:3:4:5:6:7]:7"},
      {"::ffff:102:304%4294967295", "[::ffff:1.2.3.4%4294967295]:7"},
      {"::1.2.3.4", "[::102:304]:7"},
      {"fe80::1%lo", "[fe80::1%" + std::to_string(if_nametoindex("lo")) + "]:7"},
  };
  for (auto& [input, canonical] : cases) EXPECT_EQ(text(endpoint(input.c_str())), canonical);
}

TEST(Address, BadEndpointsSayWhyAndWriteNothing) {
  const std::pair<const char*, const char*> cases[] = {
      {"01.2.3.4", "invalid numeric IP address"},
      {"1.2.3.4%1", "invalid numeric IP address"},
      {"%12", "invalid IPv6 scope identifier"},
      {"fe80::1%", "invalid IPv6 scope identifier"},
      {"fe80::1%1%2", "invalid IPv6 scope identifier"},
      {"fe80::1%4294967296", "invalid IPv6 scope identifier"},
      {"fe80::1%lo:1", "invalid IPv6 scope identifier"},
      {"[::1", "IPv6 endpoint is missing a closing bracket"},
      {"[::1]x", "IPv6 endpoint has text after its closing bracket"},
      {"[::1]:", "invalid network endpoint port"},
      {"1.2.3.4:65536", "invalid network endpoint port"},
      {"1.2.3.4:-0", "invalid network endpoint port"},
      {"[]:80", "network endpoint address is invalid"},
      {"[1.2.3.4]:80", "bracketed endpoint is not IPv6"},
      {"localhost:80", "unbracketed endpoint with a port must use IPv4"},
  };
  for (auto [input, message] : cases) {
    znetaddr address{};
    EXPECT_FAILS(zrtNetAddrParseEndpoint(&address, input, 7), ZERR_VALUE, message) << input;
    // The family was zero before the call, so this shows that a failed parse left the output
    // alone.
    EXPECT_EQ(address.Family, 0);
  }
}

TEST(Address, AgreesWithTheCLibraryOnRandomText) {
  // Colons and short groups are frequent, so that a useful share of the texts is valid. Pieces
  // such as "256", "00", "12345" and "g" break a rule in most places.
  const char* pieces[] = {":",   ":",    "::",  ".",   "0",  "1",     "1:",      "0:", "0:0:",
                          "aB:", "ffff", "255", "256", "00", "12345", "1.2.3.4", "9.", "g"};
  // The fixed seed gives the same texts on every run, so a failure can be repeated.
  std::mt19937 random(1);
  size_t accepted = 0;
  for (size_t round = test::rounds(100000, 10000000); round--;) {
    std::string input;
    for (int count = 1 + random() % 9; count--;) input += pieces[random() % std::size(pieces)];
    uint8 expected[16] = {};
    // inet_pton must be told the family, and any colon rules out IPv4.
    int family = input.find(':') == input.npos ? AF_INET : AF_INET6;
    bool valid = inet_pton(family, input.c_str(), expected) == 1;
    znetaddr address;
    ASSERT_EQ(parseAddress(&address, input, 0, false) == AddressParse::kParsed, valid) << input;
    if (!valid) continue;
    accepted++;
    // For IPv4 this also checks that the 12 unused bytes are zero.
    ASSERT_EQ(memcmp(address.Address, expected, 16), 0) << input;
    char theirs[64];
    inet_ntop(family, expected, theirs, sizeof theirs);
    // The C library also writes the long-retired "::1.2.3.4" form.
    if (family == AF_INET6 && strchr(theirs, '.') && !zrtNetAddrIsMapped(&address)) continue;
    ASSERT_EQ(test::takeText(zrtNetAddrString(&address)), theirs);
  }
  // Without this the test could pass by rejecting nearly everything.
  EXPECT_GT(accepted, 1000u);
}

TEST(Address, TextThatDoesNotFitIsCut) {
  znetaddr address = endpoint("10.0.0.1");
  // The text has 8 characters and needs 9 bytes with its terminator, so this buffer is one short.
  // The full length is returned all the same.
  char buffer[8];
  EXPECT_EQ(zrtNetAddrText(&address, nullptr, 0), 8u);
  EXPECT_EQ(zrtNetAddrText(&address, buffer, 8), 8u);
  EXPECT_ERROR(ZERR_RANGE, "address text buffer is too small");
  EXPECT_STREQ(buffer, "10.0.0.");
  address.Family = 0;
  EXPECT_EQ(zrtNetAddrText(&address, buffer, 8), SIZE_MAX);
  EXPECT_ERROR(ZERR_VALUE, "unsupported network address family");
}

TEST(Address, ClassesEndAtTheirBorders) {
  struct {
    bool (*is)(const znetaddr*);
    std::vector<const char*> inside, outside;
  } cases[] = {
      {zrtNetAddrIsUnspecified, {"0.0.0.0", "::"}, {"0.0.0.1", "::1"}},
      {zrtNetAddrIsLoopback, {"127.9.9.9", "::1"}, {"128.0.0.1", "::ffff:127.0.0.1", "::"}},
      {zrtNetAddrIsMulticast, {"224.0.0.0", "239.1.1.1", "ff02::1"}, {"240.0.0.0", "fe00::"}},
      {zrtNetAddrIsLinkLocal, {"169.254.1.1", "febf::1"}, {"169.255.0.0", "fec0::"}},
      {zrtNetAddrIsPrivate,
       {"10.1.1.1", "172.31.0.1", "192.168.0.1", "fd00::"},
       {"172.32.0.0", "172.15.0.0", "fe00::", "a00::"}},
      {zrtNetAddrIsMapped, {"::ffff:1.2.3.4"}, {"::1.2.3.4", "1.2.3.4"}},
  };
  for (auto& [is, inside, outside] : cases) {
    znetaddr address;
    // The assignment yields an lvalue whose address can be taken, which the returned temporary
    // would not allow.
    for (auto input : inside) EXPECT_TRUE(is(&(address = endpoint(input)))) << input;
    for (auto input : outside) EXPECT_FALSE(is(&(address = endpoint(input)))) << input;
  }
}

TEST(Address, OrdersAndSurvivesTheNativeForm) {
  // Each neighbour tests one rule: ports 9 and 256 would swap if compared in the wrong byte order,
  // 200 would sort low as a signed byte, and scope 2 with port 1 must follow scope 1 with port 9.
  const znetaddr rising[] = {endpoint("1.2.3.4:9"),   endpoint("1.2.3.4:256"),
                             endpoint("200.0.0.0:1"), endpoint("[::1%1]:9"),
                             endpoint("[::1%2]:1"),   endpoint("[::2]:1")};
  for (const znetaddr& left : rising) {
    for (const znetaddr& right : rising) {
      // The position in the array is the expected order, so the pointers give -1, 0 or 1.
      EXPECT_EQ(zrtNetAddrCompare(&left, &right), (&left > &right) - (&left < &right));
    }
    sockaddr_in6 native;
    // One byte less than an IPv4 socket address. The failing call stores the size needed, which
    // the next call relies on.
    size_t size = 15;
    EXPECT_FAILS(zrtNetAddrToNative(&left, &native, &size), ZERR_RANGE);
    ASSERT_TRUE(zrtNetAddrToNative(&left, &native, &size));
    EXPECT_EQ(ntohs(native.sin6_port), left.Port);
    znetaddr back;
    EXPECT_FALSE(zrtNetAddrFromNative(&back, &native, size - 1));
    ASSERT_TRUE(zrtNetAddrFromNative(&back, &native, size));
    EXPECT_TRUE(zrtNetAddrEqual(&back, &left));
  }
  znetaddr mapped = endpoint("[::ffff:1.2.3.4%2]:9");
  ASSERT_TRUE(zrtNetAddrUnmap(&mapped, &mapped));
  // Unmapping in place must keep the port, drop scope 2 and leave the unused bytes zero, or the
  // records would differ.
  EXPECT_EQ(memcmp(&mapped, &rising[0], sizeof mapped), 0);
}

TEST(AddressList, KeepsTheFirstOfEqualEntries) {
  using List = Handle<znetaddrlist, zrtNetAddrListDestroy>;
  // The last entry has no valid family: passing 5 entries must fail, passing 4 leaves it out.
  const znetaddr input[] = {endpoint("1.1.1.1:80"),
                            endpoint("[::1]:80"),
                            endpoint("1.1.1.1:80"),
                            endpoint("1.1.1.1:443"),
                            {}};
  EXPECT_FAILS(zrtNetAddrListCreate(input, 5), ZERR_VALUE);
  List list(zrtNetAddrListCreate(input, 4));
  EXPECT_EQ(zrtNetAddrListCount(list.get()), 3u);
  // Starting at 1 skips the first IPv4 entry, so the search passes [::1] and finds index 2.
  size_t cursor = 1;
  EXPECT_EQ(text(*nextOfFamily(*list, ZNET_FAMILY_IPV4, &cursor)), "1.1.1.1:443");
  EXPECT_EQ(nextOfFamily(*list, ZNET_FAMILY_IPV4, &cursor), nullptr);

  List moved(zrtNetAddrListWithPort(list.get(), 53));
  EXPECT_EQ(text(*zrtNetAddrListGet(moved.get(), 1)), "[::1]:53");
  EXPECT_FAILS(zrtNetAddrListGet(moved.get(), 2), ZERR_RANGE);
  // The port already fits, so the same list returns with a second reference, which the temporary
  // handle drops.
  EXPECT_EQ(List(zrtNetAddrListWithPort(moved.get(), 53)), moved);
}

}  // namespace
}  // namespace zrt::net
