/*
 * Exercises name comparison, host matching and name constraints through the public zrtX509
 * functions. Inputs are DER values put together by small helpers, and outcome turns each result
 * into text: yes or no for a comparison, ok for a passed check, otherwise the error message. Most
 * tests are therefore tables of inputs and expected text, where a refusal has to give the right
 * reason and can't pass for a plain no.
 */
#include "testing/memory_testing.h"
#include "zrt/x509/der_testing.h"

namespace zrt::test {
namespace {

namespace oid = x509::oid;

std::string equal(const std::string& left, const std::string& right) {
  return outcome(zrtX509NameEqual(bytesView(left), bytesView(right)));
}

// Case, runs of spaces and the string type don't matter between DirectoryStrings: a tab counts as
// a space, a soft hyphen as nothing, the fi ligature as two letters, and U+00C9 equals e with a
// combining acute. IA5String values are compared exactly here, so A and a differ. A character its
// type doesn't allow is an error even if both sides are identical.
TEST(Name, StringsAreComparedPrepared) {
  auto printable = [](cstr text) { return der(ZASN1_PRINTABLE_STRING, text); };
  const struct {
    std::string left, right;
    cstr expected;
  } kCases[] = {
      {printable("Big Corp"), utf8("  BIG \t CORP "), "yes"},
      {printable("Ex ample"), printable("Example"), "no"},
      {printable("   "), utf8("\u00AD"), "yes"},
      {utf8("\uFB01 Stra\u1E9Ee"), der(ZASN1_TELETEX_STRING, "FI strasse"), "yes"},
      {der(ZASN1_BMP_STRING, fromHex("00c9")),
       der(ZASN1_UNIVERSAL_STRING, fromHex("0000006500000301")), "yes"},
      {utf8("a \u0308"), utf8("a  \u0308"), "no"},
      {utf8("a"), der(ZASN1_IA5_STRING, "a"), "no"},
      {der(ZASN1_IA5_STRING, "A"), der(ZASN1_IA5_STRING, "a"), "no"},
      {printable("a@b"), printable("a@b"),
       "DirectoryString contains an invalid PrintableString character"},
      {utf8("a"), utf8("\uFFFD"), "DirectoryString contains a prohibited Unicode code point"},
      {utf8("a"), utf8("\xC0\x80"), "DirectoryString contains invalid UTF-8"},
      {utf8("a"), der(ZASN1_BMP_STRING, fromHex("d800")), "BMPString contains a surrogate"},
      {utf8(""), utf8("a"), "DirectoryString must not be empty"},
  };
  for (const auto& [left, right, expected] : kCases) {
    EXPECT_EQ(equal(sequence(rdn({attribute(left)})), sequence(rdn({attribute(right)}))), expected)
        << left;
  }
  // The same 300 letters, lowercase and precomposed in one name, uppercase with a combining
  // diaeresis in the other, so they are equal only after folding and normalization.
  const std::string lower = nameOf(repeat("\u00E4", 300)), upper = nameOf(repeat("A\u0308", 300));
  EXPECT_GT(failEachAllocation(
                [&] { return zrtX509NameEqual(bytesView(lower), bytesView(upper)) == X509_VALUE; }),
            0);
}

// The order of RDNs matters, that of attributes within one doesn't, but repeats count: {a, "a ",
// B} equals {A, A, b}, not {a, b, B}, which has one a and two of b.
TEST(Name, IsAListOfSets) {
  auto cn = [](cstr text) { return attribute(utf8(text)); };
  auto dc = [](cstr text) { return attribute(der(ZASN1_IA5_STRING, text), oid::kDomainComponent); };
  const std::string name = sequence(rdn({dc("Test")}) + rdn({cn("a"), cn("a "), cn("B")}));
  EXPECT_EQ(equal(name, sequence(rdn({dc("tEST")}) + rdn({cn("A"), cn("A"), cn("b")}))), "yes");
  EXPECT_EQ(equal(name, sequence(rdn({dc("Test")}) + rdn({cn("a"), cn("b"), cn("B")}))), "no");
  EXPECT_EQ(equal(name, sequence(rdn({dc("Test")}))), "no");
  // The first RDNs already differ, yet the bad label in the second is reported, so a mismatch must
  // not cut the validation short.
  EXPECT_EQ(equal(name, sequence(rdn({cn("x")}) + rdn({dc("-")}))),
            "domainComponent is not one RFC 4519 label");
  EXPECT_EQ(equal(sequence(rdn({dc("a_b")})), sequence(rdn({dc("a_b")}))),
            "domainComponent is not one RFC 4519 label");

  auto within = [&](const std::string& base) {
    return outcome(zrtX509NameWithin(bytesView(name), bytesView(sequence(base))));
  };
  EXPECT_EQ(within(""), "yes");
  EXPECT_EQ(within(rdn({dc("test")})), "yes");
  // An RDN of the base must match a whole set: {a} is only a part of {a, "a ", B}.
  EXPECT_EQ(within(rdn({dc("test")}) + rdn({cn("a")})), "no");

  zx509nameattr found;
  ASSERT_TRUE(zrtX509NameFind(bytesView(name), "\x55\x04\x03", 3, &found));
  // B was given last but comes first, as DER sorts a set by encoding and B (42) precedes a (61).
  // Its index is 1 because the domainComponent is RDN 0.
  EXPECT_EQ(std::pair(asText(found.Value), found.Rdn), std::pair(std::string_view("B"), size_t{1}));
}

TEST(Host, MatchesAlternativeNamesOnly) {
  // Tag 0x82 is a DNS name, 0x81 an email address and 0x87 an IP address. The malformed first
  // entry must not keep the later ones from matching.
  std::string names = der(0x82, "bad name.test") + der(0x82, "*.Example.test") + der(0x82, "1234") +
                      der(0x82, "auth_service") + der(0x82, "192.0.2.9") + der(0x81, "mail.test") +
                      der(0x87, fromHex("c0000201")) + der(0x87, std::string(15, 0) + '\1');
  Parsed cert({.extensions = extension(oid::kSubjectAltName, sequence(names))});
  auto match = [&](std::string_view host) {
    return outcome(zrtX509MatchHost(&cert, strView(host), nullptr));
  };
  for (cstr host : {"a.example.test", "A.EXAMPLE.test.", "_a_.example.test", "Auth_service", "1234",
                    "192.0.2.1", "::1", "[0::1]"}) {
    EXPECT_EQ(match(host), "yes") << host;
  }
  for (cstr host :
       {"example.test", "a.b.example.test", "aexample.test", "mail.test", "subject", "auth-service",
        "authXservice", "192.0.2.9", "::ffff:192.0.2.1", "49.50.51.52"}) {
    EXPECT_EQ(match(host), "no") << host;
  }
  for (cstr host : {"", "*.example.test", "bad name.test", "a..test", "[192.0.2.1]", "[::1"}) {
    EXPECT_EQ(match(host), "reference host is not a valid DNS name or IP address") << host;
  }
  EXPECT_EQ(match("192.0.2"), "reference host is not a valid numeric IP address");
  EXPECT_EQ(match("::1%1"), "reference IP address is empty, too long or contains a scope");
  // The explicit length keeps the NUL and the x. Cut at the NUL, the host would read ::1, which
  // the certificate does have.
  EXPECT_NE(match({"::1\0x", 5}), "yes");

  EXPECT_EQ(outcome(zrtX509MatchDns(strView("*.com"), strView("example.com"))), "yes");
  // An asterisk must be the entire first label with more labels after it; other patterns are
  // errors, not mismatches.
  for (cstr pattern : {"*", "*.", "h*.example.com", "a.*.com"}) {
    EXPECT_FAILS(zrtX509MatchDns(strView(pattern), strView("a.com")) != X509_ERROR, ZERR_VALUE);
  }
}

TEST(NameConstraints, EachTypeOfNameHasItsSubtrees) {
  constexpr cstr kInvalid = "GeneralName or its constraint has an invalid value";
  // PrintableString has no underscore. The table expects such a base to hold a name that repeats
  // its bytes, but to give an error for one that doesn't.
  const std::string underscored = rdn({attribute(der(ZASN1_PRINTABLE_STRING, "dev_corp"))});
  const struct {
    zx509gennametype type;
    std::string name, base;
    cstr expected;
  } kCases[] = {
      {X509_NAME_DNS, "A.example.test", "example.TEST", "yes"},
      {X509_NAME_DNS, "badexample.test", "example.test", "no"},
      {X509_NAME_DNS, "a_b.example.test", ".example.test", "yes"},
      {X509_NAME_DNS, "example.test", ".example.test", "no"},
      {X509_NAME_DNS, "*.example.test", "example.test", "yes"},
      {X509_NAME_DNS, "*.example.test", ".example.test", "yes"},
      {X509_NAME_DNS, "*.a.example.test", "example.test", "yes"},
      {X509_NAME_DNS, "*.example.test", "a.example.test", "no"},
      {X509_NAME_DNS, "*.badexample.test", "example.test", "no"},
      {X509_NAME_DNS, "*a.example.test", "example.test", kInvalid},
      {X509_NAME_DNS, "*", "example.test", kInvalid},
      {X509_NAME_EMAIL, "\"a@\\\"\"@B.test", "b.test", "yes"},
      {X509_NAME_EMAIL, "a@c.b.test", "b.test", "no"},
      {X509_NAME_EMAIL, "a@b.test", ".b.test", "no"},
      {X509_NAME_EMAIL, "A@b.test", "a@b.test", "no"},
      {X509_NAME_EMAIL, "a@evil.test@b.test", "b.test",
       "rfc822Name or its constraint is malformed"},
      {X509_NAME_URI, "https://u:p@a.b.test:8/x@y", "b.test", "yes"},
      {X509_NAME_URI, "https://b.test@evil.test", "b.test", "no"},
      {X509_NAME_URI, "https://b.test", ".b.test", "no"},
      {X509_NAME_URI, "https://[::1]/", "b.test", kInvalid},
      {X509_NAME_URI, "urn:x://b.test", "b.test", kInvalid},
      {X509_NAME_IP, fromHex("c00002ff"), fromHex("c0000200ffffff00"), "yes"},
      {X509_NAME_IP, fromHex("c00003ff"), fromHex("c0000200ffffff00"), "no"},
      {X509_NAME_IP, std::string(16, 0), std::string(8, 0), "no"},
      {X509_NAME_IP, std::string(4, 0), std::string(32, 0), "no"},
      {X509_NAME_IP, std::string(4, 0), std::string(4, 0), kInvalid},
      {X509_NAME_IP, std::string(5, 0), std::string(8, 0), kInvalid},
      {X509_NAME_DIRECTORY, sequence(underscored + rdn({attribute(utf8("a"))})),
       sequence(underscored), "yes"},
      {X509_NAME_DIRECTORY, nameOf("dev_corp"), sequence(underscored),
       "DirectoryString contains an invalid PrintableString character"},
      {X509_NAME_REGISTERED_ID, "*", "*",
       "the constrained GeneralName form has no RFC 5280 matching rules"},
  };
  for (const auto& row : kCases) {
    // The raw encoding stays empty, since the comparison uses only type and value.
    zx509genname name{row.type, {}, bytesView(row.name)}, base{row.type, {}, bytesView(row.base)};
    EXPECT_EQ(outcome(zrtX509GeneralNameWithin(&name, &base)), row.expected) << row.name;
  }
}

TEST(NameConstraints, EachNameMustBePermittedAndNoPartOfItExcluded) {
  constexpr cstr kOutside = "certificate name is outside all permitted subtrees";
  constexpr cstr kExcluded = "certificate name is within an excluded subtree";
  auto dns = [](cstr name) { return der(0x82, name); };
  auto ip = [](cstr hex) { return der(0x87, fromHex(hex)); };
  const std::string tenNet = ip("0a000000ff000000"), ten = ip("0a010203");
  // A mask of all zeros compares no bits, so this subtree holds every IPv6 address and no IPv4
  // one.
  const std::string allIpv6 = der(0x87, std::string(32, 0)), ipv6 = der(0x87, std::string(16, 1));
  const struct {
    std::string permitted, excluded, names;
    cstr expected;
  } kCases[] = {
      {tenNet, allIpv6, ten, "ok"},
      {tenNet, allIpv6, ipv6, kExcluded},
      {tenNet, "", ipv6, kOutside},
      {allIpv6, "", ten, kOutside},
      {tenNet, allIpv6, ip("0b010203"), kOutside},
      {dns("a.test"), "", dns("*.a.test") + ten, "ok"},
      {dns(".a.test"), "", dns("*.a.test"), "ok"},
      {dns("b.a.test"), "", dns("*.a.test"), kOutside},
      {dns("a.test"), "", dns("*.test"), kOutside},
      {"", dns("b.a.test"), dns("*.a.test"), kExcluded},
      {"", dns(".a.test"), dns("*.a.test"), kExcluded},
      {"", dns("a.test"), dns("*.b.a.test"), kExcluded},
      {"", dns(".b.a.test"), dns("*.a.test"), "ok"},  // It covers b.a.test, but nothing below.
      {"", dns("c.b.a.test"), dns("*.a.test"), "ok"},
      {"", dns("b.test"), dns("*.a.test"), "ok"},
  };
  for (const auto& row : kCases) {
    std::string fields;
    // The tag [0] replaces that of the outer list, so the inner sequence is a single subtree with
    // only a base. An empty string in the table leaves the list out altogether, as an empty list
    // would not parse.
    if (!row.permitted.empty()) fields += der(0xA0, sequence(row.permitted));
    if (!row.excluded.empty()) fields += der(0xA1, sequence(row.excluded));
    const std::string encoding = sequence(fields);
    Parsed cert({.extensions = extension(oid::kSubjectAltName, sequence(row.names))});
    zx509nameconstraints constraints;
    ASSERT_TRUE(zrtX509NameConstraintsParse(bytesView(encoding), &constraints)) << takeMessages();
    EXPECT_EQ(outcome(zrtX509NameConstraintsCheck(&constraints, &cert)), row.expected)
        << &row - kCases;
  }
}

}  // namespace
}  // namespace zrt::test
