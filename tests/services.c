/* The script of a custom server, which prints what the server's interface tells it. */
#include <cvnbase.h>
#include <stdio.h>

static znetlistener* listener;
static CVN_ServerInfo* leased;

static bool printHost(CVN_HostInfo* host, ptr data) { return printf(" %s", host->Name); }

static bool printServer(CVN_ServerInfo* server, ptr data) {
  printf("> %s %d", server->Name, server->State);
  cvnEnumHosts(server, printHost, NULL);
  return printf("\n");
}

static void never(ptr data) { puts("> wrongly fired"); }

static void report(ptr data) {
  zvalue* root = cvnConfigRoot();
  zstrview greeting;
  zrtValueGetString(zrtValueObjectGet(root, (zstrview){"greeting", 8}), &greeting);
  printf("> greeting %s\n> %s %d\n", greeting.Data, cvnExtensionName(0),
         cvnExtensionEnabled("SQLite"));
  zrtValueRelease(root);
  cvnEnumServers(printServer, NULL);
  leased = cvnServerFind("first");
  printf("> port %d\n> ready\n", cvnHostFind(leased, "h")->Server->PortBound);
}

static void listenerClosed(znetlistener* closed, ptr data) { puts("> listener closed"); }

void ServiceInit(CVN_HostInfo* host) {
  znetengine* engine = host->Server->Engine;
  znetlistenconfig config;
  znetlistenerevents events = {.Close = listenerClosed};
  zrtNetListenConfigInit(&config);
  zrtNetAddrLoopback(&config.Address, ZNET_FAMILY_IPV4, 0);
  listener = zrtNetListen(engine, &config, &events, NULL, NULL);
  zrtNetListenerLocal(listener, &config.Address);

  /* These fall due before the server runs, on the one worker that the connect below needs. */
  cvnTimerAfter(host, 1, report, NULL);
  uint64 doomed = cvnTimerAfter(host, 1, never, NULL);
  cvnTimerAfter(host, 3600000, never, NULL);
  zrtSleep(50);
  znetstream* stream = zrtNetStreamConnect(engine, &config.Address, 0, NULL, NULL, NULL);
  if (zrtNetStreamWait(stream, ZNET_STREAM_WAIT_OPEN, ZRT_DEADLINE_NEVER, NULL)) {
    puts("> connected");
  }
  zrtNetStreamAbort(stream);
  zrtNetStreamDestroy(stream);
  bool first = cvnTimerCancel(doomed);
  printf("> cancelled %d %d\n", first, cvnTimerCancel(doomed));
}

void ServiceUnit(CVN_HostInfo* host) {
  puts("> unit");
  if (cvnTimerAfter(host, 0, never, NULL)) puts("> wrongly started");
  cvnServerRelease(leased);
  zrtNetListenerClose(listener);
  zrtNetListenerDestroy(listener);
}
