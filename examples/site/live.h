/* The pages that are open in a browser, each at the far end of a WebSocket. */
#include "web.h"

static zmutex pagesLock;
static zptrarray pages; /* of zwsstream*, each with a reference */

static void pageClosed(zwsstream* page, const zwsstreamclose* how, ptr data) {
  zrtMutexLock(&pagesLock);
  zrtPtrArrayRemoveSwap(&pages, zrtPtrArrayFind(&pages, page));
  zrtMutexUnlock(&pagesLock);
  zrtWsStreamDestroy(page);
}

static const zwsstreamevents kPageEvents = {.Close = pageClosed};

static void addPage(znetworker* worker, ptr data) {
  CVN_HttpReq* client = data;
  zwsstream* page = client->tls ? zrtWsStreamAttachTls(client->tls, 0, NULL, &kPageEvents, NULL)
                                : zrtWsStreamAttach(client->tcp, 0, NULL, &kPageEvents, NULL);
  if (page) { /* which has taken over the references */
    client->tls = NULL;
    client->tcp = NULL;
    zrtMutexLock(&pagesLock);
    if (!zrtPtrArrayPush(&pages, page)) zrtWsStreamAbort(page);
    zrtMutexUnlock(&pagesLock);
  }
  letGo(client);
}

static CVN_RequestResult openPage(CVN_HttpReq* request, zstrview* captures) {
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

/* A page may be written to only on its own worker, so each worker gets the message for its own. */
static void tellOwnPages(znetworker* worker, ptr message) {
  zrtMutexLock(&pagesLock);
  for (size_t i = 0; i < pages.Count; ++i) {
    zwsstream* page = zrtPtrArrayGet(&pages, i);
    if (zrtWsStreamWorker(page) != worker) continue;
    if (zrtWsStreamText(page, TEXT(message)) != ZNET_RESULT_OK) zrtWsStreamAbort(page);
  }
  zrtMutexUnlock(&pagesLock);
  zrtFree(message);
}

static void tellPages(znetengine* engine, const char* message) {
  for (uint32 worker = 0; worker < zrtNetEngineWorkerCount(engine); ++worker) {
    char* copy = zrtStrDup(message);
    if (copy && !zrtNetEnginePost(engine, worker, tellOwnPages, copy)) zrtFree(copy);
  }
}
