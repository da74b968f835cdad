/* What most HTTP scripts need: the parts of a request, and a way to answer it. Copy it. */
#ifndef WEB_H
#define WEB_H

#include <cvnbase.h>
#include <stdio.h>

#define TEXT zrtStrView

/* The target without its query. */
static zstrview pathOf(CVN_HttpReq* request) {
  zstrview path;
  zrtStrCut(request->head->Target, TEXT("?"), &path, NULL);
  return path;
}

/* A decoded parameter from a query, or from the body that a plain form posts; for zrtFree. NULL if
 * it is absent or malformed. */
static char* fieldOf(zstrview form, const char* wanted) {
  zstrview pair, name, value;
  zstrsplit pairs;
  size_t size;
  zrtStrSplitInit(&pairs, form, TEXT("&"));
  while (zrtStrSplitNext(&pairs, &pair)) {
    if (!zrtStrCut(pair, TEXT("="), &name, &value) || !zrtStrEqual(name, TEXT(wanted))) continue;
    char* text = zrtPercentDecodeMeasure(value, true, &size) ? zrtCalloc(size + 1, 1) : NULL;
    if (text) zrtPercentDecodeMeasured(value, true, text);
    return text;
  }
  return NULL;
}

static char* parameterOf(CVN_HttpReq* request, const char* wanted) {
  zstrview query;
  return zrtStrCut(request->head->Target, TEXT("?"), NULL, &query) ? fieldOf(query, wanted) : NULL;
}

/* A cookie as the browser sent it; empty if there is none. */
static zstrview cookieOf(CVN_HttpReq* request, const char* wanted) {
  const zhttpfield* field = zrtHttp1Field(request->head, TEXT("Cookie"));
  zstrview cookie, name, value;
  zstrsplit cookies;
  zrtStrSplitInit(&cookies, field ? field->Value : TEXT(""), TEXT("; "));
  while (zrtStrSplitNext(&cookies, &cookie)) {
    bool named = zrtStrCut(cookie, TEXT("="), &name, &value);
    if (named && zrtStrEqual(name, TEXT(wanted))) return value;
  }
  return TEXT("");
}

/* Appends the body. All of it has arrived, and stays in the stream's buffer while the reader takes
 * the data out of its chunks. */
static bool readBody(CVN_HttpReq* request, zstrbuf* body) {
  const znetbuf* input =
      request->tls ? zrtTlsStreamBuffer(request->tls) : zrtNetStreamBuffer(request->tcp);
  uint8 wire[16384];
  for (size_t offset = 0, used; !zrtHttp1BodyDone(request->body); offset += used) {
    zbytesview rest = {wire, zrtNetBufPeek(input, offset, wire, sizeof wire)}, data;
    zhttp1bodystatus status = zrtHttp1BodyRead(request->body, rest, false, &used, &data, NULL);
    if (status == ZHTTP1_BODY_DATA) {
      if (!zrtStrBufAppend(body, (zstrview){(cstr)data.Data, data.Size})) return false;
    } else if (used == 0 && status != ZHTTP1_BODY_DONE) {
      return false;
    }
  }
  return true;
}

static void hangUp(CVN_HttpReq* request) {
  if (request->tls) zrtTlsStreamAbort(request->tls);
  if (request->tcp) zrtNetStreamAbort(request->tcp);
}

/* Up to 1 MiB, or 256 KiB over TLS. What doesn't fit ends the connection, so that the client
 * doesn't wait for the rest. */
static void respond(CVN_HttpReq* request, const char* head, zstrview body) {
  znetspan spans[] = {{(cbytes)head, TEXT(head).Size}, {(cbytes)body.Data, body.Size}};
  size_t taken = 0;
  if (request->tls) {
    zrtTlsStreamSendVec(request->tls, spans, 2, &taken);
    if (taken < spans[0].Size + spans[1].Size) hangUp(request);
  } else if (zrtNetStreamSendVec(request->tcp, spans, 2) != ZNET_RESULT_OK) {
    hangUp(request);
  }
}

static void writeHead(char head[256], int status, const char* type, size_t size, bool last) {
  zstrview reason = zrtHttpStatusText(status);
  snprintf(head, 256, "HTTP/1.1 %d %.*s\r\nContent-Type: %.99s\r\nContent-Length: %zu\r\n%s\r\n",
           status, (int)reason.Size, reason.Data, type, size, last ? "Connection: close\r\n" : "");
}

static CVN_RequestResult reply(CVN_HttpReq* request, int status, const char* type, zstrview body) {
  char head[256];
  writeHead(head, status, type, body.Size, false);
  respond(request, head, request->head->MethodCode == ZHTTP_METHOD_HEAD ? TEXT("") : body);
  return CVN_OK;
}

static CVN_RequestResult refuse(CVN_HttpReq* request, int status, const char* why) {
  return reply(request, status, "text/plain; charset=utf-8", TEXT(why));
}

static CVN_RequestResult replyJson(CVN_HttpReq* request, int status, const zvalue* value) {
  char* json = zrtJsonStringify(value, false, NULL);
  if (!json) return refuse(request, 500, "the answer could not be written");
  reply(request, status, "application/json", TEXT(json));
  zrtFree(json);
  return CVN_OK;
}

/* Keeps the connection. `task` runs on its worker once the server has let go of it, and gets a
 * reference to the stream: a ztlsstream if the request came over TLS, else a znetstream. */
static CVN_RequestResult takeOver(CVN_HttpReq* request, znettaskproc task) {
  znetstream* tcp = request->tls ? zrtTlsStreamTransport(request->tls) : request->tcp;
  ptr stream = request->tls ? (ptr)zrtTlsStreamRef(request->tls) : zrtNetStreamRef(tcp);
  uint32 worker = zrtNetWorkerIndex(zrtNetStreamWorker(tcp));
  if (!zrtNetEnginePost(request->server->Engine, worker, task, stream)) {
    hangUp(request);
    zrtTlsStreamDestroy(request->tls);
    zrtNetStreamDestroy(request->tcp);
  }
  return CVN_TAKEOVER;
}

/* For an answer that takes a while: the client for one of the two below. Return CVN_TAKEOVER. */
static CVN_HttpReq* keepClient(CVN_HttpReq* request) {
  CVN_HttpReq* client = zrtCalloc(1, sizeof(CVN_HttpReq));
  if (client && request->tls) client->tls = zrtTlsStreamRef(request->tls);
  if (client && request->tcp) client->tcp = zrtNetStreamRef(request->tcp);
  return client;
}

/* From any thread, up to 1 MiB. Ends the connection, and frees the client. */
static void respondLater(CVN_HttpReq* client, const char* head, zstrview body) {
  znetspan spans[] = {{(cbytes)head, TEXT(head).Size}, {(cbytes)body.Data, body.Size}};
  if (client->tls) {
    zfuture* sent = zrtTlsStreamSendVecAsync(client->tls, spans, 2);
    if (!sent) hangUp(client);
    zrtFutureDestroy(sent);
    zrtTlsStreamClose(client->tls);
  } else {
    if (zrtNetStreamSendVec(client->tcp, spans, 2) != ZNET_RESULT_OK) hangUp(client);
    zrtNetStreamClose(client->tcp);
  }
  zrtTlsStreamDestroy(client->tls);
  zrtNetStreamDestroy(client->tcp);
  zrtFree(client);
}

static void replyLater(CVN_HttpReq* client, int status, const char* type, zstrview body) {
  char head[256];
  writeHead(head, status, type, body.Size, true);
  respondLater(client, head, body);
}

#endif
