// Validating one path (RFC 5280, 6, without policies). Each rule is applied to the whole path
// before the next, and the signatures come last because they cost the most.
#include "zrt/x509/extension.h"
#include "zrt/x509/name.h"
#include "zrt/x509/path.h"
#include "zrt/x509/signature.h"

namespace zrt::x509 {
namespace {

constexpr DerCall kPath{"x509-path"};
constexpr cstr kOwnAnchor =
    "a trusted certificate can't vouch for itself: have it issued by an authority of your own, and "
    "trust that one";
// Any bit outside this mask makes a configuration unusable, so a new flag must be added here too.
constexpr uint32 kAllFlags =
    X509_PATH_REQUIRE_KEY_USAGE | X509_PATH_REQUIRE_PURPOSE | X509_PATH_ALLOW_SHA1;

// Runs a reader for its verdict alone: X509_VALUE if the extension is there and well formed,
// X509_DONE if it is absent, X509_ERROR if it is malformed.
template <class Value>
zx509result probe(zx509result (*read)(const zx509cert*, Value*), const zx509cert& cert) {
  Value unused;
  return read(&cert, &unused);
}

// Applies the rules of an extension that validation knows. X509_DONE for any other.
zx509result readKnownExtension(const zx509cert& cert, zbytesview type) {
  if (type == oid::kSubjectAltName) return probe(zrtX509SubjectAltName, cert);
  if (type == oid::kKeyUsage) return probe(zrtX509KeyUsage, cert);
  if (type == oid::kBasicConstraints) return probe(zrtX509BasicConstraints, cert);
  if (type == oid::kExtendedKeyUsage) return probe(zrtX509ExtendedKeyUsage, cert);
  if (type == oid::kSubjectKeyId) return probe(zrtX509SubjectKeyId, cert);
  if (type == oid::kAuthorityKeyId) return probe(zrtX509AuthorityKeyId, cert);
  if (type == oid::kNameConstraints) return probe(zrtX509NameConstraints, cert);
  return X509_DONE;
}

bool isCritical(const zx509cert& cert, zbytesview type) {
  zx509ext extension;
  return findExtension(kPath, cert.Extensions, type, extension) == X509_VALUE && extension.Critical;
}

// RSA takes a multiplication or two for each bit of the exponent; a curve, a millisecond at most.
size_t effortToVerifyWith(const zx509pubkey& key) {
  // A 2048-bit modulus with the exponent 65537 costs 256 * 256 * (3 + 2) / 16 = 20,480. The caps
  // keep the product small whatever sizes the key claims. A key without a modulus gets the flat
  // cost.
  size_t size = std::min<size_t>(key.Modulus.Size, 1024);
  return size ? size * size * (std::min<size_t>(key.Exponent.Size, 32) + 2) / 16 : 100'000;
}

class PathValidator {
 public:
  PathValidator(Path path, const zx509anchor& anchor, const zx509pathconfig& config, Effort& effort)
      : path_(path), anchor_(anchor), config_(config), effort_(effort) {}

  // The order matters. The first pass proves each certificate usable and its known extensions
  // readable, which the later checks take for granted. checkAuthority then walks from the target's
  // issuer towards the anchor, as its running count needs. The path must not be empty, since the
  // target checks read path_[0].
  bool validate() {
    return forEach(0, &PathValidator::checkAlone) && checkTargetUsage() && checkTargetPurpose() &&
           forEach(1, &PathValidator::checkAuthority) &&
           (!anchor_.HasNameConstraints || constrain(anchor_.NameConstraints, path_)) &&
           forEach(0, &PathValidator::applyConstraints) && forEach(0, &PathValidator::checkIssuer);
  }

 private:
  bool forEach(size_t first, bool (PathValidator::*check)(const zx509cert&, size_t)) {
    for (size_t index = first; index < path_.size(); index++) {
      // The caller's array may hold null pointers. The first pass over the whole path stops at
      // them before a check dereferences one.
      if (!isUsable(path_[index])) return refuse();
      if (!(this->*check)(*path_[index], index)) return false;
    }
    return true;
  }

