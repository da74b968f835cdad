// Making a client: its key, the CA's directory, and the account.
#include "acme/jose.h"
#include "acme/keys.h"
#include "acme/waiting.h"
#include "zrt/codec.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

constexpr ErrorCode kCoreArgument{"zrt.acme", ZACME_ERROR_ARGUMENT};

// Public resolvers of three operators, so that one of them is in reach wherever we run.
constexpr cstr kDefaultResolvers[] = {"1.1.1.1", "8.8.8.8", "223.5.5.5"};

// Without a PEM the client gets a new key, and zrtAcmeClientAccountPem is the way to save it for
// the next run. A PEM that can't be read is refused rather than replaced, since a new key would
// mean another account.
bool takeAccountKey(zacmeclient& client, cstr pem) {
  if (!hasText(pem)) return generate(client.AccountKey);
  return readPem(pem, client.AccountKey) ||
         flow::kAccount.refuse("acme client account pem invalid");
}

bool readDirectory(zacmeclient& client) {
  Response response;
  if (!get(client, client.sDirectoryUrl, response)) {
    return flow::kDirectory.wrapAs(ZERR_IO, "acme client directory fetch failed");
  }
  if (response.status != 200) {
    quote(response);
    return flow::kDirectory.wrapAs(ZERR_PROTOCOL, "acme client directory response invalid");
  }
  JsonDocument directory(response.body.view());
  // These two may be missing, so their results are ignored. The three below are needed to open an
  // account and to order.
  keep(client.sRevokeCert, directory["revokeCert"].text());
  keep(client.sKeyChange, directory["keyChange"].text());
  return (keep(client.sNewNonce, directory["newNonce"].text()) &&
          keep(client.sNewAccount, directory["newAccount"].text()) &&
          keep(client.sNewOrder, directory["newOrder"].text())) ||
         flow::kDirectory.fail(ZERR_PROTOCOL, "acme client directory json missing endpoints");
}

bool bind(StringBuilder& payload, const zacmeclient& client, const zacmeeab& eab) {
  if (!hasText(eab.sHmac)) return flow::kAccount.refuse("acme client eab kid without hmac");
  constexpr zbase64config kConfig{nullptr, ZBASE64_URL | ZBASE64_OPTIONAL_PADDING};
  std::string_view text = eab.sHmac;
  // The 64 bytes hold a secret of up to 86 base64url characters without padding. Only the decoded
  // size is passed on below, not the whole buffer.
  crypto::SecretBytes<64> secret;
  size_t size;
  if (!zrtBase64Decode(text.data(), text.size(), secret.data(), secret.size(), &size, &kConfig)) {
    return flow::kAccount.refuse("acme client eab hmac invalid base64url");
  }
  // The fragment starts with a comma, as it continues the object that describeAccount has opened.
  payload.append(R"(,"externalAccountBinding":)");
  return appendBinding(payload, client.AccountKey, eab.sKid, client.sNewAccount,
                       {secret.data(), size}) ||
         flow::kAccount.wrapAs(ZERR_ARGUMENT, "acme client eab binding build failed");
}

bool describeAccount(StringBuilder& payload, const zacmeclient& client,
                     const zacmeaccountconfig& account) {
  payload.append(R"({"termsOfServiceAgreed":true)");
  if (hasText(account.sContactEmail)) {
    Owned<char> contact = concat({"mailto:", account.sContactEmail});
    if (!contact) return false;
    payload.append(R"(,"contact":[)");
    // Escaping the joined text keeps a quote in the address from ending the JSON string.
    appendJsonString(payload, contact.get());
    payload.append(']');
  }
  if (hasText(account.Eab.sKid) && !bind(payload, client, account.Eab)) return false;
  payload.append('}');
  return !payload.failed();
}

// A binding may be good only once, so it is left for when the CA doesn't know the account.
bool findAccount(zacmeclient& client) {
  IsolateError quiet;
  Response response;
  // With onlyReturnExisting the CA creates nothing: it answers 200 with the account's URL, or an
  // error. Any failure here, also one of the network, just leads on to the registration.
  return post(client, client.sNewAccount, R"({"onlyReturnExisting":true})", response) &&
         response.status == 200 && keep(client.sKid, response.field("Location"));
}

bool registerAccount(zacmeclient& client, const zacmeaccountconfig& account) {
  // A key generated a moment ago can't have an account, and without a binding there is nothing to
  // use up, as new-account itself returns the account a key already has. So the extra request is
  // made only if both are given.
  if (hasText(account.sAccountKeyPem) && hasText(account.Eab.sKid) && findAccount(client)) {
    return true;
  }
  StringBuilder payload;
  if (!describeAccount(payload, client, account)) return false;
  Response response;
  // The nonce comes first, because that can still be cancelled.
  bool prepared = get(client, client.sNewNonce, response);
  // This lives until the function returns and so covers the post whose answer carries the
  // account's URL.
  Uncancelled registration(client);
  if (!prepared || !post(client, client.sNewAccount, payload.view(), response)) {
    return flow::kAccount.wrapAs(ZERR_PROTOCOL, "acme client new-account post failed");
  }
  // By RFC 8555, 201 means a new account and 200 one that existed for this key. Both name it in
  // Location.
  if (response.status != 200 && response.status != 201) {
    quote(response);
    return flow::kAccount.wrapAs(ZERR_PROTOCOL, "acme new-account status=%u body=%.100s",
                                 response.status, response.body.c_str());
  }
  keep(client.sKid, response.field("Location"));
  return *client.sKid ||
         flow::kAccount.fail(ZERR_PROTOCOL, "acme client new-account missing location");
}

