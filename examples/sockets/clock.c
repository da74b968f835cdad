/* A "custom" server opens its own sockets. This one tells each caller the time and hangs up. */
#include <cvnbase.h>
#include <string.h>

static znetlistener* listener;

static void tellTime(znetstream* stream, ptr data) {
  char line[40];
  size_t size = zrtTimeWriteRFC3339(line, sizeof line - 1, zrtNow(), 0);
  line[size++] = '\n';
  zrtNetStreamSend(stream, line, size);
  zrtNetStreamClose(stream);
}

/* A stream lives until it is closed, so the reference that comes with it isn't needed. */
static bool accepted(znetlistener* listener, znetstream* stream, ptr data) {
  zrtNetStreamDestroy(stream);
  return true;
}

void ServiceInit(CVN_HostInfo* host) {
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
                            &(znetstreamevents){.Open = tellTime}, NULL);
  }
  if (listener) return;
  const zerror* error = zrtGetError();
  int32 code = zrtErrorSystemCode(error);
  cvnInitFail(host, "%s: %s", zrtErrorMessage(error), code ? strerror(code) : "check the address");
}

/* The server can't stop while a socket is open. */
void ServiceUnit(CVN_HostInfo* host) {
  if (listener) zrtNetListenerClose(listener);
  zrtNetListenerDestroy(listener);
}
