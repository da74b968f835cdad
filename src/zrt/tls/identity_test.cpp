/*
 * Creates TLS identities from RSA, curve and Ed25519 keys and checks which schemes they sign with
 * and which keys they refuse. The fixture's factory makes a certificate and key with openssl, a
 * create function turns them into an identity, and `workingSchemes` signs with whatever that
 * identity offers and verifies the result. Damaged or foreign keys must fail with the error of one
 * particular check, which also pins down the order of the checks. The EC key parser is tested
 * without a certificate, and the last test replaces the key by a callback that signs.
 */
#include "zrt/tls/identity.h"

#include "testing/memory_testing.h"
#include "zrt/tls/key_scheme.h"
#include "zrt/x509/certificate_testing.h"
#include "zrt/x509/der_writer.h"
#include "zrt/x509/private_key.h"

namespace zrt::tls {
namespace {

using namespace zrt::test;
using Create = decltype(&zrtTlsIdentityRsa);

// Tests hold references to several credentials at once, so the factory must keep earlier ones in
// place when it makes another.
class Identity : public testing::Test {
 protected:
  static IdentityPtr create(Create create, const Credential& leaf, std::string_view key) {
    zbytesview certificate = bytesView(leaf.certificate);
    return IdentityPtr(create(&certificate, 1, bytesView(key)));
  }
  // PKCS#1 or SEC 1.
  std::string traditionalKey(const Credential& leaf) {
    EXPECT_TRUE(factory_.openssl("pkey -traditional -in " + leaf.keyPath));
    return fromPem(factory_.output());
  }
  const Credential& selfSigned(const std::string& key) {
    return factory_.make({.subject = "/CN=leaf", .key = key});
  }

