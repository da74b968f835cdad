// Whether a peer's certificates are trusted. The X.509 layer does the checking; this file says what
// TLS asks of it, and gives the application's callbacks their turns.
#include "zrt/tls/verifier.h"

#include "zrt/x509/oid.h"

namespace zrt::tls {
namespace {

constexpr Call kCreate = verifyCall("create-tls-verifier");
constexpr Call kRun = verifyCall("run-tls-verifier");
constexpr Call kPeer = verifyCall("verify-tls-peer");
constexpr Call kPolicy = verifyCall("verify-tls-policy");

// Builds a store of its own from the raw bytes of each certificate, so that later changes to the
// caller's store do not reach the verifier. One certificate that cannot be added fails the whole
// copy.
x509::StorePtr snapshotOf(const zx509store& original) {
  x509::StorePtr copy(zrtX509StoreCreate());
  bool complete =
      copy && std::ranges::all_of(original.entries, [&](const auto& entry) {
        return zrtX509StoreAdd(copy.get(), entry.cert.Raw.Data, entry.cert.Raw.Size) != X509_ERROR;
      });
  if (!complete) return kCreate.wrap("TLS trust store snapshot failed", ZERR_PROTOCOL);
  return copy;
}

// Must come before anything that indexes the certificates: the rest of the code relies on a leaf
// at [0] and on a count of at least 1.
bool checkInput(const ztlspeer* peer) {
  if (!peer || (peer->Role != ZTLS_CLIENT && peer->Role != ZTLS_SERVER) || !isValid(peer->Name) ||
      !peer->Certificates || peer->CertificateCount == 0) {
    return kPeer.refuse("TLS peer verification input is invalid");
  }
  for (const zx509cert& cert : std::span(peer->Certificates, peer->CertificateCount)) {
    if (!x509::hasBytes(cert.Raw))
      return kPeer.refuse("TLS peer contains an invalid certificate view");
  }
  // Role is the peer's. A client may come without a name, but a server needs one for checkName()
  // to compare.
  return peer->Role == ZTLS_CLIENT || peer->Name.Size != 0 ||
         kPeer.fail(ZERR_VALUE, "TLS server verification requires an identity name");
}

// The leaf must be allowed to sign, and its purpose follows the peer's role: a server needs
// serverAuth, a client clientAuth.
zx509pathconfig pathConfigFor(const ztlspeer& peer, bool allowSha1) {
  return {.Time = peer.Time,
          .Flags = allowSha1 ? uint32{X509_PATH_ALLOW_SHA1} : 0,
          .KeyUsage = X509_USAGE_DIGITAL_SIGNATURE,
          .Purpose = peer.Role == ZTLS_SERVER ? x509::oid::kServerAuth : x509::oid::kClientAuth};
}

bool checkName(const ztlspeer& peer) {
  if (peer.Role != ZTLS_SERVER) return true;
  // Three outcomes: an error while matching, a match, or a plain mismatch, which is reported as
  // the peer's failure.
  zx509result match = zrtX509MatchHost(&peer.Certificates[0], peer.Name, nullptr);
  if (match == X509_ERROR) return kPeer.wrap("TLS peer identity is invalid", ZERR_PROTOCOL);
  return match == X509_VALUE ||
         kPeer.failPeer("TLS peer certificate does not match the requested name");
}

bool askPolicy(const ztlsverifierconfig& config, const ztlsverifiedpeer& peer) {
  // Tells an error raised by the callback from one that was there before. A refusal with an error
  // of its own is wrapped, a silent one becomes ZERR_PERMISSION.
  FreshError fresh;
  if (config.Policy(&peer, config.Context)) {
    zrtClearError();
    return true;
  }
  if (fresh.raised()) return kPolicy.wrap("TLS verification policy failed", ZERR_PROTOCOL);
  return kPolicy.fail(ZERR_PERMISSION, "TLS verification policy rejected the peer");
}

// The leaf is certificate 0, and the others are mere candidates for issuers, in whatever order
// they came. Three certificates give 2 issuers and room for a path of 3.
bool verifyAgainstStore(const ztlspeer& peer, const ztlsverifierconfig& config) {
  size_t count = peer.CertificateCount;
  Vector<const zx509cert*> issuers, path;
  if (!issuers.resize(count - 1) || !path.resize(count)) {
    return kPeer.wrap("TLS peer path workspace allocation failed");
  }
  for (size_t i = 1; i < count; i++) issuers[i - 1] = &peer.Certificates[i];
  zx509pathconfig rules = pathConfigFor(peer, config.AllowSha1);
  zx509pathsource source;
  zx509pathresult found;
  if (!zrtX509StoreSource(config.Store, issuers.data(), issuers.size(), &source) ||
      !zrtX509PathBuild(&peer.Certificates[0], &source, &rules, path.data(), count, &found)) {
    return kPeer.wrap("TLS peer certification path is invalid", ZERR_PROTOCOL);
  }
  // The policy comes last, so it is asked only about a peer whose path and name have passed.
  return checkName(peer) &&
         (!config.Policy || askPolicy(config, {&peer, path.data(), found.Count, found.Anchor}));
}

// ZTLS_VERIFY_ERROR stands for every refusal, and the error is set.
ztlsverifydecision askApplication(const ztlsverifierconfig& config, const ztlspeer& peer) {
  FreshError fresh;
  ztlsverifydecision decision = config.Verify(&peer, config.Context);
  switch (decision) {
    case ZTLS_VERIFY_DEFAULT:
    case ZTLS_VERIFY_ACCEPT:
      // An error the callback left behind must not outlive its favourable answer.
      zrtClearError();
      return decision;
    case ZTLS_VERIFY_REJECT:
      kRun.fail(ZERR_PERMISSION, "TLS custom verifier rejected the peer");
      break;
    case ZTLS_VERIFY_ERROR:
      kRun.wrap(fresh.raised() ? "TLS custom verifier failed"
                               : "TLS custom verifier failed without setting an error");
      break;
    // The callback is foreign code and can return a number outside the enumeration. That counts as
    // a refusal.
    default:
      kRun.fail(ZERR_VALUE, "TLS custom verifier returned an invalid decision");
  }
  return ZTLS_VERIFY_ERROR;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

void zrtTlsVerifierConfigInit(ztlsverifierconfig* config) {
  constexpr Call kInit = verifyCall("init-tls-verifier-config");
  if (!config) return void(kInit.refuse("TLS verifier config is null"));
  *config = {};
}

ztlsverifier* zrtTlsVerifierCreate(const ztlsverifierconfig* config) {
  if (!config || (!config->Store && !config->Verify)) {
    return kCreate.refuse("TLS verifier requires a trust store or custom verifier");
  }
  // Without a custom verifier everything depends on a path to an anchor, so a store with none
  // could accept nobody. With one, an empty store is let through.
  if (!config->Verify && config->Store->anchors.empty()) {
    return kCreate.fail(ZERR_VALUE, "TLS verifier trust store is empty");
  }
  Owned<ztlsverifier> verifier(new (onHeap()) ztlsverifier);
  if (!verifier) return kCreate.wrap("TLS verifier allocation failed");
  // The caller's config is copied only after this has succeeded, so a failed create never takes
  // over its Release and Context.
  if (config->Store && !(verifier->store = snapshotOf(*config->Store))) return nullptr;
  verifier->config = *config;
  // The copied config still points at the caller's store. From here on it is the snapshot, or null
  // if there was no store.
  verifier->config.Store = verifier->store.get();
  return verifier.release();
}

// Adds a reference to the same object and fails if the count can no longer be raised. Each success
// needs its own release.
ztlsverifier* zrtTlsVerifierRetain(const ztlsverifier* verifier) {
  constexpr Call kRetain = verifyCall("retain-tls-verifier");
  if (!verifier) return kRetain.refuse("TLS verifier is null");
  if (verifier->references.tryRetain()) return const_cast<ztlsverifier*>(verifier);
  return kRetain.fail(ZERR_STATE, "TLS verifier reference is invalid");
}

void zrtTlsVerifierRelease(ztlsverifier* verifier) {
  if (!verifier || verifier->references.releaseChecked() != 0) return;
  // Runs once, with the last reference, and before the verifier that holds the callback and its
  // context is destroyed.
  if (verifier->config.Release) verifier->config.Release(verifier->config.Context);
  destroy(verifier);
}

// The custom verifier is asked first, and the store only if there is none or it defers. The clock
// is the config's Time if set, otherwise the current time.
bool zrtTlsVerifierVerify(const ztlsverifier* verifier, ztlsrole role, zstrview name,
                          const zx509cert* certificates, size_t count) {
  if (!verifier) return kRun.refuse("TLS verifier is null");
  const ztlsverifierconfig& config = verifier->config;
  ztlspeer peer{role, name, config.Time ? config.Time(config.Context) : zrtNow(), certificates,
                count};
  if (!checkInput(&peer)) return false;
  ztlsverifydecision decision = config.Verify ? askApplication(config, peer) : ZTLS_VERIFY_DEFAULT;
  // ACCEPT is final: path, name and Policy are not looked at any more. Anything else here is a
  // refusal whose error askApplication() has set.
  if (decision != ZTLS_VERIFY_DEFAULT) return decision == ZTLS_VERIFY_ACCEPT;
  if (!config.Store)
    return kRun.fail(ZERR_STATE, "TLS custom verifier deferred without a trust store");
  return verifyAgainstStore(peer, config);
}

// A single check without a verifier object. It uses the store as it is, without a snapshot, and
// takes the time from the peer.
bool zrtTlsPeerVerify(const ztlspeer* peer, const zx509store* store, ztlsverifypolicyproc policy,
                      ptr context) {
  if (!checkInput(peer)) return false;
  if (!store) return kPeer.refuse("TLS peer trust store is null");
  return verifyAgainstStore(*peer, {.Store = store, .Policy = policy, .Context = context});
}
