/* An "app" is an HTTP server on a free port of 127.0.0.1, with a window that shows its pages.
 * Closing the window ends it. On a machine that can't show one, the page is in the browser, and
 * only its button ends the app. This one shows how busy the machine is. */
#include <signal.h>
#include <unistd.h>

#include "../site/web.h"

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (request->head->MethodCode == ZHTTP_METHOD_POST && pathIs(request, "/quit")) {
    kill(getpid(), SIGTERM);
    return reply(request, 200, "text/plain", TEXT("You can close this page now."));
  }
  if (!pathIs(request, "/load")) return CVN_FALLBACK;
  char line[100] = "";
  FILE* file = fopen("/proc/loadavg", "re");
  if (!file) return refuse(request, 500, "the load is unknown");
  fgets(line, sizeof line, file);
  fclose(file);
  return reply(request, 200, "text/plain", TEXT(line));
}
