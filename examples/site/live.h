/* The pages that are open in a browser, each at the far end of a WebSocket.
 *
 * Only its own worker may write to a page. Elsewhere zrtWsStreamText sends nothing and returns
 * ZNET_RESULT_ERROR. So each worker has a list of its own, and tellPages posts to them all. */
#include "web.h"

typedef struct Page {
  struct Page* next;
  zwsstream* ws;
  uint32 silence; /* in seconds */
} Page;

typedef struct Message {
  struct Message* next;
  char text[];
} Message;

static struct {
  Page* pages;
  bool tended;
  zatomicptr untold; /* the newest Message for the pages; any thread adds to them */
} own[256];          /* by worker */

/* Whether a reload has put another version of this script in its place. */
static bool isReplaced(CVN_ServerInfo* server) {
  CVN_ServerInfo* serving = cvnServerFind(server->Name);
  cvnServerRelease(serving);
  return serving && serving != server;
}

/* Each second, while the worker has pages. One that stayed with an old version would miss what the
 * new one has to say, so it has to connect again. One that is gone without a word, as when a laptop
 * is shut, is dropped after a minute: any browser answers a ping. */
static void tendPages(znetworker* worker, uint64 timer, znetresult result, ptr server) {
  uint32 index = zrtNetWorkerIndex(worker);
  Page* page = own[index].pages;
  own[index].tended =
      page && zrtNetEngineAfter(zrtNetWorkerEngine(worker), index, 1000000, tendPages, server);
  bool replaced = page && isReplaced(server);
  for (; page; page = page->next) {
    if (replaced) zrtWsStreamClose(page->ws, ZWS_CLOSE_RESTART, TEXT(""));
    if (++page->silence % 20 == 0) zrtWsStreamPing(page->ws, (zbytesview){0});
    if (page->silence > 60) zrtWsStreamAbort(page->ws);
  }
}

static void pageAnswered(zwsstream* ws, zbytesview payload, ptr page) {
  ((Page*)page)->silence = 0;
}

static void pageClosed(zwsstream* ws, const zwsstreamclose* how, ptr page) {
  Page** link = &own[zrtNetWorkerIndex(zrtWsStreamWorker(ws))].pages;
  while (*link != page) link = &(*link)->next;
  *link = (*link)->next;
  zrtWsStreamDestroy(ws);
  zrtFree(page);
}

static const zwsstreamevents kPageEvents = {.Pong = pageAnswered, .Close = pageClosed};

static void addPage(znetworker* worker, ptr data) {
  CVN_HttpReq* client = data;
  uint32 index = zrtNetWorkerIndex(worker);
  Page* page = zrtCalloc(1, sizeof *page);
  if (page) {
    page->ws = client->tls ? zrtWsStreamAttachTls(client->tls, 0, NULL, &kPageEvents, page)
                           : zrtWsStreamAttach(client->tcp, 0, NULL, &kPageEvents, page);
  }
  if (page && page->ws) { /* which has taken over the references */
    client->tls = NULL;
    client->tcp = NULL;
    page->next = own[index].pages;
    own[index].pages = page;
    if (!own[index].tended) tendPages(worker, 0, ZNET_RESULT_OK, client->server);
  } else {
    zrtFree(page);
  }
  letGo(client);
}

static CVN_RequestResult openPage(CVN_HttpReq* request, zstrview* captures) {
  if (!isFromOwnPage(request)) return refuse(request, 403, "this is for the site's own pages");
  zwsupgrade upgrade;
  if (!zrtWsUpgradeRequestCheck(request->head, NULL, &upgrade)) {
    return refuse(request, 400, "this is for WebSockets");
  }
  char head[160];
  snprintf(head, sizeof head,
           "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
           "Sec-WebSocket-Accept: %s\r\n\r\n",
           upgrade.Accept);
  respond(request, TEXT(head), TEXT(""));
  return takeOver(request, addPage);
}

static void tellOwnPages(znetworker* worker, ptr data) {
  uint32 index = zrtNetWorkerIndex(worker);
  Message *newest = zrtAtomicPtrExchange(&own[index].untold, NULL, ZMEMORY_ACQ_REL), *oldest = NULL;
  for (Message* next; newest; newest = next) {
    next = newest->next;
    newest->next = oldest;
    oldest = newest;
  }
  for (Message* next; oldest; oldest = next) {
    for (Page* page = own[index].pages; page; page = page->next) {
      if (zrtWsStreamText(page->ws, TEXT(oldest->text)) != ZNET_RESULT_OK) {
        zrtWsStreamAbort(page->ws);
      }
    }
    next = oldest->next;
    zrtFree(oldest);
  }
}

/* In a burst a worker's queue may be full, but then what waits in there takes the message along. */
static void tellPages(znetengine* engine, const char* text) {
  size_t size = strlen(text) + 1;
  for (uint32 worker = 0; worker < zrtNetEngineWorkerCount(engine); ++worker) {
    Message* message = zrtMalloc(sizeof *message + size);
    if (!message) continue;
    memcpy(message->text, text, size);
    ptr newest = zrtAtomicPtrLoad(&own[worker].untold, ZMEMORY_RELAXED);
    do {
      message->next = newest;
    } while (!zrtAtomicPtrCompareExchange(&own[worker].untold, &newest, message, ZMEMORY_ACQ_REL,
                                          ZMEMORY_RELAXED));
    zrtNetEnginePost(engine, worker, tellOwnPages, NULL);
  }
}
