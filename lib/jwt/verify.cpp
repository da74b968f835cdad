// Verifying with one key. The token names its algorithm, so a forger chooses it; what keeps him
// from using a public key as an HMAC secret is that the form of the key decides which family may be
// used.
#include <cstdio>

#include "jwt/errors.h"
#include "jwt/public_key.h"
#include "zrt/crypto/secret.h"
#include "zrt/crypto_hash.h"

struct zjwtkey : zrt::jwt::PublicKey {};

namespace zrt::jwt {
namespace {

bool isPem(std::string_view key) { return key.size() > 20 && key.find("-----BEGIN") != key.npos; }

Failed failSignature(const Token& token, cstr problem) {
  char message[40];
  std::snprintf(message, sizeof message, "%s %s", token.algorithm->name, problem);
  return kErrors.fail(ZJWT_ERROR_SIGNATURE, message);
}

bool checkMac(const Token& token, std::string_view secret) {
  if (isPem(secret)) {
    return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH,
                        "HMAC algorithm with PEM key rejected (alg confusion)");
  }
  crypto::SecretBytes<ZRT_SHA512_SIZE> mac;
  size_t size = computeMac(*token.algorithm, secret, token.signedPart, mac.data());
  if (size == 0) return failSignature(token, "HMAC computation failed");
  if (token.signature.size() != size) return failSignature(token, "signature size mismatch");
  return (token.signatureIsCanonical &&
          crypto::equalSecrets(mac.data(), token.signature.data(), size)) ||
         failSignature(token, "signature mismatch");
}

bool checkSignature(const Token& token, std::string_view pem) {
  if (!isPem(pem)) {
    return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH,
                        "RSA/EC algorithm requires PEM key (alg confusion)");
  }
  PublicKey key;
  if (token.algorithm->family == Family::kRsa) {
    return key.readPem(pem, Family::kRsa) &&
           (key.hasSigned(token) || kErrors.fail(ZJWT_ERROR_SIGNATURE, "RSA signature mismatch"));
  }
  constexpr cstr kMismatch = "ES256 signature mismatch";
  if (!key.readPem(pem, Family::kEc)) return kErrors.wrapAs(ZJWT_ERROR_SIGNATURE, kMismatch);
  return key.hasSigned(token) || kErrors.fail(ZJWT_ERROR_SIGNATURE, kMismatch);
}

}  // namespace
}  // namespace zrt::jwt

using namespace zrt;
using namespace zrt::jwt;

zvalue* zjwtVerify(cstr text, cstr key, const zjwtcheck* check) {
  // An empty secret is a setting that somebody forgot, and everybody could sign with it.
  if (!text || !key || !*key) return kErrors.fail(ZJWT_ERROR_ARGUMENT, "zjwtVerify: null argument");
  Token token;
  if (!token.open(text)) return nullptr;
  bool isMac = token.algorithm->family == Family::kHmac;
  bool genuine = isMac ? checkMac(token, key) : checkSignature(token, key);
  return genuine ? token.claims(check).release() : nullptr;
}

zjwtkey* zjwtKeyParse(cstr pem) {
  if (!pem) return kErrors.fail(ZJWT_ERROR_ARGUMENT, "zjwtKeyParse: null argument");
  Owned<zjwtkey> key(new (onHeap()) zjwtkey);
  if (!key) return nullptr;
  FreshError attempts;
  for (Family family : {Family::kRsa, Family::kEc}) {
    if (key->readPem(pem, family)) {
      zrtClearError();
      return key.release();
    }
    if (zrtErrorIs(zrtGetError(), ZERR_MEMORY)) return nullptr;
  }
  return kErrors.fail(ZJWT_ERROR_PARSE, "not an RSA/EC public key PEM");
}

void zjwtKeyFree(zjwtkey* key) { destroy(key); }

zvalue* zjwtVerifyKey(cstr text, const zjwtkey* key, const zjwtcheck* check) {
  if (!text || !key) return kErrors.fail(ZJWT_ERROR_ARGUMENT, "zjwtVerifyKey: null argument");
  Token token;
  if (!token.open(text)) return nullptr;
  if (!key->suits(token)) {
    return kErrors.fail(ZJWT_ERROR_ALG_MISMATCH, "token alg family does not match cached key type");
  }
  if (!key->hasSigned(token))
    return kErrors.fail(ZJWT_ERROR_SIGNATURE, "cached key signature mismatch");
  return token.claims(check).release();
}
