/* An OAuth 2.0 client (RFC 6749) for the authorisation-code flow, with PKCE (RFC 7636) and the
 * nonce of OpenID Connect:
 *
 *   zoauth2httpzrt* http = zoauth2HttpZrtCreate(NULL, NULL, 0);     once for the whole script
 *
 *   zoauth2client client = {0};
 *   zoauth2UseGithub(&client, id, secret, redirect);
 *   client.Config.Http = zoauth2HttpZrt;
 *   client.Config.HttpContext = http;
 *   str url = zoauth2BeginLogin(&client);            ... send the browser there; when it is back:
 *   zoauth2token* token = zoauth2CompleteLogin(&client, code, state);
 *
 * A client holds one login and serves one thread at a time. Requests block the calling thread. An
 * ID token is handed over unverified: check it with zjwt.h, and its nonce with zoauth2NonceConsume.
 *
 * Texts that come back are freed with zrtFree. A failure sets an error of kind STATE in the domain
 * "zrt.oauth2", or the allocator's. */
#ifndef ZOAUTH2_H
#define ZOAUTH2_H

#include "zrt/error.h"
#include "zrt/net_engine.h"
#include "zrt/net_resolver.h"
#include "zrt/tls_verify.h"
#include "zrt/value.h"

#define ZOAUTH2_VERSION_MAJOR 1
#define ZOAUTH2_VERSION_MINOR 0
#define ZOAUTH2_VERSION_PATCH 0

enum {
  ZOAUTH2_ERROR_ARGUMENT = 1,
  ZOAUTH2_ERROR_STATE_MISMATCH = 2,
  ZOAUTH2_ERROR_TOKEN_ENDPOINT = 3, /* a status other than 2xx */
  ZOAUTH2_ERROR_TOKEN_RESPONSE = 4, /* an answer that can't be used */
  /* An answer with an "error". That is the cause's message: "invalid_grant" if the user has to log
   * in again, "invalid_client" if the id or the secret is wrong. */
  ZOAUTH2_ERROR_TOKEN_DENIED = 5,
  ZOAUTH2_ERROR_REFRESH = 6, /* reserved */
  ZOAUTH2_ERROR_NETWORK = 7,
  ZOAUTH2_ERROR_NONCE_MISMATCH = 8
};

/* The current error's code if it is this library's, else 0. Success leaves an older error. */
ZRT_API int zoauth2LastError(void);

/* ---- The client ---- */

/* Where the client's id and secret travel. */
enum {
  ZOAUTH2_AUTH_AUTO = 0, /* as BODY */
  ZOAUTH2_AUTH_BODY = 1,
  ZOAUTH2_AUTH_BASIC = 2
};

/* Makes one request: a "POST" with a form as `sBody`, or a "GET" with NULL. `sAuthorization` may be
 * NULL. Any answer is success, and its body a text from zrtMalloc, which the library frees. */
typedef bool (*zoauth2httpproc)(cstr sMethod, cstr sUrl, cstr sBody, cstr sAuthorization,
                                str* pResponse, int* pStatus, ptr pContext);

/* The texts are borrowed for as long as the client is used. */
typedef struct zoauth2config {
  cstr AuthorizeUrl;
  cstr TokenUrl;
  cstr UserInfoUrl; /* optional */
  cstr JwksUrl;     /* optional, and only kept for the application */
  /* Likewise: what an ID token's "iss" must be. Microsoft's shared tenants ("common" and its like)
   * are the exception: there "iss" is "https://login.microsoftonline.com/TID/v2.0" with the token's
   * own "tid" for TID, which must be of a tenant that may log in. */
  cstr Issuer;
  cstr ClientId;
  cstr ClientSecret; /* NULL for a public client */
  cstr RedirectUri;
  cstr Scope; /* optional; names with spaces between them */
  bool UsePkce;
  bool UseNonce;
  int AuthStyle;
  zoauth2httpproc Http;
  ptr HttpContext;
} zoauth2config;

/* Must be zeroed before its first use. */
typedef struct zoauth2client {
  zoauth2config Config;
  /* The login under way. */
  char sState[128];
  char sVerifier[128];
  char sChallenge[128];
  char sNonce[128];
  /* What a preset has allocated. */
  str pOwnedAuthUrl;
  str pOwnedTokenUrl;
  str pOwnedIssuerUrl;
} zoauth2client;

/* UsePkce, and nothing else set. */
ZRT_API void zoauth2ConfigInit(zoauth2config* pConfig);

/* Each resets the client, so a preset's transport is set afterwards. */
ZRT_API void zoauth2UseCustom(zoauth2client* pClient, const zoauth2config* pConfig);
ZRT_API void zoauth2UseGithub(zoauth2client* pClient, cstr sId, cstr sSecret, cstr sRedirectUri);
ZRT_API void zoauth2UseGoogle(zoauth2client* pClient, cstr sId, cstr sSecret, cstr sRedirectUri);
/* Whichever way a client came by WeChat's TokenUrl, it speaks of "appid" and "secret" as that
 * service does, and refreshes at its separate endpoint. */
