/*
 * Checks which suites and signature schemes go with which version and key, which contradictions in
 * a policy are refused, and that a context owns its lists. The tests go through the public
 * functions, and a small holder of vectors supplies policies whose arrays can be altered after the
 * context exists.
 */
#include "zrt/tls/context.h"

#include <vector>

#include "testing/memory_testing.h"

namespace zrt::tls {
namespace {

constexpr ztlsversion k12 = ZTLS_VERSION_12, k13 = ZTLS_VERSION_13;

TEST(TlsRegistry, MatchesSuitesAndSchemesWithKeys) {
  // A TLS 1.3 suite names no key type, so it passes without an identity, but TLS 1.2 cannot use
  // it.
  EXPECT_TRUE(zrtTlsCipherCompatible(k13, ZTLS_AES_128_GCM_SHA256, ZTLS_IDENTITY_NONE));
  EXPECT_FALSE(zrtTlsCipherCompatible(k12, ZTLS_AES_128_GCM_SHA256, ZTLS_IDENTITY_RSA));
  ztlscipher ecdsa = ZTLS_ECDHE_ECDSA_AES_128_GCM_SHA256;
  EXPECT_TRUE(zrtTlsCipherCompatible(k12, ecdsa, ZTLS_IDENTITY_ED25519));
  EXPECT_FALSE(zrtTlsCipherCompatible(k12, ecdsa, ZTLS_IDENTITY_RSA_PSS));
  EXPECT_FALSE(zrtTlsCipherCompatible(k12, ecdsa, ZTLS_IDENTITY_NONE));

  ztlssignature p384 = ZTLS_SIGNATURE_ECDSA_SECP384R1_SHA384;
  // In TLS 1.2 the scheme fixes only ECDSA and the hash, so a P-256 key may use it; TLS 1.3 also
  // binds the curve.
  EXPECT_TRUE(zrtTlsSignatureCompatible(k12, p384, ZTLS_IDENTITY_ECDSA_P256));
  EXPECT_FALSE(zrtTlsSignatureCompatible(k13, p384, ZTLS_IDENTITY_ECDSA_P256));
  EXPECT_FALSE(zrtTlsSignatureCompatible(k13, ZTLS_SIGNATURE_RSA_PKCS1_SHA256, ZTLS_IDENTITY_RSA));
  EXPECT_FALSE(
      zrtTlsSignatureCompatible(k13, ZTLS_SIGNATURE_RSA_PSS_PSS_SHA256, ZTLS_IDENTITY_RSA));
}

struct Lists {
  std::vector<ztlsversion> versions;
  std::vector<ztlscipher> ciphers;
  std::vector<uint16> groups;
  std::vector<ztlssignature> signatures;

  // The result borrows the vectors' storage, so the holder must outlive it and must not grow a
  // vector meanwhile.
  ztlspolicy policy() const {
    return {versions.data(), versions.size(), ciphers.data(),    ciphers.size(),
            groups.data(),   groups.size(),   signatures.data(), signatures.size()};
  }
};

TEST(TlsContext, RefusesPoliciesThatContradictThemselves) {
  ztlscipher aes = ZTLS_AES_128_GCM_SHA256;
  std::pair<Lists, cstr> cases[] = {
      {{{}, {aes}}, "TLS policy requires at least one version"},
      {{{k13, k13}, {aes}}, "TLS policy contains a duplicate version"},
      {{{k12}, {aes}}, "TLS policy cipher has no enabled version"},
      {{{k13, k12}, {aes}}, "TLS policy version has no enabled cipher"},
      {{{k13}, {aes}, {ZTLS_GROUP_SECP521R1}}, "TLS policy contains an unsupported group"},
      {{{k13}, {aes}, {}, {ZTLS_SIGNATURE_RSA_PKCS1_SHA256}},
       "TLS policy signature has no enabled version"},
  };
  for (auto& [lists, message] : cases) {
    ztlspolicy policy = lists.policy();
    EXPECT_FAILS(zrtTlsPolicyValid(&policy), ZERR_VALUE, message);
  }
}

TEST(TlsContext, KeepsItsOwnCopyAndHoldsAWholeRecord) {
  test::ExpectNoLeaks noLeaks;
  Lists lists{{k13}, {ZTLS_AES_256_GCM_SHA384}};
  ztlspolicy policy = lists.policy();
  ztlscontextconfig config;
  zrtTlsContextConfigInit(&config);
  config.Policy = &policy;
  // One byte under the 18437 bytes of a largest record; the increment below reaches the exact
  // bound, which must pass.
  config.Limits.FeedLimit = 18436;
  EXPECT_FAILS(zrtTlsContextCreate(&config), ZERR_RANGE);
  ++config.Limits.FeedLimit;
  ContextPtr context(zrtTlsContextCreate(&config));
  ASSERT_TRUE(context);
  lists.ciphers[0] = ZTLS_AES_128_GCM_SHA256;
  // The retain runs before reset drops the old reference, so the context survives the exchange.
  context.reset(zrtTlsContextRetain(context.get()));
  EXPECT_EQ(zrtTlsContextPolicy(context.get())->Ciphers[0], ZTLS_AES_256_GCM_SHA384);
  EXPECT_EQ(zrtTlsContextPolicy(context.get())->Groups, nullptr);
  EXPECT_TRUE(ContextPtr(zrtTlsContextCreate(nullptr)));
}

}  // namespace
}  // namespace zrt::tls
