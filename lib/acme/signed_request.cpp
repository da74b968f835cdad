#include "acme/signed_request.h"

#include "acme/jose.h"

namespace zrt::acme {
namespace {

constexpr int kNonceRetries = 3;

bool fetchNonce(zacmeclient& client) {
  *client.sNonce = 0;
  Response response;
  Request request{.method = "GET", .url = client.sNewNonce, .cancel = client.pCancel};
  if (!exchange(client.Http, request, response)) return false;
  keep(client.sNonce, response.field("Replay-Nonce"));
  return *client.sNonce ||
         flow::kNonce.fail(ZERR_PROTOCOL, "acme flow new-nonce response missing Replay-Nonce");
}

}  // namespace

bool postOnce(zacmeclient& client, std::string_view url, std::string_view payload,
              Response& response) {
  if (zrtCancelRequested(client.pCancel)) {
    return flow::kProtocol.fail(ZERR_CANCELLED, "acme flow cancelled");
  }
  if (!*client.sNonce && !fetchNonce(client)) return false;
  StringBuilder jws;
  if (!appendJws(jws, client.AccountKey, {client.sNonce, url, client.sKid}, payload)) return false;
  *client.sNonce = 0;
  Request request{"POST", url, {}, "application/jose+json", jws.view(), client.pCancel};
  if (!exchange(client.Http, request, response)) return false;
  keep(client.sNonce, response.field("Replay-Nonce"));
  return true;
}

bool post(zacmeclient& client, std::string_view url, std::string_view payload, Response& response) {
  for (int retries = 0; postOnce(client, url, payload, response); retries++) {
    if (!hasProblem(response, "badNonce") || retries == kNonceRetries || !fetchNonce(client)) {
      return true;
    }
  }
  return false;
}

bool hasProblem(const Response& response, std::string_view type) {
  return response.status == 400 && response.body.view().find(type) != type.npos;
}

}  // namespace zrt::acme
