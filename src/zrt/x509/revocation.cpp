// What validated lists say about a certificate (RFC 5280, 6.3.3). A list that doesn't name a
// certificate vouches for it only if the certificate is in its scope, and only for some reasons.
#include "zrt/x509/crl.h"
#include "zrt/x509/cursor.h"
#include "zrt/x509/name.h"

namespace zrt::x509 {
namespace {

// For lists that were checked when their cursors were made.
bool anyName(zx509gencursor names, auto test) {
  // Only X509_VALUE counts as a match, so a read error comes out as false, just like a list
  // without the name.
  return X509_VALUE == findIn(names, zrtX509GeneralNameRead,
                              [&](const zx509genname& name) { return valueIf(test(name)); });
}

// Compares the Raw bytes of every pair until two agree. Names that mean the same but are encoded
// differently don't match.
bool shareName(zx509gencursor left, zx509gencursor right) {
  return anyName(left, [&](const zx509genname& one) {
    return anyName(right, [&](const zx509genname& other) { return sameBytes(one.Raw, other.Raw); });
  });
}

// Takes no effort budget, unlike hasDirectoryName, because it only compares bytes.
bool hasIdenticalDirectoryName(zx509gencursor names, zbytesview wanted) {
  return anyName(names, [&](const zx509genname& name) {
    return name.Type == X509_NAME_DIRECTORY && sameBytes(name.Value, wanted);
  });
}

// Serves both a certificate's distribution point and the list's own scope. An absent field stands
// for all reasons, so a later intersection with it takes nothing away.
uint16 reasonsOf(const auto& point) {
  return point.HasReasons ? point.Reasons : uint16{X509_CRL_REASON_FLAG_ALL};
}

// Answers for one certificate and one list, and is used once: run sets direct_ before the other
// methods read it. It keeps references, so the list and the certificate must outlive it.
class Lookup {
 public:
  // A list without an issuing point gets an empty scope: no restriction to a kind of certificate,
  // no distribution point, not indirect, and through reasonsOf all reasons.
  Lookup(const zx509crlvalid& list, const zx509cert& cert)
      : list_(list),
        scope_(list.HasIssuingPoint ? list.IssuingPoint : zx509issuingpoint{}),
        cert_(cert) {}

  zx509result run(zx509revocation& answer) {
    // A different issuer is no failure here. It leaves direct_ false, and an indirect list can
    // still speak for the certificate.
    if (!noteIfPresent(namesMatch(cert_.Issuer, list_.Crl->Issuer, effort_), direct_)) {
      return X509_ERROR;
    }
    if (zx509result fits = hasKindInScope(); fits != X509_VALUE) return fits;
    if (!direct_ && !scope_.Indirect) return X509_DONE;
    // The scope is settled before the entries are searched, so a matching serial number in a list
    // that doesn't cover the certificate is never reported.
    if (zx509result covers = cover(answer.CoveredReasons); covers != X509_VALUE) return covers;
    zx509result listed = findEntry(answer.Entry);
    // Silence in a complete list is an answer. Silence in a delta list says nothing, and X509_DONE
    // makes zrtX509CrlSetCheck go on to the base list.
    if (listed == X509_DONE) return valueIf(!list_.Delta);
    return valueOrError(listed == X509_VALUE && describeEntry(answer));
  }

 private:
  zx509result hasKindInScope() const {
    if (scope_.OnlyAttributeCertificates) return X509_DONE;
    if (!scope_.OnlyUserCertificates && !scope_.OnlyCaCertificates) return X509_VALUE;
    zx509basicconstraints basic{};
    if (zrtX509BasicConstraints(&cert_, &basic) == X509_ERROR) return X509_ERROR;
    // One of the two flags is set here. For a list of CA certificates only, a CA gives true ==
    // true and is in scope; for one of user certificates only, a CA gives true == false and is
    // not. Without the extension, basic keeps its initial value and the certificate counts as a
    // user's.
    return valueIf(basic.CA == scope_.OnlyCaCertificates);
  }

