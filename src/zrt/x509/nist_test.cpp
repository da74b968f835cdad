// NIST's suite, whose file names give its verdicts. The test plays the application that the
// library leaves a part to: it finds each list's signer and has that one's path validated too.
#include "zrt/x509/der_testing.h"
#include "zrt/x509/nist_testing.h"

namespace zrt::test {
namespace {

class RelyingParty {
 public:
  explicit RelyingParty(const NistSuite& suite) : suite_(suite) {
    zx509crlconfig config;
    zrtX509CrlConfigInit(&config);
    config.Time = NistSuite::kTime;
    for (const auto& [name, crl] : suite.crls) {
      for (const auto& [signerName, signer] : suite.certs) {
        if (zrtX509NameEqual(crl.Issuer, signer.Subject) != X509_VALUE) continue;
        if (zx509crlvalid list; zrtX509CrlValidate(&crl, &signer, &config, &list))
          lists_.push_back(list);
      }
    }
  }

  // Nothing if the certificate is to be trusted.
  std::string objection(const zx509cert& target) {
    // A list may vouch for its own signer.
    if (&target == &suite_.root() || !underWay_.insert(&target).second) return "";
    Defer done([&] { underWay_.erase(&target); });
    zx509pathsource source{suite_.authorities.data(), suite_.authorities.size(), &suite_.anchor, 1};
    zx509pathconfig config{.Time = NistSuite::kTime};
    const zx509cert* path[8];
    zx509pathresult result;
    if (!zrtX509PathBuild(&target, &source, &config, path, 8, &result)) return takeMessages();
    std::set<const zx509cert*> above;
    for (size_t i = result.Count; i-- > 0; above.insert(path[i])) {
      zx509revocation status;
      if (lookUp(*path[i], above, status) != X509_VALUE) return "status unknown";
      if (status.State != X509_REVOCATION_GOOD) return "revoked";
    }
    return "";
  }

 private:
  zx509result lookUp(const zx509cert& cert, const std::set<const zx509cert*>& trusted,
                     zx509revocation& status) {
    zx509revocationcheck check;
    zrtX509RevocationInit(&check);
    for (const zx509crlvalid& list : lists_) {
      if (list.Delta || zrtX509CrlCheck(&list, &cert, &status) != X509_VALUE) continue;
      if (!trusted.contains(list.Issuer) && !objection(*list.Issuer).empty()) continue;
      for (const zx509crlvalid& delta : lists_) {
        if (zx509crlset set; delta.Delta && zrtX509CrlSetInit(&set, &list, &delta)) {
          EXPECT_EQ(zrtX509CrlSetCheck(&set, &cert, &status), X509_VALUE);
        }
      }
      EXPECT_NE(zrtX509RevocationUpdate(&check, &status), X509_ERROR);
    }
    return zrtX509RevocationResult(&check, &status);
  }

  const NistSuite& suite_;
  std::vector<zx509crlvalid> lists_;
  std::set<const zx509cert*> underWay_;
};

TEST(NistSuite, GetsItsVerdictsExceptWhereWeAreStricter) {
  const std::set<std::string> kRefusedThoughValid = {
      // DSA is not supported.
      "ValidDSASignaturesTest4EE", "ValidDSAParameterInheritanceTest5EE",
      // An authority's basic constraints must be critical.
      "ValidbasicConstraintsNotCriticalTest4EE",
      // An excluded URI host excludes the hosts below it too.
      "ValidURInameConstraintsTest36EE",
      // A distribution point's relative name never matches a full one.
      "ValidcRLIssuerTest29EE", "ValiddistributionPointTest4EE", "ValiddistributionPointTest7EE",
      // Their lists claim the reserved reason.
      "ValidonlySomeReasonsTest18EE", "ValidonlySomeReasonsTest19EE"};
  NistSuite suite;
  RelyingParty party(suite);
  size_t count = 0;
  // These were spoiled so that their signatures are no whole number of bytes.
  EXPECT_EQ(suite.unparsed, std::set<std::string>({"BadCRLSignatureCACRL", "BadSignedCACert",
                                                   "InvalidDSASignatureTest6EE"}));
  for (const auto& [name, cert] : suite.certs) {
    bool valid = name.starts_with("Valid"), aboutPolicies = name.find("Policy") != name.npos;
    if ((!valid && !name.starts_with("Invalid")) || aboutPolicies) continue;
    std::string objection = party.objection(cert);
    EXPECT_EQ(objection.empty(), valid && !kRefusedThoughValid.contains(name))
        << name << ": " << objection;
    count++;
  }
  EXPECT_EQ(count, 160);
  zrtClearError();
}

}  // namespace
}  // namespace zrt::test
