// The certificates and revocation lists of NIST's suite for path validation (PKITS), from Debian's
// python3-cryptography-vectors.
#pragma once

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <vector>

#include "zrt/core/error.h"
#include "zrt/x509.h"

namespace zrt::test {

class NistSuite {
 public:
  static constexpr ztime kTime = 1'400'000'000'000'000;  // When all are valid that should be.

  // The certificates must be loaded first: root() looks among them, and authorities points into
  // the map, whose elements stay in place as it grows. Those pointers belong to this object, so
  // hand it on by reference.
  NistSuite() {
    load("certs", zrtX509Parse, certs);
    load("crls", zrtX509CrlParse, crls);
    for (const auto& [name, cert] : certs) {
      // The root is left out because it serves as the anchor, and names ending in EE are the
      // targets.
      if (!name.ends_with("EE") && &cert != &root()) authorities.push_back(&cert);
    }
    if (!zrtX509Anchor(&root(), &anchor)) panic("the suite's root is no anchor");
  }

  const zx509cert& root() const { return certs.at("TrustAnchorRootCertificate"); }

  // By the stems of their files.
  std::map<std::string, zx509cert> certs;
  std::map<std::string, zx509crl> crls;
  std::set<std::string> unparsed;
  std::vector<const zx509cert*> authorities;
  zx509anchor anchor;

 private:
  template <class Object>
  void load(cstr folder, bool (*parse)(const void*, size_t, Object*),
            std::map<std::string, Object>& objects) {
    IsolateError quiet;
    std::filesystem::path suite =
        "/usr/lib/python3/dist-packages/cryptography_vectors/x509/PKITS_data";
    for (const auto& file : std::filesystem::directory_iterator(suite / folder)) {
      std::ifstream stream(file.path());
      // The bytes are kept for the suite's lifetime, since parsed objects hold views such as
      // Subject. The full path as key keeps equal file names in the two folders apart.
      std::string& der = files_[file.path()] = {std::istreambuf_iterator(stream), {}};
      if (Object object; parse(der.data(), der.size(), &object)) {
        objects[file.path().stem()] = object;
      } else {
        unparsed.insert(file.path().stem());
      }
    }
  }

  std::map<std::string, std::string> files_;
};

}  // namespace zrt::test
