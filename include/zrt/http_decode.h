/* Undoes a message's Content-Encoding: any stack of gzip, deflate and identity.
 *
 * Writes and their output procedure work as in zrt/compress.h. The domain of errors is
 * "zrt.http.decode", but a damaged body reports the error of its layer, from "zrt.inflate". An
 * empty body is no valid gzip or deflate stream, so don't decode one. */
#ifndef ZRT_HTTP_DECODE_H
#define ZRT_HTTP_DECODE_H

#include "zrt/compress.h"
#include "zrt/http_encoding.h"

#define ZHTTP_DECODE_OUTPUT_UNLIMITED UINT64_MAX
#define ZHTTP_DECODE_OUTPUT_SAFE_DEFAULT 16777216u

typedef enum zhttpdecodemode {
  ZHTTP_DECODE_IDENTITY = 0, /* there is nothing to undo */
  ZHTTP_DECODE_CONTENT = 1,
  ZHTTP_DECODE_RAW = 2 /* a coding is unknown, and the body passes as it is */
} zhttpdecodemode;

typedef enum zhttpdecodeflag {
  ZHTTP_DECODE_ALLOW_RAW = 0x1 /* without it an unknown coding is refused */
} zhttpdecodeflag;

typedef enum zhttpdecodeerror {
  ZHTTP_DECODE_ERROR_ARGUMENT = 1,
  ZHTTP_DECODE_ERROR_CONFIG = 2,
  ZHTTP_DECODE_ERROR_CONTENT_ENCODING = 3,
  ZHTTP_DECODE_ERROR_UNSUPPORTED = 4,
  ZHTTP_DECODE_ERROR_STATE = 5,
  ZHTTP_DECODE_ERROR_LIMIT = 6,
  ZHTTP_DECODE_ERROR_OUTPUT = 7
} zhttpdecodeerror;

typedef struct zhttpdecodeconfig {
  uint64 OutputLimit;     /* of each layer and of the result (default unlimited) */
  uint32 GzipHeaderLimit; /* at least 10 (default 65536) */
  uint32 MaxCodings;      /* identity and unknown ones count too; 1 to 16 (default 4) */
  uint32 Flags;           /* (default none) */
} zhttpdecodeconfig;

typedef struct zhttpdecode zhttpdecode;
typedef bool (*zhttpdecodeoutputproc)(zbytesview tData, ptr pUserData);

/* The defaults named above, which NULL means too, and the same with an OutputLimit of 16 MiB, for
 * peers that you don't trust. */
ZRT_API void zrtHttpDecodeConfigInit(zhttpdecodeconfig* pConfig);
ZRT_API void zrtHttpDecodeConfigInitSafe(zhttpdecodeconfig* pConfig);

/* Both take all the fields of the message's head. Reset keeps the layers' memory. */
ZRT_API zhttpdecode* zrtHttpDecodeCreate(const zhttpfield* pFields, size_t iCount,
                                         const zhttpdecodeconfig* pConfig);
ZRT_API bool zrtHttpDecodeReset(zhttpdecode* pDecode, const zhttpfield* pFields, size_t iCount,
                                const zhttpdecodeconfig* pConfig);
/* Accepts NULL. */
ZRT_API void zrtHttpDecodeDestroy(zhttpdecode* pDecode);
/* Takes the body without its transfer coding. The final piece may be empty. */
ZRT_API bool zrtHttpDecodeWrite(zhttpdecode* pDecode, zbytesview tInput, bool bFinal,
                                zhttpdecodeoutputproc procOutput, ptr pUserData);

ZRT_API zhttpdecodemode zrtHttpDecodeMode(const zhttpdecode* pDecode);
/* Whether a final write has succeeded, and so every layer was whole. */
ZRT_API bool zrtHttpDecodeDone(const zhttpdecode* pDecode);
ZRT_API uint64 zrtHttpDecodeInputSize(const zhttpdecode* pDecode);
ZRT_API uint64 zrtHttpDecodeOutputSize(const zhttpdecode* pDecode);

#endif