ZRT_API void zoauth2UseWechat(zoauth2client* pClient, cstr sId, cstr sSecret, cstr sRedirectUri);
/* `sTenant` has up to 256 bytes; NULL is "common". A failure leaves the client without endpoints.
 */
ZRT_API void zoauth2UseMicrosoft(zoauth2client* pClient, cstr sId, cstr sSecret, cstr sRedirectUri,
                                 cstr sTenant);
/* Wipes the login, frees what a preset allocated, and leaves the client zeroed. */
ZRT_API void zoauth2ClientUnit(zoauth2client* pClient);

/* ---- Logging in ---- */

typedef struct zoauth2token {
  str AccessToken; /* the only text that is never NULL */
  str RefreshToken;
  str IdToken;
  str TokenType;   /* in lower case */
  int64 ExpiresIn; /* seconds; 0 if the provider didn't say */
  str Scope;
  int64 ObtainedAt; /* seconds since 1970 */
  int64 ExpiresAt;
} zoauth2token;

/* The address to send the browser to. An earlier login that wasn't completed is forgotten. */
ZRT_API str zoauth2BeginLogin(zoauth2client* pClient);
/* Takes the code and state that the browser brought back. A wrong state leaves the login open; the
 * right one ends it, even if the exchange then fails. */
ZRT_API ZRT_NODISCARD zoauth2token* zoauth2CompleteLogin(zoauth2client* pClient, cstr sCode,
                                                         cstr sState);
/* Accepts the login's nonce, once. */
ZRT_API ZRT_NODISCARD bool zoauth2NonceConsume(zoauth2client* pClient, cstr sNonce);

/* A new token. If that has no RefreshToken, the old one stays good. */
ZRT_API zoauth2token* zoauth2Refresh(zoauth2client* pClient, cstr sRefreshToken);
/* Whether at most so many seconds are left. True for NULL, and false for an unknown lifetime. */
ZRT_API bool zoauth2TokenExpiring(const zoauth2token* pToken, int iLeewaySeconds);
/* Wipes it as well. NULL is ignored. */
ZRT_API void zoauth2TokenFree(zoauth2token* pToken);

/* The JSON object at UserInfoUrl, for zrtValueRelease. */
ZRT_API zvalue* zoauth2GetUserInfo(zoauth2client* pClient, cstr sAccessToken);
/* The body of a 2xx answer, which must not be empty. `sAuthorization` may be NULL. `*pStatus` is 0
 * if no answer came. */
ZRT_API str zoauth2HttpGet(zoauth2client* pClient, cstr sUrl, cstr sAuthorization, int* pStatus);

/* ---- Pieces, for a flow of one's own ---- */

/* 32 random characters and a terminator. */
ZRT_API bool zoauth2StateGenerate(char* sState, size_t iCapacity);
/* A verifier and its S256 challenge, of 43 characters each. Both capacities are at least 64. */
ZRT_API bool zoauth2PkceGenerate(char* sVerifier, size_t iVerifierCapacity, char* sChallenge,
                                 size_t iChallengeCapacity);
/* Percent-encodes all but the unreserved characters of RFC 3986. NULL gives NULL. */
ZRT_API str zoauth2UrlEncode(cstr sText);

/* ---- The built-in transport ----
 *
 * HTTP/1.1 over TCP or TLS, with a connection for each request and no second try. A body may have
 * up to 1 MiB. Threads may share a transport, but for the workers of its engine. It has threads of
 * its own, so make one for the whole script and not one for each login. */

typedef struct zoauth2httpzrt {
  znetengine* pEngine;
  bool bEngineOwned;
  znetresolver* pResolver;
  ztlsverifier* pVerifier;
  uint64 uTimeoutUs;
} zoauth2httpzrt;

/* Without `pEngine` it runs an engine of its own, and without `sCaPem` it trusts the system's
 * roots. The timeout holds for each step of a request; 0 is 15 seconds. */
ZRT_API bool zoauth2HttpZrtInit(zoauth2httpzrt* pHttp, znetengine* pEngine, cstr sCaPem,
                                uint64 uTimeoutUs);
ZRT_API zoauth2httpzrt* zoauth2HttpZrtCreate(znetengine* pEngine, cstr sCaPem, uint64 uTimeoutUs);
/* Both take NULL, and a zeroed record. */
ZRT_API void zoauth2HttpZrtUnit(zoauth2httpzrt* pHttp);
ZRT_API void zoauth2HttpZrtDestroy(zoauth2httpzrt* pHttp);

/* A zoauth2httpproc whose context is such a record. */
ZRT_API bool zoauth2HttpZrt(cstr sMethod, cstr sUrl, cstr sBody, cstr sAuthorization,
                            str* pResponse, int* pStatus, ptr pContext);

#endif
