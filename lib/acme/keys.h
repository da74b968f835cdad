// The private keys of accounts and certificates, and their PEM forms.
#pragma once

#include "acme/common.h"
#include "zacme/zacme_client.h"
#include "zrt/crypto/secret.h"
#include "zrt/crypto_rsa.h"
#include "zrt/x509/der_writer.h"
#include "zrt/x509_cert.h"

namespace zrt::acme {

using EcKey = crypto::Secret<zacmees256key>;

[[nodiscard]] bool generate(zacmees256key& key);
// From PKCS#8 or SEC 1.
[[nodiscard]] bool readPem(std::string_view pem, zacmees256key& key);
// As unencrypted PKCS#8.
SecretText writePem(const zacmees256key& key);

}  // namespace zrt::acme

// The key of a certificate: P-256, or RSA if the host has brought one.
struct zacmecertkey {
  [[nodiscard]] bool generate() { return zrt::acme::generate(ec_); }
  // From PKCS#8, SEC 1 or PKCS#1. Of a text with both kinds of key it takes the P-256 one.
  [[nodiscard]] bool readPem(std::string_view pem);
  zrt::acme::SecretText writePem() const;

  bool hasPublicHalf(const zx509pubkey& key) const;
  // A SubjectPublicKeyInfo.
  void writePublicHalf(zrt::x509::DerWriter& out) const;
  void writeSignatureAlgorithm(zrt::x509::DerWriter& out) const;
  // The frame of requests and certificates alike: the content, the algorithm, and the signature.
  [[nodiscard]] bool writeSigned(zrt::x509::DerWriter& out, zbytesview content) const;

 private:
  bool isRsa() const { return rsa_.Public.Modulus; }

  zrt::acme::EcKey ec_{};
  zrt::acme::PemBlock rsaSource_;
  zrsaprivatekey rsa_{};  // Views of `rsaSource_`.
};
