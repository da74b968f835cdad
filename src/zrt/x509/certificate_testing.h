// Fresh keys and certificates for tests, made by the `openssl` command:
//
//   CertificateFactory factory;
//   const Credential& root = factory.authority("Root");
//   const Credential& leaf = factory.server("example.test", root, kRsaKey);
//
// Certificates are valid from now on for 30 days. To see one expire, move the verifier's clock.
#pragma once

#include <cstdlib>
#include <deque>

#include "testing/test.h"
#include "zrt/pem.h"
#include "zrt/x509_cert.h"

namespace zrt::test {

// Arguments of `openssl req -newkey`.
inline constexpr cstr kP256Key = "ec -pkeyopt ec_paramgen_curve:P-256";
inline constexpr cstr kP384Key = "ec -pkeyopt ec_paramgen_curve:P-384";
inline constexpr cstr kEd25519Key = "ed25519";
inline constexpr cstr kRsaKey = "rsa:2048";
inline constexpr cstr kRsaPssKey = "rsa-pss -pkeyopt rsa_keygen_bits:2048";

inline constexpr cstr kAuthorityExtensions =
    "basicConstraints=critical,CA:TRUE\nkeyUsage=critical,keyCertSign,cRLSign\n";

// The content of the first block of a PEM text.
inline std::string fromPem(std::string_view text) {
  zpemcursor cursor{strView(text), 0};
  zpemblock block;
  std::string der(text.size(), 0);
  size_t size = 0;
  EXPECT_TRUE(zrtPemRead(&cursor, &block) == ZPEM_BLOCK &&
              zrtPemDecode(&block, der.data(), der.size(), &size));
  return der.substr(0, size);
}

struct Credential {
  std::string certificatePath, keyPath;  // PEM files
  std::string certificatePem, keyPem;
  std::string certificate, key;  // DER; the key is PKCS#8
  zx509cert parsed;
};

struct CertificateOrder {
  std::string subject;                 // "/O=Example/CN=name"
  const Credential* issuer = nullptr;  // None: it signs itself.
  std::string extensions;              // Lines as in OpenSSL's configuration.
  std::string key = kP256Key;
  const Credential* sameKeyAs = nullptr;
  std::string options;  // More arguments of `openssl req`, such as "-sha1" or "-days 1".
};

// The credentials and their files live as long as the factory.
class CertificateFactory {
 public:
  const Credential& make(const CertificateOrder& order) {
    std::string stem = std::to_string(made_.size());
    Credential& made = made_.emplace_back();
    made.certificatePath = dir_ / (stem + ".pem");
    made.keyPath = dir_ / (stem + ".key");
    dir_.write("order.cnf",
               "[req]\ndistinguished_name=dn\nx509_extensions=v3\n[dn]\n[v3]\n" + order.extensions);
    std::string command = "req -x509 -new -nodes -utf8 -config order.cnf -days 30 -subj '" +
                          order.subject + "' -out " + made.certificatePath + " -keyout " +
                          made.keyPath;
    command += order.sameKeyAs ? " -key " + order.sameKeyAs->keyPath : " -newkey " + order.key;
    if (order.issuer) {
      command += " -CA " + order.issuer->certificatePath + " -CAkey " + order.issuer->keyPath;
    }
    EXPECT_TRUE(openssl(command + " " + order.options)) << dir_.read("errors");
    made.certificate = fromPem(made.certificatePem = dir_.read(stem + ".pem"));
    made.key = fromPem(made.keyPem = dir_.read(stem + ".key"));
    EXPECT_TRUE(zrtX509Parse(made.certificate.data(), made.certificate.size(), &made.parsed));
    return made;
  }

  const Credential& authority(const std::string& name, const Credential* issuer = nullptr,
                              cstr key = kP256Key) {
    return make({"/CN=" + name, issuer, kAuthorityExtensions, key});
  }

  // Also good for 127.0.0.1 and ::1.
  const Credential& server(const std::string& host, const Credential& issuer, cstr key = kP256Key) {
    return make({"/CN=" + host, &issuer,
                 "subjectAltName=DNS:" + host + ",IP:127.0.0.1,IP:::1\nextendedKeyUsage=serverAuth",
                 key});
  }

  // Runs `openssl` in the factory's directory. What it prints is then in `output()`.
  bool openssl(const std::string& arguments) const {
    std::string command = "cd " + dir_.path() + " && openssl " + arguments + " >output 2>errors";
    return std::system(command.c_str()) == 0;
  }
  std::string output() const { return dir_.read("output"); }
  const TempDir& dir() const { return dir_; }

 private:
  TempDir dir_;
  std::deque<Credential> made_;
};

}  // namespace zrt::test
