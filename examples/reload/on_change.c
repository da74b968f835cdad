/* Reloads a server when its script has been saved, but not for its headers or pages. Add it to
 * cvn.json as a server of its own:
 *   {"class": "custom", "name": "reloader", "devfile": "on_change.c"} */
#include <cvnbase.h>

static ztime newestSeen;

static bool reloadIfChanged(CVN_HostInfo* host, ptr newest) {
  zfileinfo file;
  if (host->DevFile && zrtPathStat(host->DevFile, true, &file) && file.Changed > newestSeen) {
    if (newestSeen) cvnReloadHost(host);
    if (file.Changed > *(ztime*)newest) *(ztime*)newest = file.Changed;
  }
  return true;
}

static bool lookAtHosts(CVN_ServerInfo* server, ptr newest) {
  cvnEnumHosts(server, reloadIfChanged, newest);
  return true;
}

static void look(ptr self) {
  ztime newest = newestSeen;
  cvnEnumServers(lookAtHosts, &newest);
  newestSeen = newest;
  cvnTimerAfter(self, 200, look, self);
}

void ServiceInit(CVN_HostInfo* host) { look(host); }