  // After this, reading a known extension of the certificate can't fail.
  bool checkAlone(const zx509cert& cert, size_t index) {
    auto failPeer = [](cstr message) { return kPath.failPeer(X509_ERROR_PATH, message); };
    // Comparing with the earlier certificates only is enough, because each later one is compared
    // with this one in its turn.
    zx509result repeated = isOnPath(cert, path_.first(index), effort_);
    if (repeated == X509_ERROR || !effort_.spend(cert.Raw.Size + 8 * cert.Extensions.Size)) {
      return false;
    }
    if (repeated == X509_VALUE) return failPeer("a certificate appears more than once in the path");
    // An anchor may come without a certificate. Its empty bytes then equal no encoding, and only
    // the name and key count.
    if (sameBytes(cert.Raw, anchor_.Certificate)) {
      return failPeer(index == 0 ? kOwnAnchor
                                 : "the trust anchor certificate must not appear in the path");
    }
    if (!zrtX509ValidAt(&cert, config_.Time)) {
      return failPeer("certificate is not valid at the requested time");
    }
    return checkSignaturePolicy(kPath, cert.SignatureAlgorithm,
                                config_.Flags & X509_PATH_ALLOW_SHA1,
                                "certificate path uses an unsupported signature algorithm",
                                "certificate path uses SHA-1 without explicit legacy policy") &&
           forAllExtensions(cert.Extensions, [&](const zx509ext& extension) {
             return checkExtension(cert, index, extension);
           });
  }

  bool checkExtension(const zx509cert& cert, size_t index, const zx509ext& extension) const {
    zx509result known = readKnownExtension(cert, extension.Oid);
    // A known extension is decided by its reader, critical or not. An unknown one is ignored
    // unless it is critical, and only then is the caller asked.
    if (known != X509_DONE || !extension.Critical) return known != X509_ERROR;
    auto ask = [&] {
      // The index is the depth that the callback sees, 0 for the target. Without a callback the
      // answer is that nobody knows the extension.
      return config_.Critical ? config_.Critical(&cert, &extension, index, config_.UserData)
                              : X509_DONE;
    };
    return askAboutCritical(kPath, ask, "custom critical extension processing failed",
                            "certificate contains an unsupported critical extension");
  }

  bool checkTargetUsage() const {
    uint16 usage;
    // Malformed usage was refused by checkAlone, so this means that the extension is absent. That
    // allows any use unless the flag insists on it.
    if (zrtX509KeyUsage(path_[0], &usage) != X509_VALUE) {
      return !(config_.Flags & X509_PATH_REQUIRE_KEY_USAGE) ||
             kPath.failPeer(X509_ERROR_PURPOSE,
                            "target certificate does not contain required KeyUsage");
    }
    // Each requested bit must be granted: asking for 0b101 where 0b001 is granted leaves 0b100 and
    // fails. A request of 0 passes.
    return (config_.KeyUsage & ~usage) == 0 ||
           kPath.failPeer(X509_ERROR_PURPOSE,
                          "target certificate KeyUsage does not allow the requested use");
  }

  bool checkTargetPurpose() const {
    if ((config_.Flags & X509_PATH_REQUIRE_PURPOSE) &&
        probe(zrtX509ExtendedKeyUsage, *path_[0]) != X509_VALUE) {
      return kPath.failPeer(X509_ERROR_PURPOSE,
                            "target certificate does not contain required ExtendedKeyUsage");
    }
    return allowsPurpose(*path_[0]) ||
           kPath.failPeer(X509_ERROR_PURPOSE,
                          "target certificate ExtendedKeyUsage does not allow the requested use");
  }

  // Serves the target and the authorities alike, so a purpose must be allowed all along the path.
  // No requested purpose, or a certificate that lists none, means no restriction.
  bool allowsPurpose(const zx509cert& cert) const {
    zx509oidcursor purposes;
    if (config_.Purpose.Size == 0 || zrtX509ExtendedKeyUsage(&cert, &purposes) == X509_DONE) {
      return true;
    }
    return X509_VALUE == findIn(purposes, zrtX509OidRead, [&](zbytesview purpose) {
             return valueIf(sameBytes(purpose, config_.Purpose) || purpose == oid::kAnyPurpose);
           });
  }

