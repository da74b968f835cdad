// Whatever a parsed certificate offers must be readable, and names must compare consistently.
#include "zrt/x509/fuzz_testing.h"

namespace zrt::test {
namespace {

// Equality must not depend on the order of the names, even where the comparison ends in an error.
// A name may fail to compare with itself, but must not be found different.
void compareNames(const zx509cert& cert) {
  zx509result equal = checked(zrtX509NameEqual, cert.Subject, cert.Issuer);
  require(checked(zrtX509NameEqual, cert.Issuer, cert.Subject) == equal);
  require(checked(zrtX509NameEqual, cert.Subject, cert.Subject) != X509_DONE);
  // Reads as an implication: if the names are equal, one also lies within the other.
  require(checked(zrtX509NameWithin, cert.Subject, cert.Issuer) == X509_VALUE ||
          equal != X509_VALUE);
  zx509namecursor attributes;
  require(zrtX509NameInit(cert.Subject, &attributes));
  readAll(attributes, zrtX509NameRead, [](auto&) {});
}

// Walks each list to its end and checks what a reader promises about its value: a key usage has at
// least one bit, and a path limit comes only with a CA.
void readExtensions(const zx509cert& cert) {
  zx509extcursor extensions;
  require(zrtX509ExtensionInit(&cert, &extensions));
  readAll(extensions, zrtX509ExtensionRead, [](auto&) {});
  if (uint16 usage; has(zrtX509KeyUsage, cert, usage)) require(usage != 0);
  if (zx509basicconstraints basic; has(zrtX509BasicConstraints, cert, basic)) {
    require(basic.CA || !basic.HasPathLimit);
  }
  if (zx509oidcursor purposes; has(zrtX509ExtendedKeyUsage, cert, purposes)) {
    readAll(purposes, zrtX509OidRead, [](auto&) {});
  }
  if (zx509distributioncursor points; has(zrtX509CrlPoints, cert, points)) {
    readAll(points, zrtX509DistributionRead, [](auto&) {});
  }
  if (zx509gencursor names; has(zrtX509SubjectAltName, cert, names)) {
    readAll(names, zrtX509GeneralNameRead, [&](const zx509genname& name) {
      // The answers are not judged. The certificate's own names serve as input, as they get
      // further into the matching than arbitrary text would.
      checked(zrtX509GeneralNameWithin, &name, &name);
      checked(zrtX509MatchHost, &cert, strView(asText(name.Value)), nullptr);
    });
  }
  if (zx509nameconstraints constraints; has(zrtX509NameConstraints, cert, constraints)) {
    checked(zrtX509NameConstraintsCheck, &constraints, &cert);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(cbytes data, size_t size) {
  zx509cert cert;
  if (!checked(zrtX509Parse, data, size, &cert)) return 0;
  zx509pubkey key;
  // The parser has already read this key, so a failure now would mean that the two disagree.
  require(zrtX509PublicKey(&cert, &key));
  compareNames(cert);
  readExtensions(cert);
  // Most inputs are not self-signed, so either answer will do here.
  checked(zrtX509IssuerMatch, &cert, &cert);
  checked(zrtX509CertificateVerifyKey, &cert, &key);
  return 0;
}

}  // namespace zrt::test
