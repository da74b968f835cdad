/* What most HTTP scripts need: the parts of a request, and ways to answer it. Copy it.
 *
 * A char* that a function returns is new, and freed with zrtFree. */
#ifndef WEB_H
#define WEB_H

#include <cvnbase.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define TEXT zrtStrView

/* ---- The request ---- */

/* The path as the server looks for a file under it: /%70ictures//x, and http://host/pictures/x from
 * a proxy, are both /pictures/x. Only / itself ends with one, so routes must not either. Empty for
 * a path that can name no file. */
static inline char* pathOf(CVN_HttpReq* request) {
  zstrview wire = request->target->Path;
  size_t size;
  bytes decoded = zrtPercentDecodeNew(wire.Size ? wire : TEXT("/"), &size);
  char* path = decoded ? zrtPathClean((zstrview){(cstr)decoded, size}, ZPATH_POSIX) : NULL;
  zrtFree(decoded);
  return path ? path : zrtStrDup("");
}

static inline bool pathIs(CVN_HttpReq* request, const char* wanted) {
  char* path = pathOf(request);
  zstrview bare = TEXT(wanted);
  while (bare.Size > 1 && bare.Data[bare.Size - 1] == '/') --bare.Size;
  bool same = zrtStrEqual(TEXT(path), bare);
  zrtFree(path);
  return same;
}

/* Whether the path is this folder or below it. For guarding files, so in doubt it is. */
static inline bool pathIsIn(CVN_HttpReq* request, const char* folder) {
  char* path = pathOf(request);
  zstrview top = zrtStrTrimRightSet(TEXT(folder), TEXT("/")), rest;
  bool inside = TEXT(path).Size == 0 || (zrtStrCutPrefix(TEXT(path), top, &rest) &&
                                         (rest.Size == 0 || rest.Data[0] == '/'));
  zrtFree(path);
  return inside;
}

/* A decoded parameter from a query, or from the body that a plain form posts. NULL if it is absent
 * or malformed. */
