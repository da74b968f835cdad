/* The Connection field. The conventions of zrt/http.h apply. */
#ifndef ZRT_HTTP_CONNECTION_H
#define ZRT_HTTP_CONNECTION_H

#include "zrt/http.h"

typedef enum zhttpconnectionstatus {
  ZHTTP_CONNECTION_ERROR = -1,
  ZHTTP_CONNECTION_CLOSE = 0,
  ZHTTP_CONNECTION_PERSIST = 1
} zhttpconnectionstatus;

typedef enum zhttpconnectionflag {
  ZHTTP_CONNECTION_RESPONSE = 0x1, /* the message is a response */
  ZHTTP_CONNECTION_PROXY = 0x2,    /* its receiver is a proxy */
  ZHTTP_CONNECTION_ALLOW_HTTP10_KEEP_ALIVE = 0x4
} zhttpconnectionflag;

/* The zrtHttpFieldToken functions, for the options of all Connection fields. */
ZRT_API void zrtHttpConnectionCursorInit(zhttpfieldtokencursor* pCursor);
ZRT_API zhttpnext zrtHttpConnectionNext(const zhttpfield* pFields, size_t iCount,
                                        zhttpfieldtokencursor* pCursor, zstrview* pOption);
ZRT_API bool zrtHttpConnectionCount(const zhttpfield* pFields, size_t iCount, size_t* pCount);
ZRT_API zhttpnext zrtHttpConnectionFind(const zhttpfield* pFields, size_t iCount, zstrview tOption);

/* Whether the connection outlives this message (RFC 9112 section 9.3). */
ZRT_API zhttpconnectionstatus zrtHttpConnectionPersistence(zhttpversion eVersion,
                                                           const zhttpfield* pFields, size_t iCount,
                                                           uint32 iFlags);

#endif