  // Collects in `reasons`, which starts at zero, what the list covers for this certificate.
  // X509_DONE means that no point of the certificate leads to this list.
  zx509result cover(uint16& reasons) {
    zx509distributioncursor points{};
    if (zrtX509CrlPoints(&cert_, &points) == X509_ERROR ||
        !forAll(points, zrtX509DistributionRead,
                [&](const zx509distributionpoint& point) { return addPoint(point, reasons); })) {
      return X509_ERROR;
    }
    if (reasons != 0) return X509_VALUE;
    // Every certificate also has a point that goes without saying: its issuer.
    if (!direct_) return X509_DONE;
    // Set before the scope is compared with the issuer. That does no harm if the comparison fails,
    // since zrtX509CrlCheck drops the answer unless the result is X509_VALUE.
    reasons = reasonsOf(scope_);
    return scope_.HasDistributionPoint ? scopeNamesIssuer() : X509_VALUE;
  }

  // Returns false only to stop with an error. A point that doesn't lead to this list returns true,
  // so that the next one is tried.
  bool addPoint(const zx509distributionpoint& point, uint16& reasons) const {
    // A point that names a CRL issuer needs an indirect list from exactly that issuer. One that
    // doesn't needs a list from the certificate's own issuer.
    bool counts = point.HasIssuer ? scope_.Indirect &&
                                        hasIdenticalDirectoryName(point.Issuer, list_.Crl->Issuer)
                                  : direct_;
    if (!counts) return true;
    if (point.Reasons & X509_CRL_REASON_FLAG_UNUSED) {
      return kCrlPolicy.failPeer(X509_ERROR_CRL_SCOPE,
                                 "CRLDistributionPoints uses the reserved ReasonFlags bit");
    }
    // Only reasons that both sides name are covered, and points add up. A point for 0b0110 and a
    // list for 0b0011 add 0b0010.
    if (scopeNames(point)) reasons |= reasonsOf(point) & reasonsOf(scope_);
    return true;
  }

  // A list without a distribution point serves all of them. Otherwise one shared name is enough,
  // and a point without a name is known by its CRL issuer instead.
  bool scopeNames(const zx509distributionpoint& point) const {
    if (!scope_.HasDistributionPoint) return true;
    const zx509distributionname& name = scope_.DistributionPoint;
    if (name.Type == X509_DISTRIBUTION_RELATIVE_NAME) return sameBytes(name.Raw, point.Name.Raw);
    return shareName(name.FullNames, point.HasName ? point.Name.FullNames : point.Issuer);
  }

  // Handles the implied point: the list must name the certificate's issuer, either by its
  // directory name or by one of its alternative names. altNames starts empty, so a certificate
  // without that extension shares no name.
  zx509result scopeNamesIssuer() {
    zx509gencursor names = scope_.DistributionPoint.FullNames, altNames{};
    zx509result named = hasDirectoryName(names, cert_.Issuer, effort_);
    if (named != X509_DONE) return named;
    if (zrtX509IssuerAltName(&cert_, &altNames) == X509_ERROR) return X509_ERROR;
    return valueIf(shareName(names, altNames));
  }

  // In an indirect list, the issuer that an entry names holds until another entry names one.
  zx509result findEntry(zx509crlentry& found) {
    zx509crlcursor entries;
    if (!zrtX509CrlEntryInit(list_.Crl, &entries)) return X509_ERROR;
    zx509gencursor issuer;
    bool named = false;
    return findIn(entries, zrtX509CrlEntryRead, [&](const zx509crlentry& entry) {
      // Has to run for every entry, before the serial numbers are compared, or an issuer named by
      // an entry for some other certificate would be missed.
      zx509result names = scope_.Indirect ? zrtX509CrlEntryIssuer(&entry, &issuer) : X509_DONE;
      if (names == X509_ERROR) return X509_ERROR;
      named |= names == X509_VALUE;
      if (!sameBytes(entry.Serial, cert_.Serial)) return X509_DONE;
      // Until an entry names an issuer, entries belong to the list's own. Take the entries 5, then
      // 7 naming B, then 5 again, and B's certificate 5 in a list that B didn't issue: the first 5
      // is passed over because direct_ is false, and the last one matches because B still holds.
      zx509result ours = named ? hasDirectoryName(issuer, cert_.Issuer, effort_) : valueIf(direct_);
      if (ours == X509_VALUE) found = entry;
      return ours;
    });
  }

  static bool describeEntry(zx509revocation& answer) {
    if (!noteIfPresent(zrtX509CrlEntryReason(&answer.Entry, &answer.Reason), answer.HasReason)) {
      return false;
    }
    // A removal gets a state of its own because it takes back an earlier revocation.
    answer.State =
        answer.Reason == X509_CRL_REASON_REMOVE ? X509_REVOCATION_REMOVED : X509_REVOCATION_REVOKED;
    return noteIfPresent(zrtX509CrlEntryInvalidityDate(&answer.Entry, &answer.InvalidityDate),
                         answer.HasInvalidityDate);
  }