  bool checkAuthority(const zx509cert& cert, size_t) {
    if (cstr mistake = authorityMistake(cert)) {
      return kPath.failPeer(X509_ERROR_PATH_CONSTRAINT, mistake);
    }
    if (!allowsPurpose(cert)) {
      return kPath.failPeer(X509_ERROR_PURPOSE,
                            "intermediate CA ExtendedKeyUsage forbids the requested purpose");
    }
    zx509result selfIssued = namesMatch(cert.Subject, cert.Issuer, effort_);
    // Counted after the checks above, so that no authority counts against its own limit. In the
    // path leaf, A, B, A is checked with 0 and B with 1. A self-issued certificate adds nothing.
    authoritiesBelow_ += selfIssued == X509_DONE;
    return selfIssued != X509_ERROR;
  }

  // Returns the message of the first rule broken, or null. It reads authoritiesBelow_, so it is
  // right only when called in path order.
  cstr authorityMistake(const zx509cert& cert) const {
    zx509basicconstraints basic;
    if (zrtX509BasicConstraints(&cert, &basic) != X509_VALUE || !basic.CA) {
      return "intermediate certificate is not authorized as a CA";
    }
    if (!isCritical(cert, oid::kBasicConstraints)) {
      return "intermediate CA BasicConstraints is not critical";
    }
    // An empty name is still a well-formed SEQUENCE, so it has to be opened to see that nothing is
    // inside.
    if (Der subject; !DerReader(cert.Subject).next(subject) || subject.empty()) {
      return "intermediate CA subject name is empty";
    }
    uint16 usage;
    // Leaving here skips the path limit below, but no limit is lost: a certificate that has one is
    // refused for lacking KeyUsage.
    if (zrtX509KeyUsage(&cert, &usage) != X509_VALUE) {
      return basic.HasPathLimit ? "CA pathLenConstraint requires KeyUsage keyCertSign" : nullptr;
    }
    if (!(usage & X509_USAGE_CERT_SIGN)) {
      return "intermediate certificate KeyUsage forbids certificate signing";
    }
    if (basic.HasPathLimit && authoritiesBelow_ > basic.PathLimit) {
      return "intermediate certificate pathLenConstraint was exceeded";
    }
    return nullptr;
  }

  bool applyConstraints(const zx509cert& cert, size_t index) {
    zx509nameconstraints constraints;
    zx509result found = zrtX509NameConstraints(&cert, &constraints);
    // Absence passes and an error fails.
    if (found != X509_VALUE) return found == X509_DONE;
    // Constraints bind all certificates between this authority and the target, the target
    // included, but not the authority itself.
    if (index > 0) return constrain(constraints, path_.first(index));
    return kPath.failPeer(X509_ERROR_NAME_CONSTRAINTS,
                          "NameConstraints is only valid in a CA certificate");
  }

  // An authority that certifies a new key of its own is exempt.
  bool constrain(const zx509nameconstraints& constraints, Path below) {
    for (const zx509cert* cert : below) {
      // The target is never exempt, even if its subject and issuer are the same. The other names
      // are compared again for each set of constraints, and each comparison is charged to the
      // shared effort.
      zx509result exempt =
          cert == path_[0] ? X509_DONE : namesMatch(cert->Subject, cert->Issuer, effort_);
      if (exempt == X509_ERROR) return false;
      if (exempt == X509_DONE && !checkNameConstraints(constraints, *cert, effort_)) {
        return kPath.wrapAs(ZERR_PROTOCOL, X509_ERROR_NAME_CONSTRAINTS,
                            "certificate path violates a NameConstraints policy");
      }
    }
    return true;
  }

