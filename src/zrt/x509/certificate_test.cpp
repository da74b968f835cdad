/*
 * Checks the certificate parser, the validity period, the extension readers and the signature
 * schemes. The builders at the top encode single fields, which a Forgery places into an otherwise
 * good certificate, so that a case differs from a valid one in what it names. Results are compared
 * as text: "ok" or "yes", "no", or the exact error message. The signature tests instead take
 * certificates that really verify from a CertificateFactory, and then shorten or swap their parts.
 */
#include "zrt/x509/certificate_testing.h"
#include "zrt/x509/der_testing.h"

namespace zrt::test {
namespace {

namespace oid = x509::oid;

const std::string kNull = fromHex("0500");

std::string parse(const std::string& encoding) {
  zx509cert cert;
  return outcome(zrtX509Parse(encoding.data(), encoding.size(), &cert));
}

// `parameters` is DER already, and an empty string leaves them out; `bits` is the bare content,
// which gets its BIT STRING here.
std::string keyOf(const x509::Oid& kind, const std::string& parameters, const std::string& bits) {
  return sequence(sequence(oidOf(kind) + parameters) + bitString(bits));
}

// The period starts with the year 2000. A text of 15 characters, with a four-digit year, is tagged
// as GeneralizedTime and any other as UTCTime, so malformed texts reach the UTCTime reader unless
// they are 15 long.
std::string until(const std::string& time) {
  return sequence(der(0x17, "000101000000Z") + der(time.size() == 15 ? 0x18 : 0x17, time));
}

// The count has already dropped when the body sees it: 3 gives the identifiers 1.2.2, 1.2.1 and
// 1.2.0.
std::string distinctExtensions(uint32 count) {
  std::string all;
  while (count-- > 0) all += extension({1, 2, count}, kNull);
  return all;
}

TEST(Certificate, EachFieldHasItsRules) {
  // One DNS name, tag [2].
  const std::string altName = sequence(der(0x82, "a.test"));
  const std::string one = fromHex("020101"), zero = fromHex("020100");
  // Some cases lie close to a limit. A serial of 30 bytes 80 is negative and long, yet canonical,
  // and passes. The UTCTime 99 means 1999, before the start in 2000, and 2023 had no 29 February.
  // The stray x makes "2312312359+0100x" 16 characters long, which keeps it a UTCTime. The
  // repeated extension has nine others between its two copies, so comparing neighbours would miss
  // it. An unknown key type passes with any bits, while a known one has its parameters and size
  // checked.
  const std::pair<Forgery, cstr> kCases[] = {
      {{.version = ""}, "ok"},
      {{.version = der(0xA0, zero)}, "explicit certificate version must be v2 or v3"},
      {{.version = "", .extensions = kIsAuthority}, "extensions require a v3 explicit encoding"},
      {{.version = der(0xA0, one), .uniqueIds = fromHex("81020780820100")}, "ok"},
      {{.uniqueIds = fromHex("820100810100")},
       "TBSCertificate optional fields are unknown or out of order"},
      {{.uniqueIds = fromHex("8100")},
       "certificate unique identifier is not a canonical BIT STRING"},
      {{.serial = der(0x02, std::string(30, '\x80'))}, "ok"},
      {{.serial = kNull}, "serial number must be a canonical DER integer"},
      {{.algorithm = sequence(oidOf(oid::kEd25519) + kNull)},
       "TBS and outer signature AlgorithmIdentifier differ"},
      {{.issuer = sequence()}, "X.509 Name is malformed or unexpectedly empty"},
      {{.issuer = sequence(rdn({}))}, "X.509 Name RDN must contain at least one valid attribute"},
      {{.issuer = sequence(rdn({attribute("")}))},
       "Name attribute must contain exactly an OID and one value"},
      {{.validity = until("99991231235959Z")}, "ok"},
      {{.validity = until("991231235959Z")}, "certificate notAfter precedes notBefore"},
      {{.validity = until("230229000000Z")}, "X.509 time contains an invalid calendar value"},
      {{.validity = until("231231235960Z")}, "X.509 time contains an invalid second"},
      {{.validity = until("2312312359+0100x")}, "UTCTime must be exactly YYMMDDHHMMSSZ"},
      {{.subject = sequence(), .extensions = extension(oid::kSubjectAltName, altName, true)}, "ok"},
      {{.subject = sequence(), .extensions = extension(oid::kSubjectAltName, altName)},
       "empty certificate subject requires a nonempty critical SAN"},
      {{.key = keyOf({1, 2, 3}, "", "?")}, "ok"},
      {{.key = ""}, "TBSCertificate is missing a required field"},
      {{.key = keyOf(oid::kEd25519, "", std::string(31, 'k'))},
       "RFC 8410 public key has parameters or an invalid key size"},
      {{.key = keyOf(oid::kEcPublicKey, oidOf(oid::kP256), std::string(33, 4))},
       "known NIST curve public key has an invalid point encoding"},
      {{.key = keyOf(oid::kEcPublicKey, kNull, "?")},
       "EC SubjectPublicKeyInfo requires named-curve OID parameters"},
      {{.key = keyOf(oid::kRsa, kNull, sequence(zero + one))},
       "RSA subjectPublicKey must contain positive modulus and exponent"},
      {{.extensions = kIsAuthority + distinctExtensions(9) + kIsAuthority},
       "Extensions repeat an object identifier"},
      {{.extensions = sequence(oidOf({1, 2}) + fromHex("01010004020500"))},
       "Extension critical DEFAULT must be omitted when false"},
      {{.extensions = extension({1, 2}, "")},
       "X.509 extnValue does not contain one valid DER value"},
      {{.extensions = distinctExtensions(1024)}, "ok"},
      {{.extensions = distinctExtensions(1025)},
       "Extensions must not contain more than 1024 Extensions"},
      {{.signature = fromHex("03020100")},
       "certificate signature must be a nonempty octet-aligned BIT STRING"},
  };
  for (const auto& [forgery, expected] : kCases) EXPECT_EQ(parse(forgery.encode()), expected);
}

TEST(Certificate, ErrorsSayWhereAndWhy) {
  zx509cert cert;
  std::string encoding = Forgery{.serial = kNull}.encode();
  EXPECT_FALSE(zrtX509Parse(encoding.data(), encoding.size(), &cert));
  // The offset is that of the field at fault, here the NULL in place of the serial number.
  EXPECT_EQ(zrtErrorData(zrtGetError()), "offset=" + std::to_string(encoding.find(kNull)));
  // Two bytes too many spoil the outermost value. That is checked before any field, so the bad
  // serial number is no longer mentioned, and the cause follows the parser's own message.
  encoding += kNull;
  EXPECT_FALSE(zrtX509Parse(encoding.data(), encoding.size(), &cert));
  EXPECT_EQ(takeMessages(),
            "certificate is not one complete canonical DER value: "
            "input must contain exactly one DER value");
}

TEST(Certificate, IsValidFromItsFirstInstantToItsLast) {
  Parsed cert({});
  constexpr ztime kFirst = -631'152'000'000'000, kLast = 2'524'607'999'000'000;
  EXPECT_TRUE(zrtX509ValidAt(&cert, kFirst) && zrtX509ValidAt(&cert, kLast));
  // A single tick beyond either end is already outside.
  EXPECT_FALSE(zrtX509ValidAt(&cert, kFirst - 1) || zrtX509ValidAt(&cert, kLast + 1));
}

// What a reader makes of a certificate whose extension has the value.
template <class Value>
std::string read(zx509result (*reader)(const zx509cert*, Value*), const x509::Oid& type,
                 const std::string& hex, bool critical = false) {
  Value value;
  // The hex is the DER inside the extension, without the OCTET STRING around it.
  Parsed cert({.extensions = extension(type, fromHex(hex), critical)});
  return outcome(reader(&cert, &value));
}

TEST(Extensions, KeyUsageIsAMinimalListOfKnownBits) {
  auto usage = [](cstr hex) {
    Parsed cert({.extensions = extension(oid::kKeyUsage, fromHex(hex))});
    uint16 bits;
    // The -1 covers both an absent extension and a failed read; the error check in the loop below
    // tells them apart.
    return zrtX509KeyUsage(&cert, &bits) == X509_VALUE ? bits : -1;
  };
  // Bits count from the top of the first byte. In 03 02 07 80, seven bits are unused and bit 0 is
  // set. In 03 03 07 08 80, the 08 is bit 4 and the second byte's 80 is bit 8.
  EXPECT_EQ(usage("03020780"), X509_USAGE_DIGITAL_SIGNATURE);
  EXPECT_EQ(usage("0303070880"), X509_USAGE_KEY_AGREEMENT | X509_USAGE_DECIPHER_ONLY);
  // In order: trailing zero bits that should be declared unused, a trailing zero byte,
  // decipher-only and then encipher-only without key agreement, the unknown bit 9, an empty list,
  // and a NULL.
  for (cstr hex :
       {"03020080", "0303078000", "0303070080", "03020001", "03030608c0", "030100", "0500"}) {
    EXPECT_EQ(usage(hex), -1) << hex;
    EXPECT_ERROR(ZERR_PROTOCOL);
  }
}

TEST(Extensions, DefaultsOrderAndCriticalityAreEnforced) {
  auto accepts = [](auto reader, const x509::Oid& type, bool critical,
                    std::initializer_list<cstr> good, std::initializer_list<cstr> bad) {
    for (cstr hex : good) EXPECT_EQ(read(reader, type, hex, critical), "yes") << hex;
    // Error messages are longer than "yes" and "no", so a length above 3 means a failure, whatever
    // its wording.
    for (cstr hex : bad) EXPECT_GT(read(reader, type, hex, critical).size(), 3) << hex;
    // The certificate has an extension of another type, which must give "no" and not an error.
    EXPECT_EQ(read(reader, {1, 2}, "0500"), "no");
  };
  // The largest path limit is 2^32 - 1. Refused are a limit without a CA, a FALSE written out, the
  // limit 2^32 and the limit -1.
  accepts(zrtX509BasicConstraints, oid::kBasicConstraints, true,
          {"3000", "300a0101ff020500ffffffff"},
          {"3003020100", "3003010100", "300a0101ff02050100000000", "30060101ff0201ff"});
  // The list must not be empty, name a purpose twice or hold anything but identifiers.
  accepts(zrtX509ExtendedKeyUsage, oid::kExtendedKeyUsage, false, {"300606012a06012b"},
          {"3000", "300606012a06012a", "30020500"});
  // Issuer and serial number come together or not at all. An empty key identifier and the serial
  // 00 01, with its needless zero, fail too.
  accepts(zrtX509AuthorityKeyId, oid::kAuthorityKeyId, false,
          {"3003800101", "3008a103820161820101"},
          {"3000", "30028000", "3003820101", "3005a103820161", "3009a10382016182020001"});
  // Refused are an empty list, a DNS name outside ASCII, an IP address of five bytes, a directory
  // name that is a SET, and the tag [9].
  accepts(zrtX509SubjectAltName, oid::kSubjectAltName, false, {"300a8704c0000201a4023000"},
          {"3000", "30038201c3", "30078705c000020100", "3004a4023100", "3003890161"});
  // The reader takes this extension whether critical or not. An IP range needs eight bytes,
  // address and mask, so four fail. The minimum 0 is a default and must not be written, and
  // permitted names must come before excluded ones.
  for (bool critical : {true, false}) {
    accepts(
        zrtX509NameConstraints, oid::kNameConstraints, critical,
        {"300ea10c300a8708c0000200ffffff00", "300aa0083006820161810100", "3008a006300486022e61",
         "3008a006300482022e61"},
        {"3000", "3002a000", "300aa0083006820161800100", "3007a005300382012e",
         "3009a007300582032e2e61", "300aa00830068704c0000200", "300ea1053003820161a0053003820161"});
  }
  EXPECT_EQ(read(zrtX509SubjectKeyId, oid::kSubjectKeyId, "040101", true),
            "SubjectKeyIdentifier must be non-critical");

  std::string purposes;
  // Counts to 1024 inclusive, which makes 1025 entries, one over the limit.
  for (uint32 i = 0; i <= 1024; i++) purposes += oidOf({1, 2, i});
  zx509oidcursor cursor;
  EXPECT_FAILS(zrtX509OidInit(bytesView(sequence(purposes)), &cursor), ZERR_PROTOCOL,
               "OID list has more than 1024 entries");

  Parsed cert({.extensions = distinctExtensions(3) + kIsAuthority});
  zx509ext found;
  // The identifier is given as its bare content bytes, without tag and length. Its first two bytes
  // alone must not match, so a comparison by prefix would fail the next check.
  EXPECT_TRUE(zrtX509ExtensionFind(&cert, "\x55\x1d\x13", 3, &found) && found.Critical);
  EXPECT_FAILS(zrtX509ExtensionFind(&cert, "\x55\x1d", 2, &found), ZERR_NOT_FOUND);
}

TEST(Signature, PssParametersHaveDefaultsOrderAndBounds) {
  zx509signature scheme;
  auto parse = [&](const std::string& fields) {
    std::string encoding = sequence(oidOf(oid::kRsaPss) + sequence(fields));
    zx509algorithm algorithm;
    EXPECT_TRUE(zrtX509AlgorithmParse(bytesView(encoding), &algorithm));
    return outcome(zrtX509SignatureParse(&algorithm, &scheme));
  };
  const std::string sha384 = der(0xA0, sequence(oidOf({2, 16, 840, 1, 101, 3, 4, 2, 2})));
  EXPECT_EQ(parse(sha384), "yes");
  // With only the hash given, the mask hash stays at SHA-1 and the salt at 20 bytes; they do not
  // follow SHA-384.
  EXPECT_EQ(std::tuple(scheme.Hash, scheme.MaskHash, scheme.SaltSize),
            std::tuple(X509_HASH_SHA384, X509_HASH_SHA1, 20));
  // The salt before the hash, a trailer field other than 1, and a salt length of 2^64 - 1.
  for (const std::string& fields : {fromHex("a203020120") + sha384, fromHex("a303020102"),
                                    fromHex("a20b020900ffffffffffffffff")}) {
    EXPECT_EQ(parse(fields), "RSASSA-PSS parameters are missing or malformed");
  }
}

// Under the address sanitizer, a read beyond any of these short copies would show.
TEST(Signature, WrongLengthsStopBeforeTheCryptography) {
  CertificateFactory factory;
  for (cstr kind : {kP256Key, kP384Key, kEd25519Key, "rsa:1024"}) {
    SCOPED_TRACE(kind);
    const zx509cert& cert = factory.authority("Root", nullptr, kind).parsed;
    zx509pubkey key;
    ASSERT_TRUE(zrtX509PublicKey(&cert, &key) && zrtX509CertificateVerify(&cert, &cert));
    // The copy has its own allocation that ends one byte early. A shorter view of the original
    // would hide an overrun, since the missing byte would still be readable.
    auto shortCopy = [](zbytesview view) {
      return std::vector<uint8>(view.Data, view.Data + view.Size - 1);
    };

    // The signature and then the key are cut separately, each against an intact partner, so that
    // either length check is reached by itself.
    zx509cert cut = cert;
    std::vector<uint8> signature = shortCopy(cert.Signature);
    cut.Signature = bytesView(signature);
    EXPECT_FAILS(zrtX509CertificateVerifyKey(&cut, &key), ZERR_PROTOCOL);

    // `part` is a reference, so assigning to it shortens the key itself; for RSA that is the
    // modulus.
    zbytesview& part = key.Type == X509_KEY_RSA ? key.Modulus : key.Key;
    std::vector<uint8> shortKey = shortCopy(part);
    part = bytesView(shortKey);
    EXPECT_FAILS(zrtX509CertificateVerifyKey(&cert, &key), ZERR_PROTOCOL);
  }
}

// The key itself demands PSS with SHA-256 and a salt of at least 20 bytes. The certificate's own
// scheme satisfies it, and the others are variations on that.
TEST(Signature, AnRsaKeyMayRestrictItsUse) {
  CertificateFactory factory;
  const zx509cert& cert =
      factory
          .authority("Root", nullptr,
                     "rsa-pss -pkeyopt rsa_keygen_bits:1024 -pkeyopt rsa_pss_keygen_md:sha256 "
                     "-pkeyopt rsa_pss_keygen_saltlen:20")
          .parsed;
  zx509pubkey key;
  zx509signature own;
  ASSERT_TRUE(zrtX509PublicKey(&cert, &key));
  ASSERT_EQ(zrtX509SignatureParse(&cert.SignatureAlgorithm, &own), X509_VALUE);
  auto verify = [&](zx509signature scheme) {
    return outcome(zrtX509SignatureVerify(&scheme, cert.Tbs, cert.Signature, &key));
  };
  auto withSalt = [&](size_t size) {
    return zx509signature{own.Type, own.Hash, own.MaskHash, size, 1};
  };
  EXPECT_EQ(verify(own), "ok");
  EXPECT_EQ(verify(withSalt(19)), "the signature violates RSA-PSS public key restrictions");
  // The restriction is a minimum, so this salt gets past it. It lies so near the top of size_t
  // that adding a digest length would wrap round, and it must end as an ordinary bad signature.
  EXPECT_EQ(verify(withSalt(SIZE_MAX - 1)), "the RSA certificate signature is invalid");
  EXPECT_EQ(verify({X509_SIGNATURE_RSA_PKCS1, X509_HASH_SHA256}),
            "RSA-PKCS#1 signatures require an unrestricted RSA key");
  EXPECT_EQ(verify({X509_SIGNATURE_ED448}), "the Ed448 verification backend is not available");
  // The first 33 bytes of the modulus serve as an exponent of more than 256 bits. This comes last
  // because `verify` refers to `key` and would use the changed exponent from here on.
  key.Exponent = {key.Modulus.Data, 33};
  EXPECT_EQ(verify(own), "the RSA public exponent is longer than 256 bits");
}

}  // namespace
}  // namespace zrt::test
