// DER for tests, put together from strings, for what `openssl` would refuse to make.
#pragma once

#include "testing/test.h"
#include "zrt/x509.h"
#include "zrt/x509/oid.h"

namespace zrt::test {

inline std::string der(uint8 identifier, const std::string& content = "") {
  std::string length;
  for (size_t rest = content.size(); rest != 0; rest >>= 8) length.insert(0, 1, char(rest));
  if (content.size() == 0 || content.size() >= 0x80) {
    length.insert(0, 1, char(content.empty() ? 0 : 0x80 | length.size()));
  }
  return char(identifier) + length + content;
}

inline std::string sequence(const std::string& content = "") { return der(0x30, content); }
inline std::string oidOf(const x509::Oid& oid) { return der(0x06, std::string(asText(oid))); }

inline std::string repeat(const std::string& piece, size_t count) {
  std::string all;
  while (count-- > 0) all += piece;
  return all;
}

inline constexpr x509::Oid kCommonName{2, 5, 4, 3};

inline std::string attribute(const std::string& value, const x509::Oid& type = kCommonName) {
  return sequence(oidOf(type) + value);
}
inline std::string rdn(std::vector<std::string> attributes) {
  std::ranges::sort(attributes);
  std::string content;
  for (const std::string& one : attributes) content += one;
  return der(0x31, content);
}
inline std::string utf8(const std::string& text) { return der(ZASN1_UTF8_STRING, text); }
inline std::string nameOf(const std::string& commonName) {
  return sequence(rdn({attribute(utf8(commonName))}));
}

inline const std::string kTrue = "\x01\x01\xFF";
inline std::string extension(const x509::Oid& type, const std::string& value,
                             bool critical = false) {
  return sequence(oidOf(type) + (critical ? kTrue : "") + der(0x04, value));
}
inline const std::string kIsAuthority =
    extension(x509::oid::kBasicConstraints, sequence(kTrue), true);
inline const std::string kEd25519Algorithm = sequence(oidOf(x509::oid::kEd25519));

inline std::string bitString(const std::string& bits) { return der(0x03, '\0' + bits); }

// The fields of a certificate that is well-formed, valid until 2049, and not signed by anybody.
struct Forgery {
  std::string version = der(0xA0, fromHex("020102"));
  std::string serial = fromHex("020101");
  std::string algorithm = kEd25519Algorithm;
  std::string issuer = nameOf("issuer");
  std::string validity = sequence(der(0x17, "500101000000Z") + der(0x17, "491231235959Z"));
  std::string subject = nameOf("subject");
  std::string key = sequence(kEd25519Algorithm + bitString(std::string(32, 'k')));
  std::string uniqueIds;
  std::string extensions;  // The content of their list.
  std::string outerAlgorithm = kEd25519Algorithm;
  std::string signature = bitString(std::string(64, 's'));

  std::string encode() const {
    std::string optional = uniqueIds + (extensions.empty() ? "" : der(0xA3, sequence(extensions)));
    return sequence(
        sequence(version + serial + algorithm + issuer + validity + subject + key + optional) +
        outerAlgorithm + signature);
  }
};

// A certificate with the bytes that it points into.
struct Parsed : zx509cert {
  explicit Parsed(const Forgery& forgery) : encoding(forgery.encode()) {
    EXPECT_TRUE(zrtX509Parse(encoding.data(), encoding.size(), this))
        << zrtErrorMessage(zrtGetError());
  }
  Parsed(const Parsed&) = delete;

  const std::string encoding;
};

// "ok", or the message of the error, which it clears.
inline std::string outcome(bool success) {
  std::string message = success ? "ok" : zrtErrorMessage(zrtGetError());
  zrtClearError();
  return message;
}

// "yes" or "no", which must come without an error, or the message of the error.
inline std::string outcome(zx509result result) {
  if (result == X509_ERROR || zrtGetError()) return outcome(false);
  return result == X509_VALUE ? "yes" : "no";
}

// The messages of the current error and its causes, which it clears.
inline std::string takeMessages() {
  std::string messages;
  for (const zerror* error = zrtGetError(); error; error = zrtErrorCause(error)) {
    messages += (messages.empty() ? "" : ": ") + std::string(zrtErrorMessage(error));
  }
  zrtClearError();
  return messages;
}

}  // namespace zrt::test
