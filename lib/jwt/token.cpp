#include "jwt/token.h"

#include "jwt/errors.h"
#include "zrt/core/concat.h"
#include "zrt/json.h"

namespace zrt::jwt {
namespace {

constexpr size_t kMaxAlgorithmName = 15;

struct Segments {
  std::string_view header, claims, signature, signedPart;
};

bool split(std::string_view text, Segments& segments) {
  size_t first = text.find('.'), last = text.rfind('.');
  if (first == text.npos || first == 0 || last == first + 1 || text.find('.', first + 1) != last) {
    return kErrors.fail(ZJWT_ERROR_MALFORMED, "invalid token format");
  }
  segments = {text.substr(0, first), text.substr(first + 1, last - first - 1),
              text.substr(last + 1), text.substr(0, last)};
  return true;
}

ValuePtr readJson(std::string_view segment, cstr message) {
  Bytes json;
  if (!decodeBase64Url(segment, json)) return nullptr;
  ValuePtr parsed(zrtJsonParse(strView(asText(bytesView(json)))));
  if (!parsed) return kErrors.wrapAs(ZJWT_ERROR_PARSE, message);
  return parsed;
}

ValuePtr readHeader(const Segments& segments) {
  return readJson(segments.header, "header JSON parse failed");
}

ValuePtr readClaims(std::string_view segment) {
  return readJson(segment, "claims JSON parse failed");
}

const Algorithm* algorithmOf(const zvalue* header) {
  return algorithmNamed(Json(header)["alg"].text());
}

bool readKeyId(const zvalue* header, std::string_view& keyId) {
  keyId = Json(header)["kid"].text();
  return keyId.size() < kKeyIdLimit || kErrors.fail(ZJWT_ERROR_PARSE, "kid too long (>= 256)");
}

}  // namespace

bool Token::open(std::string_view text) {
  Segments segments;
  if (!split(text, segments)) return false;
  header = readHeader(segments);
  if (!header || !readKeyId(header.get(), keyId)) return false;
  algorithm = algorithmOf(header.get());
  if (!algorithm) return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH, "unknown alg in header");
  signedPart = segments.signedPart;
  signatureIsCanonical = !hasSpareBits(segments.signature);
  return decodeBase64Url(segments.signature, signature);
}

ValuePtr Token::claims(const zjwtcheck* check) const {
  ValuePtr claims = readClaims(signedPart.substr(signedPart.find('.') + 1));
  return claims && zjwtClaimsValid(claims.get(), check) ? std::move(claims) : nullptr;
}

}  // namespace zrt::jwt

using namespace zrt;
using namespace zrt::jwt;

zvalue* zjwtDecode(cstr token, int* algorithm) {
  Segments segments;
  if (!token || !split(token, segments)) return nullptr;
  ValuePtr claims = readClaims(segments.claims);
  if (claims && algorithm) {
    IsolateError brokenHeader;
    ValuePtr header = readHeader(segments);
    std::string_view name = Json(header.get())["alg"].text();
    if (name.data() && name.size() <= kMaxAlgorithmName) *algorithm = idOf(algorithmNamed(name));
  }
  return claims.release();
}

zvalue* zjwtDecodeHeader(cstr token, int* algorithm, str* keyIdOut) {
  if (keyIdOut) *keyIdOut = nullptr;
  Segments segments;
  if (!token || !split(token, segments)) return nullptr;
  ValuePtr header = readHeader(segments);
  if (!header) return nullptr;
  if (algorithm) *algorithm = idOf(algorithmOf(header.get()));
  if (keyIdOut) {
    std::string_view keyId;
    if (!readKeyId(header.get(), keyId)) return nullptr;
    if (!keyId.empty() && !(*keyIdOut = concat({keyId}).release())) return nullptr;
  }
  return header.release();
}
