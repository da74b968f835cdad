// The typed extensions of revocation lists and their entries, and those that point to lists.
#include "zrt/x509/extension.h"
#include "zrt/x509_crl.h"

using namespace zrt::x509;

namespace {

// Finds an extension by its OID, holds it to its marking and decodes its value. Each rule below
// names the extension, the operation for messages and, where given, the required marking with its
// error; readValue joins a rule with a parser. The answer has three forms: X509_VALUE when the
// extension is there, X509_DONE when it is absent and X509_ERROR when it breaks a rule. The
// parsers at the end take a bare DER value, so they also work without a list. FreshestCRL of a
// list gets a further check, which asks for the delta indicator in turn.
constexpr ExtensionRule kPoints{oid::kDistributionPoints, "x509-crl-points"};
// The same OID as in `kFreshest`, under another operation and message, so that an error tells
// whether a certificate or a list was being read.
constexpr ExtensionRule kCertFreshest{oid::kFreshestCrl, "x509-freshest-crl", Marking::kNonCritical,
                                      X509_ERROR_DISTRIBUTION_POINT,
                                      "FreshestCRL must be non-critical"};

constexpr ExtensionRule kNumber{oid::kCrlNumber, "x509-crl-number", Marking::kNonCritical,
                                X509_ERROR_CRL_NUMBER, "CRLNumber must be non-critical"};
// Critical because a reader that doesn't know deltas would take the few changes in one for the
// complete list.
constexpr ExtensionRule kDeltaBase{oid::kDeltaCrlIndicator, "x509-crl-delta", Marking::kCritical,
                                   X509_ERROR_CRL_NUMBER, "DeltaCRLIndicator must be critical"};
constexpr ExtensionRule kKeyId{oid::kAuthorityKeyId, "x509-crl-authority-key-id",
                               Marking::kNonCritical, X509_ERROR_KEY_IDENTIFIER,
                               "CRL AuthorityKeyIdentifier must be non-critical"};
// Critical because the list may cover only some certificates or reasons. A reader that overlooked
// this would take a certificate outside the scope for one that is not revoked.
constexpr ExtensionRule kIssuingPoint{oid::kIssuingPoint, "x509-crl-issuing-point",
                                      Marking::kCritical, X509_ERROR_CRL_ISSUING_POINT,
                                      "IssuingDistributionPoint must be critical"};
constexpr ExtensionRule kFreshest{oid::kFreshestCrl, "x509-crl-freshest", Marking::kNonCritical,
                                  X509_ERROR_DISTRIBUTION_POINT,
                                  "CRL FreshestCRL must be non-critical"};

constexpr ExtensionRule kReason{oid::kReasonCode, "x509-crl-entry-reason", Marking::kNonCritical,
                                X509_ERROR_CRL_REASON, "Reason Code must be non-critical"};
constexpr ExtensionRule kInvalidityDate{oid::kInvalidityDate, "x509-crl-entry-invalidity-date",
                                        Marking::kNonCritical, X509_ERROR_CRL_INVALIDITY_DATE,
                                        "Invalidity Date must be non-critical"};
// Critical because overlooking it would pin the serial on a certificate of the wrong issuer.
constexpr ExtensionRule kEntryIssuer{oid::kCertificateIssuer, "x509-crl-entry-issuer",
                                     Marking::kCritical, X509_ERROR_CRL_CERTIFICATE_ISSUER,
                                     "Certificate Issuer must be critical"};

// Takes the cursor by value, so walking the points here leaves the caller's copy at the first one.
bool checkFreshest(const zx509crl& crl, zx509distributioncursor points) {
  auto malformed = [](cstr message) {
    return DerCall{kFreshest.operation}.malformed(kFreshest.code, message);
  };
  zbytesview base;
  // X509_ERROR fails both tests below, so a list whose delta indicator can't be read is refused
  // too.
  zx509result isDelta = zrtX509CrlDeltaBase(&crl, &base);
  if (isDelta == X509_VALUE) return malformed("FreshestCRL must not appear in a delta CRL");
  return isDelta == X509_DONE &&
         forAll(points, zrtX509DistributionRead, [&](const zx509distributionpoint& point) {
           return (!point.HasReasons && !point.HasIssuer) ||
                  malformed("CRL FreshestCRL points may contain only a distribution name");
         });
}

// Lets 0 to 10 through except 7: 8 is a reason, 7 and 11 are not. The size is tested first, since
// the content may be empty.
bool isReason(zbytesview content) {
  return content.Size == 1 && content.Data[0] <= X509_CRL_REASON_AA_COMPROMISE &&
         content.Data[0] != 7;  // Never assigned.
}

}  // namespace

zx509result zrtX509CrlPoints(const zx509cert* cert, zx509distributioncursor* points) {
  return readValue(cert, kPoints, zrtX509DistributionInit, points);
}

zx509result zrtX509FreshestCrl(const zx509cert* cert, zx509distributioncursor* points) {
  return readValue(cert, kCertFreshest, zrtX509DistributionInit, points);
}

