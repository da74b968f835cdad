#include "acme/dns/signing.h"

#include "acme/common.h"
#include "zrt/codec.h"
#include "zrt/core/concat.h"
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

Owned<char> authorizeInScope(const ScopedSigner& signer, std::string_view time,
                             std::initializer_list<std::string_view> scope,
                             const CanonicalRequest& request) {
  SecretText secret(concat({signer.secretPrefix, signer.secret}).release());
  if (!secret) return nullptr;
  Mac key;
  StringBuilder words;
  for (std::string_view word : scope) {
    key = hmacSha256(words.empty() ? std::string_view(secret.get()) : key, word);
    append(words, {words.empty() ? "" : "/", word});
  }
  Owned<char> toSign =
      concat({signer.scheme, "\n", time, "\n", words.view(), "\n", request.hash()});
  if (words.failed() || !toSign) return nullptr;
  return concat({signer.scheme, " Credential=", signer.keyId, "/", words.view(), ", SignedHeaders=",
                 request.signedHeaders, ", Signature=", toHex(hmacSha256(key, toSign.get()))});
}

}  // namespace zrt::acme
