// Distinguished and general names, for the code that validates paths and CRLs.
#pragma once

#include "zrt/x509/effort.h"
#include "zrt/x509_extension.h"

namespace zrt::x509 {

// A distinguished name that is checked once and then compared with many.
class Name {
 public:
  explicit Name(Effort& effort) : effort_(effort) {}

  [[nodiscard]] bool open(zbytesview der);

  // "No" is said only of two names whose strings could all have been compared.
  [[nodiscard]] zx509result equals(zbytesview other) { return compare(other, false); }
  [[nodiscard]] zx509result isWithin(zbytesview base) { return compare(base, true); }

  // For names by which certificates and CRLs refer to each other. Authorities often break the rules
  // of their strings: such a name equals its own encoding, and no other.
  [[nodiscard]] zx509result matches(zbytesview other);
  // The same of the base of a constraint, with which such a name begins.
  [[nodiscard]] zx509result liesBelow(zbytesview base);

 private:
  zx509result compare(zbytesview der, bool prefixSuffices);
  zx509result matchRdns(zbytesview others, bool prefixSuffices) const;
  bool checkStrings();

  Effort& effort_;
  zbytesview der_{}, rdns_{};
  size_t rdnCount_ = 0;
  bool stringsChecked_ = false;
};

[[nodiscard]] inline zx509result namesMatch(zbytesview left, zbytesview right, Effort& effort) {
  Name name(effort);
  return name.open(left) ? name.matches(right) : X509_ERROR;
}

// Whether one of the list is a distinguished name that matches `name`.
[[nodiscard]] zx509result hasDirectoryName(zx509gencursor list, zbytesview name, Effort& effort);

// Whether an identifier that has an issuer and a serial number means this certificate.
[[nodiscard]] inline zx509result namesCertificate(const zx509authoritykeyid& id,
                                                  const zx509cert& cert, Effort& effort) {
  if (!sameBytes(id.Serial, cert.Serial)) return X509_DONE;
  return hasDirectoryName(id.Issuer, cert.Issuer, effort);
}

// In a constraint, an address is followed by a mask.
enum class NameForm { kPlain, kConstraint };
[[nodiscard]] bool readGeneralName(const DerCall& op, const Der& value, NameForm form,
                                   zx509genname& name);
// The list may bear any tag.
[[nodiscard]] bool readGeneralNames(const DerCall& op, const Der& list, zx509gencursor& names);

[[nodiscard]] bool checkNameConstraints(const zx509nameconstraints& constraints,
                                        const zx509cert& cert, Effort& effort);

}  // namespace zrt::x509
