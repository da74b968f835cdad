#include "acme/dns/signing.h"

#include "zrt/codec.h"
#include "zrt/crypto_hash.h"

namespace zrt::acme {

Mac hmacSha256(std::string_view key, std::string_view text) {
  Mac mac;
  zrtHmacSha256(key.data(), key.size(), text.data(), text.size(), mac.data());
  return mac;
}

ShortText toHex(const Mac& mac) {
  ShortText hex{};
  zrtHexEncode(mac.data(), mac.size(), hex.data, sizeof hex.data, &hex.size, 0);
  return hex;
}

ShortText sha256Hex(std::string_view text) {
  Mac digest;
  zrtSha256(text.data(), text.size(), digest.data());
  return toHex(digest);
}

ShortText formatTime(ztime time, std::string_view format) {
  ShortText text{};
  size_t size = zrtTimeWrite(text.data, sizeof text.data, time, 0, strView(format));
  text.size = size < sizeof text.data ? size : 0;
  return text;
}

ShortText CanonicalRequest::hash() const {
  zsha256 state;
  zrtSha256Init(&state);
  auto put = [&](std::initializer_list<std::string_view> pieces) {
    for (std::string_view piece : pieces) zrtSha256Update(&state, piece.data(), piece.size());
  };
  put({method, "\n", path, "\n", query, "\n"});
  for (const zhttpfield& field : headers) put({asText(field.Name), ":", asText(field.Value), "\n"});
  put({"\n", signedHeaders, "\n", payloadHash});
  Mac digest;
  zrtSha256Final(&state, digest.data());
  return toHex(digest);
}

}  // namespace zrt::acme
