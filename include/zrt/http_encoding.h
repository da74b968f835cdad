/* Content codings: what a message was encoded with, and what a response may be encoded with. The
 * conventions of zrt/http.h apply. */
#ifndef ZRT_HTTP_ENCODING_H
#define ZRT_HTTP_ENCODING_H

#include "zrt/http.h"

/* Single bits, so that a set of codings is their sum. */
typedef enum zhttpcoding {
  ZHTTP_CODING_NONE = 0, /* unknown, or none is acceptable */
  ZHTTP_CODING_IDENTITY = 0x1,
  ZHTTP_CODING_GZIP = 0x2,
  ZHTTP_CODING_DEFLATE = 0x4
} zhttpcoding;

/* How many codings may be stacked on one body. */
#define ZHTTP_CONTENT_CODINGS_DEFAULT 4
#define ZHTTP_CONTENT_CODINGS_MAX 16

ZRT_API zstrview zrtHttpCodingName(zhttpcoding eCoding);
/* In any case; "x-gzip" is GZIP. */
ZRT_API zhttpcoding zrtHttpCodingParse(zstrview tToken);

/* ---- Content-Encoding ---- */

typedef enum zhttpcontentencodingflag {
  ZHTTP_CONTENT_ENCODING_NONE = 0,
  ZHTTP_CONTENT_ENCODING_PRESENT = 0x1,
  ZHTTP_CONTENT_ENCODING_IDENTITY = 0x2,
  ZHTTP_CONTENT_ENCODING_UNKNOWN = 0x4,
  ZHTTP_CONTENT_ENCODING_LEGACY = 0x8 /* x-gzip */
} zhttpcontentencodingflag;

typedef struct zhttpcontentencodingcursor {
  size_t Field;
  size_t Offset;
} zhttpcontentencodingcursor;

typedef struct zhttpcontentencodingitem {
  zstrview Token;
  zhttpcoding Coding;
} zhttpcontentencodingitem;

typedef struct zhttpcontentencodingplan {
  size_t FieldCount;
  size_t CodingCount;
  size_t DecoderCount; /* gzip and deflate members */
  size_t UnknownCount;
  size_t JoinedSize; /* of what zrtHttpContentEncodingWrite writes */
  uint32 Flags;
} zhttpcontentencodingplan;

ZRT_API void zrtHttpContentEncodingCursorInit(zhttpcontentencodingcursor* pCursor);
ZRT_API zhttpnext zrtHttpContentEncodingNext(const zhttpfield* pFields, size_t iCount,
                                             zhttpcontentencodingcursor* pCursor,
                                             zhttpcontentencodingitem* pItem);
ZRT_API bool zrtHttpContentEncodingPlan(const zhttpfield* pFields, size_t iCount,
                                        zhttpcontentencodingplan* pPlan);
/* The values of all Content-Encoding fields as they stand, joined by ", ". */
ZRT_API bool zrtHttpContentEncodingWrite(const zhttpfield* pFields, size_t iCount, void* pOutput,
                                         size_t iCapacity, size_t* pSize);

/* ---- Accept-Encoding ---- */

typedef enum zhttpacceptencodingflag {
  ZHTTP_ACCEPT_ENCODING_NONE = 0,
  ZHTTP_ACCEPT_ENCODING_PRESENT = 0x01,
  ZHTTP_ACCEPT_ENCODING_GZIP = 0x02,
  ZHTTP_ACCEPT_ENCODING_DEFLATE = 0x04,
  ZHTTP_ACCEPT_ENCODING_IDENTITY = 0x08,
  ZHTTP_ACCEPT_ENCODING_WILDCARD = 0x10
} zhttpacceptencodingflag;

/* A quality counts only if its flag is set. All zero is a request without the field, which accepts
 * every coding. */
typedef struct zhttpacceptencoding {
  uint16 Gzip;
  uint16 Deflate;
  uint16 Identity;
  uint16 Wildcard;
  uint32 Flags;
} zhttpacceptencoding;

ZRT_API void zrtHttpAcceptEncodingInit(zhttpacceptencoding* pAccept);
ZRT_API ZRT_NODISCARD bool zrtHttpAcceptEncodingValid(const zhttpacceptencoding* pAccept);
/* Merges one value, whole or not at all. A coding that is named twice keeps the higher quality. */
ZRT_API bool zrtHttpAcceptEncodingAdd(zhttpacceptencoding* pAccept, zstrview tValue);
ZRT_API bool zrtHttpAcceptEncodingParse(const zhttpfield* pFields, size_t iCount,
                                        zhttpacceptencoding* pAccept);
ZRT_API uint16 zrtHttpAcceptEncodingQuality(const zhttpacceptencoding* pAccept,
                                            zhttpcoding eCoding);
/* The best of the available codings. Among equals the preferred one (which may be NONE) wins, then
 * gzip, deflate and identity in this order. */
ZRT_API zhttpcoding zrtHttpAcceptEncodingSelect(const zhttpacceptencoding* pAccept,
                                                uint32 iAvailable, zhttpcoding ePreferred);

#endif
