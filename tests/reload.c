/* The script of the reload tests, which put a line that defines VERSION in front of it. Each answer
 * is a line of text. */
#include <cvnbase.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static CVN_HostInfo* self;
static int64 ancestors;

static void tick(ptr data) { cvnTimerAfter(self, 1, tick, NULL); }

void ServiceInit(CVN_HostInfo* host) {
  self = host;
  zvalue* inherited = cvnSwapTake(host);
  if (inherited) zrtValueGetInt(inherited, &ancestors);
  zrtValueRelease(inherited);
  printf("> init %s %d\n", host->Server->Name, VERSION);
  tick(NULL);
#ifdef ON_INIT
  ON_INIT;
#endif
}

bool ServiceSwap(CVN_HostInfo* host, zvalue** value) {
  *value = zrtValueInt(ancestors + 1);
  return true;
}

void ServiceUnit(CVN_HostInfo* host) { printf("> unit %s %d\n", host->Server->Name, VERSION); }

static void release(ptr context, cbytes data, size_t size) {}

static void sendOn(CVN_StreamConn* connection, const void* data, size_t size) {
  size_t taken;
  if (connection->tcp) zrtNetStreamSend(connection->tcp, data, size);
  if (connection->tls) zrtTlsStreamSend(connection->tls, data, size, &taken);
}

static void send(CVN_HttpReq* request, const void* data, size_t size) {
  CVN_StreamConn connection = {request->tcp, request->tls};
  sendOn(&connection, data, size);
}

/* Of the body, which is in the receive buffer. */
static unsigned checksum(CVN_HttpReq* request) {
  const znetbuf* input =
      request->tcp ? zrtNetStreamBuffer(request->tcp) : zrtTlsStreamBuffer(request->tls);
  uint8 piece[4096];
  unsigned sum = 0;
  for (size_t at = 0, size; (size = zrtNetBufPeek(input, at, piece, sizeof piece)); at += size) {
    for (size_t i = 0; i < size; ++i) sum += piece[i];
  }
  return sum;
}

static CVN_RequestResult say(CVN_HttpReq* request, const char* format, ...) {
  char body[600], response[700];
  va_list arguments;
  va_start(arguments, format);
  int size = vsprintf(body, format, arguments);
  const char* last = request->head->Flags & ZHTTP1_KEEP_ALIVE ? "" : "Connection: close\r\n";
  send(request, response,
       sprintf(response, "HTTP/1.1 200 OK\r\n%sContent-Length: %d\r\n\r\n%s", last, size, body));
  return CVN_OK;
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  static char lent[1000000];
  char target[100], *name;
  sprintf(target, "%.*s", (int)request->head->Target.Size, request->head->Target.Data);
  if ((name = strchr(target, '?'))) *name++ = 0;

  if (!strcmp(target, "/version")) return say(request, "%d", VERSION);
  if (!strcmp(target, "/ancestors")) return say(request, "%d", (int)ancestors);
  if (!strcmp(target, "/bound")) return say(request, "%d", request->server->PortBound);
  if (!strcmp(target, "/all")) return say(request, "%d", (int)cvnReloadAllSubmit());
  if (!strcmp(target, "/server")) return say(request, "%d", (int)cvnReloadServerSubmit(name));
  if (!strcmp(target, "/host")) {
    return say(request, "%d", (int)cvnReloadHostSubmit(cvnHostFind(request->server, name)));
  }
  if (!strcmp(target, "/query")) {
    CVN_ReloadResult result;
    if (!cvnReloadQuery(atoi(name), &result)) return say(request, "0||0|");
    return say(request, "%d|%s|%llu|%s", result.State, result.Target,
               (unsigned long long)result.Revision, result.Message);
  }
  if (!strcmp(target, "/sum")) return say(request, "%u", checksum(request));
  if (!strcmp(target, "/blocks")) {
    zmemdebugsnapshot heap;
    zrtMemDebugSnapshot(&heap);
    return say(request, "%zu", heap.LiveCount);
  }
  if (!strcmp(target, "/refresh")) {
    char message[256] = "untouched";
    bool refreshed = cvnTlsRefresh(name, message, sizeof message);
    return say(request, "%d%s", refreshed, message);
  }
  if (!strcmp(target, "/lease")) return say(request, "%p", cvnServerFind(name));
  if (!strcmp(target, "/release")) {
    CVN_ServerInfo* server = (CVN_ServerInfo*)strtoull(name, NULL, 16);
    say(request, "%s", server->DefaultHost->Name);
    cvnServerRelease(server);
    return CVN_OK;
  }
  if (!strcmp(target, "/lent")) { /* The send queue borrows this script's memory. */
    const char* head = "HTTP/1.1 200 OK\r\nContent-Length: 1000000\r\n\r\n";
    memset(lent, '0' + VERSION, sizeof lent);
    zrtNetSocketSet(zrtNetStreamSocket(request->tcp), ZNET_OPTION_SEND_BUFFER, 4096);
    send(request, head, strlen(head));
    zrtNetStreamSendRef(request->tcp, lent, sizeof lent, release, NULL);
    return CVN_OK;
  }
  if (!strcmp(target, "/keep")) {
    say(request, "kept");
    return CVN_TAKEOVER;
  }
  return CVN_FALLBACK;
}

/* As a "tcp" server it greets, and answers each line with its version in front, one a call. */

void EventOpen(CVN_HostInfo* host, CVN_StreamConn* connection) {
  puts("> open");
  sendOn(connection, "hello\n", 6);
}

void EventData(CVN_HostInfo* host, CVN_StreamConn* connection, znetbuf* input) {
  char line[100000] = {'0' + VERSION};
  size_t end = zrtNetBufFind(input, '\n', 0);
  if (end >= sizeof line - 1) return;
  sendOn(connection, line, 1 + zrtNetBufRead(input, line + 1, end + 1));
}

void EventClose(CVN_HostInfo* host, CVN_StreamConn* connection, znetresult result,
                const zerror* error) {
  char rest[100];
  size_t size = connection->tcp ? zrtNetStreamRead(connection->tcp, rest, sizeof rest) : 0;
  if (connection->tls) zrtTlsStreamRead(connection->tls, rest, sizeof rest, &size);
  if (size) printf("> left %.*s\n", (int)size, rest);
  printf("> close %s\n", result == ZNET_RESULT_OK ? "ok" : "failed");
}

/* As a "udp" server it does the same with each datagram, except one that closes its socket. */
void EventDgram(CVN_HostInfo* host, znetudp* socket, const znetudpmessage* message) {
  char version = '0' + VERSION;
  znetspan spans[] = {{(cbytes)&version, 1}, {message->Data, message->Size}};
  zrtNetUdpSendVecTo(socket, &message->Remote, spans, 2);
  if (message->Size == 5 && !memcmp(message->Data, "close", 5)) zrtNetUdpClose(socket);
}

/* As a "ws" server it says its version. */
void WsText(CVN_HostInfo* host, zwsstream* ws, zstrview text) {
  char version = '0' + VERSION;
  zrtWsStreamText(ws, (zstrview){&version, 1});
}
