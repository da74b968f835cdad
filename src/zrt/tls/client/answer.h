// Holding what the server chose against what the client offered. Nothing here has an effect.
#pragma once

#include "zrt/tls/client/offer.h"

namespace zrt::tls {

struct Answer {
  const ztlscipherinfo* suite = nullptr;  // And with it the version.
  ztlskeyshare share{};                   // TLS 1.3; of a retry only the group.
  zbytesview cookie{};                    // Of a retry.
  zbytesview protocol{};                  // In the settings; empty for none.
  bool resumes = false;
};

// For a ServerHello of either version, and for a HelloRetryRequest.
[[nodiscard]] bool checkServerHello(const ClientOffer& offer, const ztlsserverhello& hello,
                                    Answer* answer);
// Gives the protocol. `answer->resumes` must be that of the ServerHello.
[[nodiscard]] bool checkEncryptedExtensions(const ClientOffer& offer, zbytesview extensions,
                                            Answer* answer);

}  // namespace zrt::tls
