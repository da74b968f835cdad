// What a client's latest ClientHello says. The server's answers are held against it (answer.h).
#pragma once

#include "zrt/tls/client/settings.h"
#include "zrt/tls/context.h"
#include "zrt/tls/handshake.h"

namespace zrt::tls {

struct ClientOffer {
  const ClientSettings& settings;
  const ztlscontext& context;
  const Random& random;
  const KeyShare& share;
  std::array<uint8, ZTLS_SESSION_ID_MAX> sessionId{};
  const ztlsresumeinfo* ticket = nullptr;  // The one in the settings, unless a retry ruled it out.
  const ztlscipherinfo* retrySuite = nullptr;  // Null for a first hello.

  bool hasVersion(uint32 version) const { return contains(versionsOf(context.policy), version); }
  bool hasSuite(uint32 suite) const { return contains(ciphersOf(context.policy), suite); }
  bool hasGroup(uint32 group) const { return contains(groupsOf(context.policy), group); }
  bool hasScheme(uint32 scheme) const { return offersScheme(context.policy, scheme); }
  bool hasTicketFor(const ztlscipherinfo& suite) const {
    return ticket && findCipher(ticket->Cipher)->Hash == suite.Hash;
  }

  // The whole message. A second hello needs the retry's cookie, if any, and the transcript so far.
  [[nodiscard]] bool encode(zbytesview cookie, const Transcript& before,
                            Vector<uint8>* message) const;
};

}  // namespace zrt::tls
