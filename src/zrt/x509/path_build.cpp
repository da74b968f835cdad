// Searching for a path, depth first. Certificates that name each other as issuers have as many
// paths as they have orders, so the search counts what it does and gives up.
#include "zrt/x509/name.h"
#include "zrt/x509/path.h"

namespace zrt::x509 {
namespace {

constexpr DerCall kBuild{"x509-path-build"};
constexpr size_t kMaxValidations = 100, kMaxCandidates = 10'000;

// At each depth the candidates are taken from the start, and those of a path all differ. So a path
// with n of them has cost at least 1 + 2 + … + n, which bounds its length.
constexpr size_t kMaxLength = 141;
static_assert(kMaxLength * (kMaxLength + 1) / 2 > kMaxCandidates);

zx509result matchKeyIds(const zx509cert& cert, const zx509cert& issuer, Effort& effort) {
  if (!effort.spend(2 * cert.Extensions.Size + issuer.Extensions.Size)) return X509_ERROR;
  zx509authoritykeyid wanted{};
  if (zrtX509AuthorityKeyId(&cert, &wanted) == X509_ERROR) return X509_ERROR;
  if (wanted.HasKeyId) {
    zbytesview keyId = wanted.KeyId;  // An issuer that states none passes.
    if (zrtX509SubjectKeyId(&issuer, &keyId) == X509_ERROR) return X509_ERROR;
    if (!sameBytes(keyId, wanted.KeyId)) return X509_DONE;
  }
  return wanted.HasIssuer ? namesCertificate(wanted, issuer, effort) : X509_VALUE;
}

zx509result matchIssuer(const zx509cert& cert, const zx509cert& issuer, Effort& effort) {
  zx509result named = namesMatch(cert.Issuer, issuer.Subject, effort);
  return named == X509_VALUE ? matchKeyIds(cert, issuer, effort) : named;
}

class PathSearch {
 public:
  PathSearch(const zx509pathsource& source, const zx509pathconfig& config,
             std::span<const zx509cert*> room)
      : source_(source), config_(config), room_(room) {}

  bool find(const zx509cert& target, zx509pathresult& result) {
    IsolateError attempts;
    for (const zx509cert* next = &target; next; next = nextIssuer()) {
      nextCandidate_[length_] = 0;
      room_[length_++] = next;
      if (const zx509anchor* anchor = findAnchor()) {
        result = {length_, anchor};
        return true;
      }
    }
    return false;
  }

  Failed explainFailure() const {
    cstr message = lackedRoom_     ? "path output capacity is too small"
                   : firstRefusal_ ? "no candidate certification path passed validation"
                                   : "no issuer chain reaches a trust anchor";
    return fail({lackedRoom_ ? ZERR_RANGE : ZERR_NOT_FOUND, X509_ERROR_PATH_BUILD, 0, kErrors.name,
                 kBuild.operation, message, nullptr, firstRefusal_.get()});
  }

 private:
  Path path() const { return room_.first(length_); }
  bool mayGoOn() const { return validations_ < kMaxValidations && !effort_.exhausted(); }

  // Whether a test said yes. An error counts as no, and the first is kept.
  bool holds(zx509result answer) {
    if (answer == X509_ERROR && !firstRefusal_) firstRefusal_.reset(zrtTakeError());
    return answer == X509_VALUE;
  }

  const zx509anchor* findAnchor() {
    Name issuer(effort_);
    if (!holds(valueOrError(issuer.open(path().back()->Issuer)))) return nullptr;
    for (const zx509anchor& anchor : std::span(source_.Anchors, source_.AnchorCount)) {
      if (!mayGoOn()) break;
      if (!holds(issuer.matches(anchor.Name))) continue;
      validations_++;
      if (holds(valueOrError(validatePath(path(), anchor, config_, effort_)))) return &anchor;
    }
    return nullptr;
  }

  // Shortens the path until a candidate is left that can extend it.
  const zx509cert* nextIssuer() {
    while (length_ > 0 && candidates_ < kMaxCandidates && mayGoOn()) {
      size_t& next = nextCandidate_[length_ - 1];
      if (next == source_.IssuerCount) {
        length_--;
      } else if (const zx509cert* candidate = source_.Issuers[next++]; extends(*candidate)) {
        if (length_ < room_.size()) return candidate;
        lackedRoom_ = true;
      }
    }
    return nullptr;
  }

  bool extends(const zx509cert& candidate) {
    candidates_++;
    return !holds(isOnPath(candidate, path(), effort_)) &&
           holds(matchIssuer(*path().back(), candidate, effort_));
  }

  const zx509pathsource& source_;
  const zx509pathconfig& config_;
  const std::span<const zx509cert*> room_;
  size_t length_ = 0;
  size_t nextCandidate_[kMaxLength];  // For each certificate of the path.

  Effort effort_{kBuild, X509_ERROR_PATH_BUILD};
  size_t validations_ = 0, candidates_ = 0;
  ErrorPtr firstRefusal_;
  bool lackedRoom_ = false;
};

bool isUsable(const zx509pathsource* source) {
  if (!source || (!source->Issuers && source->IssuerCount != 0)) return false;
  return source->Anchors && source->AnchorCount != 0 &&
         std::all_of(source->Issuers, source->Issuers + source->IssuerCount,
                     [](const zx509cert* issuer) { return x509::isUsable(issuer); }) &&
         std::all_of(source->Anchors, source->Anchors + source->AnchorCount,
                     [](const zx509anchor& anchor) { return x509::isUsable(&anchor); });
}

}  // namespace
}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

zx509result zrtX509IssuerMatch(const zx509cert* cert, const zx509cert* issuer) {
  if (!cert || !issuer) return refuse();
  Effort effort({"x509-issuer-match"}, X509_ERROR_ISSUER);
  return matchIssuer(*cert, *issuer, effort);
}

bool zrtX509PathBuild(const zx509cert* target, const zx509pathsource* source,
                      const zx509pathconfig* config, const zx509cert** path, size_t capacity,
                      zx509pathresult* result) {
  if (!isUsable(target) || !isUsable(source) || !isUsable(config) || !path || !result ||
      capacity == 0 || capacity >= size_t{1} << 60 || source->Issuers == path) {
    return refuse();
  }
  PathSearch search(*source, *config, {path, capacity});
  return search.find(*target, *result) || search.explainFailure();
}
