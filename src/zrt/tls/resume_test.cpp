/*
 * Checks that a resume object keeps its own copies and judges its age and validity correctly, and
 * that creation refuses bad input with the right error. Both tests start from goodConfig, whose
 * views show literals and kSecret and so stay valid after it returns. Its lifetime is the longest
 * allowed, so adding one second is enough to break it.
 */
#include "zrt/tls/resume.h"

#include "testing/test.h"

namespace zrt::tls {
namespace {

// 32 bytes, the hash size of the SHA-256 suite in goodConfig.
const std::string kSecret(32, 's');

ztlsresumeconfig goodConfig() {
  return {ZTLS_VERSION_13,
          ZTLS_AES_128_GCM_SHA256,
          bytesView("ticket"),
          bytesView(kSecret),
          strView("name"),
          bytesView("h2"),
          bytesView("peer"),
          ZTLS13_TICKET_LIFETIME_MAX,
          UINT32_MAX,
          0,
          1000};
}

TEST(TlsResume, KeepsCopiesAndKnowsItsAge) {
  std::string name = "name";
  ztlsresumeconfig config = goodConfig();
  config.ServerName = strView(name);
  const ResumePtr resume(zrtTlsResumeCreate(&config));
  // If the object had kept the caller's view, this change would show in `info.ServerName`.
  name[0] = 'x';
  ztlsresumeinfo info;
  ASSERT_TRUE(zrtTlsResumeInfo(resume.get(), &info));
  EXPECT_TRUE(asText(info.Ticket) == "ticket" && asText(info.Secret) == kSecret &&
              asText(info.ServerName) == "name" && asText(info.Protocol) == "h2" &&
              asText(info.PeerIdentity) == "peer");

  uint32 age;
  // 1500 microseconds are one whole millisecond, and adding the AgeAdd of UINT32_MAX wraps to 0.
  EXPECT_TRUE(zrtTlsResumeTicketAge(resume.get(), info.IssuedAt + 1500, &age) && age == 0);
  EXPECT_TRUE(zrtTlsResumeValidAt(resume.get(), info.IssuedAt));
  EXPECT_FALSE(zrtTlsResumeValidAt(resume.get(), info.IssuedAt - 1));
  EXPECT_FALSE(zrtTlsResumeTicketAge(resume.get(), info.ExpiresAt, &age));
}

TEST(TlsResume, RefusesWhatCouldNotResume) {
  const struct {
    // Changes one field of a good config, so the message tells which check refused it. The SHA-384
    // suite, for example, fails on the 32-byte secret.
    void (*spoil)(ztlsresumeconfig&);
    zerrkind kind;
    cstr message;
  } kCases[] = {
      {[](auto& config) { config.Protocol.Data = nullptr; }, ZERR_ARGUMENT,
       "TLS resume contains an invalid borrowed view"},
      {[](auto& config) { config.Cipher = ZTLS_ECDHE_RSA_AES_128_GCM_SHA256; }, ZERR_VALUE,
       "TLS resume cipher is not a TLS 1.3 suite"},
      {[](auto& config) { config.Cipher = ZTLS_AES_256_GCM_SHA384; }, ZERR_RANGE,
       "TLS resume PSK length does not match its cipher"},
      {[](auto& config) { config.Lifetime++; }, ZERR_RANGE,
       "TLS resume lifetime is outside the TLS 1.3 range"},
      {[](auto& config) {
         // The explicit size keeps the null byte and what follows it in the view.
         config.ServerName = {"a\0b", 3};
       },
       ZERR_VALUE, "TLS resume server name contains a null byte"},
      {[](auto& config) { config.IssuedAt = INT64_MAX - 1; }, ZERR_RANGE,
       "TLS resume expiration time overflows"},
  };
  for (const auto& one : kCases) {
    ztlsresumeconfig config = goodConfig();
    one.spoil(config);
    EXPECT_FAILS(zrtTlsResumeCreate(&config), one.kind, one.message);
  }
}

}  // namespace
}  // namespace zrt::tls
