// What the tests of the client share: a configuration to change, and sessions made from it.
#pragma once

#include "testing/memory_testing.h"
#include "zrt/tls/client/script_testing.h"

namespace zrt::tls {

class ClientTest : public testing::Test {
 protected:
  ClientTest() {
    zrtTlsClientConfigInit(&config_);
    zrtTlsLimitsInit(&limits_);
    zrtTlsPolicyInit(&policy_);
    config_.ServerName = strView("example.test");
  }

  SessionPtr newClient() {
    const ztlscontextconfig contextConfig{&policy_, limits_};
    const ContextPtr context(zrtTlsContextCreate(&contextConfig));
    ztlsclientconfig config = config_;
    config.Context = context.get();
    config.Verifier = verifier_.get();
    config.Resume = ticket_.get();
    return context ? SessionPtr(createClient(config, nullptr, sources_)) : nullptr;
  }

  // Leaves only this suite, its version, and the schemes of that version.
  void useOnly(ztlscipher cipher) {
    ztlspolicy all;
    zrtTlsPolicyInit(&all);
    cipher_ = cipher;
    policy_.Ciphers = &cipher_;
    policy_.Versions = &zrtTlsCipherInfo(cipher)->Version;
    policy_.CipherCount = policy_.VersionCount = 1;
    schemes_.clear();
    for (ztlssignature scheme : signaturesOf(all)) {
      if (servesVersion(*findSignature(scheme), *policy_.Versions)) schemes_.push_back(scheme);
    }
    policy_.Signatures = schemes_.data();
    policy_.SignatureCount = schemes_.size();
  }

  ztlsclientconfig config_;
  ztlslimits limits_;
  ztlspolicy policy_;
  FixedSources sources_;
  VerifierPtr verifier_ = trustingVerifier();
  ResumePtr ticket_;

 private:
  ztlscipher cipher_;
  std::vector<ztlssignature> schemes_;
};

}  // namespace zrt::tls
