/*
 * Drives a TLS verifier and the handshake signature checks with certificates that a factory makes
 * on the spot. The fixture trusts one root and fills a configuration whose callbacks reach a
 * single Application record through the context pointer. Its helper makes a new verifier from that
 * configuration at each call, so a test changes the configuration or the record first and verifies
 * afterwards. Failures are told apart by error kind and message, which also shows at what stage a
 * peer was turned down.
 */
#include "zrt/tls/verifier.h"

#include "testing/memory_testing.h"
#include "zrt/tls/identity.h"
#include "zrt/x509/certificate_testing.h"

namespace zrt::tls {
namespace {

using namespace zrt::test;

// What the callbacks answer, and what they saw.
struct Application {
  ztlsverifydecision decision = ZTLS_VERIFY_DEFAULT;
  bool policy = true;
  // Set by the Verify and Policy callbacks before they answer, even when the answer is to accept.
  zerrkind raises = ZERR_NONE;
  // Added to the present time, in microseconds.
  ztime clockError = 0;
  size_t pathCount = 0;
  int releases = 0;
};

Application& applicationOf(ptr context) { return *static_cast<Application*>(context); }

class Verifier : public testing::Test {
 protected:
  Verifier() {
    EXPECT_EQ(zrtX509StoreAdd(store_.get(), root_.certificate.data(), root_.certificate.size()),
              X509_VALUE);
    config_.Store = store_.get();
    // The callbacks keep this address, so a test resets the record by assigning to it.
    config_.Context = &application_;
    config_.Time = [](ptr context) { return zrtNow() + applicationOf(context).clockError; };
  }

  // False as well if the verifier can't be made. The verifier is gone when this returns, so its
  // release callback has run by then.
  bool verify(const Credential& leaf, std::string_view name, ztlsrole role = ZTLS_SERVER) {
    VerifierPtr verifier(zrtTlsVerifierCreate(&config_));
    // The root stands before the middle, so the path has to be put together by issuer and not by
    // the order sent.
    const zx509cert sent[] = {leaf.parsed, root_.parsed, middle_.parsed};
    return verifier && zrtTlsVerifierVerify(verifier.get(), role, strView(name), sent, 3);
  }

