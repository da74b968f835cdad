/*
 * Asks a token endpoint and turns its JSON answer into a zoauth2token. A caller fills a Form, adds
 * the credentials with addCredentials and passes it to requestToken, which sends it and has the
 * answer read. The AuthStyle decides in both functions where the credentials go, so they must see
 * the same configuration. The resulting token is the caller's, for zoauth2TokenFree.
 */
#include "oauth2/token.h"

#include <cstring>

#include "common/json.h"
#include "common/secret.h"
#include "oauth2/client.h"
#include "oauth2/errors.h"
#include "oauth2/request.h"
#include "zrt/codec.h"
#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"
#include "zrt/crypto/secret.h"
#include "zrt/json.h"

namespace zrt::oauth2 {
namespace {

using common::Json;

int64 secondsNow() { return zrtNow() / ZRT_TIME_SECOND; }

// RFC 6749, 2.3.1: unlike elsewhere, both halves are percent-encoded first.
Owned<char> basicAuthorization(const zoauth2config& config) {
  Owned<char> id(zoauth2UrlEncode(config.ClientId));
  // A client without a secret sends an empty second half. For "a b" and "c:d" the pair is
  // "a%20b:c%3Ad".
  Owned<char> secret(zoauth2UrlEncode(config.ClientSecret ? config.ClientSecret : ""));
  Owned<char> pair = id && secret ? concat({id.get(), ":", secret.get()}) : nullptr;
  if (!pair) return nullptr;
  Owned<char> encoded(zrtBase64EncodeNew(pair.get(), std::strlen(pair.get()), nullptr));
  return encoded ? concat({"Basic ", encoded.get()}) : nullptr;
}

// False only if the copy fails. A member that is missing or no text leaves the field null and
// counts as success.
bool copyText(Json answer, cstr name, str& field) {
  std::string_view text = answer[name].text();
  return !text.data() || (field = concat({text}).release());
}

// Without "expires_in" ExpiresIn stays 0, which zoauth2TokenExpiring reads as no known end. The
// text "9" is an error, not nine seconds.
bool readLifetime(Json answer, zoauth2token& token) {
  if (Json lifetime = answer["expires_in"]) {
    auto seconds = lifetime.integer();
    if (!seconds)
      return kErrors.fail(ZOAUTH2_ERROR_TOKEN_RESPONSE, "expires_in must be an integer");
    token.ExpiresIn = *seconds;
  }
  token.ObtainedAt = secondsNow();
  // A huge lifetime would wrap to a time long past, so the sum stops at INT64_MAX.
  if (__builtin_add_overflow(token.ObtainedAt, token.ExpiresIn, &token.ExpiresAt)) {
    token.ExpiresAt = INT64_MAX;
  }
  return true;
}

zoauth2token* makeToken(Json answer) {
  // The fields start as null, so the handle can free a token that is only half filled when a later
  // step fails.
  Handle<zoauth2token, zoauth2TokenFree> token(new (onHeap()) zoauth2token{});
  if (!token || !copyText(answer, "access_token", token->AccessToken) ||
      !copyText(answer, "refresh_token", token->RefreshToken) ||
      !copyText(answer, "id_token", token->IdToken) ||
      !copyText(answer, "token_type", token->TokenType) ||
      !copyText(answer, "scope", token->Scope) || !readLifetime(answer, *token)) {
    return nullptr;
  }
  if (!token->AccessToken)
    return kErrors.fail(ZOAUTH2_ERROR_TOKEN_RESPONSE, "no access_token in response");
  // Providers differ in case: "Bearer" becomes "bearer", so callers can compare it directly.
  for (char* c = token->TokenType; c && *c; ++c) *c = ascii::toLower(*c);
  return token.release();
}

// A refusal may come with any status: RFC 6749 says 400, and GitHub answers 200.
zoauth2token* readToken(const Answer& answer) {
  if (answer.succeeded() && answer.text().empty()) {
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "empty token response");
  }
  // A parse failure isn't reported yet: a 500 with an HTML page should fail for its status, and a
  // 400 may hold a JSON refusal.
  common::ValuePtr json(zrtJsonParse(strView(answer.text())));
  if (Json error = Json(json.get())["error"]; error.is(ZVALUE_STRING)) {
    // Sets the provider's word, such as "invalid_grant", as an error of its own, which the next
    // line wraps as the cause.
    kErrors.fail(ZOAUTH2_ERROR_TOKEN_DENIED, error.text().data());
    return kErrors.wrapAs(ZOAUTH2_ERROR_TOKEN_DENIED, "provider returned error");
  }
  if (!answer.succeeded()) {
    return kErrors.fail(ZOAUTH2_ERROR_TOKEN_ENDPOINT, "token endpoint returned HTTP error status");
  }
  if (!json) return kErrors.wrapAs(ZOAUTH2_ERROR_TOKEN_RESPONSE, "JSON parse failed");
  return makeToken(Json(json.get()));
}

}  // namespace

void addCredentials(Form& form, const zoauth2config& config) {
  if (config.AuthStyle == ZOAUTH2_AUTH_BASIC) return;
  Dialect dialect = dialectOf(config);
  form.add(dialect.idName, config.ClientId);
  form.add(dialect.secretName, config.ClientSecret);
}

zoauth2token* requestToken(const zoauth2config& config, cstr url, const Form& form) {
  Owned<char> authorization;
  // With any other style the field stays null, and the transport gets no Authorization.
  if (config.AuthStyle == ZOAUTH2_AUTH_BASIC && !(authorization = basicAuthorization(config))) {
    return nullptr;
  }
  Answer answer;
  return request(config, url, form.text(), authorization.get(), answer) ? readToken(answer)
                                                                        : nullptr;
}

}  // namespace zrt::oauth2

using namespace zrt;
using namespace zrt::oauth2;

zoauth2token* zoauth2Refresh(zoauth2client* client, cstr refreshToken) {
  if (!client || !refreshToken)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2Refresh: null argument");
  const zoauth2config& config = client->Config;
  if (!config.TokenUrl)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "zoauth2Refresh: not configured");
  if (!config.ClientId)
    return kErrors.fail(ZOAUTH2_ERROR_ARGUMENT, "refresh request: not configured");
  Form form;
  form.add("grant_type", "refresh_token");
  form.add("refresh_token", refreshToken);
  addCredentials(form, config);
  // Checked once after all the additions; a form that couldn't be built has no text.
  if (!form.text()) return kErrors.wrapAs(ZOAUTH2_ERROR_ARGUMENT, "refresh request build failed");
  return requestToken(config, dialectOf(config).refreshUrl, form);
}

bool zoauth2TokenExpiring(const zoauth2token* token, int leeway) {
  // A null token counts as expiring. One obtained at 1000 for 3600 seconds ends at 4600, so with a
  // leeway of 60 this is true from 4540 on.
  return !token || (token->ExpiresIn != 0 && token->ExpiresAt <= secondsNow() + leeway);
}

void zoauth2TokenFree(zoauth2token* token) {
  if (!token) return;
  for (str text :
       {token->AccessToken, token->RefreshToken, token->IdToken, token->TokenType, token->Scope}) {
    common::freeSecretText(text);
  }
  // Only after the loop, which still needs the pointers that this clears.
  crypto::wipe(*token);
  zrtFree(token);
}
