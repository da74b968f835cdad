/*
 * Sends requests for an ACME client and keeps its nonces in step. `get()` and `post()` repeat a
 * single attempt through `insist()`; each attempt checks for cancellation and the deadline, then
 * stores the nonce that came with the response. A POST uses that nonce up and fetches one first if
 * there is none.
 */
#include "acme/signed_request.h"

#include "acme/jose.h"
#include "acme/waiting.h"

namespace zrt::acme {
namespace {

constexpr int kRetries = 3;
constexpr uint32 kRetryPauseMs = 500;  // Times the number of the retry.

// Asks up to four times, with pauses of 500, 1000 and 1500 ms after server errors. A bad nonce
// needs no pause, as the refusal can bring a fresh one. The last response counts as a success here
// whatever its status, so callers must look at that themselves.
bool insist(const zacmeclient& client, const Response& response, auto ask) {
  for (int retry = 1; ask(); retry++) {
    bool inTrouble = response.status >= 500;
    if (retry > kRetries || !(inTrouble || hasProblem(response, "badNonce"))) return true;
    if (inTrouble) pause(client, retry * kRetryPauseMs);
  }
  return false;
}

bool hasTimeLeft(const zacmeclient& client) {
  if (zrtCancelRequested(client.pCancel)) {
    return flow::kProtocol.fail(ZERR_CANCELLED, "acme flow cancelled");
  }
  return !zrtDeadlineExpired(deadlineOf(client)) ||
         flow::kProtocol.fail(ZERR_TIMEOUT, "acme flow issue budget exhausted");
}

bool send(zacmeclient& client, Request request, Response& response) {
  request.cancel = client.pCancel;
  request.deadline = deadlineOf(client);
  if (!hasTimeLeft(client) || !exchange(client.Http, request, response)) return false;
  // If the header is missing or too long, the slot stays as it was, which after a POST means
  // empty.
  keep(client.sNonce, response.field("Replay-Nonce"));
  return true;
}

bool postOnce(zacmeclient& client, std::string_view url, std::string_view payload,
              Response& response) {
  if (!*client.sNonce && !get(client, client.sNewNonce, response)) return false;
  if (!*client.sNonce) {
    return flow::kNonce.fail(ZERR_PROTOCOL, "acme flow new-nonce response missing Replay-Nonce");
  }
  StringBuilder jws;
  if (!appendJws(jws, client.AccountKey, {client.sNonce, url, client.sKid}, payload)) return false;
  *client.sNonce = 0;
  // The nonce has been wiped by now, so even a request that fails on its way never leaves it to be
  // used again.
  return send(client, {"POST", url, {}, "application/jose+json", jws.view()}, response);
}

}  // namespace

bool get(zacmeclient& client, std::string_view url, Response& response) {
  return insist(client, response, [&] { return send(client, {"GET", url}, response); });
}

bool post(zacmeclient& client, std::string_view url, std::string_view payload, Response& response) {
  // Every retry goes through `postOnce()` and is signed anew, since a repeated text would carry
  // the spent nonce.
  return insist(client, response, [&] { return postOnce(client, url, payload, response); });
}

void quote(const Response& refusal) {
  JsonDocument problem(refusal.body.view());
  std::string_view words = problem["detail"].text();
  if (words.empty()) words = refusal.body.view().substr(0, 300);  // Perhaps a proxy's page.
  flow::kProtocol.fail(ZERR_PROTOCOL, "status=%u %.*s", refusal.status, int(words.size()),
                       words.data());
}

bool hasProblem(const Response& response, std::string_view type) {
  // Searches the raw body instead of parsing it, so a type matches with any prefix before it.
  return response.status == 400 && response.body.view().find(type) != type.npos;
}

}  // namespace zrt::acme
