/* /relay asks another service over HTTPS, showing it a token that is signed with the secret in the
 * environment variable API_SECRET, and passes the answer on. A periodic job checks that the service
 * works. These calls block, so they run in a pool of threads and not on the network workers. */
#include <string.h>
#include <zacme.h>
#include <zjwt.h>

#include "../site/web.h"

static ztaskpool* pool;
static zstrview upstream; /* from cvn.json */
static char* secret;
static int64 period = 60000; /* milliseconds */

static void printError(void) {
  for (const zerror* error = zrtGetError(); error; error = zrtErrorCause(error)) {
    int32 code = zrtErrorSystemCode(error); /* below 0 it is one of getaddrinfo's */
    printf("%s %s %s\n", zrtErrorMessage(error), zrtErrorData(error),
           code > 0 ? strerror(code) : "");
  }
}

static bool ask(zacmehttpresponse* answer) {
  zvalue* claims = zrtValueObject();
  zrtValueObjectSetNew(claims, TEXT("sub"), zrtValueString(TEXT("corvane")));
  char* token = zjwtHs256(claims, secret, 60);
  char* bearer = token ? zrtFormat("Bearer %s", token) : NULL;
  zacmehttp http = {0}; /* trusts the system's roots, and makes three tries of 10 seconds */
  bool answered = bearer && zacmeHttpInit(&http, NULL, NULL, 10000000) &&
                  zacmeHttpExchangeV(&http, "GET", upstream.Data, NULL, (zstrview){0},
                                     &(zacmehttpheader){"Authorization", bearer}, 1, answer);
  if (!answered) printError();
  zacmeHttpUnit(&http);
  zrtFree(bearer);
  zrtFree(token);
  zrtValueRelease(claims);
  return answered;
}

static CVN_RequestResult relay(CVN_HttpReq* request) {
  zacmehttpresponse answer = {0};
  int status = ask(&answer) ? answer.iStatus : 502;
  reply(request, status, answer.sContentType, (zstrview){answer.sBody, answer.iBodySize});
  zacmeHttpResponseUnit(&answer);
  return CVN_OK;
}

/* After a reload only the new version's timers go on, while a thread would work beside the new one
 * for as long as the old version has clients. */
static void checkLater(CVN_HostInfo* host);

static ztaskoutcome check(zcancel* cancel, ptr host, ztaskvalue* result) {
  zacmehttpresponse answer = {0};
  if (ask(&answer) && answer.iStatus >= 400) {
    printf("%s answers %d\n", upstream.Data, answer.iStatus);
  }
  zacmeHttpResponseUnit(&answer);
  checkLater(host);
  return ZTASK_SUCCESS;
}

static void startCheck(ptr host) {
  zfuture* task = zrtTaskSubmit(pool, check, host, NULL);
  if (!task) checkLater(host);
  zrtFutureDestroy(task);
}

static void checkLater(CVN_HostInfo* host) { cvnTimerAfter(host, period, startCheck, host); }

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (!pathIs(request, "/relay")) return CVN_FALLBACK;
  if (request->head->MethodCode != ZHTTP_METHOD_GET) return refuse(request, 405, "use GET");
  return answerLater(request, pool, relay);
}

void ServiceInit(CVN_HostInfo* host) {
  zrtValueGetString(zrtValueObjectGet(host->Server->Custom, TEXT("upstream")), &upstream);
  zrtValueGetInt(zrtValueObjectGet(host->Server->Custom, TEXT("check_every")), &period);
  secret = zrtEnvGet("API_SECRET");
  if (!secret) cvnInitFail(host, "set API_SECRET");
  pool = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 4, .QueueLimit = 50});
  checkLater(host);
}

/* Waits for the calls that are under way. */
void ServiceUnit(CVN_HostInfo* host) {
  zrtTaskPoolDestroy(pool);
  zrtFree(secret);
}
