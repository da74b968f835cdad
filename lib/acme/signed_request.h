// Requests to the CA, which all but the first are signed, and the errors of the work they do.
//
// A signature covers a nonce of the CA's, which is good once. Each response brings the next, which
// the client keeps, so it has to ask for one only at the start and after a mishap.
#pragma once

#include "acme/http.h"
#include "zacme/zacme_client.h"

namespace zrt::acme {

namespace flow {
inline constexpr cstr kDomain = "zrt.acme.flow";
inline constexpr ErrorCode kArgument{kDomain, ZACME_FLOW_ERROR_ARGUMENT};
inline constexpr ErrorCode kDirectory{kDomain, ZACME_FLOW_ERROR_DIRECTORY};
inline constexpr ErrorCode kAccount{kDomain, ZACME_FLOW_ERROR_ACCOUNT};
inline constexpr ErrorCode kNonce{kDomain, ZACME_FLOW_ERROR_NONCE};
inline constexpr ErrorCode kOrder{kDomain, ZACME_FLOW_ERROR_ORDER};
inline constexpr ErrorCode kChallenge{kDomain, ZACME_FLOW_ERROR_CHALLENGE};
inline constexpr ErrorCode kFinalize{kDomain, ZACME_FLOW_ERROR_FINALIZE};
inline constexpr ErrorCode kCertificate{kDomain, ZACME_FLOW_ERROR_CERTIFICATE};
inline constexpr ErrorCode kStore{kDomain, ZACME_FLOW_ERROR_STORE};
inline constexpr ErrorCode kProtocol{kDomain, ZACME_FLOW_ERROR_PROTOCOL};
}  // namespace flow

// Room for a URL, a nonce or a word of the CA's.
using Slot = char[512];

// Copies a text that is there and fits, and else leaves the slot as it is.
template <size_t kSize>
bool keep(char (&slot)[kSize], std::string_view text) {
  if (!text.data() || text.size() >= kSize) return false;
  *std::copy(text.begin(), text.end(), slot) = 0;
  return true;
}

// These are true for a response of any status. They sign in the account's name, or with the bare
// key while there is no account yet. An empty payload stands for a GET.

[[nodiscard]] bool postOnce(zacmeclient& client, std::string_view url, std::string_view payload,
                            Response& response);
// Tries again, up to three times, while the CA refuses the nonce.
[[nodiscard]] bool post(zacmeclient& client, std::string_view url, std::string_view payload,
                        Response& response);

// Whether the request was refused as bad, with a problem of this type.
bool hasProblem(const Response& response, std::string_view type);

}  // namespace zrt::acme
