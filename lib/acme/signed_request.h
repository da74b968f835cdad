// Requests to the CA, which all but the first are signed, and the errors of the work they do.
//
// A signature covers a nonce of the CA's, which is good once. Each response brings the next, which
// the client keeps, so it has to ask for one only at the start and after a mishap.
//
// What the CA can't deal with just now (5xx), or refuses for its nonce, is asked up to three times
// more. So is what gets no answer, and may then have been done already.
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

// Both are true for a response of any status.

[[nodiscard]] bool get(zacmeclient& client, std::string_view url, Response& response);
// Signed in the account's name, or with the bare key while there is no account yet. An empty
// payload stands for a GET.
[[nodiscard]] bool post(zacmeclient& client, std::string_view url, std::string_view payload,
                        Response& response);

// Sets the client's token aside. It is for issuances, and a request that changes an account must
// not be cut short: nobody would know which key the CA has, or a binding that is good once would be
// lost.
class Uncancelled {
 public:
  explicit Uncancelled(zacmeclient& client)
      : client_(client), token_(std::exchange(client.pCancel, nullptr)) {}
  Uncancelled(const Uncancelled&) = delete;
  ~Uncancelled() { client_.pCancel = token_; }

 private:
  zacmeclient& client_;
  zcancel* const token_;
};

// Makes an error of what the CA says about a request that it refuses, for the caller's to wrap.
void quote(const Response& refusal);

// Whether the request was refused as bad, with a problem of this type.
bool hasProblem(const Response& response, std::string_view type);

}  // namespace zrt::acme