  const zx509crlvalid& list_;
  const zx509issuingpoint scope_;
  const zx509cert& cert_;
  bool direct_ = false;  // The list's issuer is the certificate's.
  // Shared by all directory name comparisons of a lookup, so the effort adds up over a long list
  // instead of starting anew at each entry.
  Effort effort_{kCrlPolicy, X509_ERROR_CRL_SCOPE};
};

}  // namespace
}  // namespace zrt::x509

using namespace zrt::x509;

// X509_VALUE means that the list decides something about the certificate, and X509_DONE that it
// doesn't. In the latter case, and on an error, the output is left untouched.
zx509result zrtX509CrlCheck(const zx509crlvalid* list, const zx509cert* cert,
                            zx509revocation* output) {
  if (!list || !list->Crl || !cert || !output) return refuse();
  zx509revocation answer{};
  zx509result result = Lookup(*list, *cert).run(answer);
  if (result == X509_VALUE) *output = answer;
  return result;
}

zx509result zrtX509CrlStatus(const zx509crl* crl, const zx509cert* issuer, const zx509cert* cert,
                             const zx509crlconfig* config, zx509revocation* answer) {
  if (!cert || !answer) return refuse();
  zx509crlvalid list;
  if (!zrtX509CrlValidate(crl, issuer, config, &list)) return X509_ERROR;
  return zrtX509CrlCheck(&list, cert, answer);
}

// The delta list is newer, so it is asked first, and the base list only if the delta has nothing
// to say.
zx509result zrtX509CrlSetCheck(const zx509crlset* set, const zx509cert* cert,
                               zx509revocation* answer) {
  if (!set) return refuse();
  zx509result result = zrtX509CrlCheck(&set->Delta, cert, answer);
  if (result == X509_DONE) return zrtX509CrlCheck(&set->Base, cert, answer);
  // The removal overrides whatever the base list still says, so the certificate is good without
  // asking it.
  if (result == X509_VALUE && answer->State == X509_REVOCATION_REMOVED) {
    answer->State = X509_REVOCATION_GOOD;
  }
  return result;
}

void zrtX509RevocationInit(zx509revocationcheck* check) {
  if (!check) return void(refuse());
  *check = {};
}

// Adds up answers from lists that each cover some of the reasons. X509_DONE asks for more lists,
// and X509_VALUE means that the outcome is settled.
zx509result zrtX509RevocationUpdate(zx509revocationcheck* check, const zx509revocation* answer) {
  if (!check || !answer || answer->CoveredReasons == 0 ||
      (answer->CoveredReasons & ~X509_CRL_REASON_FLAG_ALL) ||
      uint32(answer->State) > X509_REVOCATION_REMOVED) {
    return refuse();
  }
  // The first outcome stands: later answers are still checked for validity, but change nothing.
  if (check->Determined) return X509_VALUE;
  if (answer->State == X509_REVOCATION_REMOVED) {
    return kCrlPolicy.failPeer(
        X509_ERROR_REVOCATION,
        "removeFromCRL requires complete/delta combination before aggregation");
  }
  bool revoked = answer->State == X509_REVOCATION_REVOKED;
  check->CoveredReasons |= answer->CoveredReasons;
  // A revocation settles the matter at once, whatever it covers. A good answer has to wait for the
  // rest: if two lists cover half of the reasons each, the first returns X509_DONE and the second
  // completes the set.
  if (!revoked && check->CoveredReasons != X509_CRL_REASON_FLAG_ALL) return X509_DONE;
  check->Determined = true;
  check->Revocation = revoked ? *answer : zx509revocation{X509_REVOCATION_GOOD};
  // Replaces the last answer's own reasons with those of all the answers so far.
  check->Revocation.CoveredReasons = check->CoveredReasons;
  return X509_VALUE;
}

// While the outcome is open, this returns X509_DONE and leaves the answer as it was.
zx509result zrtX509RevocationResult(const zx509revocationcheck* check, zx509revocation* answer) {
  if (!check || !answer) return refuse();
  if (check->Determined) *answer = check->Revocation;
  return valueIf(check->Determined);
}
