/* /relay asks another service over HTTPS, showing it a token that is signed with the secret in the
 * environment variable API_SECRET, and passes the answer on. The call blocks, so it runs in a pool
 * of threads and not on the network worker. */
#include <zacme.h>
#include <zjwt.h>

#include "../site/web.h"

static ztaskpool* pool;
static zstrview upstream; /* from cvn.json */
static char* secret;

static void printError(void) {
  for (const zerror* error = zrtGetError(); error; error = zrtErrorCause(error)) {
    printf("%s %s\n", zrtErrorMessage(error), zrtErrorData(error));
  }
}

static bool ask(zacmehttpresponse* answer) {
  zvalue* claims = zrtValueObject();
  zrtValueObjectSetNew(claims, TEXT("sub"), zrtValueString(TEXT("corvane")));
  char* token = zjwtHs256(claims, secret, 60);
  char* bearer = token ? zrtFormat("Bearer %s", token) : NULL;
  zacmehttp http = {0}; /* trusts the system's roots */
  bool answered = bearer && zacmeHttpInit(&http, NULL, NULL, 0) &&
                  zacmeHttpExchangeV(&http, "GET", upstream.Data, NULL, (zstrview){0},
                                     &(zacmehttpheader){"Authorization", bearer}, 1, answer);
  if (!answered) printError();
  zacmeHttpUnit(&http);
  zrtFree(bearer);
  zrtFree(token);
  zrtValueRelease(claims);
  return answered;
}

static ztaskoutcome relay(zcancel* cancel, ptr client, ztaskvalue* result) {
  zacmehttpresponse answer = {0};
  int status = ask(&answer) ? answer.iStatus : 502;
  reply(client, status, answer.sContentType, (zstrview){answer.sBody, answer.iBodySize});
  letGo(client);
  zacmeHttpResponseUnit(&answer);
  return ZTASK_SUCCESS;
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (!pathIs(request, "/relay")) return CVN_FALLBACK;
  if (request->head->MethodCode != ZHTTP_METHOD_GET) return refuse(request, 405, "use GET");
  CVN_HttpReq* client = keepClient(request);
  if (!client) return refuse(request, 503, "out of memory");
  zfuture* task = zrtTaskSubmit(pool, relay, client, NULL);
  if (!task) refuse(client, 503, "too busy"), letGo(client);
  zrtFutureDestroy(task);
  return CVN_TAKEOVER;
}

void ServiceInit(CVN_HostInfo* host) {
  zrtValueGetString(zrtValueObjectGet(host->Server->Custom, TEXT("upstream")), &upstream);
  secret = zrtEnvGet("API_SECRET");
  if (!secret) puts("set API_SECRET");
  pool = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 4});
}

/* Waits for the calls that are under way. */
void ServiceUnit(CVN_HostInfo* host) {
  zrtTaskPoolDestroy(pool);
  zrtFree(secret);
}
