/*
 * Checks the host, address and request target parsers through their public functions. The tables
 * pair an input with one expected string, into which the parsed numbers, flags and views are
 * joined, so a row covers the whole result. Inputs that must fail stand in lists of their own or
 * in rows without an expected string. Accepted hosts and targets are also passed on to the
 * functions that take the parsed record, which ties the parsers to their consumers.
 */
#include "testing/test.h"
#include "zrt/http/http_testing.h"

namespace zrt::test {
namespace {

// Prints host, port and flags. In the rows below the flags add up from 1 for a port, 2 for an IP
// literal, 4 for an empty port and 8 for a numeric one, so "[::1]:443" shows 11.
std::string show(const zhttpauthority& authority) {
  return copyOf(authority.Host) + " " + std::to_string(authority.Port) + " " +
         std::to_string(authority.Flags);
}

TEST(HttpTarget, Hosts) {
  for (auto [text, expected] :
       std::initializer_list<std::pair<cstr, cstr>>{{"Example.COM:0080", "Example.COM 80 9"},
                                                    {"", " 0 0"},
                                                    {"a%41:", "a%41 0 5"},
                                                    {"a:65536", "a 0 1"},
                                                    {"[::1]:443", "::1 443 11"},
                                                    {"[V7.a:b]", "V7.a:b 0 2"}}) {
    zhttpauthority authority;
    ASSERT_TRUE(zrtHttpHostParse(strView(text), &authority)) << text;
    EXPECT_EQ(show(authority), expected);
    EXPECT_TRUE(zrtHttpAuthorityValid(&authority));
    // Flipping one bit makes the number disagree with the text, or makes it 1 where there is no
    // usable port. Either way the record must stop being valid.
    authority.Port ^= 1;
    EXPECT_FALSE(zrtHttpAuthorityValid(&authority));
  }
  for (cstr text :
       {"u@a", "a b", "a:8x", "a:1:2", "a%2", "[::1", "[]", "[::1]x", "[fe80::1%251]", "[v.a]"}) {
    EXPECT_FAILS(zrtHttpHostValid(strView(text)), ZERR_VALUE) << text;
  }
  // The first value reads "[::1]:80" once its two backslashes are taken off. The second has a ':'
  // but no quotes, which a bare value can't have.
  zhttpparam escaped{"host"_v, R"([:\:1]\:80)"_v, 3}, bare{"host"_v, "a:80"_v, 1};
  EXPECT_TRUE(zrtHttpParamHostValid(&escaped));
  EXPECT_FALSE(zrtHttpParamHostValid(&bare));
}

TEST(HttpTarget, Addresses) {
  for (cstr text : {"::", "1::", "1:2:3:4:5:6:7:8", "1:2:3:4:5:6:7::", "::FFFF:1.2.3.4",
                    "1:2:3:4:5:6:255.0.0.1"}) {
    EXPECT_TRUE(zrtHttpIpv6Valid(strView(text))) << text;
  }
  // These cover a stray or repeated gap, a group of five digits, too few or too many groups, and
  // an IPv4 part that is misplaced or malformed.
  for (cstr text : {"", ":::", "1::2::3", ":1", "1:", "12345::", "1:2:3:4:5:6:7",
                    "1:2:3:4::5:6:7:8", "1.2.3.4::", "::01.2.3.4", "::1.2.3.256", "::1.2.3"}) {
    EXPECT_FALSE(zrtHttpIpv6Valid(strView(text))) << text;
  }
}

TEST(HttpTarget, FormsAndTheirAuthority) {
  struct Case {
    // The target flags add up from 1 for a scheme, 2 for an authority and 4 for a query; the
    // second row has all three and shows 7.
    cstr method, text, expected;  // "form flags path?query authority"
  };
  for (auto [method, text, expected] :
       std::initializer_list<Case>{{"GET", "/a/../%41?", "1 4 /a/../%41? field 81 9"},
                                   {"get", "HTTPS://A:443?x?/", "2 7 ?x?/ A 443 9"},
                                   {"GET", "a:80", "2 1 80? none"},
                                   {"CONNECT", "[::1]:99999", "3 2 ? ::1 0 3"},
                                   {"OPTIONS", "*", "4 0 ? field 81 9"},
                                   {"GET", "*"},
                                   {"GET", ""},
                                   {"", "/"},
                                   {"GET", "//a/b"},
                                   {"GET", "/a#b"},
                                   {"GET", "/a[b"},
                                   {"GET", "/?%zz"},
                                   {"GET", "http:///x"},
                                   {"GET", "http://u@a/"},
                                   {"GET", "1a:b"},
                                   {"CONNECT", "a:"},
                                   {"CONNECT", ":80"},
                                   {"CONNECT", "/x"}}) {
    zhttptarget target;
    // Rows that leave out `expected` get a null pointer there, which marks the target as one to
    // refuse.
    if (!expected) {
      EXPECT_FAILS(zrtHttpTargetParse(strView(method), strView(text), &target), ZERR_VALUE) << text;
      continue;
    }
    ASSERT_TRUE(zrtHttpTargetParse(strView(method), strView(text), &target)) << text;
    zhttpauthority authority;
    // "field:81" stands in for the Host field, so it shows up only in the rows whose target has no
    // authority by its form.
    bool named = zrtHttpTargetAuthority(&target, "field:81"_v, &authority);
    EXPECT_EQ(std::to_string(target.Form) + " " + std::to_string(target.Flags) + " " +
                  copyOf(target.Path) + "?" + copyOf(target.Query) + " " +
                  (named ? show(authority) : "none"),
              expected);
  }
}

}  // namespace
}  // namespace zrt::test
