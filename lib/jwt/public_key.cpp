#include "jwt/public_key.h"

#include "jwt/errors.h"
#include "jwt/pem.h"
#include "zrt/crypto_rsa.h"
#include "zrt/x509/fields.h"
#include "zrt/x509/signature.h"

namespace zrt::jwt {
namespace {

// SubjectPublicKeyInfo, or the bare numbers of PKCS#1.
bool parseRsaKey(zbytesview der, zx509pubkey& key) {
  x509::Der whole, modulus, exponent;
  if (x509::DerReader(der).last(whole) && whole.split(modulus, exponent) &&
      modulus.asPositive(key.Modulus) && exponent.asPositive(key.Exponent)) {
    return true;
  }
  return x509::parsePublicKey(der, key) &&
         (key.Type == X509_KEY_RSA || key.Type == X509_KEY_RSA_PSS);
}

bool parseEcKey(zbytesview der, zx509pubkey& key) {
  return x509::parsePublicKey(der, key) && key.Type == X509_KEY_EC && key.Curve == X509_CURVE_P256;
}

}  // namespace

bool PublicKey::readPem(std::string_view pem, Family wanted) {
  common::PemBlock block;
  if (!jwt::readPem(pem, {"PUBLIC KEY", "RSA PUBLIC KEY"}, "PEM public key not found", block)) {
    return false;
  }
  family = wanted;
  zx509pubkey key;
  if (family == Family::kEc) {
    return parseEcKey(block.der(), key)
               ? point.append(asSpan(key.Key))
               : kErrors.fail(ZJWT_ERROR_PARSE, "EC public key DER parse failed");
  }
  return parseRsaKey(block.der(), key)
             ? modulus.append(asSpan(key.Modulus)) && exponent.append(asSpan(key.Exponent))
             : kErrors.fail(ZJWT_ERROR_PARSE, "RSA public key DER parse failed");
}

bool PublicKey::hasSigned(const Token& token) const {
  if (!token.signatureIsCanonical) return false;
  IsolateError mismatch;
  const Bytes& signature = token.signature;
  x509::Digest digest(token.algorithm->hash, bytesView(token.signedPart));
  if (family == Family::kEc) {
    return signature.size() == ZRT_ECDSA_P256_SIGNATURE_SIZE &&
           zrtEcdsaP256Verify(digest.bytes, digest.size, signature.data(), point.data());
  }
  zrsapublickey key{modulus.data(), modulus.size(), exponent.data(), exponent.size()};
  return zrtRsaPkcs1Verify(&key, digest.hash, digest.bytes, signature.data(), signature.size());
}

}  // namespace zrt::jwt
