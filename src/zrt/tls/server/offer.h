// The first of the server's three steps with a ClientHello: decode it, choose, reply.
#pragma once

#include <optional>

#include "zrt/tls/message/extensions.h"
#include "zrt/tls/order.h"

namespace zrt::tls {

// What a ClientHello offers. All of it borrows the message.
struct Offer {
  using Extension = std::optional<zbytesview>;  // Its data, if it was sent.

  ByteSpan encoded;
  ztlsclienthello hello{};
  zbytesview hostName{};  // Empty for none.

  Extension serverName, protocols, versions, groups, signatures;
  Extension keyShares, psks, pskModes, earlyData;     // For TLS 1.3.
  Extension extendedMasterSecret, renegotiationInfo;  // For TLS 1.2.
};

[[nodiscard]] bool decodeOffer(const Message& message, Offer* offer);

// Whether the second ClientHello is the first with only the changes that a HelloRetryRequest for
// this group allows (RFC 8446 section 4.1.2).
[[nodiscard]] bool checkSecondHello(const ztlsclienthello& first, const ztlsclienthello& second,
                                    uint16 retryGroup);

// For the errors of decoding and choosing.
constexpr Call kSelectFlight{kErrors, "select-server-flight"};

}  // namespace zrt::tls
