// Whether a revocation list may be relied on (RFC 5280, 5 and 6.3), and whether two belong
// together.
#include "zrt/x509/crl.h"
#include "zrt/x509/extension.h"
#include "zrt/x509/name.h"
#include "zrt/x509/signature.h"

namespace zrt::x509 {
namespace {

// Decides whether a list may be relied on as coming from a given signer, and whether a complete
// and a delta list make a pair. CrlValidator runs a chain of checks and notes what it finds, such
// as numbers, scope and the delta flag, in a zx509crlvalid, where its later checks look it up.
// zrtX509CrlSetInit takes two of these results and compares them. The REQUIRE flags decide about
// parts that are absent; a part that is there but contradicts the signer is refused under any
// flags.
constexpr uint32 kAllRequirements = X509_CRL_REQUIRE_NEXT_UPDATE | X509_CRL_REQUIRE_NUMBER |
                                    X509_CRL_REQUIRE_AUTHORITY_KEY_ID |
                                    X509_CRL_REQUIRE_KEY_IDENTIFIER | X509_CRL_REQUIRE_KEY_USAGE;

// Unknown bits are refused. So is a required key identifier without a required
// AuthorityKeyIdentifier: the first is a field of the second, and checkAuthority returns before
// checkKeyId when the extension is absent, so the requirement would go unnoticed.
bool areValidFlags(uint32 flags) {
  return (flags & ~(kAllRequirements | X509_CRL_ALLOW_SHA1)) == 0 &&
         (!(flags & X509_CRL_REQUIRE_KEY_IDENTIFIER) ||
          (flags & X509_CRL_REQUIRE_AUTHORITY_KEY_ID));
}

X509Failed failPeer(cstr message, zx509error code = X509_ERROR_CRL_POLICY) {
  return kCrlPolicy.failPeer(code, message);
}

// For a test whose "no" is a refusal.
bool insist(zx509result answer, cstr message, zx509error code = X509_ERROR_CRL_POLICY) {
  // X509_ERROR gives false without a further message, as the call that failed is the one to report
  // it.
  return answer == X509_VALUE || (answer == X509_DONE && failPeer(message, code));
}

class CrlValidator {
 public:
  CrlValidator(const zx509crl& crl, const zx509cert& signer, const zx509crlconfig& config,
               zx509crlvalid& valid)
      : crl_(crl), signer_(signer), config_(config), valid_(valid) {}

  bool validate() {
    // Resets the flags and views too, and later checks count on these zeros. The result points to
    // the list and the signer, so both must outlive it.
    valid_ = {&crl_, &signer_};
    // Only there to receive the cursor. The call matters for its checks: an absent extension
    // passes, a malformed one fails.
    zx509distributioncursor freshest;
    zx509crlcursor entries;
    // The order matters. checkNumbers and checkScope set the delta flag and the scope that
    // checkEntry relies on. The signature comes after the cheaper tests of single fields and
    // before the walk over the entries, which can be many.
    return insist(namesMatch(crl_.Issuer, signer_.Subject, effort_),
                  "CRL issuer Name does not match signer certificate Subject", X509_ERROR_ISSUER) &&
           checkTime() && checkKeyUsage() && checkAuthority() && checkNumbers() && checkScope() &&
           zrtX509CrlFreshest(&crl_, &freshest) != X509_ERROR && checkSignature() &&
           checkCritical(nullptr, {oid::kDeltaCrlIndicator, oid::kIssuingPoint}) &&
           zrtX509CrlEntryInit(&crl_, &entries) &&
           forAll(entries, zrtX509CrlEntryRead,
                  [&](const zx509crlentry& entry) { return checkEntry(entry); });
  }

 private:
  // For something that is absent.
  bool tolerate(zx509crlpolicyflag requirement, cstr message,
                zx509error code = X509_ERROR_CRL_POLICY) const {
    return !(config_.Flags & requirement) || failPeer(message, code);
  }

