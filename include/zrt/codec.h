/* Text codecs: hexadecimal, Base64, percent encoding and JSON strings.
 *
 * A function with an output and a capacity stores the result's length in `*pSize`. An encoder needs
 * room for a terminator too, a decoder doesn't; with too little it fails with RANGE and writes only
 * the length. A NULL output with capacity 0 just measures. The output may start where the input
 * starts, and must not overlap it otherwise. The results of the New forms are followed by a zero
 * byte and freed with zrtFree. */
#ifndef ZRT_CODEC_H
#define ZRT_CODEC_H

#include "zrt/memory.h"

/* Codes of the domain "zrt.codec". */
typedef enum zcodecerror {
  ZCODEC_ERROR_HEX_CONFIG = 901,
  ZCODEC_ERROR_HEX_FORMAT = 902,
  ZCODEC_ERROR_BASE64_CONFIG = 1001,
  ZCODEC_ERROR_BASE64_FORMAT = 1002,
  ZCODEC_ERROR_PERCENT_CONFIG = 1101,
  ZCODEC_ERROR_PERCENT_FORMAT = 1102
} zcodecerror;

/* ---- JSON strings ---- */

/* Consumes the bytes before it returns. False stops the writing. */
typedef bool (*zjsonquotesink)(const void* pData, size_t iSize, ptr pContext);

/* Passes the text as a quoted JSON string to the sink. `iOptions` are the ZJSON_WRITE_ESCAPE_ flags
 * of zrt/json.h. Returns 0 for success, 1 for a missing sink or a text that is not UTF-8 (nothing
 * was written, and `*pErrorOffset` says where), 2 when the sink failed and 3 when the count
 * overflowed. Sets no error. `pCount` receives the bytes written; both outputs may be NULL. */
ZRT_API int zrtJsonQuoteCore(zstrview tText, uint32 iOptions, zjsonquotesink procSink, ptr pContext,
                             size_t* pCount, size_t* pErrorOffset);

#endif
