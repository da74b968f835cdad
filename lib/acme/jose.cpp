/*
 * Builds the JSON texts that an ACME client signs, and the value of its DNS record. A header is
 * put together first, with either the public key or an account's `kid` in it. `appendSigned()`
 * then encodes header and payload, has a callback sign the two, and wraps all three in one object;
 * the callback is what sets ES256 and HS256 apart. Builders remember a failure, so single appends
 * go unchecked and `failed()` is tested before the result counts.
 */
#include "acme/jose.h"

#include "zrt/crypto_curve.h"
#include "zrt/crypto_hash.h"

namespace zrt::acme {
namespace {

constexpr size_t kCoordinateSize = 32;

using Digest = uint8[ZRT_SHA256_SIZE];

bool appendDigest(StringBuilder& out, const StringBuilder& text) {
  Digest digest;
  zrtSha256(text.c_str(), text.size(), digest);
  appendBase64Url(out, bytesView(digest));
  return !text.failed() && !out.failed();
}

void appendMember(StringBuilder& out, std::string_view name, std::string_view text) {
  // Begins with a comma, so the object must already have a member. The name goes in unescaped and
  // has to be a plain literal; only the text is escaped.
  append(out, {",\"", name, "\":"});
  appendJsonString(out, text);
}

// `sign(text, signature)` fills in `kSignatureSize` bytes.
template <size_t kSignatureSize>
bool appendSigned(StringBuilder& out, const StringBuilder& header, std::string_view payload,
                  auto sign) {
  StringBuilder input;
  appendBase64Url(input, bytesView(header.view()));
  // The signed text is cut up again rather than encoded twice. With a header of 30 bytes its
  // encoding takes 40 characters, so `dot` is 40 and the payload starts at 41.
  size_t dot = input.size();
  input.append('.');
  appendBase64Url(input, bytesView(payload));
  uint8 signature[kSignatureSize];
  if (header.failed() || input.failed() || !sign(input.view(), signature)) return false;
  append(out, {R"({"protected":")", input.view().substr(0, dot), R"(","payload":")",
               input.view().substr(dot + 1), R"(","signature":")"});
  appendBase64Url(out, bytesView(signature));
  out.append("\"}");
  return !out.failed();
}

}  // namespace

void appendJwk(StringBuilder& out, const zacmees256key& key) {
  out.append(R"({"crv":"P-256","kty":"EC","x":")");
  // The point is uncompressed: one leading byte, then x at 1 to 32 and y at 33 to 64.
  appendBase64Url(out, {key.Public + 1, kCoordinateSize});
  out.append(R"(","y":")");
  appendBase64Url(out, {key.Public + 1 + kCoordinateSize, kCoordinateSize});
  out.append("\"}");
}

bool appendTxtValue(StringBuilder& out, const zacmees256key& key, std::string_view token) {
  StringBuilder jwk, authorization;
  appendJwk(jwk, key);
  append(authorization, {token, "."});
  return appendDigest(authorization, jwk) && appendDigest(out, authorization);
}

bool appendJws(StringBuilder& out, const zacmees256key& key, const JwsHeader& fields,
               std::string_view payload) {
  StringBuilder header;
  header.append(R"({"alg":"ES256")");
  if (!fields.nonce.empty()) appendMember(header, "nonce", fields.nonce);
  appendMember(header, "url", fields.url);
  if (fields.kid.empty()) {
    header.append(R"(,"jwk":)");
    appendJwk(header, key);
  } else {
    appendMember(header, "kid", fields.kid);
  }
  header.append('}');
  return appendSigned<ZRT_ECDSA_P256_SIGNATURE_SIZE>(
      out, header, payload, [&](std::string_view text, uint8* signature) {
        Digest digest;
        return zrtSha256(text.data(), text.size(), digest) &&
               zrtEcdsaP256Sign(ZCRYPTO_HASH_SHA256, digest, key.Private, signature);
      });
}

bool appendBinding(StringBuilder& out, const zacmees256key& key, std::string_view kid,
                   std::string_view url, zbytesview secret) {
  StringBuilder header, jwk;
  header.append(R"({"alg":"HS256")");
  appendMember(header, "kid", kid);
  appendMember(header, "url", url);
  header.append('}');
  appendJwk(jwk, key);
  auto sign = [&](std::string_view text, uint8* mac) {
    return zrtHmacSha256(secret.Data, secret.Size, text.data(), text.size(), mac);
  };
  // `appendJwk()` returns nothing, so a key text that was cut short has to be caught here, before
  // it is signed.
  return !jwk.failed() && appendSigned<ZRT_SHA256_SIZE>(out, header, jwk.view(), sign);
}

}  // namespace zrt::acme