  bool checkIssuer(const zx509cert& cert, size_t index) {
    const zx509cert* issuer = index + 1 < path_.size() ? path_[index + 1] : nullptr;
    // The last certificate is checked against the anchor's key and name. For the others the key of
    // the next certificate replaces it.
    zx509pubkey key = anchor_.PublicKey;
    if (issuer && !zrtX509PublicKey(issuer, &key)) return false;
    zx509result named = namesMatch(cert.Issuer, issuer ? issuer->Subject : anchor_.Name, effort_);
    if (named == X509_DONE) {
      return kPath.failPeer(X509_ERROR_ISSUER,
                            "certificate issuer does not match the next path name");
    }
    // Paid before verifying, so a path of huge keys runs out of effort instead of time.
    if (named == X509_ERROR || !effort_.spend(effortToVerifyWith(key))) return false;
    return zrtX509CertificateVerifyKey(&cert, &key) ||
           kPath.wrapAs(ZERR_PROTOCOL, X509_ERROR_SIGNATURE,
                        "certificate path signature verification failed");
  }

  const Path path_;
  const zx509anchor& anchor_;
  const zx509pathconfig& config_;
  Effort& effort_;
  // Kept across the calls of checkAuthority, so one validator serves one validation.
  size_t authoritiesBelow_ = 0;  // Of the one being checked, not counting self-issued ones.
};

}  // namespace

bool isUsable(const zx509pathconfig* config) {
  return config && (config->Flags & ~kAllFlags) == 0 && config->KeyUsage <= kNamedBits &&
         isValid(config->Purpose) &&
         (config->KeyUsage != 0 || !(config->Flags & X509_PATH_REQUIRE_KEY_USAGE)) &&
         (config->Purpose.Size != 0 || !(config->Flags & X509_PATH_REQUIRE_PURPOSE));
}

zx509result isOnPath(const zx509cert& cert, Path path, Effort& effort) {
  // Charged as if each comparison read the whole certificate: 1,000 bytes against a path of 10
  // cost 10 * (15 + 1) = 160.
  if (!effort.spend(path.size() * (cert.Raw.Size / 64 + 1))) return X509_ERROR;
  // Encodings are compared, not pointers, so a second copy of a certificate is found too.
  return valueIf(std::ranges::any_of(
      path, [&](const zx509cert* other) { return sameBytes(other->Raw, cert.Raw); }));
}

bool validatePath(Path path, const zx509anchor& anchor, const zx509pathconfig& config,
                  Effort& effort) {
  return PathValidator(path, anchor, config, effort).validate();
}

}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

void zrtX509PathConfigInit(zx509pathconfig* config) {
  if (!config) return void(refuse());
  *config = {.Time = zrtNow()};
}

bool zrtX509Anchor(const zx509cert* cert, zx509anchor* output) {
  if (!cert || !output || !hasBytes(cert->Subject)) return refuse();
  return publish(output, [&](zx509anchor& anchor) {
    // Name and Certificate are views of the certificate's own bytes, which must stay in place as
    // long as the anchor is used.
    anchor.Name = cert->Subject;
    anchor.Certificate = cert->Raw;
    if (!zrtX509PublicKey(cert, &anchor.PublicKey)) return false;
    // The certificate of an anchor isn't part of the path, so its constraints are copied here for
    // validate to apply. Their absence is fine, but malformed ones mean no anchor.
    zx509result constrained = zrtX509NameConstraints(cert, &anchor.NameConstraints);
    anchor.HasNameConstraints = constrained == X509_VALUE;
    return constrained != X509_ERROR;
  });
}

bool zrtX509PathValidate(const zx509cert* const* certificates, size_t count,
                         const zx509anchor* anchor, const zx509pathconfig* config) {
  // The pointers inside the array aren't examined here but during the first pass of the
  // validation.
  if (!certificates || count == 0 || !isUsable(anchor) || !isUsable(config)) return refuse();
  // A single validation has its own budget, whereas a search passes one budget to all the
  // validations it tries.
  Effort effort(kPath, X509_ERROR_PATH);
  return validatePath({certificates, count}, *anchor, *config, effort);
}
