/* Files for members only: whoever knows the password in the environment variable SITE_PASSWORD gets
 * a cookie, and with it what is in www/members. */
#include "../site/web.h"

static char* password;
static char* session; /* a site with accounts has one for each login, in its database */

void ServiceInit(CVN_HostInfo* host) {
  password = zrtEnvGet("SITE_PASSWORD");
  session = zrtSecureString(32);
  if (TEXT(password).Size == 0) puts("set SITE_PASSWORD");
}

void ServiceUnit(CVN_HostInfo* host) {
  zrtFree(password);
  zrtFree(session);
}

static CVN_RequestResult logIn(CVN_HttpReq* request) {
  zstrbuf form = {0};
  char* given = readBody(request, &form) ? fieldOf(zrtStrBufView(&form), "password") : NULL;
  bool right = secretIs(TEXT(given), password);
  zrtFree(given);
  zrtStrBufFree(&form);
  if (!right) return refuse(request, 403, "That is not the password.");
  char cookie[100]; /* which no script in a page can read, and no other site can use */
  snprintf(cookie, sizeof cookie, "session=%s; Path=/; HttpOnly; SameSite=Lax%s", session,
           request->tls ? "; Secure" : "");
  return redirect(request, "/members/", "Set-Cookie", cookie);
}

static bool isMember(CVN_HttpReq* request) {
  return secretIs(cookieOf(request, "session"), session);
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (pathIs(request, "/login")) return logIn(request);
  if (pathIsIn(request, "/members") && !isMember(request)) return redirect(request, "/");
  return CVN_FALLBACK; /* to the files in www */
}
