/* DEFLATE (RFC 1951), raw or wrapped as zlib (RFC 1950) or gzip (RFC 1952).
 *
 * A write takes a whole piece of input and hands all the output that it yields to a procedure
 * before it returns. That procedure may be NULL, which discards the output but still counts it. Its
 * view is good only during the call, in which the object can be queried but not written, reset or
 * destroyed. False from it fails the write, with its own error if it has set one.
 *
 * After the end of the stream, and after any failure but a bad argument, an object takes no more
 * input until it is reset. One thread uses it at a time. A NULL configuration means the defaults,
 * and so output without a limit: set one for input that you don't trust. */
#ifndef ZRT_COMPRESS_H
#define ZRT_COMPRESS_H

#include "zrt/error.h"

/* ---- Decompressing. The domain of errors is "zrt.inflate". ---- */

#define ZINFLATE_OUTPUT_UNLIMITED UINT64_MAX
#define ZINFLATE_GZIP_HEADER_DEFAULT 65536u
#define ZINFLATE_WINDOW_MIN 8
#define ZINFLATE_WINDOW_MAX 15

typedef enum zinflateformat {
  ZINFLATE_RAW = 0,
  ZINFLATE_ZLIB = 1,
  ZINFLATE_DEFLATE = 2, /* HTTP's "deflate": zlib if it begins like that, else raw */
  ZINFLATE_GZIP = 3     /* one member or more */
} zinflateformat;

typedef enum zinflateerror {
  ZINFLATE_ERROR_ARGUMENT = 1,
  ZINFLATE_ERROR_CONFIG = 2,
  ZINFLATE_ERROR_STATE = 3,
  ZINFLATE_ERROR_DATA = 4,
  ZINFLATE_ERROR_LIMIT = 5,
  ZINFLATE_ERROR_OUTPUT = 6
} zinflateerror;

typedef struct zinflateconfig {
  zinflateformat Format;  /* (default DEFLATE) */
  uint64 OutputLimit;     /* of the whole stream (default unlimited) */
  uint32 GzipHeaderLimit; /* of each member, at least 10 (default 65536) */
  uint8 WindowBits; /* a reference back by more than 2^WindowBits bytes is refused (default 15) */
} zinflateconfig;

typedef struct zinflate zinflate;
typedef bool (*zinflateoutputproc)(zbytesview tData, ptr pUserData);

/* Fills in the defaults named above. */
ZRT_API void zrtInflateConfigInit(zinflateconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtInflateConfigValid(const zinflateconfig* pConfig);

ZRT_API zinflate* zrtInflateCreate(const zinflateconfig* pConfig);
ZRT_API bool zrtInflateReset(zinflate* pInflate, const zinflateconfig* pConfig);
/* Accepts NULL. */
ZRT_API void zrtInflateDestroy(zinflate* pInflate);
/* `bFinal` says that no input follows; success then means that the stream is whole and its checks
 * hold. Bytes behind the stream's end are an error. */
ZRT_API bool zrtInflateWrite(zinflate* pInflate, zbytesview tInput, bool bFinal,
                             zinflateoutputproc procOutput, ptr pUserData);
/* True from the write in which the stream ended. For gzip that must be a final one. */
ZRT_API bool zrtInflateDone(const zinflate* pInflate);
ZRT_API uint64 zrtInflateOutputSize(const zinflate* pInflate);
/* A whole stream at once. The result is for zrtFree, and has a zero behind its `*pSize` bytes. */
ZRT_API bytes zrtInflateAll(zbytesview tInput, const zinflateconfig* pConfig, size_t* pSize);

/* ---- Compressing. The domain of errors is "zrt.deflate". ---- */

#define ZDEFLATE_OUTPUT_UNLIMITED UINT64_MAX
#define ZDEFLATE_LEVEL_DEFAULT 6
#define ZDEFLATE_WINDOW_MIN 8
#define ZDEFLATE_WINDOW_MAX 15

typedef enum zdeflateformat {
  ZDEFLATE_RAW = 0,
  ZDEFLATE_ZLIB = 1,
  ZDEFLATE_GZIP = 2 /* without name and time, so equal input gives equal output */
} zdeflateformat;

typedef enum zdeflatestrategy {
  ZDEFLATE_STRATEGY_DEFAULT = 0,
  ZDEFLATE_STRATEGY_FILTERED = 1, /* for small values that vary at random */
  ZDEFLATE_STRATEGY_HUFFMAN = 2,  /* looks for no matches */
  ZDEFLATE_STRATEGY_RLE = 3,      /* only for runs of one byte */
  ZDEFLATE_STRATEGY_FIXED = 4     /* builds no code tables */
} zdeflatestrategy;

typedef enum zdeflateflush {
  ZDEFLATE_FLUSH_NONE = 0,
  ZDEFLATE_FLUSH_SYNC = 1,  /* a reader can decode all the input so far */
  ZDEFLATE_FLUSH_FULL = 2,  /* and nothing later refers to it */
  ZDEFLATE_FLUSH_FINISH = 3 /* ends the stream */
} zdeflateflush;

typedef enum zdeflateerror {
  ZDEFLATE_ERROR_ARGUMENT = 1,
  ZDEFLATE_ERROR_CONFIG = 2,
  ZDEFLATE_ERROR_STATE = 3,
  ZDEFLATE_ERROR_LIMIT = 4,
  ZDEFLATE_ERROR_OUTPUT = 5,
  ZDEFLATE_ERROR_CODEC = 6
} zdeflateerror;

typedef struct zdeflateconfig {
  zdeflateformat Format;     /* (default GZIP) */
  int32 Level;               /* from 0, which stores, to 10 (default 6) */
  zdeflatestrategy Strategy; /* (default ZDEFLATE_STRATEGY_DEFAULT) */
  uint64 OutputLimit;        /* the wrapper's bytes included (default unlimited) */
  uint8 WindowBits;          /* nothing refers back by more than 2^WindowBits bytes (default 15) */
} zdeflateconfig;

typedef struct zdeflate zdeflate;
typedef bool (*zdeflateoutputproc)(zbytesview tData, ptr pUserData);

/* Each is the counterpart of a function above. */
ZRT_API void zrtDeflateConfigInit(zdeflateconfig* pConfig);
ZRT_API ZRT_NODISCARD bool zrtDeflateConfigValid(const zdeflateconfig* pConfig);
ZRT_API zdeflate* zrtDeflateCreate(const zdeflateconfig* pConfig);
ZRT_API bool zrtDeflateReset(zdeflate* pDeflate, const zdeflateconfig* pConfig);
ZRT_API void zrtDeflateDestroy(zdeflate* pDeflate);
ZRT_API bool zrtDeflateWrite(zdeflate* pDeflate, zbytesview tInput, zdeflateflush eFlush,
                             zdeflateoutputproc procOutput, ptr pUserData);
ZRT_API bool zrtDeflateDone(const zdeflate* pDeflate);
ZRT_API uint64 zrtDeflateOutputSize(const zdeflate* pDeflate);
ZRT_API bytes zrtDeflateAll(zbytesview tInput, const zdeflateconfig* pConfig, size_t* pSize);

#endif
