/* Responses that outlast RequestProc: /events tells the time every second, and /numbers is larger
 * than one send may be. Both take the connection over, and end the response by closing it. Over
 * HTTPS the same takes the functions and events of zrt/tls_stream.h in place of those of zrt/tcp.h.
 */
#include "../site/web.h"

static bool sendText(znetstream* stream, const char* text) {
  return zrtNetStreamSend(stream, text, TEXT(text).Size) == ZNET_RESULT_OK;
}

typedef struct Client {
  znetstream* stream;
  uint64 timer;
  int next;
} Client;

/* The last event. The script may be unloaded soon after it, so no timer may be left. */
static void closed(znetstream* stream, znetresult result, const zerror* error, ptr data) {
  Client* client = data;
  zrtNetEngineTimerCancelCurrent(zrtNetWorkerEngine(zrtNetStreamWorker(stream)), client->timer);
  zrtNetStreamDestroy(stream);
  zrtFree(client);
}

/* NULL if the client has gone already. */
static Client* adopt(znetstream* stream, znetstreamevents events, const char* head) {
  Client* client = zrtCalloc(1, sizeof(Client));
  events.Close = closed;
  if (client && sendText(stream, head) && zrtNetStreamSetEvents(stream, &events, client)) {
    client->stream = stream;
    return client;
  }
  zrtNetStreamAbort(stream);
  zrtNetStreamDestroy(stream);
  zrtFree(client);
  return NULL;
}

/* ---- Server-sent events ---- */

static void tick(znetworker* worker, uint64 timer, znetresult result, ptr data) {
  if (result != ZNET_RESULT_OK) return;
  Client* client = data;
  char now[40], event[64];
  zrtTimeWriteRFC3339(now, sizeof now, zrtNow(), 0);
  snprintf(event, sizeof event, "data: %s\n\n", now);
  if (!sendText(client->stream, event)) zrtNetStreamAbort(client->stream);
  client->timer = zrtNetEngineAfter(zrtNetWorkerEngine(worker), zrtNetWorkerIndex(worker), 1000000,
                                    tick, client);
}

static void hungUp(znetstream* stream, ptr data) { zrtNetStreamClose(stream); }

static void startEvents(znetworker* worker, ptr stream) {
  Client* client = adopt(stream, (znetstreamevents){.End = hungUp},
                         "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n"
                         "Cache-Control: no-store\r\nConnection: close\r\n\r\n");
  if (client) tick(worker, 0, ZNET_RESULT_OK, client);
}

/* ---- A million lines, made only as fast as the client takes them ---- */

static void sendNumbers(znetstream* stream, ptr data) {
  Client* client = data;
  while (client->next < 1000000 && zrtNetStreamPending(stream) < 32 * 1024) {
    char line[16];
    snprintf(line, sizeof line, "%d\n", ++client->next);
    if (!sendText(stream, line)) {
      zrtNetStreamAbort(stream);
      return;
    }
  }
  if (client->next == 1000000) zrtNetStreamClose(stream);
}

static void startNumbers(znetworker* worker, ptr stream) {
  Client* client =
      adopt(stream, (znetstreamevents){.Drain = sendNumbers},
            "HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nConnection: close\r\n\r\n");
  if (client) sendNumbers(stream, client);
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (request->tls || request->head->MethodCode != ZHTTP_METHOD_GET) return CVN_FALLBACK;
  if (zrtStrEqual(pathOf(request), TEXT("/events"))) return takeOver(request, startEvents);
  if (zrtStrEqual(pathOf(request), TEXT("/numbers"))) return takeOver(request, startNumbers);
  return CVN_FALLBACK;
}