// The number comes as bytes because it may be longer than an integer type can hold. isBelow()
// compares two of them.
zx509result zrtX509CrlNumber(const zx509crl* crl, zbytesview* number) {
  return readValue(crl, kNumber, zrtX509CrlNumberParse, number);
}

// X509_VALUE is also how other code tells a delta from a complete list. The number is that of the
// oldest complete list the delta can be applied to.
zx509result zrtX509CrlDeltaBase(const zx509crl* crl, zbytesview* number) {
  return readValue(crl, kDeltaBase, zrtX509CrlNumberParse, number);
}

zx509result zrtX509CrlAuthorityKeyId(const zx509crl* crl, zx509authoritykeyid* identifier) {
  return readValue(crl, kKeyId, zrtX509AuthorityKeyIdParse, identifier);
}

zx509result zrtX509CrlIssuingPoint(const zx509crl* crl, zx509issuingpoint* point) {
  return readValue(crl, kIssuingPoint, zrtX509IssuingPointParse, point);
}

// Works on a local cursor and copies it out after checkFreshest, so `output` is left alone when
// the extension is absent or bad.
zx509result zrtX509CrlFreshest(const zx509crl* crl, zx509distributioncursor* output) {
  // Needs its own test, because readValue is given the local cursor and never sees `output`.
  if (!output) return refuse();
  zx509distributioncursor points;
  zx509result found = readValue(crl, kFreshest, zrtX509DistributionInit, &points);
  if (found != X509_VALUE) return found;
  if (!checkFreshest(*crl, points)) return X509_ERROR;
  *output = points;
  return X509_VALUE;
}

zx509result zrtX509CrlEntryReason(const zx509crlentry* entry, zx509crlreason* reason) {
  return readValue(entry, kReason, zrtX509CrlReasonParse, reason);
}

// The date may lie before the entry's `RevokedAt`; nothing here compares the two.
zx509result zrtX509CrlEntryInvalidityDate(const zx509crlentry* entry, ztime* time) {
  return readValue(entry, kInvalidityDate, zrtX509CrlInvalidityDateParse, time);
}

// Answers for this entry alone. In an indirect list an entry without the extension takes the
// issuer of the entry before it, so a caller that walks the list has to remember the last one.
zx509result zrtX509CrlEntryIssuer(const zx509crlentry* entry, zx509gencursor* issuer) {
  return readValue(entry, kEntryIssuer, zrtX509GeneralNameInit, issuer);
}

// Serves both CRLNumber and the base number of a delta, so its messages carry the operation of
// `kNumber` for either.
bool zrtX509CrlNumberParse(zbytesview der, zbytesview* number) {
  if (!number) return refuse();
  constexpr DerCall op{kNumber.operation};
  Der value;
  // The first step wants one canonical DER value, the second a non-negative INTEGER: 020100 is
  // zero and passes, 0201ff is -1 and fails.
  return op.parse(der, value, X509_ERROR_CRL_NUMBER,
                  "CRL number is not one canonical non-negative DER INTEGER") &&
         (zrtDerUnsigned(&value, number) ||
          op.wrapAs(ZERR_PROTOCOL, X509_ERROR_CRL_NUMBER,
                    "CRL number is not a non-negative DER INTEGER"));
}

bool zrtX509CrlReasonParse(zbytesview der, zx509crlreason* reason) {
  if (!reason) return refuse();
  constexpr DerCall op{"x509-crl-reason"};
  Der value;
  if (!op.parse(der, value, X509_ERROR_CRL_REASON,
                "CRLReason is not one canonical DER ENUMERATED")) {
    return false;
  }
  // The tag counts as much as the content: in 020101 the byte 1 would be a reason, but the value
  // is an INTEGER. isReason also guards the read of Data[0] below, as it accepts exactly one byte.
  if (!value.is(universal(ZASN1_ENUMERATED)) || !isReason(value.Value)) {
    return op.malformed(X509_ERROR_CRL_REASON, "CRLReason contains an undefined protocol value");
  }
  *reason = zx509crlreason(value.Value.Data[0]);
  return true;
}

bool zrtX509CrlInvalidityDateParse(zbytesview der, ztime* output) {
  if (!output) return refuse();
  const DerCall op{"x509-crl-invalidity-date", der};
  Der value;
  if (!op.parse(der, value, X509_ERROR_CRL_INVALIDITY_DATE,
                "InvalidityDate is not one canonical DER GeneralizedTime")) {
    return false;
  }
  // The tag is tested first because readTime also takes UTCTime, which is allowed for the dates of
  // a list but not here.
  bool valid = (value.is(universal(ZASN1_GENERALIZED_TIME)) ||
                op.malformed(X509_ERROR_TIME, "X.509 field must use GeneralizedTime", value.Raw)) &&
               publish(output, [&](ztime& time) { return readTime(op, value, time); });
  // Puts the code of this extension on a failure of either step above, so callers needn't know the
  // general time errors.
  return valid || op.wrapAs(ZERR_PROTOCOL, X509_ERROR_CRL_INVALIDITY_DATE,
                            "InvalidityDate is not a valid GeneralizedTime");
}
