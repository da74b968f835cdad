// Signed requests as JSON Web Signatures (RFC 7515), in the flattened form that ACME wants.
// Everything is appended to a builder, whose `failed()` tells whether memory ran out.
#pragma once

#include "acme/common.h"
#include "zacme/zacme_client.h"

namespace zrt::acme {

// The key's public half, in the one spelling that its thumbprint is taken of (RFC 7638).
void appendJwk(StringBuilder& out, const zacmees256key& key);

// What a dns-01 challenge with this token expects in its TXT record.
[[nodiscard]] bool appendTxtValue(StringBuilder& out, const zacmees256key& key,
                                  std::string_view token);

struct JwsHeader {
  std::string_view nonce;  // Left out if empty.
  std::string_view url;
  std::string_view kid;  // If empty, the key itself stands in its place.
};

// Signed with ES256.
[[nodiscard]] bool appendJws(StringBuilder& out, const zacmees256key& key, const JwsHeader& header,
                             std::string_view payload);

// An external account binding: the key's public half, signed with HS256 by the CA's secret.
[[nodiscard]] bool appendBinding(StringBuilder& out, const zacmees256key& key, std::string_view kid,
                                 std::string_view url, zbytesview secret);

}  // namespace zrt::acme
