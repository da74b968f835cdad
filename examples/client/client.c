/* /relay asks another service over HTTPS, showing it a token that is signed with the secret in the
 * environment variable API_SECRET, and passes the answer on. The call blocks, so it runs in a pool
 * of threads and not on the network worker. */
#include <zacme.h>
#include <zjwt.h>

#include "../site/web.h"

static ztaskpool* pool;
static zstrview upstream; /* from cvn.json */
static char* secret;

static bool ask(zacmehttpresponse* answer) {
  zvalue* claims = zrtValueObject();
  zrtValueObjectSetNew(claims, TEXT("sub"), zrtValueString(TEXT("corvane")));
  char* token = zjwtHs256(claims, secret, 60);
  char* bearer = token ? zrtFormat("Bearer %s", token) : NULL;
  zacmehttp http = {0}; /* trusts the system's roots */
  bool answered = bearer && zacmeHttpInit(&http, NULL, NULL, 0) &&
                  zacmeHttpExchangeV(&http, "GET", upstream.Data, NULL, (zstrview){0},
                                     &(zacmehttpheader){"Authorization", bearer}, 1, answer);
  if (!answered) puts(zrtErrorMessage(zrtGetError()));
  zacmeHttpUnit(&http);
  zrtFree(bearer);
  zrtFree(token);
  zrtValueRelease(claims);
  return answered;
}

/* Any thread may send on a TCP stream. */
static ztaskoutcome relay(zcancel* cancel, ptr stream, ztaskvalue* result) {
  zacmehttpresponse answer = {0};
  int status = ask(&answer) ? answer.iStatus : 502;
  char head[128];
  snprintf(head, sizeof head, "HTTP/1.1 %d %s\r\nContent-Length: %zu\r\nConnection: close\r\n\r\n",
           status, status < 400 ? "OK" : "Failed", answer.iBodySize);
  znetspan spans[] = {{(cbytes)head, TEXT(head).Size}, {(cbytes)answer.sBody, answer.iBodySize}};
  if (zrtNetStreamSendVec(stream, spans, 2) != ZNET_RESULT_OK) zrtNetStreamAbort(stream);
  zrtNetStreamClose(stream);
  zrtNetStreamDestroy(stream);
  zacmeHttpResponseUnit(&answer);
  return ZTASK_SUCCESS;
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (!request->tcp || !zrtStrEqual(pathOf(request), TEXT("/relay"))) return CVN_FALLBACK;
  if (request->head->MethodCode != ZHTTP_METHOD_GET) return refuse(request, 405, "use GET");
  zfuture* task = zrtTaskSubmit(pool, relay, zrtNetStreamRef(request->tcp), NULL);
  if (!task) {
    zrtNetStreamDestroy(request->tcp);
    return refuse(request, 503, "too busy");
  }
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
