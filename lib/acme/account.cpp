// What an account does besides ordering: changing its key, ending itself, and revoking.
#include "acme/jose.h"
#include "acme/keys.h"
#include "acme/signed_request.h"
#include "zacme/zacme_store.h"

namespace zrt::acme {
namespace {

// The new key signs who it is to replace, and the old key signs that.
bool changeKey(zacmeclient& client, const zacmees256key& newKey) {
  // The account and the old key are the payload in change, and inner is that payload signed by
  // newKey. Of the header fields only the URL is given here, and it is the same URL that inner is
  // then posted to.
  StringBuilder change, inner;
  change.append(R"({"account":)");
  appendJsonString(change, client.sKid);
  change.append(R"(,"oldKey":)");
  appendJwk(change, client.AccountKey);
  change.append('}');
  // One test after the last append covers all the appends above it, so a half-built payload is
  // never signed.
  if (change.failed() || !appendJws(inner, newKey, {.url = client.sKeyChange}, change.view())) {
    return false;
  }
  Response response;
  if (!post(client, client.sKeyChange, inner.view(), response)) return false;
  // This comes before the status test, which would otherwise report the refused nonce as an
  // ordinary bad status.
  if (hasProblem(response, "badNonce")) {
    return flow::kNonce.fail(ZERR_PROTOCOL, "acme rollover nonce retries exhausted");
  }
  return response.status == 200 ||
         flow::kAccount.fail(ZERR_PROTOCOL, "acme rollover status=%u body=%.150s", response.status,
                             response.body.c_str());
}

}  // namespace
}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

// Checks the arguments and reads the new key before anything is sent, then has the server switch
// keys, then the client, then the store. A false result therefore doesn't prove that the old key
// still holds: if only the save failed, server and client already use the new one, and the caller
// must keep newKeyPem.
bool zacmeClientRollover(zacmeclient* client, cstr newKeyPem, cstr storeRoot) {
  if (!client || !hasText(newKeyPem)) {
    return flow::kArgument.refuse("acme rollover requires client and new key pem");
  }
  if (!*client->sKeyChange) {
    return flow::kProtocol.fail(ZERR_UNSUPPORTED,
                                "acme rollover requires directory keyChange endpoint");
  }
  EcKey newKey;
  if (!readPem(newKeyPem, newKey))
    return flow::kAccount.refuse("acme rollover new key pem invalid");
  // It needs a name to live until the function returns; an unnamed temporary would end on this
  // line.
  Uncancelled rollover(*client);
  if (!changeKey(*client, newKey)) return false;
  // Must follow changeKey, which reads AccountKey as the key to be replaced.
  client->AccountKey = newKey;
  if (!hasText(storeRoot)) return true;
  SecretText pem = writePem(newKey);
  // If the key can't be written as PEM, the save is skipped, and both cases end in the same store
  // error.
  return (pem && zrtAcmeStoreSaveAccount(storeRoot, client->sDirectoryUrl, pem.get())) ||
         flow::kStore.wrapAs(ZERR_IO, "acme rollover store resave failed");
}

bool zacmeClientDeactivate(zacmeclient* client) {
  if (!client) return flow::kArgument.refuse("acme deactivate requires client");
  // The sKid is also the URL that the request goes to, so an empty one leaves nothing to post to.
  if (!*client->sKid) {
    return flow::kAccount.fail(ZERR_STATE, "acme deactivate requires active account");
  }
  Uncancelled deactivation(*client);
  Response response;
  if (!post(*client, client->sKid, R"({"status":"deactivated"})", response)) return false;
  return response.status == 200 ||
         flow::kAccount.fail(ZERR_PROTOCOL, "acme deactivate status=%u body=%.150s",
                             response.status, response.body.c_str());
}

bool zacmeClientRevoke(zacmeclient* client, cstr certificatePem, int reason) {
  if (!client || !hasText(certificatePem)) {
    return flow::kArgument.refuse("acme revoke requires client and certificate");
  }
  if (!*client->sRevokeCert) {
    return flow::kProtocol.fail(ZERR_UNSUPPORTED,
                                "acme revoke requires directory revokeCert endpoint");
  }
  PemBlock certificate;
  if (!certificate.read(certificatePem, "CERTIFICATE")) {
    return flow::kArgument.wrapAs(ZERR_ARGUMENT, "acme revoke certificate pem invalid");
  }
  StringBuilder payload;
  // Base64url has no quotes or backslashes, so the certificate can stand between the quotes
  // without JSON escaping.
  payload.append(R"({"certificate":")");
  appendBase64Url(payload, certificate.der());
  // Both branches close the string and the object. A reason of -1 gives {"certificate":"..."}, and
  // 1 gives {"certificate":"...","reason":1}.
  reason < 0 ? payload.append("\"}") : payload.appendFormat(R"(","reason":%d})", reason);
  Uncancelled revocation(*client);
  Response response;
  if (payload.failed() || !post(*client, client->sRevokeCert, payload.view(), response)) {
    return false;
  }
  // A certificate that was revoked before counts as success, so a call can be repeated.
  return response.status == 200 || hasProblem(response, "alreadyRevoked") ||
         flow::kProtocol.fail(ZERR_PROTOCOL, "acme revoke status=%u body=%.160s", response.status,
                              response.body.c_str());
}

bool zrtAcmeClientRollover(zacmeclient* client, cstr newKeyPem, cstr storeRoot) {
  return zacmeClientRollover(client, newKeyPem, storeRoot);
}

bool zrtAcmeClientDeactivate(zacmeclient* client) { return zacmeClientDeactivate(client); }

bool zrtAcmeClientRevoke(zacmeclient* client, cstr certificatePem, int reason) {
  return zacmeClientRevoke(client, certificatePem, reason);
}
