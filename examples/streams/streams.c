/* Responses that outlast RequestProc: /events tells the time every second, and /numbers is larger
 * than one send may be. Both take the connection over, and end the response by closing it. */
#include "../site/web.h"

typedef struct Client {
  CVN_HttpReq* connection;      /* NULL once it has been let go */
  void (*more)(struct Client*); /* for when all that was sent has left */
  uint64 timer;
  int next;
} Client;

static void sendText(Client* client, zstrview text) {
  /* A client that doesn't read has up to a megabyte waiting. */
  if (!respond(client->connection, text, TEXT(""))) hangUp(client->connection);
}

/* ---- The events of a connection, over TCP and over TLS ---- */

static void drained(Client* client) {
  if (client->connection && client->more) client->more(client);
}

/* The last event. The script may be unloaded soon after it, so no timer may be left. */
static void closed(Client* client, znetworker* worker) {
  zrtNetEngineTimerCancelCurrent(zrtNetWorkerEngine(worker), client->timer);
  if (client->connection) letGo(client->connection);
  zrtFree(client);
}

static void tcpEnded(znetstream* tcp, ptr data) {
  Client* client = data;
  if (!client->more) zrtNetStreamClose(tcp); /* who has ended its side still gets all numbers */
}
static void tcpDrained(znetstream* tcp, ptr client) { drained(client); }
static void tcpClosed(znetstream* tcp, znetresult result, const zerror* error, ptr client) {
  closed(client, zrtNetStreamWorker(tcp));
}

static void tlsDrained(ztlsstream* tls, ptr client) { drained(client); }
static void tlsClosed(ztlsstream* tls, znetresult result, const zerror* error, ptr client) {
  closed(client, zrtNetStreamWorker(zrtTlsStreamTransport(tls)));
}

static const znetstreamevents kTcpEvents = {
    .End = tcpEnded, .Drain = tcpDrained, .Close = tcpClosed};
static const ztlsstreamevents kTlsEvents = {.Drain = tlsDrained, .Close = tlsClosed};

/* NULL if the connection has gone already. */
static Client* adopt(CVN_HttpReq* connection) {
  Client* client = zrtCalloc(1, sizeof(Client));
  if (client && (connection->tls ? zrtTlsStreamSetEvents(connection->tls, &kTlsEvents, client)
                                 : zrtNetStreamSetEvents(connection->tcp, &kTcpEvents, client))) {
    client->connection = connection;
    return client;
  }
  hangUp(connection);
  letGo(connection);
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
  sendText(client, TEXT(event));
  client->timer = zrtNetEngineAfter(zrtNetWorkerEngine(worker), zrtNetWorkerIndex(worker), 1000000,
                                    tick, client);
}

static void startEvents(znetworker* worker, ptr connection) {
  Client* client = adopt(connection);
  if (!client) return;
  sendText(client, TEXT("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n"
                        "Cache-Control: no-store\r\nConnection: close\r\n\r\n"));
  tick(worker, 0, ZNET_RESULT_OK, client);
}

/* ---- A million lines, made only as fast as the client takes them ---- */

static void sendNumbers(Client* client) {
  zstrbuf lines = {0};
  while (client->next < 1000000 && lines.Size < 32 * 1024) {
    zrtStrBufAppendFormat(&lines, "%d\n", ++client->next);
  }
  sendText(client, zrtStrBufView(&lines));
  zrtStrBufFree(&lines);
  if (client->next < 1000000) return;
  letGo(client->connection);
  client->connection = NULL;
}

static void startNumbers(znetworker* worker, ptr connection) {
  Client* client = adopt(connection);
  if (!client) return;
  client->more = sendNumbers;
  sendText(client, TEXT("HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\n"
                        "Connection: close\r\n\r\n"));
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (request->head->MethodCode != ZHTTP_METHOD_GET) return CVN_FALLBACK;
  if (pathIs(request, "/events")) return takeOver(request, startEvents);
  if (pathIs(request, "/numbers")) return takeOver(request, startNumbers);
  return CVN_FALLBACK;
}
