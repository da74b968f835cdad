/* A program of its own, which uses the runtime without the server. It asks for several pages over
 * HTTPS at once, each in a coroutine, and says how they answered:
 *
 *   cc fetch.c -o fetch $(pkgconf --cflags --libs ../../build/zrt.pc)
 *   ./fetch https://example.com/ https://example.org/ */
#include <stdio.h>
#include <string.h>
#include <zrt.h>

static znetengine* engine;
static znetresolver* resolver;
static ztlsverifier* verifier;
static int failures;

/* Lets the other coroutines run until the future is done. Its value belongs to it, and is NULL,
 * with an error, if it has failed. */
static ptr await(zfuture* future) {
  return future && zrtFutureAwait(future) == ZWAIT_OK ? zrtFutureValue(future) : NULL;
}

static ztlsstream* dial(const zhttpauthority* server) {
  ztlsclientconfig tls;
  zrtTlsClientConfigInit(&tls);
  tls.Verifier = verifier;
  uint16 port = 0;
  zrtHttpAuthorityPort(server, 443, &port);
  char* host = zrtStrDupView(server->Host);
  zfuture* dialled = zrtTlsDialAsync(engine, resolver, host, port, &tls, NULL, NULL, NULL);
  ztlsstream* stream = await(dialled);
  if (stream) zrtTlsStreamRef(stream);
  zrtFutureDestroy(dialled);
  zrtFree(host);
  return stream;
}

static bool ask(ztlsstream* stream, const zhttptarget* url) {
  const char* path = url->Authority.Data + url->Authority.Size; /* with the query */
  char* request = zrtFormat("GET %s%s HTTP/1.1\r\nHost: %.*s\r\n\r\n", *path == '/' ? "" : "/",
                            path, (int)url->Authority.Size, url->Authority.Data);
  zfuture* sent = request ? zrtTlsStreamSendAsync(stream, request, strlen(request)) : NULL;
  zrtFutureDestroy(sent); /* which goes on */
  zrtFree(request);
  return sent != NULL;
}

/* Reads until the answer is whole. It borrows the wire. */
static bool receive(ztlsstream* stream, zstrbuf* wire, zhttp1message* answer) {
  zhttp1status status = ZHTTP1_MORE;
  while (status == ZHTTP1_MORE) {
    zfuture* received = zrtTlsStreamRecvAsync(stream, 0);
    zbytesview piece = zrtNetBytesView(await(received));
    bool ended = received && zrtFutureState(received) == ZFUTURE_CLOSED;
    bool more = piece.Size && zrtStrBufAppend(wire, (zstrview){(cstr)piece.Data, piece.Size});
    zrtFutureDestroy(received);
    if (!more && !ended) return false;
    status = zrtHttp1ResponseMessageParse((zbytesview){(cbytes)wire->Data, wire->Size}, ended,
                                          zrtStrView("GET"), answer, NULL, NULL, NULL);
  }
  return status == ZHTTP1_READY;
}

/* The engine can't end before its streams have. */
static void hangUp(ztlsstream* stream) {
  zrtTlsStreamClose(stream);
  zfuture* closed = zrtTlsStreamWaitAsync(stream, ZTLS_STREAM_WAIT_CLOSE);
  await(closed);
  zrtFutureDestroy(closed);
  zrtTlsStreamDestroy(stream);
}

static ptr fetch(ptr address) {
  zhttptarget url;
  zstrbuf wire = {0};
  zhttpfield fields[100], trailers[10];
  zhttp1message answer;
  zrtHttp1MessageInit(&answer, fields, 100, trailers, 10);
  bool valid = zrtHttpTargetParse(zrtStrView("GET"), zrtStrView(address), &url) &&
               zrtStrEqual(url.Scheme, zrtStrView("https"));
  ztlsstream* stream = valid ? dial(&url.Host) : NULL;
  if (stream && ask(stream, &url) && receive(stream, &wire, &answer)) {
    printf("%s: %d, %zu bytes\n", (char*)address, answer.Head.Status, answer.BodyBytes);
  } else {
    ++failures;
    printf("%s: %s\n", (char*)address, valid ? "failed" : "no address that begins with https://");
    for (const zerror* error = zrtGetError(); error; error = zrtErrorCause(error)) {
      printf("  %s\n", zrtErrorMessage(error));
    }
  }
  if (stream) hangUp(stream);
  zrtStrBufFree(&wire);
  return NULL;
}

int main(int count, char** addresses) {
  zx509store* roots = zrtX509StoreSystem();
  ztlsverifierconfig trust;
  zrtTlsVerifierConfigInit(&trust);
  trust.Store = roots;
  verifier = zrtTlsVerifierCreate(&trust);
  engine = zrtNetEngineCreate(NULL);
  resolver = zrtNetResolverCreate(NULL);
  zcosched* coroutines = zrtCoSchedCreate();
  bool ready = verifier && resolver && coroutines && zrtNetEngineStart(engine);
  for (int i = 1; ready && i < count; ++i) zrtCoGo(coroutines, fetch, addresses[i], NULL);
  bool ended = ready && zrtCoSchedRun(coroutines);
  zrtCoSchedDestroy(coroutines);
  zrtNetResolverDestroy(resolver);
  ended = zrtNetEngineDestroy(engine) && ended;
  if (!ended) puts(zrtErrorMessage(zrtGetError()));
  zrtTlsVerifierRelease(verifier);
  zrtX509StoreFree(roots);
  return failures || !ended;
}
