// The pieces of which the cloud services build their request signatures. All of them hash a
// canonical form of the request, and sign a short text that holds this hash.
#pragma once

#include <array>
#include <span>

#include "zrt/core/owned.h"
#include "zrt/core/view.h"
#include "zrt/crypto/secret.h"
#include "zrt/http.h"
#include "zrt/time.h"

namespace zrt::acme {

// A short text that needs no allocation.
struct ShortText {
  char data[65];
  size_t size;

  operator std::string_view() const { return {data, size}; }
};

// It may be the key of the next one.
struct Mac : crypto::SecretBytes<32> {
  operator std::string_view() const { return asText(bytesView(ByteSpan(data(), size()))); }
};

Mac hmacSha256(std::string_view key, std::string_view text);
// In lower case.
ShortText toHex(const Mac& mac);
ShortText sha256Hex(std::string_view text);
// In UTC, with the placeholders of zrtTimeWrite.
ShortText formatTime(ztime time, std::string_view format);
inline constexpr std::string_view kCompactTime = "%Y%m%dT%H%M%SZ";

struct CanonicalRequest {
  std::string_view method;
  std::string_view path;
  std::string_view query;
  std::span<const zhttpfield> headers;  // With names in lower case, and sorted by them.
  std::string_view signedHeaders;       // Those names, joined with ';'.
  std::string_view payloadHash;

  // Of the members, each on a line, where a header is a line "name:value" of its own.
  ShortText hash() const;
};

// The path and the query of a request's target.
inline std::pair<std::string_view, std::string_view> splitTarget(std::string_view target) {
  size_t mark = target.find('?');
  return {target.substr(0, mark), mark == target.npos ? "" : target.substr(mark + 1)};
}

struct ScopedSigner {
  std::string_view scheme;
  std::string_view secretPrefix;
  std::string_view keyId;
  std::string_view secret;
};

// The Authorization value of Amazon's scheme, which Tencent's follows. It doesn't sign with the
// secret, but with a key that each word of the scope has narrowed: to a day, to a service.
Owned<char> authorizeInScope(const ScopedSigner& signer, std::string_view time,
                             std::initializer_list<std::string_view> scope,
                             const CanonicalRequest& request);

inline zhttpfield header(std::string_view name, std::string_view value) {
  return {strView(name), strView(value)};
}

}  // namespace zrt::acme
