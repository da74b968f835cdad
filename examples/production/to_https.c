/* Sends everybody who comes without TLS to the same page over HTTPS. Behind a proxy that ends TLS
 * nobody comes with it, so there the proxy has to do this. */
#include "../site/web.h"

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (request->tls) return CVN_FALLBACK; /* to the files in www */
  zstrview site, path = request->target->Path, query = request->target->Query;
  zrtStrCut(headerOf(request, "Host"), TEXT(":"), &site, NULL); /* without the port */
  char* address = zrtFormat("https://%.*s%.*s%s%.*s", (int)site.Size, site.Data, (int)path.Size,
                            path.Data, query.Size ? "?" : "", (int)query.Size, query.Data);
  reply(request, 301, NULL, TEXT(""), "Location", address);
  zrtFree(address);
  return CVN_OK;
}