static inline char* fieldOf(zstrview form, const char* wanted) {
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

static inline char* parameterOf(CVN_HttpReq* request, const char* wanted) {
  return fieldOf(request->target->Query, wanted);
}

/* A field of the request's head, such as "User-Agent"; empty if there is none. */
static inline zstrview headerOf(CVN_HttpReq* request, const char* wanted) {
  const zhttpfield* field = zrtHttp1Field(request->head, TEXT(wanted));
  return field ? field->Value : TEXT("");
}

/* A cookie as the browser sent it; empty if there is none. */
static inline zstrview cookieOf(CVN_HttpReq* request, const char* wanted) {
  zstrview cookie, name, value;
  zstrsplit cookies;
  zrtStrSplitInit(&cookies, headerOf(request, "Cookie"), TEXT("; "));
  while (zrtStrSplitNext(&cookies, &cookie)) {
    bool named = zrtStrCut(cookie, TEXT("="), &name, &value);
    if (named && zrtStrEqual(name, TEXT(wanted))) return value;
  }
  return TEXT("");
}

/* Whether a visitor knows a secret, of which an empty one is none. The time that this takes doesn't
 * tell how much of a guess was right. */
static inline bool secretIs(zstrview given, const char* secret) {
  size_t size = TEXT(secret).Size;
  int differences = size == 0 || given.Size != size;
  for (size_t i = 0; i < given.Size && i < size; ++i) differences |= given.Data[i] ^ secret[i];
  return !differences;
}

/* False if a page of another site has sent this POST, or opens this WebSocket, and the visitor's
 * cookies come with it. A proxy in front must pass on the Host that the browser sent. Over TLS a
 * page that came without is another site's, since anybody on the way could have written it. */
static inline bool isFromOwnPage(CVN_HttpReq* request) {
  zstrview origin = headerOf(request, "Origin"), scheme, site; /* as every browser says */
  return origin.Size == 0 || (zrtStrCut(origin, TEXT("://"), &scheme, &site) &&
                              zrtStrCaseEqual(site, headerOf(request, "Host")) &&
                              (!request->tls || zrtStrCaseEqual(scheme, TEXT("https"))));
}

/* What keepClient makes: a request whose parts are all in here. */
typedef struct KeptRequest {
  CVN_HttpReq request; /* its `body` is NULL */
  zstrbuf body;
  zhttp1head head;
  zhttptarget target;
  CVN_RequestProc answer; /* for answerLater */
  CVN_ServerInfo* lease;  /* during which a stop leaves the client its connection */
  zstrbuf unsent;         /* an answer that is too large to be sent at once */
  size_t sent;            /* of it */
  zhttpfield fields[];    /* and behind them the head's text */
} KeptRequest;

/* Appends the body. All of it has arrived, and stays in the stream's buffer while the reader takes
 * the data out of its chunks. */
static inline bool readBody(CVN_HttpReq* request, zstrbuf* body) {
  if (!request->body) return zrtStrBufAppend(body, zrtStrBufView(&((KeptRequest*)request)->body));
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

/* The body's JSON, for zrtValueRelease. NULL if it is none. */
static inline zvalue* readJson(CVN_HttpReq* request) {
  zstrbuf body = {0};
  zvalue* value = readBody(request, &body) ? zrtJsonParse(zrtStrBufView(&body)) : NULL;
  zrtStrBufFree(&body);
  return value;
}

/* JSON may write the same number as 11 or 11.0, and those are two kinds of value. */
static inline bool numberOf(const zvalue* value, double* number) {
  int64 whole;
  if (!zrtValueGetInt(value, &whole)) return zrtValueGetFloat(value, number);
  *number = whole;
  return true;
}

/* The connection beneath TLS, if there is any. */
static inline znetstream* transportOf(CVN_HttpReq* request) {
  return request->tls ? zrtTlsStreamTransport(request->tls) : request->tcp;
}

/* The network worker that serves the request: an index below zrtNetEngineWorkerCount. In
 * answerLater it goes on serving others, so what is its own is not yours there. */
static inline uint32 workerOf(CVN_HttpReq* request) {
  return zrtNetWorkerIndex(zrtNetStreamWorker(transportOf(request)));
}

/* ---- The answer ---- */

static inline void hangUp(CVN_HttpReq* request) {
  if (request->tls) zrtTlsStreamAbort(request->tls);
  if (request->tcp) zrtNetStreamAbort(request->tcp);
}

/* Sends all or, if that is more than 1 MiB or the client has gone, nothing. */
static inline bool respond(CVN_HttpReq* request, zstrview head, zstrview body) {
  znetspan spans[] = {{(cbytes)head.Data, head.Size}, {(cbytes)body.Data, body.Size}};
  if (!request->tls) return zrtNetStreamSendVec(request->tcp, spans, 2) == ZNET_RESULT_OK;
  zfuture* sent = zrtTlsStreamSendVecAsync(request->tls, spans, 2);
  zrtFutureDestroy(sent);
  return sent != NULL;
}

/* The same for a kept request and a text of any size, which letGo sends piece by piece. */
static inline bool respondLater(CVN_HttpReq* client, zstrview head, zstrview body) {
  zstrbuf* unsent = &((KeptRequest*)client)->unsent;
  if (zrtStrBufAppend(unsent, head) && zrtStrBufAppend(unsent, body)) return true;
  zrtStrBufFree(unsent);
  return false;
}

/* Answers with up to 1 MiB, and from answerLater with a text of any size.
 * Further fields may follow the body, as names and values, up to 64 in all:
 *   reply(request, 200, "text/plain", TEXT("Hello"), "Cache-Control", "no-store") */
#define reply(...) replyWithFields(__VA_ARGS__, (const char*)NULL)

/* Sends the browser on to another page, as after a form. Fields may follow here, too. */
#define redirect(request, ...) reply(request, 303, NULL, TEXT(""), "Location", __VA_ARGS__)

static inline CVN_RequestResult replyWithFields(CVN_HttpReq* request, int status, const char* type,
                                                zstrview body, ...) {
  char length[24], head[8192];
  snprintf(length, sizeof length, "%zu", body.Size);
  zhttpfield fields[64];
  size_t count = 0, size;
  if (status != 204) fields[count++] = (zhttpfield){TEXT("Content-Length"), TEXT(length)};
  if (type) fields[count++] = (zhttpfield){TEXT("Content-Type"), TEXT(type)};
  if (!(request->head->Flags & ZHTTP1_KEEP_ALIVE)) {
    fields[count++] = (zhttpfield){TEXT("Connection"), TEXT("close")};
  }
  va_list more;
  va_start(more, body);
  const char* name;
  while ((name = va_arg(more, const char*)) && count < 64) {
    fields[count++] = (zhttpfield){TEXT(name), TEXT(va_arg(more, const char*))};
  }
  va_end(more);
  /* This lets no line break through, with which a visitor's text could add fields of its own. */
  bool written =
      !name && zrtHttp1ResponseWrite(ZHTTP_VERSION_1_1, status, zrtHttpStatusText(status), fields,
                                     count, head, sizeof head, &size);
  if (request->head->MethodCode == ZHTTP_METHOD_HEAD) body = TEXT("");
  zstrview start = {head, size};
  if (written && respond(request, start, body)) return CVN_OK;
  if (written && !request->body && respondLater(request, start, body)) return CVN_OK;
  if (status != 500) {
    return reply(request, 500, "text/plain",
                 TEXT(written ? "an answer above 1 MiB needs answerLater"
                              : "the answer has a bad field or too many"));
  }
  hangUp(request);
  return CVN_OK;
}

static inline CVN_RequestResult refuse(CVN_HttpReq* request, int status, const char* why) {
  return reply(request, status, "text/plain; charset=utf-8", TEXT(why));
}

static inline CVN_RequestResult replyJson(CVN_HttpReq* request, int status, const zvalue* value) {
  char* json = zrtJsonStringify(value, false, NULL);
  if (!json) return refuse(request, 500, zrtErrorMessage(zrtGetError()));
  reply(request, status, "application/json", TEXT(json));
  zrtFree(json);
  return CVN_OK;
}

/* ---- Answering later ---- */

/* A copy of the request, and of its body unless that has been read, for any thread to answer, once,
 * and then to let go. Return CVN_TAKEOVER. NULL if memory is short. */
static inline CVN_HttpReq* keepClient(CVN_HttpReq* request) {
  const zhttp1head* head = request->head;
  size_t count = head->FieldCount;
  KeptRequest* kept = zrtCalloc(1, sizeof *kept + count * sizeof *kept->fields + head->Bytes);
  if (!kept) return NULL;
  zbytesview text = {memcpy(kept->fields + count, head->Method.Data, head->Bytes), head->Bytes};
  zrtHttp1HeadInit(&kept->head, kept->fields, count);
  if (zrtHttp1RequestParse(text, &kept->head, NULL, NULL) != ZHTTP1_READY ||
      !readBody(request, &kept->body)) {
    zrtStrBufFree(&kept->body);
    zrtFree(kept);
    return NULL;
  }
  zrtHttpTargetParse(kept->head.Method, kept->head.Target, &kept->target);
  kept->head.Flags &= ~ZHTTP1_KEEP_ALIVE; /* The answer says "close". */
  kept->request = *request;
  kept->request.head = &kept->head;
  kept->request.target = &kept->target;
  kept->request.body = NULL;
  if (request->tls) zrtTlsStreamRef(request->tls);
  if (request->tcp) zrtNetStreamRef(request->tcp);
  return &kept->request;
}

static inline void closeWhenSent(CVN_HttpReq* client) {
  if (client->tls) zrtTlsStreamClose(client->tls);
  if (client->tcp) zrtNetStreamClose(client->tcp);
}

static inline void forget(CVN_HttpReq* client) {
  cvnServerRelease(((KeptRequest*)client)->lease);
  zrtTlsStreamDestroy(client->tls);
  zrtNetStreamDestroy(client->tcp);
  zrtStrBufFree(&((KeptRequest*)client)->body);
  zrtStrBufFree(&((KeptRequest*)client)->unsent);
  zrtFree(client);
}

/* Each piece waits until the client has taken those before it. */
static inline void sendPiece(KeptRequest* client) {
  zstrview piece = zrtStrSlice(zrtStrBufView(&client->unsent), client->sent, 256 * 1024);
  if (piece.Size == 0) return; /* It is closing. */
  client->sent += piece.Size;
  if (!respond(&client->request, piece, TEXT(""))) hangUp(&client->request);
  if (client->sent == client->unsent.Size) closeWhenSent(&client->request);
}

static inline void tcpTookPiece(znetstream* tcp, ptr client) { sendPiece(client); }
static inline void tlsTookPiece(ztlsstream* tls, ptr client) { sendPiece(client); }
static inline void tcpIsGone(znetstream* tcp, znetresult result, const zerror* error, ptr client) {
  forget(client);
}
static inline void tlsIsGone(ztlsstream* tls, znetresult result, const zerror* error, ptr client) {
  forget(client);
}

static inline void sendPieces(znetworker* worker, ptr data) {
  static const znetstreamevents kTcp = {.Drain = tcpTookPiece, .Close = tcpIsGone};
  static const ztlsstreamevents kTls = {.Drain = tlsTookPiece, .Close = tlsIsGone};
  CVN_HttpReq* client = data;
  bool isOpen = client->tls ? zrtTlsStreamSetEvents(client->tls, &kTls, client)
                            : zrtNetStreamSetEvents(client->tcp, &kTcp, client);
  if (isOpen) {
    sendPiece(data);
  } else {
    hangUp(client);
    forget(client);
  }
}

/* Ends the connection when all has been sent. */
static inline void letGo(CVN_HttpReq* client) {
  bool isLong = ((KeptRequest*)client)->unsent.Size;
  if (isLong && zrtNetEnginePost(client->server->Engine, workerOf(client), sendPieces, client)) {
    return;
  }
  closeWhenSent(client);
  forget(client);
}

static inline ztaskoutcome answerKept(zcancel* cancel, ptr kept, ztaskvalue* result) {
  KeptRequest* client = kept;
  /* Nobody misses the answer to a GET whose client is gone. A POST counts without one, too, and
   * many programs hang up as soon as they have sent it. */
  bool isInVain = client->head.MethodCode == ZHTTP_METHOD_GET &&
                  zrtNetStreamState(transportOf(kept)) == ZNET_STREAM_CLOSED;
  if (!isInVain) client->answer(kept);
  letGo(kept);
  return ZTASK_SUCCESS;
}

/* Has a thread of the pool answer, for what takes a while: a handler like any other, except that it
 * can't leave the request to the files. */
static inline CVN_RequestResult answerLater(CVN_HttpReq* request, ztaskpool* pool,
                                            CVN_RequestProc answer) {
  CVN_HttpReq* client = keepClient(request);
  if (!client) return refuse(request, 503, "out of memory");
  KeptRequest* kept = (KeptRequest*)client;
  kept->answer = answer;
  kept->lease = cvnServerRetain(request->server); /* NULL when the server is stopping */
  zfuture* task = kept->lease ? zrtTaskSubmit(pool, answerKept, kept, NULL) : NULL;
  if (!task) refuse(client, 503, "too busy"), letGo(client);
  zrtFutureDestroy(task);
  return CVN_TAKEOVER;
}

/* Keeps the connection for something else than an answer. `task` runs on its worker once the server
 * has let go of it, and gets such a request. */
static inline CVN_RequestResult takeOver(CVN_HttpReq* request, znettaskproc task) {
  CVN_HttpReq* client = keepClient(request);
  if (!client || !zrtNetEnginePost(request->server->Engine, workerOf(request), task, client)) {
    hangUp(request);
    if (client) letGo(client);
  }
  return CVN_TAKEOVER;
}

#endif
