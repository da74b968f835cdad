/* A "custom" server opens its own sockets. This one tells each caller the time, and again whenever
 * something comes from them.
 *
 * ServiceUnit has to end what the script has opened, here as in a script of any other class. Events
 * of these streams go on until each has closed, so it waits for that before it frees anything. */
#include <cvnbase.h>
#include <string.h>

static znetlistener* listener;
static zmutex lock;       /* Callers arrive on all workers. It guards the next two. */
static zptrarray callers; /* of znetstream*, each with a reference */
static bool ending;
static zcond allGone;

static void tellTime(znetstream* stream, ptr data) {
  char line[40];
  size_t size = zrtTimeWriteRFC3339(line, sizeof line - 1, zrtNow(), 0);
  line[size++] = '\n';
  zrtNetStreamSend(stream, line, size);
}

static void heard(znetstream* stream, znetbuf* input, ptr data) {
  zrtNetStreamConsume(stream, zrtNetStreamAvailable(stream));
  tellTime(stream, data);
}

static void hungUp(znetstream* stream, ptr data) { zrtNetStreamClose(stream); }

static bool accepted(znetlistener* listener, znetstream* stream, ptr data) {
  zrtMutexLock(&lock);
  bool kept = !ending && zrtPtrArrayPush(&callers, stream);
  zrtMutexUnlock(&lock);
  return kept;
}

static void closed(znetstream* stream, znetresult result, const zerror* error, ptr data) {
  zrtMutexLock(&lock);
  zrtPtrArrayRemoveSwap(&callers, zrtPtrArrayFind(&callers, stream));
  if (callers.Count == 0) zrtCondSignal(&allGone);
  zrtMutexUnlock(&lock);
  zrtNetStreamDestroy(stream);
}

static const znetstreamevents kCallerEvents = {
    .Open = tellTime, .Read = heard, .End = hungUp, .Close = closed};

void ServiceInit(CVN_HostInfo* host) {
  zrtMutexInit(&lock);
  zrtCondInit(&allGone);
  zrtPtrArrayInit(&callers);
  CVN_ServerInfo* server = host->Server;
  znetlistenconfig config;
  zrtNetListenConfigInit(&config);
  /* In a script that is reloaded, the new version opens the port while the old one still has it. */
  config.ExclusiveAddress = false;
  config.ReuseAddress = config.ReusePort = true;
  int64 port = 0; /* what this means is up to the script */
  zrtValueGetInt(zrtValueObjectGet(server->Custom, zrtStrView("port")), &port);
  if (zrtNetAddrParse(&config.Address, server->IP, port)) {
    listener = zrtNetListen(server->Engine, &config, &(znetlistenerevents){.Accept = accepted},
                            &kCallerEvents, NULL);
  }
  if (listener) return;
  const zerror* error = zrtGetError();
  int32 code = zrtErrorSystemCode(error);
  cvnInitFail(host, "%s: %s", zrtErrorMessage(error), code ? strerror(code) : "check the address");
}

/* Callers get five seconds to take what was sent to them. */
void ServiceUnit(CVN_HostInfo* host) {
  if (listener) zrtNetListenerClose(listener);
  zrtNetListenerDestroy(listener);
  zrtMutexLock(&lock);
  ending = true; /* Somebody may still be on the way to accepted(), so the lock stays. */
  for (bool patient = true; callers.Count; patient = false) {
    for (size_t i = 0; i < callers.Count; ++i) {
      znetstream* caller = zrtPtrArrayGet(&callers, i);
      patient ? zrtNetStreamClose(caller) : zrtNetStreamAbort(caller);
    }
    zrtCondWaitFor(&allGone, &lock, 5000000);
  }
  zrtMutexUnlock(&lock);
  zrtPtrArrayUnit(&callers);
}
