// The pieces of which the cloud services build their request signatures. All of them hash a
// canonical form of the request, and sign a short text that holds this hash.
#pragma once

#include <array>
#include <span>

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

inline zhttpfield header(std::string_view name, std::string_view value) {
  return {strView(name), strView(value)};
}

}  // namespace zrt::acme