  // Keeps the raw value so that belongTogether can compare two lists byte by byte. An error looks
  // like absence here, so callers run the typed reader first, which does report it.
  zbytesview valueOf(zbytesview type) const {
    zx509ext extension;
    bool found = findExtension(kCrlPolicy, crl_.Extensions, type, extension) == X509_VALUE;
    return found ? extension.Value : zbytesview{};
  }

  bool checkTime() const {
    if (!crl_.HasNextUpdate &&
        !tolerate(X509_CRL_REQUIRE_NEXT_UPDATE, "CRL does not contain nextUpdate")) {
      return false;
    }
    // A skew may be as large as UINT64_MAX, so the sum and the difference need more than 64 bits.
    // The skew widens the period at both ends: a list that ended 300 ago passes with a skew of 300
    // and fails with 299.
    __int128 now = config_.Time;
    return (crl_.ThisUpdate <= now + config_.Skew &&
            (!crl_.HasNextUpdate || now - config_.Skew <= crl_.NextUpdate)) ||
           failPeer("CRL is not current at the policy time", X509_ERROR_TIME);
  }

  // A signer without KeyUsage is not restricted, and only the flag refuses it. Once the extension
  // is there, the cRLSign bit must be set whatever the flags say.
  bool checkKeyUsage() const {
    uint16 usage;
    zx509result found = zrtX509KeyUsage(&signer_, &usage);
    if (found == X509_DONE) {
      return tolerate(X509_CRL_REQUIRE_KEY_USAGE,
                      "CRL issuer certificate does not contain KeyUsage");
    }
    return found == X509_VALUE &&
           ((usage & X509_USAGE_CRL_SIGN) ||
            failPeer("CRL issuer certificate is not authorized for cRLSign"));
  }

  bool checkAuthority() {
    zx509authoritykeyid id;
    if (!noteIfPresent(zrtX509CrlAuthorityKeyId(&crl_, &id), valid_.HasAuthorityKeyId))
      return false;
    if (!valid_.HasAuthorityKeyId) {
      return tolerate(X509_CRL_REQUIRE_AUTHORITY_KEY_ID,
                      "CRL does not contain AuthorityKeyIdentifier");
    }
    valid_.AuthorityKeyIdDer = valueOf(oid::kAuthorityKeyId);
    // The extension can identify the signer by key, by issuer and serial, or by both. Each form
    // that is present has to match.
    return checkKeyId(id) &&
           (!id.HasIssuer || insist(namesCertificate(id, signer_, effort_),
                                    "CRL authority issuer and serial do not identify the signer"));
  }

  // Compares only when the list and the signer both have an identifier. One flag covers its
  // absence on either side.
  bool checkKeyId(const zx509authoritykeyid& id) const {
    if (!id.HasKeyId) {
      return tolerate(X509_CRL_REQUIRE_KEY_IDENTIFIER,
                      "CRL AuthorityKeyIdentifier does not use keyIdentifier");
    }
    zbytesview own;
    zx509result found = zrtX509SubjectKeyId(&signer_, &own);
    if (found == X509_DONE) {
      return tolerate(X509_CRL_REQUIRE_KEY_IDENTIFIER,
                      "CRL issuer certificate does not contain SubjectKeyIdentifier");
    }
    return found == X509_VALUE &&
           (sameBytes(own, id.KeyId) ||
            failPeer("CRL keyIdentifier does not match issuer SubjectKeyIdentifier"));
  }

  bool checkNumbers() {
    if (!noteIfPresent(zrtX509CrlNumber(&crl_, &valid_.Number), valid_.HasNumber)) return false;
    if (!valid_.HasNumber && !tolerate(X509_CRL_REQUIRE_NUMBER, "CRL does not contain CRLNumber",
                                       X509_ERROR_CRL_NUMBER)) {
      return false;
    }
    if (!noteIfPresent(zrtX509CrlDeltaBase(&crl_, &valid_.BaseNumber), valid_.Delta)) return false;
    // With base 5, a delta numbered 6 passes and one numbered 5 fails. A delta without a number
    // fails as well: its Number is empty, and nothing is below that.
    return !valid_.Delta || isBelow(valid_.BaseNumber, valid_.Number) ||
           failPeer("delta CRL requires a CRLNumber greater than BaseCRLNumber",
                    X509_ERROR_CRL_DELTA);
  }