bool takeCertKey(zacmeclient& client, cstr pem) {
  // Without a PEM pCertKey stays null, which is no failure.
  if (!hasText(pem)) return true;
  // The client owns the key before it is read, so zacmeClientUnit frees it also when the PEM turns
  // out to be invalid.
  client.pCertKey = new (onHeap()) zacmecertkey;
  return client.pCertKey && (client.pCertKey->readPem(pem) ||
                             flow::kArgument.refuse("acme client cert key pem invalid"));
}

void takeWaits(zacmeclient& client, const zacmeclientconfig& config) {
  std::span<const cstr> resolvers = kDefaultResolvers;
  // An array without a count, or a count without an array, leaves the default resolvers in place.
  if (config.sPropagateResolvers && config.iPropagateResolverCount) {
    resolvers = {config.sPropagateResolvers, config.iPropagateResolverCount};
  }
  size_t& count = client.iPropagateResolverCount;
  for (cstr resolver : resolvers) {
    if (!resolver || count == ZACME_FLOW_RESOLVER_MAX) continue;
    // The count moves on only for a resolver that was kept, so the list has no gaps: the next one
    // takes the slot of one that didn't fit.
    if (keep(client.sPropagateResolvers[count], resolver)) count++;
  }
  // Zero stands for the default here, not for no waiting.
  client.uPropagateTimeoutMs =
      config.uPropagateTimeoutMs ? config.uPropagateTimeoutMs : ZACME_FLOW_PROPAGATE_TIMEOUT_MS;
  client.uIssueTimeoutUs = config.uIssueTimeoutUs;
  client.pCancel = config.pCancel;
}

// The client is empty, but for its waits.
bool open(zacmeclient& client, znetengine* borrowed, cstr caPem, const zacmeaccountconfig& account,
          uint64 timeoutUs) {
  if (!hasText(account.sDirectoryUrl)) {
    return flow::kArgument.refuse("acme client init requires client and account config");
  }
  if (!keep(client.sDirectoryUrl, account.sDirectoryUrl)) {
    return flow::kArgument.refuse("acme client directory url too long");
  }
  // The order matters: the directory is fetched over the HTTP client, and registering signs with
  // the account key and posts to URLs from the directory. The first failure stops the chain and
  // leaves a half-filled client for the caller to clean up.
  return zacmeHttpInit(&client.Http, borrowed, caPem, timeoutUs) &&
         takeAccountKey(client, account.sAccountKeyPem) && readDirectory(client) &&
         registerAccount(client, account);
}

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

void zrtAcmeAccountConfigInit(zacmeaccountconfig* config) {
  if (config) *config = {};
  if (!config) kCoreArgument.refuse("acme account config init requires config");
}

void zrtAcmeClientConfigInit(zacmeclientconfig* config) {
  if (config) *config = {};
  if (!config) flow::kArgument.refuse("acme client config init requires config");
}

// The client is reset without freeing anything, so it must not be one that is still open. The
// reset lets zacmeClientUnit run however far open got. No waits and no certificate key are taken
// here, unlike in zrtAcmeClientCreate.
bool zacmeClientInit(zacmeclient* client, znetengine* borrowed, cstr caPem,
                     const zacmeaccountconfig* account, uint64 timeoutUs) {
  if (!client || !account) {
    return flow::kArgument.refuse("acme client init requires client and account config");
  }
  *client = {};
  if (open(*client, borrowed, caPem, *account, timeoutUs)) return true;
  zacmeClientUnit(client);
  return false;
}

void zacmeClientUnit(zacmeclient* client) {
  if (!client) return;
  destroy(client->pCertKey);
  zacmeHttpUnit(&client->Http);
  // The wipe covers the account's private key. It comes last because the steps above still need
  // the pointers in the client.
  crypto::wipe(*client);
}

zacmeclient* zrtAcmeClientCreate(const zacmeclientconfig* config) {
  if (!config || !config->pAccount) {
    return flow::kArgument.refuse("acme client create requires config with account");
  }
  // Until release, each way out runs zrtAcmeClientDestroy. The braces zero the client, so that
  // this also works on one that is barely filled.
  Handle<zacmeclient, zrtAcmeClientDestroy> client(new (onHeap()) zacmeclient{});
  if (!client) return nullptr;
  // The budget is made from the client, so the time limit and the cancel flag have to be in it
  // first.
  takeWaits(*client, *config);
  Budget budget(*client);
  // The certificate key goes first, so that a bad PEM is refused before any request is sent and
  // any account is made.
  bool ready =
      takeCertKey(*client, config->sCertKeyPem) &&
      open(*client, config->pBorrowedEngine, config->sCaPem, *config->pAccount, config->uTimeoutUs);
  return ready ? client.release() : nullptr;
}

void zrtAcmeClientDestroy(zacmeclient* client) {
  zacmeClientUnit(client);
  destroy(client);
}

str zacmeClientAccountPem(const zacmeclient* client) {
  // The first byte of the public point is zero in a client that was reset and has no key yet.
  if (!client || !client->AccountKey.Public[0]) {
    return ErrorCode{"zrt.acme.csr", 1}.refuse("acme key pem write requires key with public point");
  }
  // The caller owns the text from here on. It holds the private key.
  return writePem(client->AccountKey).release();
}

str zrtAcmeClientAccountPem(const zacmeclient* client) { return zacmeClientAccountPem(client); }

// Frees what the grant points to, but not the grant itself. The chain is public, while the key
// goes through the release for secrets.
void zrtAcmeGrantUnit(zacmeissuegrant* grant) {
  if (!grant) return;
  zrtFree(grant->sFullchainPem);
  common::freeSecretText(grant->sKeyPem);
  *grant = {};
}
