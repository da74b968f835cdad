// The client and the store together: register once, and order only when that is due.
#include "acme/leaf.h"
#include "acme/signed_request.h"
#include "zacme/zacme_store.h"

namespace zrt::acme {
namespace {

constexpr ErrorCode kObtain{"zrt.acme.obtain", 1};
constexpr int32 kDefaultRenewalDays = 30;

using Client = Handle<zacmeclient, zrtAcmeClientDestroy>;

// Leaves the grant empty if a new certificate is due.
bool loadIfGood(cstr root, cstr primary, int32 days, Domains domains, zacmeissuegrant& grant) {
  bool due;
  if (!zrtAcmeStoreNeedRenew(root, primary, days, &due)) return false;
  if (due) return true;
  FreshError fresh;
  if (!zrtAcmeStoreLoadGrant(root, primary, &grant)) return forgive(ZERR_NOT_FOUND);
  // The list of domains may have grown, and a save may have ended between the key and the chain.
  if (!serves(grant.sFullchainPem, grant.sKeyPem, domains)) zrtAcmeGrantUnit(&grant);
  return true;
}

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

Client logIn(const zacmeobtainconfig& config) {
  FreshError fresh;
  zacmeaccountconfig account = *config.pAccount;
  cstr root = config.sStoreRoot, url = account.sDirectoryUrl ? account.sDirectoryUrl : "";
  SecretText key(zrtAcmeStoreLoadAccount(root, url));
  if (!key && !forgive(ZERR_NOT_FOUND)) return nullptr;
  if (hasText(key.get())) {
    account.sAccountKeyPem = key.get();
    account.Eab = {};  // The CA knows this account, and a binding may be good only once.
    return createClient(config, account);
  }
  Client client = createClient(config, account);
  if (!client) return nullptr;
  key = writePem(client->AccountKey);
  if (key && zrtAcmeStoreSaveAccount(root, url, key.get())) return client;
  return kObtain.wrapAs(ZERR_IO, "acme obtain save account failed");
}

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

bool zacmeClientIssueStored(zacmeclient* client, const zstrview* domains, size_t count,
                            const zacmednsprovider* provider, cstr root, int32 days,
                            zacmeissuegrant* grant, bool* renewed) {
  if (grant) *grant = {};
  char primary[256];
  if (!client || !domains || !count || !grant || !renewed || !domains[0].Size ||
      !keep(primary, asText(domains[0]))) {
    return flow::kArgument.refuse("acme issue stored requires client, domains and outputs");
  }
  *renewed = false;
  if (!hasText(root)) root = ".";
  if (!loadIfGood(root, primary, days, {domains, count}, *grant)) return false;
  if (grant->sFullchainPem) return true;

  if (!zacmeClientIssue(client, domains, count, provider, grant, false)) return false;
  *renewed = zrtAcmeStoreSaveGrant(root, primary, grant, client->sDirectoryUrl);
  if (*renewed) return true;
  zrtAcmeGrantUnit(grant);
  return flow::kStore.wrapAs(ZERR_IO, "acme issue stored save failed");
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
  Client client = logIn(*config);
  int32 days = config->iRenewalDays ? config->iRenewalDays : kDefaultRenewalDays;
  return client && zacmeClientIssueStored(client.get(), domains, count, provider,
                                          config->sStoreRoot, days, grant, renewed);
}
