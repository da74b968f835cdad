// Making tokens. A private key is read for each signature and wiped after it.
#include "jwt/errors.h"
#include "jwt/pem.h"
#include "jwt/token.h"
#include "zrt/json.h"
#include "zrt/x509/private_key.h"

namespace zrt::jwt {
namespace {

using text::StringBuilder;

constexpr Call kReadKey{kErrors, ZJWT_ERROR_PARSE, "read-key"};

struct Signature {
  uint8 bytes[ZRT_RSA_MAX_MODULUS_SIZE];
  size_t size;
};

// Null sets nothing.
bool setText(zvalue* object, cstr name, cstr text) {
  if (!text) return true;
  zvalue* string = zrtValueString(strView(text));
  return string && zrtValueObjectSetNew(object, strView(name), string);
}

bool setTime(zvalue* object, cstr name, int64 seconds) {
  zvalue* number = zrtValueInt(seconds);
  return number && zrtValueObjectSetNew(object, strView(name), number);
}

bool addRegisteredClaims(zvalue* claims, const zjwtconfig& config) {
  int64 now = zrtNow() / ZRT_TIME_SECOND;
  return (config.ExpireSeconds == 0 || setTime(claims, "exp", now + config.ExpireSeconds)) &&
         setText(claims, "iss", config.Issuer) && setText(claims, "aud", config.Audience) &&
         setText(claims, "sub", config.Subject) && setText(claims, "jti", config.Jti) &&
         setTime(claims, "iat", now);
}

ValuePtr makeHeader(const Algorithm& algorithm, cstr keyId) {
  ValuePtr header(zrtValueObject());
  if (!header || !setText(header.get(), "alg", algorithm.name) ||
      !setText(header.get(), "typ", "JWT") || !setText(header.get(), "kid", keyId)) {
    return kErrors.wrapAs(ZJWT_ERROR_PARSE, "header object alloc failed");
  }
  return header;
}

bool appendJson(StringBuilder& token, const zvalue* value, cstr message) {
  size_t size;
  Owned<char> json(zrtJsonStringify(value, false, &size));
  if (!json) return kErrors.wrapAs(ZJWT_ERROR_PARSE, message);
  appendBase64Url(token, bytesView({json.get(), size}));
  return !token.failed();
}

// The key has the right form, but its numbers are no good.
Failed failToSign() { return kErrors.wrapAs(ZJWT_ERROR_SIGNATURE, "signing failed"); }

bool signWithRsa(const x509::Digest& digest, cstr pem, Signature& signature) {
  common::PemBlock block;
  x509::RsaPrivateKey key;
  if (!readPem(pem, {"PRIVATE KEY", "RSA PRIVATE KEY"}, "PEM private key not found", block)) {
    return false;
  }
  if (!x509::parseRsaPrivateKey(block.der(), kReadKey, key)) {
    return kErrors.wrapAs(ZJWT_ERROR_PARSE, "RSA private key DER parse failed");
  }
  signature.size = key.numbers.Public.ModulusSize;
  if (signature.size > sizeof signature.bytes) {
    return kErrors.fail(ZJWT_ERROR_ARGUMENT, "RSA modulus exceeds signature output capacity");
  }
  return zrtRsaPkcs1Sign(&key.numbers, digest.hash, digest.bytes, signature.bytes) || failToSign();
}

bool signWithEc(const x509::Digest& digest, cstr pem, Signature& signature) {
  zpemblock found;
  common::PemBlock block;
  x509::EcPrivateKey key;
  if (!findPem(pem, {"EC PRIVATE KEY", "PRIVATE KEY"}, "PEM EC private key not found", found) ||
      !block.decode(found)) {
    return false;
  }
  if (!x509::parseEcPrivateKey(block.der(), x509::kP256, kReadKey, key)) {
    return kErrors.wrapAs(ZJWT_ERROR_PARSE, "EC private key DER parse failed");
  }
  signature.size = ZRT_ECDSA_P256_SIGNATURE_SIZE;
  return zrtEcdsaP256Sign(digest.hash, digest.bytes, key.scalar.data(), signature.bytes) ||
         failToSign();
}

bool sign(const Algorithm& algorithm, cstr key, std::string_view input, Signature& signature) {
  if (algorithm.family == Family::kHmac) {
    signature.size = computeMac(algorithm, key, input, signature.bytes);
    return signature.size != 0;
  }
  x509::Digest digest(algorithm.hash, bytesView(input));
  return algorithm.family == Family::kRsa ? signWithRsa(digest, key, signature)
                                          : signWithEc(digest, key, signature);
}

str signAs(int algorithm, zvalue* claims, cstr key, int seconds) {
  zjwtconfig config{.Alg = algorithm, .KeyPem = key, .ExpireSeconds = seconds};
  return zjwtSign(&config, claims);
}

}  // namespace
}  // namespace zrt::jwt

using namespace zrt;
using namespace zrt::jwt;

void zjwtConfigInit(zjwtconfig* config) {
  if (config) *config = {.Alg = ZJWT_ALG_HS256};
}

str zjwtSign(const zjwtconfig* config, zvalue* claims) {
  if (!config || !claims || !config->KeyPem || !*config->KeyPem) {
    return kErrors.fail(ZJWT_ERROR_ARGUMENT, "zjwtSign: null argument");
  }
  if (!zrtValueIs(claims, ZVALUE_OBJECT)) {
    return kErrors.fail(ZJWT_ERROR_MALFORMED, "claims must be a JSON object");
  }
  if (config->KeyId && std::string_view(config->KeyId).size() >= kKeyIdLimit) {
    return kErrors.fail(ZJWT_ERROR_ARGUMENT, "KeyId too long (>= 256)");
  }
  if (!addRegisteredClaims(claims, *config)) return nullptr;
  const Algorithm* algorithm = algorithmWithId(config->Alg);
  if (!algorithm) return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH, "unknown algorithm");

  ValuePtr header = makeHeader(*algorithm, config->KeyId);
  StringBuilder token;
  Signature signature;
  if (!header || !appendJson(token, header.get(), "header stringify failed") ||
      !token.append('.') || !appendJson(token, claims, "claims stringify failed") ||
      !sign(*algorithm, config->KeyPem, token.view(), signature)) {
    return nullptr;
  }
  token.append('.');
  appendBase64Url(token, {signature.bytes, signature.size});
  return token.release();
}

str zjwtHs256(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_HS256, claims, key, seconds);
}
str zjwtHs384(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_HS384, claims, key, seconds);
}
str zjwtHs512(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_HS512, claims, key, seconds);
}
str zjwtRs256(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_RS256, claims, key, seconds);
}
str zjwtRs384(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_RS384, claims, key, seconds);
}
str zjwtRs512(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_RS512, claims, key, seconds);
}
str zjwtEs256(zvalue* claims, cstr key, int seconds) {
  return signAs(ZJWT_ALG_ES256, claims, key, seconds);
}
