// The client and the store together: register once, and order only when that is due.
#include "acme/signed_request.h"
#include "acme/store.h"

namespace zrt::acme {
namespace {

constexpr ErrorCode kObtain{"zrt.acme.obtain", 1};
// Stands in for a configured 0.
constexpr int32 kDefaultRenewalDays = 30;

using Client = Handle<zacmeclient, zrtAcmeClientDestroy>;

Client createClient(const zacmeobtainconfig& config, const zacmeaccountconfig& account) {
  zacmeclientconfig settings{.pAccount = &account,
                             .sCaPem = config.sCaPem,
                             .pBorrowedEngine = config.pBorrowedEngine,
                             .uTimeoutUs = config.uTimeoutUs,
                             .sPropagateResolvers = config.sPropagateResolvers,
                             .iPropagateResolverCount = config.iPropagateResolverCount,
                             .uPropagateTimeoutMs = config.uPropagateTimeoutMs,
                             .uIssueTimeoutUs = config.uIssueTimeoutUs,
                             .sCertKeyPem = config.sCertKeyPem,
                             .pCancel = config.pCancel};
  return Client(zrtAcmeClientCreate(&settings));
}

// Loads the account key from the store, or, if there is none, has the client start without a
// stored one and saves the key it ends up with. A client whose key could not be saved is not
// handed out, as the next run would not find its account again.
Client logIn(const zacmeobtainconfig& config) {
  FreshError fresh;
  zacmeaccountconfig account = *config.pAccount;
  cstr root = config.sStoreRoot, url = account.sDirectoryUrl ? account.sDirectoryUrl : "";
  SecretText key(zrtAcmeStoreLoadAccount(root, url));
  // Only a missing file leads on to a new key. Any other failure stops here, or an account that
  // merely can't be read just now would be replaced.
  if (!key && !forgive(ZERR_NOT_FOUND)) return nullptr;
  if (hasText(key.get())) {
    // `key` owns this text, so it has to live until the client has been created.
    account.sAccountKeyPem = key.get();
    return createClient(config, account);
  }
  Client client = createClient(config, account);
  if (!client) return nullptr;
  key = writePem(client->AccountKey);
  if (key && zrtAcmeStoreSaveAccount(root, url, key.get())) return client;
  return kObtain.wrapAs(ZERR_IO, "acme obtain save account failed");
}

// `logIn()` gives the client, and is called only if a certificate is due.
bool obtain(cstr directoryUrl, auto logIn, Domains domains, const zacmednsprovider* provider,
            cstr root, int32 days, zacmeissuegrant& grant, bool& renewed) {
  // The first domain names the folder, whatever the others are. The store wants it terminated,
  // hence the copy, which takes at most 255 characters.
  char first[256];
  if (!domains[0].Size || !keep(first, asText(domains[0])) || days < 0) {
    return flow::kArgument.refuse("acme issue stored requires client, domains and outputs");
  }
  // A stored certificate that still fits ends the work without any login, and `renewed` stays
  // false.
  if (loadGood(root, first, domains, days, directoryUrl, grant)) return true;
  // Tested before anything is asked of the CA, so that a full disk doesn't cost an issuance whose
  // result can't be kept.
  if (!hasRoom(root, first)) return false;
  zacmeclient* client = logIn();
  if (!client ||
      !zacmeClientIssue(client, domains.data(), domains.size(), provider, &grant, false)) {
    return false;
  }
  renewed = zrtAcmeStoreSaveGrant(root, first, &grant, directoryUrl);
  if (renewed) return true;
  // What could not be saved is released as well, so the caller gets either a stored grant or none.
  zrtAcmeGrantUnit(&grant);
  return flow::kStore.wrapAs(ZERR_IO, "acme issue stored save failed");
}

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

bool zacmeClientIssueStored(zacmeclient* client, const zstrview* domains, size_t count,
                            const zacmednsprovider* provider, cstr root, int32 days,
                            zacmeissuegrant* grant, bool* renewed) {
  // Emptied before the arguments are checked, so that the caller finds no stale pointers in it
  // after a refusal.
  if (grant) *grant = {};
  if (!client || !domains || !count || !grant || !renewed) {
    return flow::kArgument.refuse("acme issue stored requires client, domains and outputs");
  }
  *renewed = false;
  // The client exists already, so the login merely returns it. `days` is taken literally here: 0
  // renews only when less than nothing is left, and a negative number is refused by `obtain()`.
  return obtain(
      client->sDirectoryUrl, [&] { return client; }, {domains, count}, provider,
      hasText(root) ? root : ".", days, *grant, *renewed);
}

bool zrtAcmeClientIssueStored(zacmeclient* client, const zstrview* domains, size_t count,
                              const zacmednsprovider* provider, cstr root, int32 days,
                              zacmeissuegrant* grant, bool* renewed) {
  return zacmeClientIssueStored(client, domains, count, provider, root, days, grant, renewed);
}

void zrtAcmeObtainConfigInit(zacmeobtainconfig* config) {
  if (config) *config = {};
  if (!config) kObtain.refuse("acme obtain config init requires config");
}

bool zrtAcmeObtain(const zacmeobtainconfig* config, const zstrview* domains, size_t count,
                   const zacmednsprovider* provider, zacmeissuegrant* grant, bool* renewed) {
  if (grant) *grant = {};
  if (!config || !config->pAccount || !hasText(config->sStoreRoot) || !domains || !count ||
      !provider || !grant || !renewed) {
    return kObtain.refuse(
        "acme obtain requires config with account, store root, domains, dns provider and outputs");
  }
  *renewed = false;
  // Owns the client for as long as `obtain()` works with the bare pointer. It stays empty if the
  // stored certificate is good enough.
  Client client;
  auto logInOnce = [&] { return (client = logIn(*config)).get(); };
  cstr url = config->pAccount->sDirectoryUrl;
  // A renewal period of 0 becomes 30 days. A negative one is passed on and refused there.
  return obtain(url ? url : "", logInOnce, {domains, count}, provider, config->sStoreRoot,
                config->iRenewalDays ? config->iRenewalDays : kDefaultRenewalDays, *grant,
                *renewed);
}