  bool checkScope() {
    zx509issuingpoint& scope = valid_.IssuingPoint;
    if (!noteIfPresent(zrtX509CrlIssuingPoint(&crl_, &scope), valid_.HasIssuingPoint)) return false;
    valid_.IssuingPointDer = valueOf(oid::kIssuingPoint);
    // Without the extension, `scope` still holds the zeros set in validate(), so this passes.
    return !(scope.Reasons & X509_CRL_REASON_FLAG_UNUSED) ||
           failPeer("IssuingDistributionPoint uses the reserved ReasonFlags bit",
                    X509_ERROR_CRL_SCOPE);
  }

  bool checkSignature() const {
    // The policy comes first, so a list with a refused algorithm is turned away before its
    // signature is calculated.
    return checkSignaturePolicy(kCrlPolicy, crl_.SignatureAlgorithm,
                                config_.Flags & X509_CRL_ALLOW_SHA1,
                                "CRL uses an unsupported signature algorithm",
                                "CRL uses SHA-1 without explicit legacy policy") &&
           (zrtX509CrlVerify(&crl_, &signer_) ||
            kCrlPolicy.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE,
                              "CRL signature verification failed"));
  }

  // Of the entry, or without one of the list.
  bool checkCritical(const zx509crlentry* entry, std::initializer_list<Oid> known) const {
    auto check = [&](const zx509ext& extension) {
      // `known` holds just the extensions that must be critical. Others that are understood, such
      // as CRLNumber, needn't be listed, because their own rules have already refused them if
      // critical.
      if (!extension.Critical || std::count(known.begin(), known.end(), extension.Oid)) return true;
      // Without a callback the answer is X509_DONE, "not handled", and the list is refused.
      auto ask = [&] {
        return config_.Critical ? config_.Critical(&crl_, entry, &extension, config_.UserData)
                                : X509_DONE;
      };
      return askAboutCritical(kCrlPolicy, ask, "custom critical CRL extension processing failed",
                              entry ? "CRL entry contains an unsupported critical extension"
                                    : "CRL contains an unsupported critical extension");
    };
    return forAllExtensions(entry ? entry->Extensions : crl_.Extensions, check);
  }

  bool checkEntry(const zx509crlentry& entry) const {
    // Zero is what an entry without a Reason Code keeps, and it differs from removeFromCRL.
    zx509crlreason reason{};
    if (zrtX509CrlEntryReason(&entry, &reason) == X509_ERROR) return false;
    // This reason takes back an entry of an earlier list, which makes sense only in a list of
    // changes.
    if (reason == X509_CRL_REASON_REMOVE && !valid_.Delta) {
      return failPeer("removeFromCRL may appear only in a delta CRL", X509_ERROR_CRL_DELTA);
    }
    // The date is decoded to prove that it is well formed; its value plays no part here.
    ztime date;
    return zrtX509CrlEntryInvalidityDate(&entry, &date) != X509_ERROR && checkEntryIssuer(entry) &&
           checkCritical(&entry, {oid::kCertificateIssuer});
  }

  bool checkEntryIssuer(const zx509crlentry& entry) const {
    zx509gencursor names;
    zx509result found = zrtX509CrlEntryIssuer(&entry, &names);
    // An absent extension is fine, an unreadable one is not.
    if (found != X509_VALUE) return found == X509_DONE;
    // One directory name among the names is enough. If the list is not indirect, no name is
    // usable, so an entry that names an issuer is refused.
    auto usable = [&](const zx509genname& name) {
      return valueIf(valid_.IssuingPoint.Indirect && name.Type == X509_NAME_DIRECTORY);
    };
    return insist(findIn(names, zrtX509GeneralNameRead, usable),
                  "CertificateIssuer requires an indirect CRL and directoryName",
                  X509_ERROR_CRL_CERTIFICATE_ISSUER);
  }

