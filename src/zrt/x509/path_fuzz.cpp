// The input is a row of certificates, the first of which is the target; NIST's authorities are
// candidates too. No path may be found for a certificate that NIST hasn't signed, unless it ends at
// the anchor made from the input's last one.
#include <algorithm>
#include <deque>

#include "zrt/x509/fuzz_testing.h"
#include "zrt/x509/nist_testing.h"

namespace zrt::test {

extern "C" int LLVMFuzzerTestOneInput(cbytes data, size_t size) {
  static const NistSuite suite;
  std::deque<zx509cert> sent;
  std::vector<const zx509cert*> issuers;
  zdercursor cursor{data, size, 0};
  zx509cert cert;
  for (zdervalue value; zrtDerRead(&cursor, &value) == ZDER_VALUE;) {
    if (zrtX509Parse(value.Raw.Data, value.Raw.Size, &cert))
      issuers.push_back(&sent.emplace_back(cert));
  }
  if (sent.empty()) return 0;
  issuers.insert(issuers.end(), suite.authorities.begin(), suite.authorities.end());
  zx509anchor anchors[] = {suite.anchor, {}};
  size_t anchorCount = 1 + zrtX509Anchor(&sent.back(), &anchors[1]);

  zx509pathsource source{issuers.data(), issuers.size(), anchors, anchorCount};
  zx509pathconfig config{.Time = NistSuite::kTime, .KeyUsage = X509_USAGE_DIGITAL_SIGNATURE};
  const zx509cert* path[16];
  zx509pathresult result;
  if (!checked(zrtX509PathBuild, &sent[0], &source, &config, path, 16, &result)) return 0;
  require(zrtX509PathValidate(path, result.Count, result.Anchor, &config));
  require(result.Anchor != &anchors[0] ||
          std::any_of(suite.certs.begin(), suite.certs.end(), [&](const auto& known) {
            return asText(known.second.Tbs) == asText(sent[0].Tbs);
          }));
  return 0;
}

}  // namespace zrt::test