  CertificateFactory factory_;
  // Members are initialized in the order declared: the factory first, then each issuer before what
  // it signs.
  const Credential& root_ = factory_.authority("Root");
  const Credential& middle_ = factory_.authority("Middle", &root_);
  const Credential& leaf_ = factory_.server("a.test", middle_);
  x509::StorePtr store_{zrtX509StoreCreate()};
  Application application_;
  ztlsverifierconfig config_{};
};

TEST_F(Verifier, NeedsPathNamePurposeAndTime) {
  constexpr cstr kBadPath = "TLS peer certification path is invalid";
  constexpr cstr kOtherName = "TLS peer certificate does not match the requested name";
  EXPECT_GT(failEachAllocation([&] { return verify(leaf_, "a.test"); }), 0);
  // The server leaf holds for this address too, not just for its DNS name.
  EXPECT_TRUE(verify(leaf_, "127.0.0.1"));
  EXPECT_FAILS(verify(leaf_, "b.test"), ZERR_PROTOCOL, kOtherName);
  EXPECT_FAILS(verify(leaf_, "a test"), ZERR_VALUE, "TLS peer identity is invalid");
  EXPECT_FAILS(verify(leaf_, ""), ZERR_VALUE, "TLS server verification requires an identity name");
  // A client may go without a name, but a server's leaf has the wrong purpose, which is reported
  // as a bad path.
  EXPECT_FAILS(verify(leaf_, "", ZTLS_CLIENT), ZERR_NOT_FOUND, kBadPath);
  // The reverse: the name fits, but the purpose is for clients alone.
  const Credential& client =
      factory_.make({"/CN=x", &middle_, "subjectAltName=DNS:a.test\nextendedKeyUsage=clientAuth"});
  EXPECT_FAILS(verify(client, "a.test"), ZERR_NOT_FOUND, kBadPath);

  // With no extensions the purpose is open, so it passes as a client. The common name a.test
  // doesn't count as a server's name.
  const Credential& plain = factory_.make({"/CN=a.test", &middle_});
  EXPECT_TRUE(verify(plain, "", ZTLS_CLIENT));
  EXPECT_FAILS(verify(plain, "a.test"), ZERR_PROTOCOL, kOtherName);
  const Credential& decrypting = factory_.make({"/CN=x", &middle_, "keyUsage=keyAgreement"});
  EXPECT_FAILS(verify(decrypting, "", ZTLS_CLIENT), ZERR_NOT_FOUND, kBadPath);

  const Credential& old =
      factory_.make({.subject = "/CN=x", .issuer = &middle_, .options = "-sha1"});
  EXPECT_FAILS(verify(old, "", ZTLS_CLIENT), ZERR_NOT_FOUND, kBadPath);
  // Enough to let the same certificate pass, since the next call makes a new verifier.
  config_.AllowSha1 = true;
  EXPECT_TRUE(verify(old, "", ZTLS_CLIENT));

  // 31 days ahead, past the end of the leaf's validity.
  application_.clockError = 31 * 86'400'000'000;
  EXPECT_FAILS(verify(leaf_, "a.test"), ZERR_NOT_FOUND, kBadPath);
}

TEST_F(Verifier, CallbacksDecideAndTheirErrorsBecomeCauses) {
  config_.Verify = [](const ztlspeer*, ptr context) {
    zrtSetErrorKind(applicationOf(context).raises);
    return applicationOf(context).decision;
  };
  config_.Policy = [](const ztlsverifiedpeer* peer, ptr context) {
    zrtSetErrorKind(applicationOf(context).raises);
    applicationOf(context).pathCount = peer->PathCount;
    return applicationOf(context).policy;
  };
  config_.Release = [](ptr context) { applicationOf(context).releases++; };
  // In the first row the policy would refuse, yet the peer passes: an accepting verifier leaves
  // the policy out. In the second, the default decision goes on to the path and the policy.
  const struct {
    Application application;
    zerrkind kind;
    cstr message;  // None: the peer passes, and the caller's error is still there.
  } kCases[] = {
      {{ZTLS_VERIFY_ACCEPT, false, ZERR_IO}, ZERR_TIMEOUT},
      {{ZTLS_VERIFY_DEFAULT, true, ZERR_IO}, ZERR_TIMEOUT},
      {{ZTLS_VERIFY_REJECT}, ZERR_PERMISSION, "TLS custom verifier rejected the peer"},
      {{ZTLS_VERIFY_ERROR, true, ZERR_IO}, ZERR_IO, "TLS custom verifier failed"},
      {{ZTLS_VERIFY_ERROR}, ZERR_INTERNAL, "TLS custom verifier failed without setting an error"},
      {{ztlsverifydecision(3)}, ZERR_VALUE, "TLS custom verifier returned an invalid decision"},
      {{ZTLS_VERIFY_DEFAULT, false, ZERR_IO}, ZERR_IO, "TLS verification policy failed"},
      {{ZTLS_VERIFY_DEFAULT, false}, ZERR_PERMISSION, "TLS verification policy rejected the peer"},
  };
  for (const auto& row : kCases) {
    // Also sets the release count back to 0, so that 1 is right for each row.
    application_ = row.application;
    // An older error, which must survive a pass and must not be taken for the callback's own: the
    // row that fails without raising anything expects ZERR_INTERNAL, not ZERR_TIMEOUT.
    zrtSetErrorKind(ZERR_TIMEOUT);
    EXPECT_EQ(verify(leaf_, "a.test"), !row.message);
    EXPECT_ERROR(row.kind, row.message);
    EXPECT_EQ(application_.releases, 1);
  }
  // Left by the last row, which reached the policy. It is one less than the three certificates
  // from leaf to root.
  EXPECT_EQ(application_.pathCount, 2);
  // The last row's default decision still stands, and now there is nothing to defer to.
  config_.Store = nullptr;
  EXPECT_FAILS(verify(leaf_, "a.test"), ZERR_STATE,
               "TLS custom verifier deferred without a trust store");
}

TEST_F(Verifier, OutlivesTheStoreThatItWasMadeFrom) {
  VerifierPtr verifier(zrtTlsVerifierCreate(&config_));
  store_.reset();
  // The root issued this one directly, so a single certificate makes the path, and a client needs
  // no name.
  EXPECT_TRUE(zrtTlsVerifierVerify(verifier.get(), ZTLS_CLIENT, {},
                                   &factory_.make({"/CN=client", &root_}).parsed, 1));
}

TEST_F(Verifier, HandshakeSignaturesAreTiedToRoleRandomsAndCurve) {
  IdentityPtr identity(zrtTlsIdentityP256(&leaf_.parsed.Raw, 1, bytesView(leaf_.key)));
  const zx509pubkey* key = &identity->publicKey();
  uint8 room[128];
  // Returns a view of `room`, so the next signature overwrites the last one. Check one before
  // making another.
  auto sign = [&](ztlssignature scheme, const std::string& content) {
    size_t size = 0;
    EXPECT_TRUE(zrtTlsIdentitySign(identity.get(), ZTLS_VERSION_12, scheme, bytesView(content),
                                   room, sizeof room, &size));
    return zbytesview{room, size};
  };
  constexpr auto kOwnCurve = ZTLS_SIGNATURE_ECDSA_SECP256R1_SHA256;
  constexpr auto kOtherCurve = ZTLS_SIGNATURE_ECDSA_SECP384R1_SHA384;
  const std::string first(32, 'a'), second(32, 'b');
  zbytesview a = bytesView(first), b = bytesView(second);

  // The signed text is 64 spaces, the context string, a zero byte and the 32-byte hash. The role
  // is part of that string, so the same signature fails for a client. The zero is added as a char,
  // since a literal would end there.
  std::string content = std::string(64, ' ') + "TLS 1.3, server CertificateVerify" + '\0' + first;
  zbytesview signature = sign(kOwnCurve, content);
  EXPECT_TRUE(zrtTls13CertificateVerifySignature(ZTLS_SERVER, kOwnCurve, a, signature, key));
  EXPECT_FAILS(zrtTls13CertificateVerifySignature(ZTLS_CLIENT, kOwnCurve, a, signature, key),
               ZERR_PROTOCOL, "TLS 1.3 CertificateVerify signature is invalid");
  // TLS 1.3 ties the scheme to the curve, so the P-256 key is refused for the other scheme
  // although it made the signature.
  signature = sign(kOtherCurve, content);
  EXPECT_FAILS(zrtTls13CertificateVerifySignature(ZTLS_SERVER, kOtherCurve, a, signature, key),
               ZERR_PROTOCOL, "TLS signature scheme and certificate key are incompatible");

  // TLS 1.2 allows that same pair of key and scheme. The text is the two randoms and then the
  // parameters, so swapping the randoms breaks it.
  signature = sign(kOtherCurve, first + second + "params");
  EXPECT_TRUE(
      zrtTls12ServerKeyExchangeVerify(kOtherCurve, a, b, bytesView("params"), signature, key));
  EXPECT_FAILS(
      zrtTls12ServerKeyExchangeVerify(kOtherCurve, b, a, bytesView("params"), signature, key),
      ZERR_PROTOCOL, "TLS 1.2 ServerKeyExchange signature is invalid");
}

}  // namespace
}  // namespace zrt::tls