  const zx509crl& crl_;
  const zx509cert& signer_;
  const zx509crlconfig& config_;
  zx509crlvalid& valid_;
  Effort effort_{kCrlPolicy, X509_ERROR_CRL_POLICY};
};

// X509_DONE means that the two don't fit, X509_ERROR that they couldn't be compared.
zx509result belongTogether(const zx509crlvalid& base, const zx509crlvalid& delta) {
  Effort effort(kCrlPolicy, X509_ERROR_CRL_POLICY);
  zx509result named = namesMatch(base.Crl->Issuer, delta.Crl->Issuer, effort);
  if (named != X509_VALUE) return named;
  zx509pubkey one, other;
  if (!zrtX509PublicKey(base.Issuer, &one) || !zrtX509PublicKey(delta.Issuer, &other)) {
    return X509_ERROR;
  }
  // The signers may be two certificates as long as they share the key. Extensions are compared as
  // bytes, so one scope written in two ways counts as two. A delta with base 5 and number 9 fits
  // complete lists 5 to 8: list 4 would miss changes, and list 9 is no older than the delta.
  return valueIf(one.Type == other.Type && one.Curve == other.Curve &&
                 sameBytes(one.Key, other.Key) &&
                 sameBytes(base.AuthorityKeyIdDer, delta.AuthorityKeyIdDer) &&
                 sameBytes(base.IssuingPointDer, delta.IssuingPointDer) &&
                 !isBelow(base.Number, delta.BaseNumber) && isBelow(base.Number, delta.Number));
}

}  // namespace
}  // namespace zrt::x509

using namespace zrt::x509;

// Sets every requirement and leaves SHA-1 off. The time is read once, here, so a configuration
// that is kept goes on judging by the moment it was made.
void zrtX509CrlConfigInit(zx509crlconfig* config) {
  if (!config) return void(refuse());
  *config = {.Time = zrtNow(), .Flags = kAllRequirements};
}

bool zrtX509CrlVerifyKey(const zx509crl* crl, const zx509pubkey* key) {
  return verifySigned(crl, key, {"x509-crl-verify"},
                      "the CRL signature algorithm is not supported");
}

// Checks the signature alone. Names, dates and key usage are left to zrtX509CrlValidate.
bool zrtX509CrlVerify(const zx509crl* crl, const zx509cert* issuer) {
  zx509pubkey key;
  return zrtX509PublicKey(issuer, &key) && zrtX509CrlVerifyKey(crl, &key);
}

bool zrtX509CrlValidate(const zx509crl* crl, const zx509cert* issuer, const zx509crlconfig* config,
                        zx509crlvalid* output) {
  zx509crlconfig defaults;
  zrtX509CrlConfigInit(&defaults);
  if (!config) config = &defaults;
  // Flags that contradict each other count as a wrong call, not as a bad list, so they are refused
  // before the list is examined.
  if (!crl || !issuer || !output || !areValidFlags(config->Flags)) return refuse();
  return publish(output, [&](zx509crlvalid& valid) {
    return CrlValidator(*crl, *issuer, *config, valid).validate();
  });
}

// Expects two results of zrtX509CrlValidate and doesn't repeat its checks of signature and time.
// The set copies both results, but these hold pointers, so the lists and signers must outlive the
// set.
bool zrtX509CrlSetInit(zx509crlset* set, const zx509crlvalid* base, const zx509crlvalid* delta) {
  if (!set || !isFilled(base) || !isFilled(delta)) return refuse();
  // belongTogether compares three numbers, so all three must be there before it runs.
  if (base->Delta || !base->HasNumber || !delta->Delta || !delta->HasNumber ||
      !hasBytes(delta->BaseNumber)) {
    return failPeer("CRL set requires numbered complete and delta CRLs", X509_ERROR_CRL_DELTA);
  }
  if (!insist(belongTogether(*base, *delta),
              "complete and delta CRLs have incompatible issuer, scope or numbers",
              X509_ERROR_CRL_DELTA)) {
    return false;
  }
  *set = {*base, *delta};
  return true;
}
