/* "tcp": a port forwarder. It connects each client, over TLS or not, to the port of this machine
 * that "forward_to" names. Either side may be slow, and over TCP either may end its output first.
 * Over TLS a client that does so misses what the far side says later.
 *
 * What one side has no room for stays in the other's buffer. Once that is full, nothing more is
 * received, and so the sender has to wait. */
#include <cvnbase.h>

typedef struct side {
  struct side* other; /* on the same worker */
  znetstream* tcp;    /* or */
  ztlsstream* tls;
  bool ended, passedOn, closed;
} side;

static znetaddr target;
static zmutex lock;        /* It guards the far streams, which ServiceUnit ends. */
static zptrarray farSides; /* of znetstream* */
static zcond allGone;

static void closeSide(side* which) {
  if (which->tls) zrtTlsStreamClose(which->tls);
  if (which->tcp) zrtNetStreamClose(which->tcp);
}

/* When something has come from a side, and when the other has room again. */
static void passOn(side* from) {
  side* to = from->other;
  if ((from->closed && from->tcp) || from->passedOn || to->closed) return;
  const znetbuf* input = from->tls ? zrtTlsStreamBuffer(from->tls) : zrtNetStreamBuffer(from->tcp);
  uint8 piece[16384];
  for (size_t size, taken = 1; taken && (size = zrtNetBufPeek(input, 0, piece, sizeof piece));) {
    taken = 0;
    if (to->tls) zrtTlsStreamSend(to->tls, piece, size, &taken);
    if (to->tcp && zrtNetStreamSend(to->tcp, piece, size) == ZNET_RESULT_OK) taken = size;
    if (from->tls) zrtTlsStreamConsume(from->tls, taken);
    if (from->tcp) zrtNetStreamConsume(from->tcp, taken);
  }
  if (!from->ended || input->Size) return;
  from->passedOn = true;
  if (to->tcp && !to->passedOn && !from->closed) {
    zrtNetStreamShutdownWrite(to->tcp); /* The other direction goes on. */
  } else {
    closeSide(to);
  }
}

static void hasEnded(side* from) {
  from->ended = true;
  passOn(from);
}

static void forget(side* which) {
  zrtTlsStreamDestroy(which->tls);
  zrtNetStreamDestroy(which->tcp);
  zrtFree(which);
}

static void hasClosed(side* which) {
  side* other = which->other;
  which->closed = true;
  /* A TLS stream closes once its client has gone. What has found no room yet can still be read. */
  if (!other->closed && which->tls && !which->passedOn) return hasEnded(which);
  if (!other->closed) return closeSide(other);
  forget(other);
  forget(which);
}

static void tcpRead(znetstream* tcp, znetbuf* input, ptr from) { passOn(from); }
static void tcpEnded(znetstream* tcp, ptr from) { hasEnded(from); }
static void tcpHasRoom(znetstream* tcp, size_t queued, ptr to) { passOn(((side*)to)->other); }
static void tcpClosed(znetstream* tcp, znetresult result, const zerror* error, ptr which) {
  side* other = ((side*)which)->other;
  if (result != ZNET_RESULT_OK && other->tls) zrtTlsStreamAbort(other->tls);
  if (result != ZNET_RESULT_OK && other->tcp) zrtNetStreamAbort(other->tcp);
  hasClosed(which);
}

static void farClosed(znetstream* tcp, znetresult result, const zerror* error, ptr which) {
  zrtMutexLock(&lock);
  zrtPtrArrayRemoveSwap(&farSides, zrtPtrArrayFind(&farSides, tcp));
  if (farSides.Count == 0) zrtCondSignal(&allGone);
  zrtMutexUnlock(&lock);
  tcpClosed(tcp, result, error, which);
}

/* Many clients end a TLS connection by just hanging up, which counts as an error. */
static void tlsRead(ztlsstream* tls, znetbuf* input, ptr from) { passOn(from); }
static void tlsEnded(ztlsstream* tls, ptr from) { hasEnded(from); }
static void tlsHasRoom(ztlsstream* tls, ptr to) { passOn(((side*)to)->other); }
static void tlsClosed(ztlsstream* tls, znetresult result, const zerror* error, ptr which) {
  hasClosed(which);
}

static const znetstreamevents kTcpEvents = {
    .Read = tcpRead, .End = tcpEnded, .LowWater = tcpHasRoom, .Close = tcpClosed};
static const znetstreamevents kFarEvents = {
    .Read = tcpRead, .End = tcpEnded, .LowWater = tcpHasRoom, .Close = farClosed};
static const ztlsstreamevents kTlsEvents = {
    .Read = tlsRead, .End = tlsEnded, .Writable = tlsHasRoom, .Close = tlsClosed};

/* With events of its own the script decides when the client's stream is closed. Otherwise the
 * server would do that as soon as the client has ended its output. */
void EventOpen(CVN_HostInfo* host, CVN_StreamConn* connection) {
  znetstream* tcp = connection->tls ? zrtTlsStreamTransport(connection->tls) : connection->tcp;
  uint64 worker = zrtNetWorkerIndex(zrtNetStreamWorker(tcp));
  znetstreamconfig config;
  zrtNetStreamConfigInit(&config);
  config.ReadSize = 65536;
  side *client = zrtCalloc(1, sizeof *client), *far = zrtCalloc(1, sizeof *far);
  if (client && far) {
    far->tcp =
        zrtNetStreamConnect(host->Server->Engine, &target, worker, &config, &kFarEvents, far);
  }
  if (!client || !far || !far->tcp) {
    zrtNetStreamAbort(tcp);
    zrtFree(client);
    zrtFree(far);
    return;
  }
  zrtMutexLock(&lock);
  zrtPtrArrayPush(&farSides, far->tcp);
  zrtMutexUnlock(&lock);
  far->other = client;
  client->other = far;
  if (connection->tls) {
    client->tls = zrtTlsStreamRef(connection->tls);
    zrtTlsStreamSetEvents(client->tls, &kTlsEvents, client);
  } else {
    client->tcp = zrtNetStreamRef(connection->tcp);
    zrtNetStreamSetEvents(client->tcp, &kTcpEvents, client);
  }
}

void EventData(CVN_HostInfo* host, CVN_StreamConn* connection, znetbuf* input) {} /* never called */

void ServiceInit(CVN_HostInfo* host) {
  zrtMutexInit(&lock);
  zrtCondInit(&allGone);
  zrtPtrArrayInit(&farSides);
  int64 port = 0;
  zrtValueGetInt(zrtValueObjectGet(host->Server->Custom, zrtStrView("forward_to")), &port);
  zrtNetAddrLoopback(&target, ZNET_FAMILY_IPV4, port);
}

/* The clients have gone. What they have sent last gets ten seconds to arrive. */
void ServiceUnit(CVN_HostInfo* host) {
  zdeadline patience = zrtDeadlineAfter(10000000);
  zrtMutexLock(&lock);
  while (farSides.Count && zrtCondWaitUntil(&allGone, &lock, patience) == ZWAIT_OK) {
  }
  for (size_t i = 0; i < farSides.Count; ++i) zrtNetStreamAbort(zrtPtrArrayGet(&farSides, i));
  while (farSides.Count) zrtCondWait(&allGone, &lock);
  zrtMutexUnlock(&lock);
  zrtPtrArrayUnit(&farSides);
}
