/* Reloads everything on `kill -HUP`. Add it to cvn.json as a server of its own:
 *   {"class": "custom", "name": "reloader", "devfile": "on_hangup.c"} */
#include <cvnbase.h>
#include <stdio.h>

static zsignalwatch* watch;

static void reload(zsignalwatch* watch, const zsignalevent* event, ptr data) {
  if (!cvnReloadAll()) puts("SIGHUP has reloaded nothing");
}

void ServiceInit(CVN_HostInfo* host) { watch = zrtSignalOn(ZSIGNAL_HUP, reload, NULL); }

void ServiceUnit(CVN_HostInfo* host) { zrtSignalFree(watch); }
