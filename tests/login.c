/* The script of login_test.py: a site that logs its users in through OpenID Connect. The test
 * defines PROVIDER and its certificate, CA_PEM. */
#include <cvnbase.h>
#include <stdio.h>
#include <string.h>
#include <zjwt.h>
#include <zoauth2.h>

#if !CVN_USE_ZJWT || !CVN_USE_ZOAUTH2
#error
#endif

static zoauth2client client;
static zoauth2httpzrt http;
static char answer[1000];

void ServiceInit(CVN_HostInfo* host) {
  zoauth2config config;
  zoauth2ConfigInit(&config);
  config.AuthorizeUrl = PROVIDER "/authorize?realm=staff";
  config.TokenUrl = PROVIDER "/token";
  config.UserInfoUrl = PROVIDER "/user";
  config.JwksUrl = PROVIDER "/keys";
  config.Issuer = PROVIDER;
  config.ClientId = "our site";
  config.ClientSecret = "p:ss+word";
  config.RedirectUri = "http://site/back";
  config.Scope = "openid email";
  config.UseNonce = true;
  config.AuthStyle = ZOAUTH2_AUTH_BASIC;
  config.Http = zoauth2HttpZrt;
  config.HttpContext = &http;
  zoauth2UseCustom(&client, &config);
  zoauth2HttpZrtInit(&http, NULL, CA_PEM, 60 * ZRT_TIME_SECOND);
}

void ServiceUnit(CVN_HostInfo* host) {
  zoauth2ClientUnit(&client);
  zoauth2HttpZrtUnit(&http);
}

static bool take(str text) {
  if (text) snprintf(answer, sizeof answer, "%s", text);
  zrtFree(text);
  return text != NULL;
}

static bool checkIdToken(cstr token) {
  int status;
  char nonce[64];
  zjwtcheck check = {client.Config.Issuer, client.Config.ClientId};
  str document = zoauth2HttpGet(&client, client.Config.JwksUrl, NULL, &status);
  zjwtjwks* keys = zjwtJwksParse(document);
  zvalue* claims = keys ? zjwtVerifyJwks(token, keys, &check) : NULL;
  bool good =
      zjwtClaimString(claims, "nonce", nonce, sizeof nonce) && zoauth2NonceConsume(&client, nonce);
  zrtValueRelease(claims);
  zjwtJwksFree(keys);
  zrtFree(document);
  return good;
}

static bool finishLogin(cstr code, cstr state) {
  zoauth2token *first = zoauth2CompleteLogin(&client, code, state), *second = NULL;
  if (first && checkIdToken(first->IdToken)) second = zoauth2Refresh(&client, first->RefreshToken);
  zvalue* user = second ? zoauth2GetUserInfo(&client, second->AccessToken) : NULL;
  bool known = zjwtClaimString(user, "email", answer, sizeof answer);
  zrtValueRelease(user);
  zoauth2TokenFree(first);
  zoauth2TokenFree(second);
  return known;
}

/* With a transport of its own, which trusts the system's roots. */
static bool get(cstr url, int timeoutMs, cstr authorization) {
  zoauth2httpzrt* other = zoauth2HttpZrtCreate(NULL, NULL, timeoutMs * ZRT_TIME_MILLISECOND);
  str body;
  int status;
  bool answered = zoauth2HttpZrt("GET", url, NULL, authorization, &body, &status, other);
  zoauth2HttpZrtDestroy(other);
  return answered && take(body);
}

static bool serve(cstr target) {
  char code[64], state[64], url[200];
  int timeoutMs;
  if (sscanf(target, "/back?code=%63[^&]&state=%63s", code, state) == 2) {
    return finishLogin(code, state);
  }
  if (sscanf(target, "/get/%d/%199s", &timeoutMs, url) == 2) return get(url, timeoutMs, "");
  if (sscanf(target, "/inject/%199s", url) == 1) return get(url, 0, "Bearer a\r\nX: b");
  return take(zoauth2BeginLogin(&client));
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  char target[256], head[64];
  snprintf(target, sizeof target, "%.*s", (int)request->head->Target.Size,
           request->head->Target.Data);
  if (!serve(target)) strcpy(answer, zrtErrorMessage(zrtGetError()));
  int size = sprintf(head, "HTTP/1.1 200 OK\r\nContent-Length: %zu\r\n\r\n", strlen(answer));
  zrtNetStreamSend(request->tcp, head, size);
  zrtNetStreamSend(request->tcp, answer, strlen(answer));
  return CVN_OK;
}