  CertificateFactory factory_;
};

// The schemes that the identity offers, as hexadecimal text. Each must yield a valid signature.
std::string workingSchemes(const IdentityPtr& identity, ztlsversion version) {
  std::string schemes;
  zx509pubkey key;
  // A failed creation yields a text that matches no expected list, so the test reports it and goes
  // on to its next row.
  if (!zrtTlsIdentityPublicKey(identity.get(), &key)) return "no identity";
  // The range is walked upwards, so the expected lists must be in ascending order. Numbers below
  // 0x0400, where the SHA-1 schemes lie, are not tried.
  for (int number = 0x0400; number < 0x0900; number++) {
    auto scheme = ztlssignature(number);
    if (!zrtTlsIdentityCanSign(identity.get(), version, scheme)) continue;
    zbytesview message = bytesView("signed content");
    uint8 signature[1024];
    size_t measured = 0, size = 0;
    // A null output with no capacity asks for the size alone.
    EXPECT_TRUE(
        zrtTlsIdentitySign(identity.get(), version, scheme, message, nullptr, 0, &measured));
    // One byte less than the measured size must be refused, which shows that the measured size is
    // really needed.
    EXPECT_FAILS(zrtTlsIdentitySign(identity.get(), version, scheme, message, signature,
                                    measured - 1, &size),
                 ZERR_RANGE, "TLS identity signature buffer is too small");
    EXPECT_TRUE(zrtTlsIdentitySign(identity.get(), version, scheme, message, signature,
                                   sizeof signature, &size));
    EXPECT_EQ(size, measured);
    zx509signature parameters = x509SchemeOf(scheme);
    EXPECT_TRUE(zrtX509SignatureVerify(&parameters, message, {signature, size}, &key));
    // The high byte comes first, so 0x0804 is written as 0804.
    schemes += (schemes.empty() ? "" : " ") + toHex(std::string{char(number >> 8), char(number)});
  }
  return schemes;
}

TEST_F(Identity, SignsWithEachSchemeOfItsKey) {
  // TLS 1.3 drops the PKCS#1 schemes 0401 to 0601 and ties each ECDSA scheme to one curve. That is
  // why a P-256 key has three schemes in TLS 1.2 but just 0403 in TLS 1.3. The PSS certificates
  // use 0809 to 080b in place of 0804 to 0806.
  const struct {
    std::string key;
    Create create;
    cstr tls12, tls13;
  } kCases[] = {
      {"rsa:1536", zrtTlsIdentityRsa, "0401 0501 0601 0804 0805 0806", "0804 0805 0806"},
      {"rsa-pss -pkeyopt rsa_keygen_bits:1536", zrtTlsIdentityRsa, "0809 080a 080b",
       "0809 080a 080b"},
      {"rsa-pss -pkeyopt rsa_keygen_bits:1024 -pkeyopt rsa_pss_keygen_md:sha384 "
       "-pkeyopt rsa_pss_keygen_mgf1_md:sha384",
       zrtTlsIdentityRsa, "080a", "080a"},
      // Too short for PSS with SHA-512, which must then not be chosen in a handshake.
      {"rsa:1024", zrtTlsIdentityRsa, "0401 0501 0601 0804 0805", "0804 0805"},
      {kP256Key, zrtTlsIdentityP256, "0403 0503 0603", "0403"},
      {kP384Key, zrtTlsIdentityP384, "0403 0503 0603", "0503"},
      {kEd25519Key, zrtTlsIdentityEd25519, "0807", "0807"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.key);
    const Credential& leaf = selfSigned(row.key);
    IdentityPtr identity = create(row.create, leaf, leaf.key);
    EXPECT_EQ(workingSchemes(identity, ZTLS_VERSION_12), row.tls12);
    EXPECT_EQ(workingSchemes(identity, ZTLS_VERSION_13), row.tls13);
    // The lambda drops its identity at once, so nothing carries over from one attempt to the next.
    EXPECT_GT(failEachAllocation([&] { return !!create(row.create, leaf, leaf.key); }), 0);
  }
}

TEST_F(Identity, RsaKeysMustFitTheLeafAndThemselves) {
  const Credential& leaf = selfSigned("rsa:1024");
  std::string key = traditionalKey(leaf);
  EXPECT_TRUE(create(zrtTlsIdentityRsa, leaf, key));
  // The last byte belongs to the CRT coefficient. The DER still parses and the modulus and
  // exponent still match the leaf, so the trial private operation is what must notice.
  key.back() ^= 1;
  EXPECT_FAILS(create(zrtTlsIdentityRsa, leaf, key), ZERR_VALUE,
               "RSA identity private parameters are inconsistent");
  // Now the outer length promises one byte more than there is, so parsing fails before any number
  // is compared.
  key.pop_back();
  EXPECT_FAILS(create(zrtTlsIdentityRsa, leaf, key), ZERR_PROTOCOL,
               "RSA private key DER is malformed");

  // 1016 bits are 127 bytes, one below the shortest modulus accepted here. With the other leaf the
  // mismatch is reported first; with its own leaf the key gets as far as the size check.
  const Credential& small = selfSigned("rsa:1016");
  EXPECT_FAILS(create(zrtTlsIdentityRsa, leaf, small.key), ZERR_VALUE,
               "RSA private key does not match the leaf certificate");
  EXPECT_FAILS(create(zrtTlsIdentityRsa, small, small.key), ZERR_RANGE,
               "RSA identity modulus size is outside supported limits");
  EXPECT_FAILS(create(zrtTlsIdentityRsa, leaf, selfSigned(kP256Key).key), ZERR_VALUE,
               "PKCS#8 private key algorithm is not RSA");
}

TEST_F(Identity, CurveKeysComeInSeveralForms) {
  const Credential &p256 = selfSigned(kP256Key), &ed25519 = selfSigned(kEd25519Key);
  // The scalar follows 7 bytes: 2 of the SEQUENCE header, 3 of the version and 2 of the OCTET
  // STRING header.
  std::string sec1 = traditionalKey(p256), scalar = sec1.substr(7, 32);
  EXPECT_TRUE(create(zrtTlsIdentityP256, p256, sec1));
  EXPECT_TRUE(create(zrtTlsIdentityP256, p256, scalar));
  // The key is read before it is compared with the leaf, so the wrong curve shows as a parsing
  // error.
  EXPECT_FAILS(create(zrtTlsIdentityP384, p256, p256.key), ZERR_PROTOCOL,
               "P-384 private key parsing or public derivation failed");
  EXPECT_FAILS(create(zrtTlsIdentityP256, ed25519, sec1), ZERR_VALUE,
               "TLS identity type does not match the leaf certificate");
  // SEC 1 ends with the public point, so this damages the point and leaves the scalar intact.
  sec1.back() ^= 1;
  EXPECT_FAILS(create(zrtTlsIdentityP256, p256, sec1), ZERR_VALUE,
               "SEC1 public point does not match the private scalar");
  // A bare scalar brings no point to compare with, so the leaf's key is the first thing that can
  // contradict it.
  scalar.back() ^= 1;
  EXPECT_FAILS(create(zrtTlsIdentityP256, p256, scalar), ZERR_VALUE,
               "P-256 private key does not match the leaf certificate");

  for (size_t size : {32, 34, 36}) {  // The seed ends PKCS#8, in two OCTET STRINGs.
    // The PKCS#8 form has 48 bytes. Its last 32 are the seed, the last 34 add the inner header,
    // and the last 36 add the outer one too.
    EXPECT_TRUE(create(zrtTlsIdentityEd25519, ed25519, ed25519.key.substr(48 - size)));
  }
  // Two nested OCTET STRINGs around a single byte: well-formed, but no seed.
  EXPECT_FAILS(create(zrtTlsIdentityEd25519, ed25519, fromHex("0403040100")), ZERR_RANGE);
  // The P-256 scalar has the 32 bytes of a seed and is taken for one, so it fails just where the
  // public keys are compared.
  EXPECT_FAILS(create(zrtTlsIdentityEd25519, ed25519, scalar), ZERR_VALUE,
               "Ed25519 private key does not match the leaf certificate");
}

// A P-256 scalar has 32 bytes. The 30 bytes alone are padded, two zeros make them exact and a
// third is tolerated. A fourth is too many, and 01 in the extra place is a value too large.
TEST(EcPrivateKey, MayBeWrittenWithMoreOrFewerLeadingZeros) {
  const std::string kRest(30, '\x91'), kScalar = fromHex("0000") + kRest;
  for (std::string start : {"", "0000", "000000", "00000000", "010000"}) {
    x509::DerWriter der;
    std::string written = fromHex(start) + kRest;
    der.sequence([&] { der.integer(1).value(x509::kOctetString, bytesView(written)); });
    x509::EcPrivateKey key;
    bool valid = x509::parseEcPrivateKey(der.bytes(), x509::kP256, identityCall("test"), key);
    // `start` is counted in hexadecimal digits, so 6 stands for three bytes.
    EXPECT_EQ(valid, start.size() <= 6 && !start.starts_with("01")) << start;
    // A refused key must not leave the expected scalar behind in the result.
    EXPECT_EQ(valid, asText(bytesView(key.scalar)).starts_with(kScalar)) << start;
  }
}

// The callback reports a size of 3 when measured and `claimed` when it signs, so the test can make
// the two calls disagree.
TEST_F(Identity, AnExternalSignerIsCheckedAndReleasedOnce) {
  struct Signer {
    size_t claimed = 3;
    int releases = 0;
  } signer;
  const Credential& root = factory_.authority("Root");
  const zbytesview chain[] = {factory_.server("a.test", root).parsed.Raw, root.parsed.Raw};
  ztlsidentityconfig config{
      chain,
      2,
      ZTLS_IDENTITY_RSA,
      nullptr,
      [](ptr context, ztlsversion, ztlssignature, zbytesview, void* output, size_t, size_t* size) {
        *size = output ? static_cast<Signer*>(context)->claimed : 3;
        // An error is set although the call succeeds, to show that it does not reach the caller.
        if (*size != 0) zrtSetErrorKind(ZERR_IO);  // Left from a first attempt, say.
        return *size != 0;
      },
      [](ptr context) { static_cast<Signer*>(context)->releases++; },
      &signer};
  // The leaf's key is not RSA. A failed creation must leave the context with the caller: the
  // release count is still 0 further down, though this attempt had the same callbacks.
  EXPECT_FAILS(zrtTlsIdentityCreate(&config), ZERR_VALUE);
  config.Type = ZTLS_IDENTITY_ECDSA_P256;
  IdentityPtr identity(zrtTlsIdentityCreate(&config));
  zbytesview copy;
  ASSERT_TRUE(zrtTlsIdentityCertificate(identity.get(), 1, &copy));
  EXPECT_EQ(asText(copy), root.certificate);
  EXPECT_FAILS(zrtTlsIdentityCertificate(identity.get(), 2, &copy), ZERR_RANGE);

  auto sign = [&] {
    uint8 output[8];
    size_t size;
    return zrtTlsIdentitySign(identity.get(), ZTLS_VERSION_13,
                              ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256, {}, output, 8, &size);
  };
  zrtSetErrorKind(ZERR_TIMEOUT);
  EXPECT_TRUE(sign());
  EXPECT_ERROR(ZERR_TIMEOUT);  // Still the caller's.
  // One more than the 8 bytes of output that `sign` offers.
  signer.claimed = 9;
  EXPECT_FAILS(sign(), ZERR_STATE, "TLS identity signer returned an invalid signature size");
  signer.claimed = 0;
  zrtSetErrorKind(ZERR_TIMEOUT);  // An older error is not the signer's.
  EXPECT_FALSE(sign());
  EXPECT_ERROR(ZERR_INTERNAL, "TLS identity signing failed");

  // The added reference is given back at once, so the signer must not be released before the last
  // one goes.
  zrtTlsIdentityRelease(zrtTlsIdentityRetain(identity.get()));
  EXPECT_EQ(signer.releases, 0);
  identity.reset();
  EXPECT_EQ(signer.releases, 1);
}

}  // namespace
}  // namespace zrt::tls
