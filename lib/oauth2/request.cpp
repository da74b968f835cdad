/*
 * Sends single requests through the transport that the configuration names and turns their
 * failures into this library's errors. Both public calls are GETs that end in request():
 * zoauth2GetUserInfo adds the bearer header and parses what zoauth2HttpGet returns. The caller
 * owns the results.
 */
#include "oauth2/request.h"

#include "common/json.h"
#include "oauth2/errors.h"
#include "zrt/core/concat.h"
#include "zrt/json.h"

namespace zrt::oauth2 {

bool request(const zoauth2config& config, cstr url, cstr form, cstr authorization, Answer& answer) {
  if (!config.Http) return kErrors.fail(ZOAUTH2_ERROR_NETWORK, "no transport configured");
  // Keeps an error from before the call from being taken for the cause of this failure.
  FreshError ofTransport;  // A script's own may fail without setting one.
  str body = nullptr;
  bool answered = config.Http(form ? "POST" : "GET", url, form, authorization, &body,
                              &answer.status, config.HttpContext);
  // Taken over before the result is looked at, so that a body left by a failed transport is freed
  // too.
  answer.body.reset(body);
  return answered || kErrors.wrapAs(ZOAUTH2_ERROR_NETWORK, "transport failed");
}

}  // namespace zrt::oauth2

using namespace zrt;
using namespace zrt::oauth2;

str zoauth2HttpGet(zoauth2client* client, cstr url, cstr authorization, int* status) {
  if (!client || !url || !status)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2HttpGet: null argument");
  *status = 0;
  Answer answer;
  // A failed transport leaves *status at 0; an error status from the server is stored before the
  // call fails.
  if (!request(client->Config, url, nullptr, authorization, answer)) return nullptr;
  *status = answer.status;
  if (!answer.succeeded())
    return kErrors.fail(ZOAUTH2_ERROR_TOKEN_ENDPOINT, "HTTP GET returned error status");
  if (answer.text().empty())
    return kErrors.fail(ZOAUTH2_ERROR_TOKEN_RESPONSE, "empty response body");
  return answer.body.release();
}

zvalue* zoauth2GetUserInfo(zoauth2client* client, cstr accessToken) {
  if (!client || !accessToken)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2GetUserInfo: null argument");
  if (!client->Config.UserInfoUrl) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2GetUserInfo: no userinfo url configured");
  }
  Owned<char> bearer = concat({"Bearer ", accessToken});
  if (!bearer) return kErrors.wrapAs(ZOAUTH2_ERROR_ARGUMENT, "bearer header alloc failed");
  // zoauth2HttpGet demands a place for the status, but has already refused any outside 200 to 299.
  int status;
  Owned<char> body(zoauth2HttpGet(client, client->Config.UserInfoUrl, bearer.get(), &status));
  if (!body) return nullptr;
  common::ValuePtr user(zrtJsonParse(strView(body.get())));
  if (!user) return kErrors.wrapAs(ZOAUTH2_ERROR_TOKEN_RESPONSE, "userinfo JSON parse failed");
  // "[]" parses but is refused here, so callers can rely on an object.
  if (!zrtValueIs(user.get(), ZVALUE_OBJECT)) {
    return kErrors.fail(ZOAUTH2_ERROR_TOKEN_RESPONSE, "user info must be a JSON object");
  }
  return user.release();
}
