/* The script of the HTTP tests. The request's target picks what it does. */
#include <cvnbase.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static bool is(CVN_HttpReq* request, const char* target) {
  return zrtStrEqual(request->head->Target, (zstrview){target, strlen(target)});
}

static CVN_RequestResult reply(CVN_HttpReq* request, const void* body, size_t size) {
  char head[64];
  zrtNetStreamSend(request->tcp, head,
                   sprintf(head, "HTTP/1.1 200 OK\r\nContent-Length: %zu\r\n\r\n", size));
  zrtNetStreamSend(request->tcp, body, size);
  return CVN_OK;
}

/* Answers with the checksum and the length of what the first `limit` bytes on the wire hold. */
static CVN_RequestResult digest(CVN_HttpReq* request, size_t limit) {
  uint8 piece[20000];
  uint32 sum = 0;
  for (;;) {
    size_t at = request->body->WireBytes, used;
    size_t size = limit - at < sizeof piece ? limit - at : sizeof piece;
    zbytesview input = {piece, zrtNetBufPeek(zrtNetStreamBuffer(request->tcp), at, piece, size)},
               data;
    zhttp1bodystatus status = zrtHttp1BodyRead(request->body, input, false, &used, &data, NULL);
    for (size_t i = 0; i < data.Size; ++i) sum += data.Data[i];
    if (status != ZHTTP1_BODY_DATA) break;
  }
  char text[64];
  return reply(request, text, sprintf(text, "%u %zu", sum, (size_t)request->body->Received));
}

static void finishStream(ptr stream) {
  zrtNetStreamSend(stream, "second", 6);
  zrtNetStreamClose(stream);
  zrtNetStreamDestroy(stream);
}

static void echo(znetstream* stream, znetbuf* input, ptr data) {
  zrtNetStreamSendBuffer(stream, input);
}

static void startEcho(znetworker* worker, ptr stream) {
  znetstreamevents events = {.Read = echo};
  zrtNetStreamSetEvents(stream, &events, NULL);
  zrtNetStreamSend(stream, "ready", 5);
  zrtNetStreamDestroy(stream);
}

static int overflow(volatile char* outer) {
  volatile char frame[512];
  return overflow(frame) + outer[0];
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  static char large[1000000];
  if (is(request, "/host")) return reply(request, request->host->Name, strlen(request->host->Name));
  if (is(request, "/last_field")) {
    zstrview value = request->head->Fields[request->head->FieldCount - 1].Value;
    return reply(request, value.Data, value.Size);
  }
  if (is(request, "/large")) return reply(request, large, sizeof large);
  if (is(request, "/all")) return digest(request, SIZE_MAX);
  if (is(request, "/some")) return digest(request, 7);
  if (is(request, "/none")) return digest(request, 0);
  if (is(request, "/consume")) {
    zrtNetStreamConsume(request->tcp, 3);
    return reply(request, "", 0);
  }
  if (is(request, "/sleep")) {
    puts("sleeping");
    zrtSleep(2000);
    return reply(request, "awake", 5);
  }
  if (is(request, "/hang")) {
    puts("hanging");
    for (;;) zrtSleep(1000);
  }
  if (is(request, "/turn")) {
    static int turns;
    char turn[16];
    return reply(request, turn, sprintf(turn, "%d", ++turns));
  }
  if (is(request, "/stream")) {
    zrtNetStreamSend(request->tcp, "first ", 6);
    cvnTimerAfter(request->host, 2000, finishStream, zrtNetStreamRef(request->tcp));
    return CVN_TAKEOVER;
  }
  if (is(request, "/echo")) {
    uint32 worker = zrtNetWorkerIndex(zrtNetStreamWorker(request->tcp));
    zrtNetEnginePost(request->server->Engine, worker, startEcho, zrtNetStreamRef(request->tcp));
    return CVN_TAKEOVER;
  }
  if (is(request, "/nonsense")) return 7;
  if (is(request, "/null")) return *(volatile int*)0;
  if (is(request, "/overflow")) return overflow(large);
  if (is(request, "/nowhere")) qsort(large, 2, 1, NULL);
  return CVN_FALLBACK;
}
