/* Responses that outlast RequestProc: /events tells the time every second, for as long as the page
 * is open, and /numbers is larger than what a connection takes at once. */
#include "../site/web.h"

static ztaskpool* pool;

/* ---- A million lines, for which reply needs a kept request, such as answerLater gives ---- */

static CVN_RequestResult sendNumbers(CVN_HttpReq* client) {
  zstrbuf lines = {0};
  for (int i = 1; i <= 1000000; ++i) zrtStrBufAppendFormat(&lines, "%d\n", i);
  reply(client, 200, "text/plain", zrtStrBufView(&lines));
  zrtStrBufFree(&lines);
  return CVN_OK;
}

/* ---- Server-sent events, on a connection that the script has taken over ---- */

typedef struct Page {
  CVN_HttpReq* connection;
  uint64 timer;
} Page;

static void sendText(Page* page, zstrview text) {
  /* A client that doesn't read has up to a megabyte waiting. */
  if (!respond(page->connection, text, TEXT(""))) hangUp(page->connection);
}

static void tick(znetworker* worker, uint64 timer, znetresult result, ptr data) {
  if (result != ZNET_RESULT_OK) return;
  Page* page = data;
  char now[40], event[64];
  zrtTimeWriteRFC3339(now, sizeof now, zrtNow(), 0);
  snprintf(event, sizeof event, "data: %s\n\n", now);
  sendText(page, TEXT(event));
  page->timer =
      zrtNetEngineAfter(zrtNetWorkerEngine(worker), zrtNetWorkerIndex(worker), 1000000, tick, page);
}

/* The last event. The script may be unloaded soon after it, so no timer may be left. */
static void closed(Page* page, znetworker* worker) {
  zrtNetEngineTimerCancelCurrent(zrtNetWorkerEngine(worker), page->timer);
  letGo(page->connection);
  zrtFree(page);
}

static void tcpEnded(znetstream* tcp, ptr page) { zrtNetStreamClose(tcp); }
static void tcpClosed(znetstream* tcp, znetresult result, const zerror* error, ptr page) {
  closed(page, zrtNetStreamWorker(tcp));
}
static void tlsClosed(ztlsstream* tls, znetresult result, const zerror* error, ptr page) {
  closed(page, zrtNetStreamWorker(zrtTlsStreamTransport(tls)));
}

static const znetstreamevents kTcpEvents = {.End = tcpEnded, .Close = tcpClosed};
static const ztlsstreamevents kTlsEvents = {.Close = tlsClosed};

static void startEvents(znetworker* worker, ptr data) {
  CVN_HttpReq* connection = data;
  Page* page = zrtCalloc(1, sizeof(Page));
  if (!page || !(connection->tls ? zrtTlsStreamSetEvents(connection->tls, &kTlsEvents, page)
                                 : zrtNetStreamSetEvents(connection->tcp, &kTcpEvents, page))) {
    hangUp(connection); /* if it isn't gone already */
    letGo(connection);
    zrtFree(page);
    return;
  }
  page->connection = connection;
  sendText(page, TEXT("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n"
                      "Cache-Control: no-store\r\nConnection: close\r\n\r\n"));
  tick(worker, 0, ZNET_RESULT_OK, page);
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (request->head->MethodCode != ZHTTP_METHOD_GET) return CVN_FALLBACK;
  if (pathIs(request, "/events")) return takeOver(request, startEvents);
  if (pathIs(request, "/numbers")) return answerLater(request, pool, sendNumbers);
  return CVN_FALLBACK;
}

void ServiceInit(CVN_HostInfo* host) {
  pool = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 2, .QueueLimit = 50});
}

void ServiceUnit(CVN_HostInfo* host) { zrtTaskPoolDestroy(pool); }
