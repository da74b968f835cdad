// Key sets (RFC 7517). A provider may publish keys of any kind, so one that can't be used is passed
// over; but a key that is missing for want of memory fails the whole.
#include "jwt/errors.h"
#include "jwt/public_key.h"
#include "zrt/crypto_curve.h"
#include "zrt/json.h"

namespace zrt::jwt {
namespace {

constexpr size_t kMaxKeys = 16;
constexpr size_t kMaxKeyId = 127;
constexpr size_t kCoordinateSize = ZRT_P256_PUBLIC_SIZE / 2;
constexpr uint8 kUncompressedPoint = 0x04;

struct NamedKey : PublicKey {
  bool is(std::string_view wanted) const {
    return wanted.empty() ? !encrypts : wanted == std::string_view(id.data(), id.size());
  }

  Vector<char> id;
  bool encrypts = false;
};

bool readBytes(Json jwk, cstr name, Bytes& data) {
  std::string_view text = jwk[name].text();
  return text.data() && decodeBase64Url(text, data);
}

bool readNumber(Json jwk, cstr name, Bytes& number) {
  Bytes padded;
  if (!readBytes(jwk, name, padded)) return false;
  ByteSpan digits = padded;
  while (digits.size() > 1 && digits[0] == 0) digits = digits.subspan(1);
  return number.append(digits);
}

bool appendCoordinate(Json jwk, cstr name, Bytes& point) {
  Bytes coordinate;
  return readBytes(jwk, name, coordinate) && coordinate.size() == kCoordinateSize &&
         point.append(coordinate);
}

bool readKey(Json jwk, NamedKey& key) {
  std::string_view id = jwk["kid"].text();
  if (id.size() > kMaxKeyId || !key.id.append(id)) return false;
  key.encrypts = jwk["use"].text() == "enc";
  std::string_view type = jwk["kty"].text();
  if (type == "RSA") {
    key.family = Family::kRsa;
    return readNumber(jwk, "n", key.modulus) && readNumber(jwk, "e", key.exponent);
  }
  key.family = Family::kEc;
  return type == "EC" && jwk["crv"].text() == "P-256" && key.point.push(kUncompressedPoint) &&
         appendCoordinate(jwk, "x", key.point) && appendCoordinate(jwk, "y", key.point);
}

bool addIfUsable(Json jwk, Vector<NamedKey>& keys) {
  FreshError attempt;
  NamedKey key;
  if (readKey(jwk, key)) return keys.push(std::move(key));
  if (zrtErrorIs(zrtGetError(), ZERR_MEMORY)) return false;
  zrtClearError();
  return true;
}

const NamedKey* findKey(const Vector<NamedKey>& keys, std::string_view id) {
  for (const NamedKey& key : keys) {
    if (key.is(id)) return &key;
  }
  return kErrors.fail(ZJWT_ERROR_KEY_NOT_FOUND, "no matching kid in JWKS");
}

}  // namespace
}  // namespace zrt::jwt

using namespace zrt;
using namespace zrt::jwt;

struct zjwtjwks {
  Vector<NamedKey> keys;
};

zjwtjwks* zjwtJwksParse(cstr json) {
  if (!json) return nullptr;
  ValuePtr document(zrtJsonParse(strView(json)));
  if (!document) return kErrors.wrapAs(ZJWT_ERROR_PARSE, "JWKS JSON parse failed");
  Json list = Json(document.get())["keys"];
  if (!list.is(ZVALUE_ARRAY)) return kErrors.fail(ZJWT_ERROR_PARSE, "JWKS missing 'keys' array");
  if (list.size() > kMaxKeys) return kErrors.fail(ZJWT_ERROR_PARSE, "JWKS exceeds 16 keys");
  Owned<zjwtjwks> set(new (onHeap()) zjwtjwks);
  if (!set) return nullptr;
  for (Json jwk : list) {
    if (!addIfUsable(jwk, set->keys)) return nullptr;
  }
  return set.release();
}

void zjwtJwksFree(zjwtjwks* set) { destroy(set); }

zvalue* zjwtVerifyJwks(cstr text, const zjwtjwks* set, const zjwtcheck* check) {
  if (!text || !set) return kErrors.fail(ZJWT_ERROR_ARGUMENT, "zjwtVerifyJwks: null argument");
  Token token;
  if (!token.open(text)) return nullptr;
  if (token.algorithm->family == Family::kHmac) {
    return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH,
                        "JWKS verification only accepts RS*/ES* algorithms");
  }
  const NamedKey* key = findKey(set->keys, token.keyId);
  if (!key) return nullptr;
  if (!key->suits(token)) {
    return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH, "token alg family does not match JWKS key type");
  }
  if (!key->hasSigned(token)) return kErrors.fail(ZJWT_ERROR_SIGNATURE, "JWKS signature mismatch");
  return token.claims(check).release();
}
