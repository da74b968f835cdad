/* An "app" is an HTTP server on a free port of 127.0.0.1, with a window that shows its pages.
 * Closing the window ends it. This one shows how busy the machine is. */
#include "../site/web.h"

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (!pathIs(request, "/load")) return CVN_FALLBACK;
  char line[100] = "";
  FILE* file = fopen("/proc/loadavg", "re");
  if (!file) return refuse(request, 500, "the load is unknown");
  fgets(line, sizeof line, file);
  fclose(file);
  return reply(request, 200, "text/plain", TEXT(line));
}
