// The second of the server's three steps with a ClientHello: every decision, and no effect but on
// the host's callbacks. Where both sides have a list, the server's order counts.
#pragma once

#include "zrt/tls/key_schedule.h"
#include "zrt/tls/resume.h"
#include "zrt/tls/server/offer.h"
#include "zrt/tls/server/settings.h"

namespace zrt::tls {

struct Choice {
  const ztlscipherinfo* suite = nullptr;  // And with it the version.
  IdentityPtr identity;
  ByteSpan protocol;  // In the settings; empty for none.
  uint64 cookie = 0;

  // The group, and in TLS 1.3 the client's key for it, unless a retry has to fetch that.
  ztlskeyshareselection exchange{};

  // The server proves itself either with a ticket's key or with a signature.
  Digest psk;
  uint16 pskIndex = 0;
  ztlssignature signature{};

  bool resumes() const { return psk.size() != 0; }
};

// What a HelloRetryRequest has settled.
struct Retry {
  const ztlscipherinfo* suite;
  uint16 group;
  Transcript transcript;
};

class Chooser {
 public:
  // `retry` is null for a first ClientHello.
  Chooser(const ServerSettings& settings, const ztlspolicy& policy, const Offer& offer,
          const Retry* retry, ztime now)
      : settings_(settings), policy_(policy), offer_(offer), retry_(retry), now_(now) {}

  [[nodiscard]] bool choose(Choice* choice);

 private:
  // choice.cpp
  bool chooseVersion();
  bool askHost();
  bool chooseProtocol(size_t index);
  bool chooseSuite();
  bool chooseSignature();
  bool chooseGroup12(const ztlsids& groups);
  bool chooseKeyShare(const ztlsids& groups);

  // psk_choice.cpp
  bool choosePsk();
  bool lookUp(const ztlspsk& psk, ResumePtr* resume) const;
  bool isUsable(const ztlsresume& resume, const ztlspsk& psk) const;
  bool verifyBinder(ByteSpan secret, const ztlspsk& psk, size_t bindersSize) const;

  const ServerSettings& settings_;
  const ztlspolicy& policy_;
  const Offer& offer_;
  const Retry* retry_;
  const ztime now_;

  ztlsversion version_{};
  Choice choice_;
};

}  // namespace zrt::tls
