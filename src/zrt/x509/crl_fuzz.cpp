// Whatever a parsed list offers must be readable. No fuzzer finds a signature, so the list is then
// asked about certificates as if it had passed validation.
#include "zrt/x509/fuzz_testing.h"
#include "zrt/x509/nist_testing.h"

namespace zrt::test {
namespace {

// Feeds arbitrary bytes to the list parser, reads the entries and entry extensions of a list that
// parses, and then asks it about the certificates of a test suite. Input that doesn't parse ends
// the run early.
void readEntries(const zx509crl& crl) {
  zx509crlcursor entries;
  require(zrtX509CrlEntryInit(&crl, &entries));
  zbytesview lastSerial{};
  readAll(entries, zrtX509CrlEntryRead, [&](const zx509crlentry& entry) {
    zx509crlreason reason;
    ztime date;
    zx509gencursor issuer;
    has(zrtX509CrlEntryReason, entry, reason);
    has(zrtX509CrlEntryInvalidityDate, entry, date);
    if (has(zrtX509CrlEntryIssuer, entry, issuer))
      readAll(issuer, zrtX509GeneralNameRead, [](auto&) {});
    lastSerial = entry.Serial;
  });
  // Size 0 stands for a list without entries. Looking up the last serial sends the search through
  // the whole list, unless the serial also occurs earlier.
  require(lastSerial.Size == 0 || zrtX509CrlFind(&crl, lastSerial, nullptr) == X509_VALUE);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(cbytes data, size_t size) {
  // Static, so the certificates are loaded once and not for each input.
  static const NistSuite suite;
  zx509crl crl;
  if (!checked(zrtX509CrlParse, data, size, &crl)) return 0;
  readEntries(crl);
  zx509crlvalid list{&crl}, unused;
  list.HasIssuingPoint = has(zrtX509CrlIssuingPoint, crl, list.IssuingPoint);
  const zx509crlconfig config{.Time = NistSuite::kTime};
  for (const auto& [name, cert] : suite.certs) {
    if (asText(cert.Subject) == asText(crl.Issuer))
      checked(zrtX509CrlValidate, &crl, &cert, &config, &unused);
    zx509revocation answer;
    if ((asText(cert.Issuer) == asText(crl.Issuer) || name.find("cRLIssuer") != name.npos) &&
        checked(zrtX509CrlCheck, &list, &cert, &answer) == X509_VALUE) {
      // An answer that covers no reason would say nothing about the certificate.
      require(answer.CoveredReasons != 0);
    }
  }
  return 0;
}

}  // namespace zrt::test
