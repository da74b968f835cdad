// Scopes, deltas and indirect lists get their trial in nist_test.cpp.
#include "zrt/x509/certificate_testing.h"
#include "zrt/x509/der_testing.h"

namespace zrt::test {
namespace {

namespace oid = x509::oid;

// Tests list parsing, the extension parsers, a check against an indirect list and the validation
// policy. The first three tests build their encodings by hand, so that each case can break a
// single rule. The last has the `openssl` command issue certificates and lists, and compares
// verdicts with it. outcome() gives "ok" or "yes" for success and otherwise the message, so a case
// also fixes which rule was broken.
TEST(Crl, EachFieldHasItsRules) {
  // 020101 serves as the version v2, as the serial 1 and as the CRL number 1. The time ends in 01
  // seconds to leave room for a nextUpdate just before it.
  const std::string v2 = fromHex("020101"), time = der(0x17, "200101000001Z");
  const std::string head = kEd25519Algorithm + nameOf("issuer") + time;
  // Used in the list and in an entry. CRLNumber has no place in an entry, but the parser looks at
  // the form of extensions and not at where they belong.
  const std::string extensions = sequence(extension(oid::kCrlNumber, v2));
  const std::pair<std::string, cstr> kCases[] = {
      {head, "ok"},
      {v2 + head + time + sequence(sequence(v2 + time + extensions)) + der(0xA0, extensions), "ok"},
      {fromHex("020100") + head, "an encoded CRL version must be v2"},
      {head + der(0x17, "200101000000Z"), "CRL nextUpdate precedes thisUpdate"},
      {head + sequence(), "ok"},
      {head + sequence(sequence(v2)), "CRL entry must contain a serial number and revocation time"},
      {head + sequence(sequence(v2 + time + extensions)), "CRL entry extensions require a v2 CRL"},
      {head + der(0xA0, extensions), "CRL extensions require a v2 CRL"},
      {v2 + head + der(0xA0, extensions) + time,
       "TBSCertList optional fields are unknown, out of order or trailing"},
  };
  for (const auto& [fields, expected] : kCases) {
    // The signature is a single arbitrary byte, which is enough because parsing doesn't verify it.
    std::string encoding = sequence(sequence(fields) + kEd25519Algorithm + bitString("s"));
    zx509crl crl;
    EXPECT_EQ(outcome(zrtX509CrlParse(encoding.data(), encoding.size(), &crl)), expected);
  }
}

// Bad values must fail with ZERR_PROTOCOL, as malformed input, and not with some other kind of
// error.
template <class Value>
void expectParses(bool (*parse)(zbytesview, Value*), std::initializer_list<cstr> good,
                  std::initializer_list<cstr> bad) {
  // Don't read this after a call: it may view the bytes of fromHex(), which are gone at the end of
  // the statement.
  Value value;
  for (cstr hex : good) EXPECT_TRUE(parse(bytesView(fromHex(hex)), &value)) << hex;
  for (cstr hex : bad) EXPECT_FAILS(parse(bytesView(fromHex(hex)), &value), ZERR_PROTOCOL) << hex;
}

TEST(Crl, ExtensionValuesAreCanonical) {
  expectParses(zrtX509CrlReasonParse, {"0a0108"}, {"0a0107", "0a010b", "020101", ""});
  expectParses(zrtX509CrlNumberParse, {"020100"}, {"0201ff"});
  // Among the bad values, 3000 is an empty sequence, 3003810100 spells out a FALSE that DER leaves
  // out, and 30068401ff8101ff is the second good value with its fields swapped.
  expectParses(
      zrtX509IssuingPointParse, {"300483020640", "30068101ff8401ff"},
      {"3000", "3003810100", "30068101ff8201ff", "30068401ff8101ff", "300483020540", "3003830100"});
  // The last bad value has its two attributes in the wrong order for a DER SET OF: 2b comes before
  // 2a.
  expectParses(
      zrtX509DistributionPointParse, {"3005a203860161", "300ba009a107300506012a0500"},
      {"3000", "300481020640", "3004a002a000", "3012a010a10e300506012b0500300506012a0500"});
}

// The entry names its issuer in capitals and as a PrintableString. It must still match the issuer
// of the certificate, because names are compared by their meaning and not by their bytes.
TEST(Crl, AnIndirectListMayEncodeAnIssuerInItsOwnWay) {
  auto directory = [](const std::string& name) { return der(0xA4, name); };
  const std::string issuer = sequence(rdn({attribute(der(ZASN1_PRINTABLE_STRING, "ISSUER"))}));
  const std::string time = der(0x17, "200101000000Z"), entry = Forgery().serial + time;
  const std::string own =
      sequence(extension(oid::kCertificateIssuer, sequence(directory(issuer)), true));
  // Both entries have the same serial. The first names no issuer and so belongs to the issuer of
  // the list; the second belongs to the one it names.
  const std::string encoding =
      sequence(sequence(fromHex("020101") + kEd25519Algorithm + nameOf("list") + time +
                        sequence(sequence(entry) + sequence(entry + own))) +
               kEd25519Algorithm + bitString("s"));
  zx509crl crl;
  ASSERT_TRUE(zrtX509CrlParse(encoding.data(), encoding.size(), &crl)) << takeMessages();
  const std::string point = sequence(der(0xA2, directory(nameOf("list"))));
  Parsed cert({.extensions = extension(oid::kDistributionPoints, sequence(point))});
  // Filled in by hand instead of by zrtX509CrlValidate, so the signature "s" is never verified.
  const zx509crlvalid list = {
      .Crl = &crl, .HasIssuingPoint = true, .IssuingPoint = {.Indirect = true}};
  zx509revocation answer;
  ASSERT_EQ(outcome(zrtX509CrlCheck(&list, &cert, &answer)), "yes");
  EXPECT_EQ(answer.State, X509_REVOCATION_REVOKED);
}

TEST(Crl, AgreesWithOpenSslAndKeepsToItsPolicy) {
  CertificateFactory factory;
  const Credential& root = factory.authority("Root \U0001F3E2");  // Equal only to itself.
  const Credential &good = factory.server("a.test", root), &bad = factory.server("b.test", root);
  // `openssl ca` expects its database and number file to exist, even when nothing has been issued
  // yet.
  factory.dir().write("index", "");
  factory.dir().write("number", "01");
  factory.dir().write("ca.cnf",
                      "[ca]\ndefault_ca=ca\ndatabase=index\ndefault_md=sha256\ndefault_crl_days=1\n"
                      "certificate=" +
                          root.certificatePath + "\nprivate_key=" + root.keyPath +
                          "\ncrlnumber=number\n[keyed]\nauthorityKeyIdentifier=keyid\n");
  // Sets the reason to key compromise and records the time as the invalidity date. Both are
  // expected in the answer below.
  ASSERT_TRUE(factory.openssl("ca -config ca.cnf -crl_compromise 20200101000000Z -revoke " +
                              bad.certificatePath));
  std::string encoding;
  zx509crl crl;
  // `crl` views `encoding`, so both live outside the lambda and are replaced together.
  auto issue = [&](const std::string& options) {
    EXPECT_TRUE(factory.openssl("ca -config ca.cnf -gencrl -out list " + options));
    encoding = fromPem(factory.dir().read("list"));
    EXPECT_TRUE(zrtX509CrlParse(encoding.data(), encoding.size(), &crl));
  };
  zx509revocation answer;
  auto status = [&](const Credential& leaf, const zx509crlconfig* config) {
    return outcome(zrtX509CrlStatus(&crl, &root.parsed, &leaf.parsed, config, &answer));
  };

  issue("-crlexts keyed");
  // `bad` must come last, since the check after the loop reads the answer it leaves behind.
  for (const Credential* leaf : {&good, &bad}) {
    ASSERT_EQ(status(*leaf, nullptr), "yes");
    EXPECT_EQ(answer.State == X509_REVOCATION_GOOD,
              factory.openssl("verify -crl_check -CRLfile list -trusted " + root.certificatePath +
                              " " + leaf->certificatePath));
    EXPECT_EQ(zrtX509CrlRevokes(&crl, &leaf->parsed, nullptr),
              leaf == &bad ? X509_VALUE : X509_DONE);
  }
  // The number is the start of 2020 in UTC, in microseconds.
  EXPECT_EQ(
      std::tuple(answer.State, answer.Reason, answer.InvalidityDate),
      std::tuple(X509_REVOCATION_REVOKED, X509_CRL_REASON_KEY_COMPROMISE, 1'577'836'800'000'000));

  zx509crlconfig config;
  zrtX509CrlConfigInit(&config);
  // With a skew of 299, the earliest time allowed for is NextUpdate + 300 - 299, still 1 past the
  // end. A skew of 300 would pass.
  config.Time = crl.NextUpdate + 300;
  config.Skew = 299;
  EXPECT_EQ(status(good, &config), "CRL is not current at the policy time");
  // Adding this to the time would wrap around in 64 bits, so it shows that checkTime calculates
  // with more.
  config.Skew = UINT64_MAX;
  EXPECT_EQ(status(good, &config), "yes");

  // This list lacks the `keyed` extension as well. The missing identifier is reported first,
  // because checkAuthority runs before checkSignature; with the flags at 0 the SHA-1 rule comes to
  // light.
  issue("-md sha1");
  EXPECT_EQ(status(good, &config), "CRL does not contain AuthorityKeyIdentifier");
  config.Flags = 0;
  EXPECT_EQ(status(good, &config), "CRL uses SHA-1 without explicit legacy policy");
  config.Flags = X509_CRL_ALLOW_SHA1;
  EXPECT_EQ(status(good, &config), "yes");
}

}  // namespace
}  // namespace zrt::test
