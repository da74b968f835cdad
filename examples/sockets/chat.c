/* "ws": a chat. A client's first message is its name, and the others go to everybody.
 *
 * After a reload who is here stays here, and who comes later is with the new version: another room.
 * tendPages in ../site/live.h shows how to send everybody there. */
#include <cvnbase.h>
#include <stdio.h>
#include <string.h>

typedef struct member {
  zwsstream* ws;
  char name[40];
} member;

static zmutex lock; /* The clients are on several workers. */
static zmap members;
static zstrbuf untold[256]; /* by worker: lines for its members, each with its zero */

static zbytesview keyOf(zwsstream** ws) { return (zbytesview){(cbytes)ws, sizeof *ws}; }

void WsOpen(CVN_HostInfo* host, zwsstream* ws) {
  zrtMutexLock(&lock);
  if (!zrtMapSet(&members, keyOf(&ws), &(member){ws})) zrtWsStreamAbort(ws);
  zrtMutexUnlock(&lock);
}

void WsClose(CVN_HostInfo* host, zwsstream* ws, uint16 code, zstrview reason) {
  zrtMutexLock(&lock);
  zrtMapRemove(&members, keyOf(&ws));
  zrtMutexUnlock(&lock);
}

static bool tell(zbytesview key, ptr value, ptr line) {
  zwsstream* ws = ((member*)value)->ws;
  bool ours = zrtNetWorkerIsCurrent(zrtWsStreamWorker(ws));
  if (ours && zrtWsStreamText(ws, zrtStrView(line)) != ZNET_RESULT_OK) zrtWsStreamAbort(ws);
  return true;
}

static void tellOurs(znetworker* worker, ptr data) {
  zstrbuf* lines = &untold[zrtNetWorkerIndex(worker)];
  zrtMutexLock(&lock);
  for (size_t at = 0; at < lines->Size; at += strlen(lines->Data + at) + 1) {
    zrtMapVisit(&members, tell, lines->Data + at);
  }
  zrtStrBufClear(lines);
  zrtMutexUnlock(&lock);
}

void WsText(CVN_HostInfo* host, zwsstream* ws, zstrview text) {
  znetengine* engine = host->Server->Engine;
  zrtMutexLock(&lock);
  member* sender = zrtMapGet(&members, keyOf(&ws));
  if (sender && sender->name[0]) {
    /* Only its own worker may write to a client, so each worker gets the line for its own. In a
     * burst its queue may be full, but then what waits in there takes the line along. */
    for (uint32 i = 0; i < zrtNetEngineWorkerCount(engine); ++i) {
      zrtStrBufAppendFormat(&untold[i], "%s: %.*s%c", sender->name, (int)text.Size, text.Data, 0);
      zrtNetEnginePost(engine, i, tellOurs, NULL);
    }
  } else if (sender && text.Size < sizeof sender->name) {
    snprintf(sender->name, sizeof sender->name, "%.*s", (int)text.Size, text.Data);
  } else {
    zrtWsStreamClose(ws, ZWS_CLOSE_POLICY, zrtStrView("that name is too long"));
  }
  zrtMutexUnlock(&lock);
}

void ServiceInit(CVN_HostInfo* host) {
  zrtMutexInit(&lock);
  zrtMapInit(&members, sizeof(member));
}

void ServiceUnit(CVN_HostInfo* host) {
  for (int i = 0; i < 256; ++i) zrtStrBufFree(&untold[i]);
  zrtMapUnit(&members);
  zrtMutexUnit(&lock);
}
