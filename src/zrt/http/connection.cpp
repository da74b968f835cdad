// The Connection field.
#include "zrt/http/list.h"
#include "zrt/http_connection.h"

using namespace zrt;

constexpr zstrview kConnection = strView("Connection");

void zrtHttpConnectionCursorInit(zhttpfieldtokencursor* cursor) { initRecord(cursor); }

zhttpnext zrtHttpConnectionNext(const zhttpfield* fields, size_t count,
                                zhttpfieldtokencursor* cursor, zstrview* option) {
  return zrtHttpFieldTokenNext(fields, count, kConnection, cursor, option);
}

bool zrtHttpConnectionCount(const zhttpfield* fields, size_t count, size_t* result) {
  return zrtHttpFieldTokenCount(fields, count, kConnection, result);
}

zhttpnext zrtHttpConnectionFind(const zhttpfield* fields, size_t count, zstrview option) {
  return zrtHttpFieldTokenFind(fields, count, kConnection, option);
}

// Decides whether the connection stays open after a message. HTTP/1.1 persists unless told to
// close; HTTP/1.0 closes unless keep-alive is both offered and permitted by the flags.
zhttpconnectionstatus zrtHttpConnectionPersistence(zhttpversion version, const zhttpfield* fields,
                                                   size_t count, uint32 flags) {
  if ((version != ZHTTP_VERSION_1_0 && version != ZHTTP_VERSION_1_1) || flags > 7) {
    return fail(ZERR_ARGUMENT).as(ZHTTP_CONNECTION_ERROR);
  }
  // Looked up first, so "close" wins over a "keep-alive" in the same fields. An error in this
  // lookup is passed on, whatever the version.
  zhttpnext close = zrtHttpConnectionFind(fields, count, strView("close"));
  if (close == ZHTTP_NEXT_ERROR) return ZHTTP_CONNECTION_ERROR;
  if (close == ZHTTP_NEXT_ITEM) return ZHTTP_CONNECTION_CLOSE;
  if (version == ZHTTP_VERSION_1_1) return ZHTTP_CONNECTION_PERSIST;

  // A proxy must not trust a 1.0 client's keep-alive: an older proxy may have passed it on blindly.
  bool proxyOfClient = (flags & ZHTTP_CONNECTION_PROXY) && !(flags & ZHTTP_CONNECTION_RESPONSE);
  // The lookup runs last, just when the flags permit keep-alive. Its result is compared with ITEM
  // alone, so an error there means closing the connection.
  bool keep = (flags & ZHTTP_CONNECTION_ALLOW_HTTP10_KEEP_ALIVE) && !proxyOfClient &&
              zrtHttpConnectionFind(fields, count, strView("keep-alive")) == ZHTTP_NEXT_ITEM;
  return keep ? ZHTTP_CONNECTION_PERSIST : ZHTTP_CONNECTION_CLOSE;
}
