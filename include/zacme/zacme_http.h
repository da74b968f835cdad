/* The blocking HTTP client under the ACME client and the DNS providers, for providers of one's own.
 *
 * Each request has a connection to itself. One that fails with an IO or TIMEOUT error is sent
 * again, three times in all. Errors have the domain "zrt.acme.http". */
#ifndef ZACME_HTTP_H
#define ZACME_HTTP_H

#include "zrt/net_engine.h"
#include "zrt/net_resolver.h"
#include "zrt/tls_verify.h"

typedef enum zacmehttperror {
  ZACME_HTTP_ERROR_ARGUMENT = 1,
  ZACME_HTTP_ERROR_URL = 2,
  ZACME_HTTP_ERROR_CONNECT = 3,
  ZACME_HTTP_ERROR_SEND = 4,
  ZACME_HTTP_ERROR_PROTOCOL = 5,
  ZACME_HTTP_ERROR_TIMEOUT = 6, /* reserved: a time-out shows in the error's kind */
  ZACME_HTTP_ERROR_TLS = 7      /* reserved: it is the cause of a CONNECT error */
} zacmehttperror;

typedef struct zacmehttp {
  znetengine* pEngine;
  bool bEngineOwned;
  znetresolver* pResolver;
  ztlsverifier* pVerifier;
  uint64 uTimeoutUs; /* for connecting, and for each wait after that */
} zacmehttp;

/* A field that the response lacks is NULL. */
typedef struct zacmehttpresponse {
  uint16 iStatus;
  str sLocation;
  str sReplayNonce;
  str sRetryAfter;
  str sLink; /* all Link fields, joined with ", " */
  str sContentType;
  str sBody; /* followed by a zero byte */
  size_t iBodySize;
} zacmehttpresponse;

typedef struct zacmehttpheader {
  cstr sName;
  cstr sValue;
} zacmehttpheader;

/* Without an engine it starts its own, without PEM it trusts the system's roots, and a time-out of
 * 0 means 30 seconds. */
ZRT_API bool zacmeHttpInit(zacmehttp* pHttp, znetengine* pBorrowedEngine, cstr sCaPem,
                           uint64 uTimeoutUs);
/* Both accept NULL, and a record that they have emptied before. */
ZRT_API void zacmeHttpUnit(zacmehttp* pHttp);
ZRT_API void zacmeHttpResponseUnit(zacmehttpresponse* pResponse);

/* True for a response of any status. The URL is http or https, and its host no IPv6 address. The
 * content type and the body's Data may be NULL. Only the first 28 headers are sent. */
ZRT_API bool zacmeHttpExchange(zacmehttp* pHttp, cstr sMethod, cstr sUrl, cstr sContentType,
                               zstrview tBody, zacmehttpresponse* pResponse);
ZRT_API bool zacmeHttpExchangeV(zacmehttp* pHttp, cstr sMethod, cstr sUrl, cstr sContentType,
                                zstrview tBody, const zacmehttpheader* pHeaders,
                                size_t iHeaderCount, zacmehttpresponse* pResponse);

#endif
